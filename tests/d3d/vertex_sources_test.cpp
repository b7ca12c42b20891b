// One scene comes out the same by whatever road its vertices and indices reach the driver.
#include <cmath>
#include <functional>

#include "driver/ring/command_buffer.h"
#include "tests/d3d/application.h"

namespace {

using namespace drawn;

// 32 bytes in the order of D3DFVF_TLVERTEX: the place with its w, two colours, one pair of
// coordinates. Members can't move without the format, and sizeof goes to the driver as the stride.
struct Vertex { float x, y, z, w; DWORD colour, specular; float u, v; };
constexpr DWORD kFormat = D3DFVF_TLVERTEX;
constexpr uint32_t kSide = 128;

// Holds one disk in several forms that have to give the same picture, and the buffers made from
// them. Make has to run before a test uses the forms.
class Direct3dVertexSources : public Direct3d {
 protected:
  // A disk of so many triangles. The middle is vertex 0.
  void Make(uint32_t triangles) {
    middle = {kSide / 2.0f, kSide / 2.0f, 0.5f, 1, 0xFFFFFFFF, 0, 0, 0};
    rim.clear();
    // One point more than there are triangles: the last lies on the first and closes the disk. 60
    // triangles have 61 points.
    for (uint32_t i = 0; i <= triangles; ++i) {
      const double angle = 6.28318530718 * i / triangles;
      // Three waves around the rim, from 7 to 247. Each channel fits its byte, and no point of the
      // rim has the black of the background, which is counted later.
      const auto channel = [&](double phase) { return uint32_t(127 + 120 * std::sin(3 * angle + phase)); };
      rim.push_back({float(kSide / 2 + 60 * std::cos(angle)), float(kSide / 2 + 60 * std::sin(angle)), 0.5f, 1,
                     0xFF000000 | channel(0) << 16 | channel(2) << 8 | channel(4), 0, 0, 0});
    }
    // The middle comes first, so rim[i] is fan[i + 1].
    fan = {middle};
    fan.insert(fan.end(), rim.begin(), rim.end());
    list.clear();
    indices.clear();
    // The list repeats its vertices, while the indices count within the fan. Triangle 0 is rim[0],
    // rim[1], middle in the one and 1, 2, 0 in the other, the same corners in the same order.
    for (uint32_t i = 0; i < triangles; ++i) {
      for (const Vertex& vertex : {rim[i], rim[i + 1], middle}) list.push_back(vertex);
      for (const uint32_t index : {i + 1, i + 2, 0u}) indices.push_back(index);
    }
    strip.clear();
    // Groups of two points and the middle: r0 r1 m r2 r3 m gives r0 r1 m, r1 m r2, m r2 r3, and r2
    // r3 m once more. So every sector is covered, and some are drawn twice. If the rim has an odd
    // size, its last point is repeated to fill the group.
    for (uint32_t i = 0; i < rim.size(); i += 2) {
      strip.push_back(rim[i]);
      strip.push_back(rim[std::min<size_t>(i + 1, rim.size() - 1)]);
      strip.push_back(middle);
    }
  }
  template <typename Item>
  std::shared_ptr<host::D3dBuffer> Buffer(const std::vector<Item>& items, bool hasIndices = false,
                                          bool isSystem = false) {
    const uint32_t bytes = items.size() * sizeof(Item);
    auto buffer = directDraw->CreateBuffer({.bytes = bytes, .hasIndices = hasIndices, .isSystem = isSystem});
    EXPECT_TRUE(buffer && buffer->Write(items.data(), bytes));
    // The fixture keeps a reference of its own. That is why callers may pass on the bare pointer
    // of a temporary: it holds until buffers is cleared.
    buffers.push_back(buffer);
    return buffer;
  }
  // Where a run is cut, too, the picture has to go on: it follows so many triangles without an area.
  template <typename Item>
  static std::vector<Item> Delayed(const std::vector<Item>& items, uint32_t triangles, bool isFan) {
    // A fan repeats its second vertex, behind the middle, and a strip its first. With two
    // triangles, m r0 r1 becomes m r0 r0 r0 r1: two without an area, then the real one. An odd
    // number turns the winding of a strip, so these need culling off.
    std::vector<Item> longer = items;
    longer.insert(longer.begin() + isFan, triangles, items[isFan]);
    return longer;
  }
  // Points into the vector and copies nothing, so the vector has to live until the vertices are
  // sent.
  static host::D3dVertices Own(const std::vector<Vertex>& vertices) {
    return {.data = vertices.data(),
            .bytes = uint32_t(vertices.size() * sizeof(Vertex)),
            .count = uint32_t(vertices.size()),
            .format = kFormat};
  }

