// Draws give the pictures of the plain device, whatever states are set. FEATURES and BOARD draw only with some of them.
#include "tests/d3d/any_draws.h"

namespace {

using namespace drawn;

// Lights are added up in the order in which they were switched on, which may round a channel otherwise.
bool IsNear(uint32_t a, uint32_t b) {
  // The four bytes are compared on their own, so a carry can't hide in a neighbouring channel:
  // 0x80 against 0x82 passes, 0x80 against 0x83 doesn't. Both sides become int before the
  // subtraction, since unsigned values would wrap round when b is the larger.
  const auto differ = [=](uint32_t at) { return std::abs(int(a >> at & 255) - int(b >> at & 255)) > 2; };
  return !differ(0) && !differ(8) && !differ(16) && !differ(24);
}

// Begin runs once, so the rows share one setup and follow each other on it. A failure returns
// without Finish.
TEST_F(Direct3dDraws, LookLikeThePlainDevices) {
  struct Case { const char* name; uint32_t features, count = 6; } const cases[] = {
      {"colours", 0},
      {"strips, flat colours, masks", kStrips | kFlat | kMasks},
      {"blending and tests", kBlend | kDepthTest | kStencil | kAlphaTest},
      {"textures", kTextures},
      {"filters", kTextures | kFilters},
      {"stages", kTextures | kStages},
      {"cubes and volumes", kTextures | kOtherShapes, 20},  // few reach beyond the ends of a volume
      {"bump maps", kTextures | kStages | kBumpMaps},
      {"matrices", kTransform | kDepthTest},
      {"light", kTransform | kLight},
      {"fog", kTransform | kFog},
      {"fog on the screen", kFog},
      {"fog after a shader", kTransform | kFog | kVertexShader},
      {"coordinates", kTransform | kTextures | kGenerated},
      {"planes", kTransform | kClipPlanes},
      {"everything", kEveryState},
      {"points", kPoints | kTextures},
      {"placed points", kPoints | kTextures | kTransform},
      {"points after a shader", kPoints | kTextures | kTransform | kVertexShader | kSets},
      {"lines", kLines},
      {"blended matrices", kTransform | kBlended | kLight},
      {"streams", kTransform | kStreams | kTextures},
      {"formats", kTextures | kFormats},
      {"bias", kDepthTest | kBias},
      {"pixel shaders", kTextures | kStages | kPixelShader},
      {"shaders that look where texels say", kTextures | kPixelShader | kByTexels | kSets},
      {"such shaders behind matrices", kTransform | kTextures | kPixelShader | kByTexels | kSets},
      {"vertex shaders", kTransform | kVertexShader},
      {"textures around bodies", kTextures | kStages | kWound},
      {"tweened vertices", kTransform | kTweened | kLight},
      {"pairs of coordinates", kTextures | kStages | kTransform | kGenerated | kPairs},
      {"many coordinates", kTextures | kStages | kSets | kTransform | kGenerated},
      {"shaders", kEveryState | kPixelShader | kVertexShader},
  };
  Begin();
  for (const Case& test : cases) {
    // A value given as FEATURES takes the place of the row's own, while the name in the trace and
    // the count still come from the row.
    const uint32_t features = Given("FEATURES", test.features);
    SCOPED_TRACE(testing::Message() << test.name);
    Compare(features, test.count);
    if (HasFailure()) return;
    // Other features than the row's mean that they were given from outside, and later rows would
    // only compare the same ones again. The loop breaks instead of returning so that Finish still
    // runs. A given value that equals the first row's goes on to the second row and ends there.
    if (features != test.features) break;
  }
  Finish();
}

TEST_F(Direct3dDraws, LookAlikeOnAllBoards) {
  using host::Runtime;
  // The chip goes into the profile of the board, the formats into the target and the depth
  // surface. A smoothing of 0 means that the option isn't set at all.
  struct Case {
    uint32_t chip, smoothing;
    Runtime runtime;
    DDPIXELFORMAT colours, depths;
  } const cases[] = {{0x0009, 0, Runtime::Nine, kA8R8G8B8, kD24S8},  {0x0401, 0, Runtime::Nine, kX8R8G8B8, kD24X8},
                     {0x0401, 83, Runtime::Nine, kR5G6B5, kD16},     {0x0001, 82, Runtime::Nine, kX1R5G5B5, kD24X4S4},
                     {0x0001, 0, Runtime::Eight, kA8R8G8B8, kD24S8}, {0x0401, 82, Runtime::Eight, kA1R5G5B5, kD15S1},
                     {0x0009, 0, Runtime::Seven, kR5G6B5, kD16},     {0x0401, 0, Runtime::Seven, kA8R8G8B8, kD24S8},
                     {0x0009, 83, Runtime::Nine, kX8R8G8B8, kD24S8}};
  for (const Case& test : cases) {
    const uint32_t number = &test - cases;
    // Without BOARD the row's own number comes back and the row runs. With BOARD at 3 only the
    // fourth row does, the one with chip 0x0001 and smoothing 82; numbers above 8 leave no row to
    // run.
    if (Given("BOARD", number) != number) continue;
    SCOPED_TRACE(testing::Message() << std::hex << "chip " << test.chip << std::dec << ", smoothing " << test.smoothing
                                    << ", runtime " << DWORD(test.runtime));
    Conditions conditions = {.profile = host::PlainProfile(1, test.chip)};
    if (test.smoothing) conditions.options["3D.AAMode"] = test.smoothing;
    Begin(conditions, test.runtime, test.colours, test.depths);
    // A braced list in a range-for needs elements of one type, hence the uint32_t around the
    // combined flags.
    for (const uint32_t usual : {uint32_t{kTextures | kStages | kDepthTest},
                                 uint32_t{kTransform | kLight | kFog | kBlend | kBlended}, kEveryState | kPixelShader,
                                 uint32_t{kStrips | kLines | kFlat | kMasks}}) {
      // The number of draws depends on the usual features, not on given ones: 12 for the mix with
      // lines on runtime Seven, 2 for the rest.
      const uint32_t features = Given("FEATURES", usual);
      // The oldest programs have a command for each kind of primitive, twice.
      Compare(features, usual & kLines && test.runtime == Runtime::Seven ? 12 : 2);
      if (HasFailure()) return;
      // This leaves the inner loop alone. Finish still runs, and the next board compares the given
      // features too.
      if (features != usual) break;
    }
    Finish();
  }
}

// Without a vertex engine the driver hands on the corners of what is on the screen already.
TEST_F(Direct3dDraws, LookAlikeWithoutAVertexEngine) {
  struct Case { const char* name; uint32_t features, smoothing = 0; } const cases[] = {
      {"strips and flat colours", kStrips | kFlat},
      {"textures", kTextures | kStages | kFilters | kSets},
      {"cubes, volumes and bump maps", kTextures | kStages | kOtherShapes | kBumpMaps},
      {"shaders", kTextures | kStages | kPixelShader},
      {"fog", kFog},
      {"points", kPoints | kTextures | kStages},
      {"large points", kPoints | kTextures, 83},
      {"lines", kLines | kFlat | kStrips},
  };
  for (const Case& test : cases) {
    // Turning the option off is what takes the vertex engine away in these cases. Smoothing is
    // added to the same map, and must be there before Begin gets it.
    Conditions conditions = {.options = {{"3D.TessaryEnable", 0}}};
    if (test.smoothing) conditions.options["3D.AAMode"] = test.smoothing;
    SCOPED_TRACE(testing::Message() << test.name);
    Begin(conditions);
    Compare(test.features, 4);
    if (HasFailure()) return;
    Finish();
  }
}

// The same draws with the engine and without. What is sure of nothing for the plain device is the same here, too.
TEST_F(Direct3dDraws, LookAlikeByEitherRoad) {
  // kShaders stands in the table twice, at 0 and 2, so even values of i get it and odd ones take
  // turns between the other two mixes.
  constexpr uint32_t kShaders = kTextures | kPixelShader | kByTexels | kSets,
                     kFeatures[] = {kShaders, kTextures | kStages | kOtherShapes | kFilters, kShaders,
                                    kStrips | kFlat | kBlend | kFog};
  std::vector<std::vector<uint32_t>> pictures;
  // The round with the engine has to come first: it fills pictures, and the round without compares
  // its own picture i with the one stored there.
  for (const uint32_t hasEngine : {1, 0}) {
    Begin({.options = {{"3D.TessaryEnable", hasEngine}}});
    for (uint32_t i = 0; i < 28; ++i) {
      // Both rounds start draw i from the same seed, so they make the same choices. A random
      // number taken in one round alone would shift what follows it and make the pictures differ
      // for no fault of the driver.
      random.seed(1 + i);
      // For the even draws, which have the shaders, this counts from 0 to 13 without a gap.
      number = i / 2;
      const uint32_t features = kFeatures[i % std::size(kFeatures)];
      host::D3dCommands commands;
      commands.Viewport(0, 0, kSide, kSide).Clear(7, 0xFF406080);
      Some(commands, features);
      Shaders(commands, features);
      const Mesh mesh = SomeVertices(features, 6, SomeBlending(commands, features));
      BindMesh(commands, mesh);
      Draw(commands, mesh, SomeType(features));
      const uint32_t bytes = mesh.bytes.size();
      // The commands go to the driver's context alone. The plain device isn't asked here, as the
      // other round is the measure.
      ASSERT_EQ(both->context.Send(commands, {.data = mesh.bytes.data(), .bytes = bytes, .count = mesh.count}), DD_OK);
      if (hasEngine) pictures.push_back(target->Read());
      else EXPECT_TRUE(std::ranges::equal(target->Read(), pictures[i], IsNear)) << i;
    }
    Finish();
  }
}

// Settings that only say how the board does it.
TEST_F(Direct3dDraws, LookAlikeWithAllSettings) {
  struct Case { uint32_t chip; std::map<std::string, uint32_t> options; } const cases[] = {
      {0x0401, {{"3D.EnableZinit", 1}, {"3D.EnableZCompLumbra", 1}, {"3D.Use2DClearForceZUncompLumbra", 1}}},
      {0x0401, {{"3D.EnableZinit", 0}, {"3D.EnableZCompLumbra", 1}, {"3D.UseZCompInMultContextLumbra", 0}}},
      {0x0401, {{"3D.CullNoneMode", 0}, {"3D.GuardBandClipping", 1}}},
      {0x0001, {{"3D.CullNoneMode", 1}, {"3D.GuardBandClipping", 0}, {"3D.EnableZinit", 1}}}};
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    Begin({.profile = host::PlainProfile(1, test.chip), .options = test.options});
    // A second context on the same surfaces stays open during the comparison. It is gone before
    // Finish, and before the early return as well.
    std::optional<host::D3dContext> other(std::in_place, *directDraw, *target, depth.get());
    Compare(kTransform | kDepthTest | kStencil | kStrips | kBias, 5);
    other.reset();
    if (HasFailure()) return;
    Finish();
  }
}

