// Surfaces, contexts, applications, processes and devices end in any order, and nothing is left.
#include "driver/ddvideo/create_surface.h"
#include "tests/d3d/application.h"

namespace {

using namespace drawn;

// Builds complete drawing programs, takes their parts away in different orders or refuses them
// something midway, and checks that drawing still works afterwards. Begin fills a Program step by
// step and stops early when a step fails, so a caller has to look at the contexts before it draws.
// DrawLevel and Draw put work on a texture and on the target before anything is ended. The tests
// judge by the result of Draw, the pixels read from the target and, for the end orders, the free
// video memory.
class Direct3dEndOrders : public Direct3d {
 protected:
  // All that an application draws with.
  struct Program {
    // Members end from the last to the first, so a reset of the whole Program ends the contexts
    // before the surfaces, and the process last. The other orders come from resetting single
    // members beforehand.
    std::optional<host::Process> process;
    std::optional<host::DirectDraw> directDraw;
    Surface target, depth, texture;
    std::shared_ptr<host::D3dBuffer> vertices;
    std::optional<host::D3dContext> context, second;
  };

  // A triangle of the same colour leaves the engine with edges to be put together, where it smooths them.
  HRESULT Draw(host::D3dContext& context, DWORD colour, bool hasTriangle = true) {
    host::D3dCommands commands;
    // Clear and triangle share one colour, so the expected picture is 32 by 32 equal pixels
    // wherever the triangle's edges fall.
    commands.Scene(true).Render(D3DRS_ZENABLE, 1).Viewport(0, 0, 32, 32);
    commands.Clear(D3DCLEAR_TARGET | D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL, colour);
    if (!hasTriangle) return context.Send(commands);  // the scene goes on
    struct { float x, y, z, w; DWORD colour, second; float u, v; } const corners[] = {
        {1.5f, 2.5f, 0.5f, 1, colour, 0, 0, 0}, {30, 9, 0.5f, 1, colour, 0, 0, 0}, {8, 29, 0.5f, 1, colour, 0, 0, 0}};
    // Begin has left a texture on stage 0. It has to come off here, or it could tint the triangle
    // and spoil the uniform picture.
    commands.Stage(0, D3DTSS_TEXTUREMAP, 0).Render(D3DRS_CULLMODE, D3DCULL_NONE).Render(D3DRS_LIGHTING, 0);
    commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{0x1C4});
    commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(corners[0])});
    commands.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    return context.Send(commands, {.data = corners, .bytes = sizeof(corners), .count = 3});
  }
  // The engine has its depths elsewhere.
  void DrawLevel(Program& program) {
    const auto choose = [&](host::DrawSurface& target) {
      host::D3dCommands commands;
      const auto nameOf = [](host::DrawSurface& surface) { return surface.Local()->lpSurfMore->dwSurfaceHandle; };
      commands.Add(D3DDP2OP_SETRENDERTARGET, D3DHAL_DP2SETRENDERTARGET{nameOf(target), nameOf(*program.depth)});
      program.context->Send(commands);
    };
    choose(program.texture->Back(1));
    Draw(*program.context, 0xFFABCDEF);
    // Without this way back, the next draw in Begin would still land in the texture instead of the
    // target that the tests read.
    choose(*program.target);
  }
  // emplace ends the program that stood there before it makes the new one, so a test can begin
  // again in the same variable.
  void Begin(std::optional<Program>& begun) {
    Program& program = begun.emplace();
    program.process.emplace();
    program.directDraw.emplace(Display(), *program.process);
    if (!program.directDraw->IsOpen()) return;
    program.target = program.directDraw->Create(
        {.width = 32, .height = 32, .format = kA8R8G8B8, .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE});
    program.depth = program.directDraw->Create({.width = 32, .height = 32, .format = kD24S8, .caps = DDSCAPS_ZBUFFER});
    program.texture = program.directDraw->Create({.width = 16, .height = 16, .caps = DDSCAPS_TEXTURE, .levels = 5});
    program.vertices = program.directDraw->CreateBuffer({.bytes = 4096});
    // The depth surface and the target are dereferenced below. Leaving here keeps both contexts
    // empty, which is why callers test the optional as well as IsOpen.
    if (!program.target || !program.depth || !program.texture) return;
    session->board.SetDepthHeight(DdSurfaceOf(program.depth->Local())->layouts[kUsageDepth].placement, 32);
    program.context.emplace(*program.directDraw, *program.target, program.depth.get());
    program.second.emplace(*program.directDraw, *program.target, nullptr, host::Runtime::Seven);
    host::D3dCommands commands;
    commands.Stage(0, D3DTSS_TEXTUREMAP, program.texture->Local()->lpSurfMore->dwSurfaceHandle);
    // Block 2 is begun but not ended in these commands, so a context can also go while a block is
    // still being recorded.
    commands.StateBlock(D3DHAL_STATESETCREATE, 1, D3DSBT_ALL)
        .StateBlock(D3DHAL_STATESETBEGIN, 2)
        .Render(D3DRS_ZENABLE, 0);
    if (program.context->IsOpen()) program.context->Send(commands);
    if (program.context->IsOpen()) DrawLevel(program);
    if (program.context->IsOpen()) Draw(*program.context, 0xFF123456);
    if (program.second->IsOpen()) Draw(*program.second, 0xFF654321, false);
  }
};