  Vertex middle;
  std::vector<Vertex> rim, fan, list, strip;
  std::vector<uint32_t> indices;
  std::vector<std::shared_ptr<host::D3dBuffer>> buffers;
};

TEST_F(Direct3dVertexSources, LeadToOnePicture) {
  // 800 triangles make a list of 2400 vertices, 76800 bytes, and 60 make one of 180.
  struct Case { uint32_t hasEngine, buffersOption, triangles; } const cases[] = {
      {1, 1, 60},        // the engine fetches
      {1, 0x101, 800},  // indices, too. Lists are longer than a chunk of commands
      {0, 1, 800}};     // the driver hands on what is transformed already
  for (const auto& [hasEngine, buffersOption, triangles] : cases) {
    SCOPED_TRACE(testing::Message() << triangles << " triangles, buffers " << buffersOption << ", engine "
                                    << hasEngine);
    Start({.options = {{"DirectX.VertexBuffers", buffersOption}, {"3D.TessaryEnable", hasEngine}}});
    Make(triangles);
    const Surface target = Target(kSide, kSide);
    ASSERT_TRUE(target);
    // Optional, so that each can be made in place with its own runtime, and be dropped by hand
    // before the buffers are.
    std::optional<host::D3dContext> contexts[2];
    contexts[0].emplace(*directDraw, *target, nullptr, host::Runtime::Nine);
    contexts[1].emplace(*directDraw, *target, nullptr, host::Runtime::Seven);
    for (int i = 0; i < 2; ++i) {
      ASSERT_TRUE(contexts[i]->IsOpen());
      host::D3dCommands commands = plain::InitialStates(i ? host::Runtime::Seven : host::Runtime::Nine);
      // Strips hold triangles of either winding, as r2 r3 m repeats m r2 r3 at the next place.
      // Culling would take some of them away.
      commands.Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_LIGHTING, 0).Viewport(0, 0, kSide, kSide);
      commands.Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE).Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
      // The newer runtime sets the format as a state. The older one gets it with each call, in the
      // vertices from Own.
      if (!i)
        commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kFormat})
            .Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
      ASSERT_EQ(contexts[i]->Send(commands), DD_OK);
    }
    std::vector<uint32_t> expected;
    // Draws by one road and compares. ASSERT leaves only this lambda and not the test, so the
    // roads after a failed one are tried as well.
    const auto look = [&](const char* road, const host::D3dCommands& draw, const host::D3dVertices& vertices,
                          bool isOld = false) {
      SCOPED_TRACE(road);
      host::D3dContext& context = *contexts[isOld];
      // Every road starts on black, so the disk of the road before can't pass for its own.
      ASSERT_EQ(context.Send(host::D3dCommands().Scene(true).Clear(D3DCLEAR_TARGET, 0xFF000000)), DD_OK);
      ASSERT_EQ(context.Send(draw, vertices), DD_OK) << "at " << context.ErrorOffset();
      ASSERT_EQ(context.Send(host::D3dCommands().Scene(false)), DD_OK);
      const std::vector<uint32_t> pixels = target->Read();
      // The first road gives the measure for the others. Having nothing to be compared with, it
      // has its background counted: 128 * 128 - pi * 60 * 60 is about 5074 pixels, where an empty
      // picture would have 16384.
      if (expected.empty()) {
        expected = pixels;
        EXPECT_NEAR(std::count(pixels.begin(), pixels.end(), 0xFF000000u), kSide * kSide - 3.1416 * 3600, 200);
        return;
      }
      // Counts channels, not pixels. A difference of two is let pass as rounding: 0x80 and 0x82
      // agree, 0x80 and 0x83 don't.
      uint32_t wrong = 0;
      for (size_t i = 0; i < pixels.size(); ++i)
        for (int shift = 0; shift < 32; shift += 8)
          wrong += std::abs(int(pixels[i] >> shift & 255) - int(expected[i] >> shift & 255)) > 2;
      EXPECT_EQ(wrong, 0u);
    };

    host::D3dCommands own, commands;
    own.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Vertex)});
    // Takes the start by value, so own can begin one road after another without growing.
    const auto primitives = [&](host::D3dCommands start, DWORD type, uint32_t first, uint32_t count) {
      return start.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{type, first, count});
    };
    look("own list", primitives(own, D3DPT_TRIANGLELIST, 0, triangles), Own(list));
    look("own fan", primitives(own, D3DPT_TRIANGLEFAN, 0, triangles), Own(fan));
    // A strip of n vertices has n - 2 triangles, those without an area included.
    look("own strip", primitives(own, D3DPT_TRIANGLESTRIP, 0, strip.size() - 2), Own(strip));
    // 16384 * 4 / 32 = 2048 vertices, and 12288 indices. The delays are reckoned from these to
    // make the disk lie across such a place. A cut that falls much earlier would hit triangles
    // without an area, and the picture would show nothing of it.
    constexpr uint32_t kMostCopied = 16384 * 4 / sizeof(Vertex), kMostInline = 0x3000;
    // Delays of 2028 and 2027 vertices. The disk begins some 20 vertices before number 2048 and
    // goes on behind it, once after an even and once after an odd number, which matters to the
    // winding of a strip.
    for (uint32_t before = 20; triangles < 100 && before < 22; ++before) {
      const std::vector<Vertex> lateFan = Delayed(fan, kMostCopied - before, true),
                                lateStrip = Delayed(strip, kMostCopied - before, false);
      look("late fan", primitives(own, D3DPT_TRIANGLEFAN, 0, lateFan.size() - 2), Own(lateFan));
      look("late strip", primitives(own, D3DPT_TRIANGLESTRIP, 0, lateStrip.size() - 2), Own(lateStrip));
    }
    // 21 and 39 of 60 triangles. The second draw starts at vertex 3 * 21 = 63 of the same memory,
    // within the same call.
    const uint32_t part = triangles / 3 + 1;
    commands = primitives(own, D3DPT_TRIANGLELIST, 0, part);
    look("two parts", primitives(commands, D3DPT_TRIANGLELIST, 3 * part, triangles - part), Own(list));
    commands = own;
    // Counts its start in bytes and not in vertices, which is the same for 0.
    commands.Add(D3DDP2OP_DRAWPRIMITIVE2, D3DHAL_DP2DRAWPRIMITIVE2{D3DPT_TRIANGLELIST, 0, triangles});
    look("list by offset", commands, Own(list));
    commands = own;
    // All edges have their flags. These matter to wireframes and not to the filled triangles here.
    commands.Add(D3DDP2OP_CLIPPEDTRIANGLEFAN, D3DHAL_DP2CLIPPEDTRIANGLEFAN{0, ~0u, triangles});
    look("fan with edges", commands, Own(fan));

    // Names the stream and, if there are indices, their buffer with the bytes of each, 2 or 4.
    // Without them the size goes unused.
    const auto from = [&](host::D3dBuffer& vertices, host::D3dBuffer* numbers, uint32_t size) {
      host::D3dCommands start;
      start.Add(D3DDP2OP_SETSTREAMSOURCE2, D3DHAL_DP2SETSTREAMSOURCE2{0, vertices.Handle(), 0, sizeof(Vertex)});
      if (numbers) start.Add(D3DDP2OP_SETINDICES, D3DHAL_DP2SETINDICES{numbers->Handle(), size});
      return start;
    };
    for (const bool isSystem : {false, true}) {
      const auto lists = Buffer(list, false, isSystem), fans = Buffer(fan, false, isSystem),
                 strips = Buffer(strip, false, isSystem);
      // No vertices come with the call, so whatever is seen was read from the buffer.
      look("list in a buffer", primitives(from(*lists, nullptr, 0), D3DPT_TRIANGLELIST, 0, triangles), {});
      look("fan in a buffer", primitives(from(*fans, nullptr, 0), D3DPT_TRIANGLEFAN, 0, triangles), {});
      look("strip in a buffer", primitives(from(*strips, nullptr, 0), D3DPT_TRIANGLESTRIP, 0, strip.size() - 2), {});
      // Indices of every kind count within the fan, so the range of vertices is the whole fan from
      // 0 on, whatever the type.
      const auto draw = [&](host::D3dCommands start, int32_t base, DWORD type, uint32_t count) {
        return start.Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE,
                         D3DHAL_DP2DRAWINDEXEDPRIMITIVE{type, base, 0, uint32_t(fan.size()), 0, count});
      };
      // The largest index is 801, which fits 16 bits.
      const std::vector<uint16_t> shorts(indices.begin(), indices.end());
      const auto small = Buffer(shorts, true, isSystem), large = Buffer(indices, true, isSystem);
      look("short indices", draw(from(*fans, small.get(), 2), 0, D3DPT_TRIANGLELIST, triangles), {});
      look("long indices", draw(from(*fans, large.get(), 4), 0, D3DPT_TRIANGLELIST, triangles), {});
      // The fan and the strip again, as indices into the fan: around is 0, 1, 2, 3, and across
      // follows the pattern of strip with 1, 2, 0, 3, 4, 0.
      std::vector<uint16_t> around, across;
      for (uint32_t i = 0; i < fan.size(); ++i) around.push_back(i);
      for (uint32_t i = 1; i < fan.size(); i += 2)
        across.insert(across.end(), {uint16_t(i), uint16_t(std::min<size_t>(i + 1, fan.size() - 1)), 0});
      // The first value delays by nothing. The others put 12266 and 12265 triangles without an
      // area in front, so that index 12288 falls into the disk after an even and an odd number.
      for (const uint32_t before : {kMostInline, 22u, 23u}) {
        // The large disk is drawn without a delay only.
        if (triangles > 100 && before < 100) break;
        const auto fanIndices = Delayed(around, kMostInline - before, true),
                   stripIndices = Delayed(across, kMostInline - before, false);
        look(
            "indexed fan",
            draw(from(*fans, Buffer(fanIndices, true, isSystem).get(), 2), 0, D3DPT_TRIANGLEFAN, fanIndices.size() - 2),
            {});
        look("indexed strip",
             draw(from(*fans, Buffer(stripIndices, true, isSystem).get(), 2), 0, D3DPT_TRIANGLESTRIP,
                  stripIndices.size() - 2),
             {});
      }
      // From another start.
      std::vector<Vertex> moved(7, middle);
      // Index 0 and a base of 7 make place 7, the middle of the fan. If the base were ignored, the
      // first triangle, 1, 2, 0, would shrink to the middle alone.
      moved.insert(moved.end(), fan.begin(), fan.end());
      look("a base", draw(from(*Buffer(moved, false, isSystem), small.get(), 2), 7, D3DPT_TRIANGLELIST, triangles), {});
      commands = own;
      commands.Add(D3DDP2OP_SETINDICES, D3DHAL_DP2SETINDICES{small->Handle(), 2});
      // Base and start are in bytes for this command, unlike the one above. Both are 0.
      commands.Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE2,
                   D3DHAL_DP2DRAWINDEXEDPRIMITIVE2{D3DPT_TRIANGLELIST, 0, 0, uint32_t(fan.size()), 0, triangles});
      look("own vertices, indices in a buffer", commands, Own(fan));
    }

    // The oldest runtime names vertices with each call, and has its indices in the stream.
    const std::vector<uint16_t> shorts(indices.begin(), indices.end());
    const D3DHAL_DP2STARTVERTEX start = {0};
    // Draws with the older context. What stands behind the operation in the stream, such as the
    // start vertex and then the indices, comes as further arguments in that order.
    const auto old = [&](const char* road, D3DHAL_DP2OPERATION operation, uint32_t count,
                         const std::vector<Vertex>& vertices, const auto&... more) {
      look(road, host::D3dCommands().Command(operation, count, more...), Own(vertices), true);
    };
    old("old list", D3DDP2OP_TRIANGLELIST, triangles, list, start);
    old("old fan", D3DDP2OP_TRIANGLEFAN, triangles, fan, start);
    old("old strip", D3DDP2OP_TRIANGLESTRIP, strip.size() - 2, strip, start);
    old("old indices", D3DDP2OP_INDEXEDTRIANGLELIST2, triangles, fan, start, shorts);
    // Behind others, which the call and the command pass over.
    std::vector<Vertex> behind(7, middle);
    behind.insert(behind.end(), fan.begin(), fan.end());
    host::D3dVertices passed = Own(behind);
    // The offset passes over 4 vertices, 128 bytes, and the start vertex of the command over 3
    // more: 4 + 3 = 7, where the fan begins. The count shrinks by 4 to end where the memory does.
    passed.offset = 4 * sizeof(Vertex);
    passed.count -= 4;
    look("old indices behind others",
         host::D3dCommands().Command(D3DDP2OP_INDEXEDTRIANGLELIST2, triangles, D3DHAL_DP2STARTVERTEX{3}, shorts),
         passed, true);
    std::vector<D3DHAL_DP2INDEXEDTRIANGLELIST> flagged;
    // 0x700 is 0x100, 0x200 and 0x400, one flag for each edge. A filled triangle looks the same
    // with them.
    for (size_t i = 0; i < shorts.size(); i += 3) flagged.push_back({shorts[i], shorts[i + 1], shorts[i + 2], 0x700});
    old("indices with flags", D3DDP2OP_INDEXEDTRIANGLELIST, triangles, fan, flagged);
    if (triangles < 100)
      old("fan in the stream", D3DDP2OP_TRIANGLEFAN_IMM, triangles, fan, D3DHAL_DP2TRIANGLEFAN_IMM{~0u}, fan);
    // The older runtime names a buffer with the call, where the newer one sets it as a stream.
    host::D3dVertices buffered = {.buffer = Buffer(list).get(), .count = uint32_t(list.size()), .format = kFormat};
    commands.Clear();
    look("old list in a buffer", commands.Command(D3DDP2OP_TRIANGLELIST, triangles, start), buffered, true);
    commands.Clear();
    // This fan brings its vertices within the stream, and the list behind it reads the buffer. The
    // picture is right only if the second command goes back to the buffer.
    commands.Command(D3DDP2OP_TRIANGLEFAN_IMM, 1, D3DHAL_DP2TRIANGLEFAN_IMM{~0u},
                     std::vector<Vertex>(3));  // nothing is seen of it
    look("old list behind a fan in the stream", commands.Command(D3DDP2OP_TRIANGLELIST, triangles, start), buffered,
         true);

    // The contexts go first, as they may still have the buffers set.
    for (auto& context : contexts) context.reset();
    buffers.clear();
    // After a failure on any road, the remaining cases aren't run.
    if (HasFailure()) return;
    End();
  }
}