// A context that has gone through many states draws as a new one that gets all of them at once. Draws that fail in
// between show nothing, and lose nothing.
TEST_F(Direct3dDraws, ForgetNothing) {
  constexpr uint32_t kFeatures = ~0u;
  Begin();
  const RECTL whole = {0, 0, kSide, kSide};
  // Steps are numbered from the seed, and the number of a step is also its random seed. By default
  // they run from 1 to 200.
  const uint32_t seed = 1 + Given("SEED"), steps = Given("CALLS", 200);
  uint32_t shown = 0;
  // An older copy of the plain device's states, from which single values are set again later.
  plain::States past;
  // Handles count up from 1 and aren't used twice.
  DWORD lastBlock = 0;
  std::vector<DWORD> blocks;
  // Between the begin and the end of a block the states go into the block, so such steps draw
  // nothing and compare nothing.
  bool isRecording = false;
  both->Send(host::D3dCommands().Viewport(0, 0, kSide, kSide));
  for (uint32_t step = seed; step < seed + steps && !HasFailure(); ++step) {
    SCOPED_TRACE(testing::Message() << "step " << step);
    random.seed(step);
    const uint32_t features = random() & kFeatures & (Maybe(3) ? ~0u : ~(kPoints | kVertexShader));
    host::D3dCommands states, draw;
    // Blocks of states are made and applied in between.
    const auto block = [&](DWORD operation, DWORD which, DWORD kind = 0) { states.StateBlock(operation, which, kind); };
    // While a block is being recorded, its end is the one operation possible here. Nothing else
    // raises lastBlock meanwhile, so the end names the same block as the beginning did.
    if (isRecording ? Maybe() : Maybe(6)) {
      if (!isRecording) blocks.push_back(++lastBlock);
      block(isRecording ? D3DHAL_STATESETEND : D3DHAL_STATESETBEGIN, lastBlock);
      isRecording = !isRecording;
    } else if (!isRecording && Maybe(6)) {
      // The kind is 1, 2 or 3, the values of D3DSTATEBLOCKTYPE.
      block(D3DHAL_STATESETCREATE, ++lastBlock, 1 + Below(3));
      blocks.push_back(lastBlock);
    } else if (!isRecording && !blocks.empty() && Maybe()) {
      block(Maybe(3) ? D3DHAL_STATESETCAPTURE : D3DHAL_STATESETEXECUTE, blocks[Below(blocks.size())]);
    }
    vertexShader = 0;
    Some(states, features);
    Shaders(states, features);
    const DWORD type = SomeType(features);
    const Mesh mesh = SomeVertices(features, 6, SomeBlending(states, features & kTransform ? features : 0));
    // What the last step bound stays alive in gone until this step ends, beyond the sending of the
    // states that replace it. A container that was moved from has no certain content, hence the
    // clear.
    const auto gone = std::move(buffers);
    buffers.clear();
    Bind(states, mesh, features);
    // What a block holds may be all that was set last.
    if (!isRecording && !blocks.empty() && Maybe(4)) block(D3DHAL_STATESETEXECUTE, blocks[Below(blocks.size())]);
    both->Send(states);
    if (isRecording) continue;
    const host::D3dVertices vertices = {
        .data = mesh.bytes.data(), .bytes = uint32_t(mesh.bytes.size()), .count = mesh.count};
    // Without streams the corners come along with the draw from the program's own memory, and
    // stream 0 has to know their stride.
    if (!(features & kStreams)) draw.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, mesh.stride});
    Draw(draw, mesh, type);

    // Target and depths are filled anew first, so the picture depends on the context's states and
    // not on what was drawn before.
    const auto picture = [&](host::D3dContext& context) {
      EXPECT_EQ(target->Fill(whole, 0xFF406080), DD_OK);
      EXPECT_EQ(depth->FillDepth(whole, 0x01800000), DD_OK);
      EXPECT_EQ(context.Send(draw, vertices), DD_OK);
      return std::pair(target->Read(), depth->Read());
    };
    // The wrong values go to the driver's context alone. The plain device still holds the good
    // ones, from which the right commands are made.
    host::D3dCommands wrong, right;
    switch (Below(8)) {
      case 0:
        wrong.Stage(0, D3DTSS_TEXTUREMAP, 0xABCDE);
        right.Stage(0, D3DTSS_TEXTUREMAP, both->plain.Stage(0, D3DTSS_TEXTUREMAP));
        break;
      case 1:
        wrong.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{0xABCDF});
        right.Add(D3DDP2OP_SETVERTEXSHADERDECL,
                  D3DHAL_DP2VERTEXSHADER{both->plain.Get({plain::Kind::Declaration, 0, 0})[0]});
        break;
      case 2: host::RefuseAllocation(1 + Below(3), 1 + Below(2)); break;
      default: break;
    }
    if (!wrong.IsEmpty()) both->context.Send(wrong);
    if (Maybe()) both->context.Send(draw, vertices);
    // Allocations work again before the right values are sent, or the repair itself might be
    // refused.
    host::RefuseAllocation(0);
    if (!right.IsEmpty()) both->context.Send(right);
    // One by one, some states get values that they have had before.
    std::vector<plain::Key> others;
    // Only kinds that stand before Viewport in the enumeration are taken, so its order matters.
    // States that still have their old value are left out, since setting them would change
    // nothing.
    for (const auto& [key, values] : past)
      if (std::get<0>(key) < plain::Kind::Viewport && both->plain.Get(key) != values) others.push_back(key);
    // At most five states go back, with a draw after each, so that the driver has to take up a
    // single change. The list isn't renewed, and the same key may come up twice.
    for (uint32_t i = Below(6); i && !others.empty(); --i) {
      host::D3dCommands one;
      const plain::Key& key = others[Below(others.size())];
      both->plain.SetAgain(one, key, past[key]);
      both->Send(one);
      both->context.Send(draw, vertices);
    }
    // The copy is renewed only now and then, so its values may be several steps old.
    if (Maybe(3)) past = both->plain.All();
    if (step % 4) continue;

    const auto old = picture(both->context);
    host::D3dContext fresh(*directDraw, *target, depth.get());
    // The states may name shaders, so a new context gets those first.
    if (!shaders.IsEmpty()) {
      ASSERT_EQ(fresh.Send(shaders), DD_OK);
    }
    ASSERT_EQ(fresh.Send(both->plain.Everything()), DD_OK);
    const auto made = picture(fresh);
    // Colours may be off by 2 in a channel, depths must agree exactly.
    EXPECT_TRUE(std::ranges::equal(made.first, old.first, IsNear) && made.second == old.second);
    // Two empty pictures would agree as well, so those with something on them are counted.
    shown += std::ranges::any_of(old.first, [](uint32_t pixel) { return pixel != 0xFF406080; });
  }
  // With 200 steps at most 50 are compared, fewer if blocks were being recorded then, and more
  // than 200 / 4 / 4 = 12 must show something.
  EXPECT_GT(shown, steps / 4 / 4);
  Finish();
}