TEST_F(Direct3dEndOrders, ComeInAnyOrder) {
  // Each program ends in another order, while one goes on.
  enum Part { kTarget, kDepth, kTexture, kVertices, kContext, kSecond, kApplication, kProcess, kDevice };
  // Parts that an order doesn't name go with the reset of the whole program later. {kProcess,
  // kTarget} ends the process, then the target, and leaves the context to try one more draw.
  const std::vector<Part> kOrders[] = {
      {kTarget, kContext, kApplication},
      {kContext, kTarget, kSecond, kDepth},
      {kDepth, kTexture, kSecond, kApplication, kContext},
      {kApplication, kContext, kSecond},
      {kProcess, kContext},
      {kProcess, kTarget},
      {kVertices, kTexture, kProcess},
      {kDevice, kContext, kApplication},
      {kContext, kDevice, kTarget},
      {kDevice, kProcess},
      {kTarget, kDevice},
  };
  // The second board keeps as much to itself as it can.
  Conditions busy = {.profile = host::PlainProfile(1, 0x0401),
                     .options = {{"3D.AAMode", 83}, {"3D.EnableZinit", 1}, {"3D.EnableZCompLumbra", 1}}};
  busy.profile.board.smoothsEdges = true;
  for (const Conditions& conditions : {Conditions{}, busy}) for (const auto& order : kOrders) {
    SCOPED_TRACE(testing::Message() << "chip " << conditions.profile.board.chipWord << ", order " << &order - kOrders);
    Start(conditions);
    std::optional<Program> other, program;
    Begin(other);
    Begin(program);
    ASSERT_TRUE(program->context && program->context->IsOpen() && other->context && other->context->IsOpen());
    for (const Part part : order) switch (part) {
        case kTarget: program->target.reset(); break;
        case kDepth: program->depth.reset(); break;
        case kTexture: program->texture.reset(); break;
        case kVertices: program->vertices.reset(); break;
        case kContext: program->context.reset(); break;
        case kSecond: program->second.reset(); break;
        // Losing the application or ending the process keeps the optional filled, so there is
        // still an object to call in later steps.
        case kApplication: program->directDraw->Lose(); break;
        case kProcess: program->process->End(); break;
        case kDevice:
          // Another mode: every application loses its surfaces.
          ASSERT_TRUE(Display().AssertMode(false) && Display().AssertMode(true));
          break;
      }
    if (program->context) Draw(*program->context, 0xFF00FF00);  // whatever comes of it
    // A change of mode can close the other program too, and then it starts afresh. After an order
    // that leaves it open, it has to draw with what it already has.
    if (!other->directDraw->IsOpen()) Begin(other);
    EXPECT_EQ(Draw(*other->context, 0xFF445566), DD_OK);
    EXPECT_EQ(other->target->Read(), std::vector<uint32_t>(32 * 32, 0xFF445566));
    program.reset();
    other.reset();
    const auto free = [&] { return host::DirectDraw(Display()).Available(DDSCAPS_LOCALVIDMEM).free; };
    // Measured after both programs have gone once, so anything kept since their first use is in
    // both figures. The comparison covers one full round of Begin and reset.
    const uint32_t before = free();
    Begin(program);
    program.reset();
    EXPECT_EQ(free(), before);
    End();
  }
}

TEST_F(Direct3dEndOrders, SurviveAnyRefusal) {
  for (const bool isOfRequests : {false, true})
    for (uint32_t k = 1; k < 1000; ++k) {
      SCOPED_TRACE(testing::Message() << (isOfRequests ? "request " : "allocation ") << k);
      Start();
      std::optional<Program> program;
      // Armed after Start, so that the refusal falls on the program and not on the setup of the
      // session.
      if (isOfRequests) session->miniport.RefuseRequest(k);
      else host::RefuseAllocation(k);
      Begin(program);
      // Has to be read before the program ends: allocations made while it is taken down would
      // count as well and hide that Begin was through.
      const bool isOver = isOfRequests ? !session->miniport.HasRefused() : host::AllocationsAsked() < k;
      // What is taken back is never refused.
      if (isOfRequests) session->miniport.RefuseRequest(0);
      program.reset();
      // Comes after the reset, unlike the switch for requests, so the program is taken down with
      // the refusal of allocations still armed.
      host::RefuseAllocation(0);
      Begin(program);
      ASSERT_TRUE(program->context && program->context->IsOpen());
      EXPECT_EQ(Draw(*program->context, 0xFF778899), DD_OK);
      EXPECT_EQ(program->target->Read(), std::vector<uint32_t>(32 * 32, 0xFF778899));
      program.reset();
      End();
      if (isOver || HasFailure()) break;
    }
}

}  // namespace