// Triangles of one colour, drawn as their edges: where these have flags, the driver draws them one by one.
TEST_F(Direct3dVertexSources, LeadToTheSameEdges) {
  Start();
  // Clockwise on the target. Vertex 1 is green, and it gives a flat triangle of a fan its colour.
  const std::vector<Vertex> corners = {{20, 20, 0.5f, 1, 0xFFFF0000, 0, 0, 0},
                                       {100, 30, 0.5f, 1, 0xFF00FF00, 0, 0, 0},
                                       {40, 110, 0.5f, 1, 0xFF0000FF, 0, 0, 0}};
  const Surface target = Target(kSide, kSide);
  ASSERT_TRUE(target);
  std::vector<uint32_t> expected;
  // Set in the loop below before each use. The lambda reads them by reference.
  DWORD cull, shade;
  // Each road has a new context and gets all of its states again, so nothing carries over from the
  // one before.
  const auto look = [&](host::Runtime runtime, const host::D3dCommands& draw, const host::D3dVertices& vertices) {
    host::D3dContext context(*directDraw, *target, nullptr, runtime);
    host::D3dCommands commands = plain::InitialStates(runtime);
    commands.Render(D3DRS_FILLMODE, D3DFILL_WIREFRAME)
        .Render(D3DRS_CULLMODE, cull)
        .Render(D3DRS_SHADEMODE, shade)
        .Viewport(0, 0, kSide, kSide);
    commands.Clear(D3DCLEAR_TARGET, 0)
        .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE)
        .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1);
    if (runtime == host::Runtime::Nine) commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kFormat});
    ASSERT_EQ(context.Send(commands), DD_OK);
    ASSERT_EQ(context.Send(draw, vertices), DD_OK);
    const std::vector<uint32_t> pixels = target->Read();
    if (expected.empty()) expected = pixels;
    // The edges are some 270 pixels long and green throughout when flat. With Gouraud shading the
    // colour changes along them, and with clockwise triangles culled nothing is drawn, so only the
    // first case passes 200.
    EXPECT_EQ(std::count(pixels.begin(), pixels.end(), 0xFF00FF00) > 200, cull == D3DCULL_CCW);  // flat, and to be seen
    EXPECT_TRUE(pixels == expected);
  };
  for (const auto& [culled, shaded] :
       {std::pair{D3DCULL_CCW, D3DSHADE_FLAT}, {D3DCULL_NONE, D3DSHADE_GOURAUD}, {D3DCULL_CW, D3DSHADE_FLAT}}) {
    SCOPED_TRACE(testing::Message() << "cull " << culled);
    cull = culled;
    shade = shaded;
    expected.clear();
    host::D3dCommands plain, fan, flagged;
    for (host::D3dCommands* draw : {&plain, &fan})
      draw->Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Vertex)});
    look(host::Runtime::Nine, plain.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLEFAN, 0, 1}),
         Own(corners));
    // 7 has a flag for each of the three edges.
    fan.Add(D3DDP2OP_CLIPPEDTRIANGLEFAN, D3DHAL_DP2CLIPPEDTRIANGLEFAN{0, 7, 1});
    look(host::Runtime::Nine, fan, Own(corners));
    // Begins with vertex 1, as the triangle of the fan does. From vertex 0 on, a flat one would be
    // red.
    look(host::Runtime::Seven,
         flagged.Command(D3DDP2OP_INDEXEDTRIANGLELIST, 1, std::vector<D3DHAL_DP2INDEXEDTRIANGLELIST>{{1, 2, 0, 0x700}}),
         Own(corners));
    // The engine itself reads those in a buffer, also right after the driver has.
    host::D3dCommands both;
    // Only one edge has its flag here, and the fan behind it draws all three. Edges would be
    // missing if the flags held on for the fan.
    both.Command(D3DDP2OP_INDEXEDTRIANGLELIST, 1, std::vector<D3DHAL_DP2INDEXEDTRIANGLELIST>{{1, 2, 0, 0x100}});
    both.Command(D3DDP2OP_TRIANGLEFAN, 1, D3DHAL_DP2STARTVERTEX{0});
    look(host::Runtime::Seven, both, {.buffer = Buffer(corners).get(), .count = 3, .format = kFormat});
  }
  buffers.clear();
}