// The display gets another mode in the middle of a scene. Whoever has restored his surfaces goes on drawing without
// setting anything again.
TEST_F(Direct3dDraws, GoOnAfterAChangeOfMode) {
  struct Case { uint32_t chip; host::Runtime runtime; };
  for (const auto& [chip, runtime] : {Case{0x0001, host::Runtime::Nine},
                                      {0x0401, host::Runtime::Nine},
                                      {0x0001, host::Runtime::Eight}}) {
    SCOPED_TRACE(testing::Message() << std::hex << chip << ", runtime " << DWORD(runtime));
    Begin({.profile = host::PlainProfile(1, chip)}, runtime);
    textures.clear();
    directDraw->staysThroughModes = true;
    both->Send(host::D3dCommands().Scene(true).Viewport(0, 0, kSide, kSide).Render(D3DRS_SCISSORTESTENABLE, 0));
    uint32_t shown = 0;
    for (uint32_t i = 0; i < 12 && !HasFailure(); ++i) {
      SCOPED_TRACE(i);
      random.seed(i);
      const uint32_t features =
          Known((random() & (kBlend | kFlat | kMasks | kLight | kFog | kVertexShader | kBlended | kBias)) | kTransform);
      host::D3dCommands states, draw;
      vertexShader = 0;
      Some(states, features);
      Shaders(states, features);
      const Mesh mesh = SomeVertices(features, 6, SomeBlending(states, features));
      Bind(states, mesh, features);
      both->Send(states);
      // The binding of the corners belongs to the draw and goes out again with the second picture.
      // The states were sent once, before the change of mode, and have to outlast it.
      BindMesh(draw, mesh);
      Draw(draw, mesh, D3DPT_TRIANGLELIST);
      // The target is captured by reference, so the second call looks at the new surface.
      const auto picture = [&] {
        EXPECT_EQ(target->Fill({0, 0, kSide, kSide}, 0xFF406080), DD_OK);
        EXPECT_EQ(depth->FillDepth({0, 0, kSide, kSide}, 0x01800000), DD_OK);
        EXPECT_EQ(both->context.Send(
                      draw, {.data = mesh.bytes.data(), .bytes = uint32_t(mesh.bytes.size()), .count = mesh.count}),
                  DD_OK);
        return target->Read();
      };
      const std::vector<uint32_t> before = picture();
      // The mode goes away and comes back before Restore, and the context is told of the new
      // surfaces before it draws again. The picture must then be the same to the last bit, as one
      // device made both.
      ASSERT_TRUE(Display().AssertMode(false));
      ASSERT_TRUE(Display().AssertMode(true) && directDraw->Restore());
      target = Target(kSide, kSide);
      depth = Depth(kSide, kSide);
      ASSERT_TRUE(target && depth);
      both->SetTarget(*target, depth.get());
      EXPECT_TRUE(picture() == before);
      shown += std::ranges::any_of(before, [](uint32_t pixel) { return pixel != 0xFF406080; });
    }
    EXPECT_GT(shown, 4u);
    Finish();
  }
}

}  // namespace