// Two streams read one buffer, the second from behind the places; or all vertices have the colour of a stream without a
// stride.
TEST_F(Direct3dVertexSources, LeadToTheLastByteOfABuffer) {
  Start();
  {
    // 32 bytes, with the colour at byte 16. The three corners fill a buffer of 96.
    struct Corner { float x, y, z, w; DWORD colour, second[3]; };
    constexpr DWORD kColour = 0xFF123456;
    const std::vector<Corner> corners = {
        {0, 0, 0.5f, 1, kColour, {}}, {20, 0, 0.5f, 1, kColour, {}}, {0, 20, 0.5f, 1, kColour, {}}};
    // Both start at byte 0 of their streams. Where the colours lie within the buffer is left to
    // the offset of stream 1.
    const std::vector<D3DVERTEXELEMENT9> elements = {{0, 0, D3DDECLTYPE_FLOAT4, 0, D3DDECLUSAGE_POSITIONT, 0},
                                                     {1, 0, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0}};
    const Surface target = Target(8, 8);
    ASSERT_TRUE(target);
    host::D3dContext context(*directDraw, *target);
    host::D3dCommands states = plain::InitialStates(host::Runtime::Nine);
    states.Viewport(0, 0, 8, 8).Render(D3DRS_CULLMODE, D3DCULL_NONE);
    states.Add(D3DDP2OP_CREATEVERTEXSHADERDECL, D3DHAL_DP2CREATEVERTEXSHADERDECL{1, 2}, elements)
        .Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{1});
    ASSERT_EQ(context.Send(states), DD_OK);
    for (const bool isSystem : {false, true})
      for (const DWORD stride : {DWORD{sizeof(Corner)}, DWORD{0}}) {
        SCOPED_TRACE(testing::Message() << "system " << isSystem << ", stride " << stride);
        const auto places = Buffer(corners, false, isSystem),
                   colours = stride ? places : Buffer(std::vector<DWORD>{kColour}, false, isSystem);
        host::D3dCommands draw;
        draw.Clear(D3DCLEAR_TARGET, 0)
            .Add(D3DDP2OP_SETSTREAMSOURCE2, D3DHAL_DP2SETSTREAMSOURCE2{0, places->Handle(), 0, sizeof(Corner)});
        // From byte 16 on, the third colour lies at 16 + 2 * 32 = 80 and ends at 84, within the 96
        // bytes, though a third whole stride would end at 112. With a stride of 0 each vertex
        // reads the same four bytes, and the buffer has no others.
        draw.Add(D3DDP2OP_SETSTREAMSOURCE2, D3DHAL_DP2SETSTREAMSOURCE2{1, colours->Handle(), stride ? 16u : 0, stride});
        draw.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
        EXPECT_EQ(context.Send(draw), DD_OK);
        EXPECT_EQ(target->Read(), std::vector<uint32_t>(64, kColour));
      }
    buffers.clear();
  }
}

// Numbers that a type doesn't have are 0, and the fourth is 1.
TEST_F(Direct3dVertexSources, LeadFromEveryType) {
  // Meant for std::array, whose sizeof covers all of its numbers. That of a vector wouldn't.
  const auto bytes = [](const auto& values) {
    const auto* from = reinterpret_cast<const uint8_t*>(values.data());
    return std::vector<uint8_t>(from, from + sizeof(values));
  };
  struct Kind { uint8_t type; std::function<std::vector<uint8_t>(int x, int y)> make; };
  // Each kind gives the same corner: z = 0 and w = 1 are either written or left to be filled in.
  // Shorts count as whole numbers of pixels.
  const Kind places[] = {
      {D3DDECLTYPE_FLOAT4, [&](int x, int y) { return bytes(std::array<float, 4>{float(x), float(y), 0, 1}); }},
      {D3DDECLTYPE_FLOAT3, [&](int x, int y) { return bytes(std::array<float, 3>{float(x), float(y), 0}); }},
      {D3DDECLTYPE_FLOAT2, [&](int x, int y) { return bytes(std::array<float, 2>{float(x), float(y)}); }},
      {D3DDECLTYPE_SHORT4, [&](int x, int y) { return bytes(std::array<int16_t, 4>{int16_t(x), int16_t(y), 0, 1}); }},
      {D3DDECLTYPE_SHORT2, [&](int x, int y) { return bytes(std::array<int16_t, 2>{int16_t(x), int16_t(y)}); }}};
  struct Colour { uint8_t type; std::vector<uint8_t> data; DWORD shown; };
  // D3DCOLOR has blue in its first byte, the others begin with red: 0.2 * 255 = 51 = 0x33. Bytes
  // and shorts aren't scaled, so 1 is full already, and -1 is cut to 0. FLOAT1 has red alone, with
  // green and blue 0 and alpha full.
  const Colour colours[] = {{D3DDECLTYPE_D3DCOLOR, {0x10, 0x20, 0x30, 0x40}, 0x40302010},
                            {D3DDECLTYPE_FLOAT4, bytes(std::array<float, 4>{1, 0, 0.2f, 0.4f}), 0x66FF0033},
                            {D3DDECLTYPE_FLOAT3, bytes(std::array<float, 3>{0, 1, 0.2f}), 0xFF00FF33},
                            {D3DDECLTYPE_FLOAT1, bytes(std::array<float, 1>{0.2f}), 0xFF330000},
                            {D3DDECLTYPE_UBYTE4, {1, 0, 1, 0}, 0x00FF00FF},
                            {D3DDECLTYPE_SHORT4, bytes(std::array<int16_t, 4>{0, 1, -1, 1}), 0xFF00FF00}};
  for (const uint32_t hasEngine : {1, 0}) {
    Start({.options = {{"3D.TessaryEnable", hasEngine}}});
    {
      const Surface target = Target(8, 8);
      ASSERT_TRUE(target);
      host::D3dContext context(*directDraw, *target);
      host::D3dCommands states = plain::InitialStates(host::Runtime::Nine);
      states.Viewport(0, 0, 8, 8).Render(D3DRS_CULLMODE, D3DCULL_NONE);
      // Alpha is passed through, too, since the fourth number is part of what is compared.
      for (const DWORD operation : {D3DTSS_COLOROP, D3DTSS_ALPHAOP}) states.Stage(0, operation, D3DTOP_SELECTARG1);
      for (const DWORD argument : {D3DTSS_COLORARG1, D3DTSS_ALPHAARG1}) states.Stage(0, argument, D3DTA_DIFFUSE);
      ASSERT_EQ(context.Send(states), DD_OK);
      DWORD name = 1;
      for (const Kind& place : places)
        for (const Colour& colour : colours) {
          SCOPED_TRACE(testing::Message() << "engine " << hasEngine << ", places " << int(place.type) << ", colours "
                                          << int(colour.type));
          std::vector<uint8_t> vertices;
          uint16_t offset = 0;
          // From the left border of column 2 to the lower one of row 4.
          for (const auto& [x, y] : {std::pair{2, -20}, {40, -20}, {2, 5}, {40, 5}}) {
            const std::vector<uint8_t> first = place.make(x, y);
            // The colour lies right behind the place: at 12 after FLOAT3, at 4 after SHORT2. All
            // four corners give the same number.
            offset = first.size();
            vertices.insert(vertices.end(), first.begin(), first.end());
            vertices.insert(vertices.end(), colour.data.begin(), colour.data.end());
          }
          const D3DVERTEXELEMENT9 elements[] = {{0, 0, place.type, 0, D3DDECLUSAGE_POSITIONT, 0},
                                                {0, offset, colour.type, 0, D3DDECLUSAGE_COLOR, 0}};
          host::D3dCommands draw;
          // Each pass makes a declaration under a new name, from 3 on. Names stay odd because
          // format codes, which the same command takes, leave the lowest bit clear.
          name += 2;
          // A quarter of all bytes is the stride, such as 12 + 4 = 16 for FLOAT3 with D3DCOLOR.
          draw.Clear(D3DCLEAR_TARGET, 0)
              .Add(D3DDP2OP_CREATEVERTEXSHADERDECL, D3DHAL_DP2CREATEVERTEXSHADERDECL{name, 2}, elements)
              .Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{name})
              .Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, DWORD(vertices.size() / 4)})
              .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLESTRIP, 0, 2});
          ASSERT_EQ(context.Send(draw, {.data = vertices.data(), .bytes = uint32_t(vertices.size()), .count = 4}),
                    DD_OK);
          std::vector<uint32_t> expected(64);
          for (uint32_t i = 0; i < 64; ++i) expected[i] = i % 8 >= 2 && i / 8 < 5 ? colour.shown : 0;
          EXPECT_EQ(target->Read(), expected);
        }
    }
    End();
  }
}

// Vertices may leave out their normal or their colours. Those of the draw before had all of them.
TEST_F(Direct3dVertexSources, LeadToNothingWhereVerticesHaveNone) {
  Start();
  const Surface target = Target(8, 8);
  ASSERT_TRUE(target);
  host::D3dContext context(*directDraw, *target);
  host::D3dCommands states = plain::InitialStates(host::Runtime::Nine);
  // Adds the second colour to the first, so that one left over from another draw would be seen.
  states.Viewport(0, 0, 8, 8).Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_SPECULARENABLE, 1);
  // Lit draws take their colour from the material and not from the vertex, so the normal decides
  // what they show.
  states.Render(D3DRS_AMBIENT, 0x102030).Render(D3DRS_DIFFUSEMATERIALSOURCE, D3DMCS_MATERIAL);
  for (const DWORD operation : {D3DTSS_COLOROP, D3DTSS_ALPHAOP}) states.Stage(0, operation, D3DTOP_SELECTARG1);
  for (const DWORD argument : {D3DTSS_COLORARG1, D3DTSS_ALPHAARG1}) states.Stage(0, argument, D3DTA_DIFFUSE);
  constexpr D3DCOLORVALUE kWhite = {1, 1, 1, 1};
  // The light shines along z, straight against the normal (0, 0, -1), and makes a lit vertex
  // white. Without a normal the ambient 0x102030 is what remains.
  states.Material({kWhite, kWhite, {}, {}, 1})
      .Light(0, {D3DLIGHT_DIRECTIONAL, kWhite, {}, {}, {}, {0, 0, 1}, 1, 1, 1, 0, 0, 0, 0})
      .LightOn(0, true);
  ASSERT_EQ(context.Send(states), DD_OK);

  constexpr DWORD kAll = D3DFVF_XYZ | D3DFVF_NORMAL | D3DFVF_DIFFUSE | D3DFVF_SPECULAR;
  // Packs just the parts that the format names, in the order it prescribes: place, normal, first
  // colour, second colour. Floats go in as their bits, as they share the vector with colours.
  const auto draw = [&](DWORD format, DWORD isLit) {
    std::vector<DWORD> corners;
    for (const auto& [x, y] : {std::pair{-1, -1}, {9, -1}, {-1, 9}}) {
      for (const float place : {float(x), float(y), 0.5f}) corners.push_back(plain::AsBits(place));
      if (format & D3DFVF_NORMAL) corners.insert(corners.end(), {0, 0, plain::AsBits(-1)});
      if (format & D3DFVF_DIFFUSE) corners.push_back(0x80405060);
      if (format & D3DFVF_SPECULAR) corners.push_back(0x010203);
    }
    host::D3dCommands commands;
    // A third of the words, times 4, is the stride: 8 words or 32 bytes with all parts.
    commands.Render(D3DRS_LIGHTING, isLit)
        .Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{format})
        .Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, DWORD(corners.size() / 3 * 4)})
        .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    EXPECT_EQ(context.Send(commands, {.data = corners.data(), .bytes = DWORD(corners.size() * 4), .count = 3}), DD_OK);
    return target->Read()[27];
  };
  struct Case { DWORD left, isLit, seen; };
  // With all parts unlit, 0x405060 + 0x010203 = 0x415263. Without the second colour the first
  // stays as it is; without the first, white takes its place, and the sum can't go beyond it.
  for (const auto& [left, isLit, seen] : {Case{0, 0, 0x80415263}, {D3DFVF_SPECULAR, 0, 0x80405060},
                                          {D3DFVF_DIFFUSE, 0, 0xFFFFFFFF}, {0, 1, 0xFFFFFFFF},
                                          {D3DFVF_NORMAL, 1, 0xFF102030}}) {
    // The full and lit draw comes first, so that its normal and colours are there to be picked up
    // by mistake.
    draw(kAll, 1);
    EXPECT_EQ(draw(kAll & ~left, isLit), seen) << std::hex << left;
  }
}

// The engine reads vertices where they lie, and hears only of what has changed.
TEST_F(Direct3dVertexSources, TakeFewWords) {
  Start({.options = {{"DirectX.VertexBuffers", 0x101}}});
  Make(100);
  const Surface target = Target(kSide, kSide), textures[] = {Texture({.width = 8, .height = 8, .format = kA8R8G8B8}),
                                                             Texture({.width = 8, .height = 8, .format = kA8R8G8B8})};
  ASSERT_TRUE(target && textures[0] && textures[1]);
  host::D3dContext context(*directDraw, *target);
  // The indices go up to 101 and the list has 300 vertices, so all of them are in range. This test
  // counts words and doesn't look at the picture.
  const auto vertices = Buffer(list), numbers = Buffer(std::vector<uint16_t>(indices.begin(), indices.end()), true);
  const auto nameOf = [&](uint32_t i) { return textures[i]->Local()->lpSurfMore->dwSurfaceHandle; };
  host::D3dCommands states = plain::InitialStates(host::Runtime::Nine);
  states.Viewport(0, 0, kSide, kSide).Render(D3DRS_LIGHTING, 0);
  // Places that aren't transformed yet, so that the matrix takes part.
  states.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{D3DFVF_XYZ | D3DFVF_DIFFUSE});
  states.Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{0, vertices->Handle(), sizeof(Vertex)});
  states.Add(D3DDP2OP_SETINDICES, D3DHAL_DP2SETINDICES{numbers->Handle(), 2});
  states.Stage(0, D3DTSS_TEXTUREMAP, nameOf(0)).Stage(1, D3DTSS_TEXTUREMAP, nameOf(1));
  ASSERT_EQ(context.Send(states.Stage(1, D3DTSS_COLOROP, D3DTOP_ADD)), DD_OK);
  const auto texture = [&](uint32_t stage, uint32_t i) {
    return host::D3dCommands().Stage(stage, D3DTSS_TEXTUREMAP, nameOf(i));
  };
  const auto render = [](DWORD state, DWORD value) { return host::D3dCommands().Render(state, value); };
  const auto moved = [](float x) {
    return host::D3dCommands().Transform(D3DTS_WORLD, {{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {x, 0, 0, 1}}});
  };
  // There and back, with a draw behind each. Both together take so many words.
  struct Case { const char* name; host::D3dCommands there, back; int words; } const cases[] = {
      {"nothing", {}, {}, 6},
      {"texture", texture(0, 1), texture(0, 0), 34},
      {"second texture", texture(1, 0), texture(1, 1), 34},
      {"operation", host::D3dCommands().Stage(1, D3DTSS_COLOROP, D3DTOP_MODULATE),
       host::D3dCommands().Stage(1, D3DTSS_COLOROP, D3DTOP_ADD), 18},
      {"matrix", moved(0.1f), moved(0), 48},
      {"depths", render(D3DRS_ZFUNC, 1), render(D3DRS_ZFUNC, 2), 22},
      {"culling", render(D3DRS_CULLMODE, 1), render(D3DRS_CULLMODE, 2), 68}};
  for (const Case& test : cases) {
    // Sends so many pairs of draws in one call and gives how far the write pointer of the indirect
    // buffer has moved, in words.
    const auto wordsOf = [&](uint32_t pairs) {
      host::D3dCommands commands;
      // Even draws go there and odd ones back. Each pair thus ends with the states it began with,
      // and the next one changes them again.
      for (uint32_t i = 0; i < 2 * pairs; ++i)
        commands.Append(i % 2 ? test.back : test.there)
            .Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE,
                 D3DHAL_DP2DRAWINDEXEDPRIMITIVE{D3DPT_TRIANGLELIST, 0, 0, 102, 0, 100});
      const uint32_t* const start = session->Pdev()->indirectBuffer->write;
      EXPECT_EQ(context.Send(commands), DD_OK);
      return session->Pdev()->indirectBuffer->write - start;
    };
    // Not counted: it leaves the states as a pair does, so that both calls measured next start
    // alike.
    wordsOf(1);
    const int one = wordsOf(1);
    // What a call takes by itself is in both numbers and drops out, which leaves one pair of
    // changes and draws. The number of the case is an upper limit, so fewer words pass.
    EXPECT_LE(wordsOf(2) - one, test.words) << test.name;
  }
}

}  // namespace
