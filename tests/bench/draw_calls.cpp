/*
 * Builds streams of DrawPrimitives2 commands and hands them to the driver's Direct3D callbacks, as
 * a runtime would. The constructor makes a target, a depth buffer and a context; the rest of the
 * scene is made by the first call that draws, shades or fills. Apart from the short one of Clear,
 * streams are built once, so a repeated call does not pay for building them. They all go through
 * Send, which first puts the write pointers of the ring and the frame buffer back, so Words counts
 * one call alone. A callback that fails ends the program.
 */
#include "tests/bench/draw_calls.h"

#include <cstdlib>

#include "driver/core/device_lock.h"
#include "driver/core/entries.h"
#include "driver/ddvideo/create_surface.h"
#include "driver/ddvideo/dd_callbacks.h"
#include "driver/memory/slots.h"
#include "driver/ring/command_buffer.h"

namespace bench {

// One counter serves all programs: the first surface gets handle 1, the next 2. The result starts
// as E_FAIL, so a callback that leaves it alone counts as failed.
void Announce(DD_DIRECTDRAW_LOCAL* program, DD_SURFACE_LOCAL* surface, DD_SURFACE_MORE* more) {
  static DWORD handles = 0;
  DirectXVersion = 0x900;
  surface->lpSurfMore = more;
  more->dwSurfaceHandle = ++handles;
  DD_CREATESURFACEEXDATA announce = {0, program, surface, E_FAIL};
  DdCreateSurfaceEx(&announce);
  if (announce.ddRVal != DD_OK) abort();
}

// framesStart_ is read through frames_, so frames_ has to stay declared before it in the class.
DrawCalls::DrawCalls(CPdev* pdev, uint32_t* start)
    : ring_(pdev->commandRing), start_(start), frames_(pdev->indirectBuffer), framesStart_(frames_->write) {
  DirectXVersion = 0x900;
  directDraw_.dhpdev = HandleOf(pdev);
  Create(&target_, DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE,
         {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, {32}, {0xFF0000}, {0xFF00}, {0xFF}, {0}}, 1);
  Create(&depth_, DDSCAPS_ZBUFFER,
         {sizeof(DDPIXELFORMAT), DDPF_ZBUFFER | DDPF_STENCILBUFFER, 0, {32}, {8}, {0xFFFFFF}, {0xFF000000}, {0}}, 2);
  D3DNTHAL_CONTEXTCREATEDATA create = {&program_, &target_.local, &depth_.local, 1, 5, E_FAIL};
  D3dContextCreate(&create);
  if (create.ddrval != DD_OK) abort();
  context_ = create.dwhContext;
  // This surface is neither created nor announced; it only wraps the bytes of a stream, at which
  // Send points it.
  commands_.local.lpGbl = &commands_.global;
  commands_.local.lpSurfMore = &commands_.more;
}

// Makes a square of 256 pixels in the board's memory. The driver creates the surface first, then
// Direct3D learns the handle by which streams name it. Both results are checked together at the
// end.
void DrawCalls::Create(Surface* surface, DWORD caps, const DDPIXELFORMAT& format, DWORD handle) {
  surface->local.lpGbl = &surface->global;
  surface->local.lpSurfMore = &surface->more;
  surface->local.ddsCaps.dwCaps = caps | DDSCAPS_LOCALVIDMEM;
  surface->global.wWidth = surface->global.wHeight = 256;
  surface->global.ddpfSurface = format;
  surface->more.dwSurfaceHandle = handle;
  DDSURFACEDESC description = {};
  description.ddsCaps = surface->local.ddsCaps;
  DD_SURFACE_LOCAL* list[] = {&surface->local};
  DD_CREATESURFACEDATA create = {&directDraw_, &description, list, 1, E_FAIL, nullptr};
  DdCreateSurface(&create);
  DD_CREATESURFACEEXDATA announce = {0, &program_, &surface->local, E_FAIL};
  DdCreateSurfaceEx(&announce);
  if (create.ddRVal != DD_OK || announce.ddRVal != DD_OK) abort();
}

// The bytes are passed by address and not copied here, so they have to live until the callback
// returns. count is a number of vertices, and has no effect when vertices is null.
void DrawCalls::Send(const void* commands, uint32_t bytes, const void* vertices, uint32_t count) {
  ring_->write = start_;
  // The board never gets so far as to free a chunk.
  frames_->write = frames_->lastSubmitted = framesStart_;
  commands_.global.fpVidMem = reinterpret_cast<ULONG>(commands);
  commands_.global.dwLinearSize = bytes;
  D3DNTHAL_DRAWPRIMITIVES2DATA call = {};
  call.dwhContext = context_;
  call.lpDDCommands = call.lpDDVertex = &commands_.local;  // runtimes always name both
  call.dwCommandLength = bytes;
  if (vertices) {
    // lpVertices shares its storage with lpDDVertex, so it replaces the surface named above. The
    // flag tells the driver which of the two it got.
    call.dwFlags = D3DHALDP2_USERMEMVERTICES;
    call.lpVertices = const_cast<void*>(vertices);
    call.dwVertexLength = count;
  }
  if (D3dDrawPrimitives2(&call) != DDHAL_DRIVER_HANDLED || call.ddrval != DD_OK) abort();
}

// Sends one command of 4 + 20 * 8 = 164 bytes. Whether calls_ is odd picks the stream: the first
// call makes it 1 and sends the other values, a call with changes makes it 2 and sends the first
// values, and a call without changes leaves it and repeats the last stream.
void DrawCalls::SetStates(bool changes) {
  // Numbers that the runtimes gave them, each with two values that both mean something.
  static constexpr struct { DWORD state, one, other;
  } kValues[kStates] = {{7, 0, 1},  {14, 0, 1}, {15, 0, 1}, {19, 2, 5}, {20, 1, 6},      {22, 1, 2}, {23, 4, 2},
                        {24, 0, 8}, {25, 8, 5}, {26, 0, 1}, {27, 0, 1}, {28, 0, 1},      {29, 0, 1}, {34, 0, 0xFFFFFF},
                        {52, 0, 1}, {53, 1, 2}, {56, 8, 3}, {57, 0, 1}, {58, 0xFF, 0xF}, {171, 1, 2}};
  static struct Stream {
    D3DHAL_DP2COMMAND header = {D3DDP2OP_RENDERSTATE, 0, {kStates}};
    D3DHAL_DP2RENDERSTATE states[kStates];
  } streams[2];
  if (!calls_)
    for (uint32_t i = 0; i < kStates; ++i) {
      streams[0].states[i] = {kValues[i].state, {kValues[i].one}};
      streams[1].states[i] = {kValues[i].state, {kValues[i].other}};
    }
  // The first call counts even without changes, or the next one would fill the streams again.
  if (changes || !calls_) ++calls_;
  Send(&streams[calls_ % 2], sizeof(Stream));
}

void DrawCalls::Clear(bool hasDepth) {
  struct Stream {
    D3DHAL_DP2COMMAND header = {D3DDP2OP_CLEAR, 0, {1}};
    D3DHAL_DP2CLEAR clear = {};
    RECTL part = {10, 20, 42, 52};
  } stream;
  // The depth of 0.5 and the stencil of 0 are in the stream either way; the flags say whether they
  // apply.
  stream.clear = {D3DCLEAR_TARGET | (hasDepth ? D3DCLEAR_ZBUFFER | D3DCLEAR_STENCIL : DWORD{0}), 0xFF123456, 0.5f, 0};
  Send(&stream, sizeof(stream));
}

// ---- Draws ----------------------------------------------------------------------------------------------------------

namespace {

// Position takes 12 bytes, colour 4 and two pairs of texture coordinates 16, which makes the 32
// bytes of Vertex. Both have to change together.
constexpr uint32_t kFormat = D3DFVF_XYZ | D3DFVF_DIFFUSE | 2 << D3DFVF_TEXCOUNT_SHIFT;
struct Vertex { float x, y, z; DWORD colour; float coordinates[4]; };
static_assert(sizeof(Vertex) == 8 * 4);
constexpr uint32_t kVertices = 64;
constexpr DDPIXELFORMAT kPlain = {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, {32}, {0xFF0000}, {0xFF00}, {0xFF}, {0}};
// Buffers and textures take runs of handles from here: 10 and 11, 12 and 13, 14 to 16. The target
// has 1, the depth buffer 2 and the source in FillTexture 20, so a new surface needs another
// number.
constexpr DWORD kShader = 5, kVertexBuffer = 10, kIndexBuffer = 12, kTexture0 = 14;  // handles

}  // namespace

// An index buffer points straight at data, which therefore has to outlive it. A vertex buffer is
// created by the driver, which gets the size in bytes as the width of a surface one row high.
void DrawCalls::CreateBuffer(Surface* buffer, bool hasIndices, DWORD handle, const void* data, uint32_t bytes) {
  buffer->local.lpGbl = &buffer->global;
  buffer->local.lpSurfMore = &buffer->more;
  buffer->local.ddsCaps.dwCaps =
      DDSCAPS_EXECUTEBUFFER | DDSCAPS_WRITEONLY | (hasIndices ? DDSCAPS_SYSTEMMEMORY : DWORD{0});
  buffer->more.ddsCapsEx.dwCaps2 = DWORD{hasIndices ? DDSCAPS2_INDEXBUFFER : DDSCAPS2_VERTEXBUFFER};
  buffer->more.dwSurfaceHandle = handle;
  buffer->global.dwLinearSize = bytes;
  if (hasIndices) {
    buffer->global.fpVidMem = reinterpret_cast<ULONG>(data);
  } else {
    DDSURFACEDESC2 description = {};
    description.dwSize = sizeof(description);
    description.dwWidth = bytes;
    description.dwHeight = 1;
    description.ddsCaps = buffer->local.ddsCaps;
    description.ddsCapsEx = buffer->more.ddsCapsEx;
    DD_SURFACE_LOCAL* list[] = {&buffer->local};
    DD_CREATESURFACEDATA create = {&directDraw_, reinterpret_cast<DDSURFACEDESC*>(&description), list, 1, E_FAIL,
                                   nullptr};
    DdCreateD3DBuffer(&create);
    if (create.ddRVal != DD_OK) abort();
  }
  DD_CREATESURFACEEXDATA announce = {0, &program_, &buffer->local, E_FAIL};
  DdCreateSurfaceEx(&announce);
  if (announce.ddRVal != DD_OK) abort();
}

void DrawCalls::MakeScene() {
  static Vertex vertices[kVertices];
  static uint16_t indices[kVertices * 2];
  for (uint32_t i = 0; i < kVertices; ++i) vertices[i] = {i / 32.0f - 1, i % 8 / 4.0f - 1, 0.5f, 0xFF00FF00 + i, {}};
  // The 128 indices go twice through the 64 vertices, so the 99 that a draw uses stay in range.
  for (uint32_t i = 0; i < kVertices * 2; ++i) indices[i] = i % kVertices;
  for (uint32_t i = 0; i < 2; ++i) {
    CreateBuffer(&vertices_[i], false, kVertexBuffer + i, vertices, sizeof(vertices));
    CreateBuffer(&indices_[i], true, kIndexBuffer + i, indices, sizeof(indices));
  }
  static constexpr DDPIXELFORMAT kSmall = {sizeof(DDPIXELFORMAT), DDPF_RGB, 0, {16}, {0xF800}, {0x7E0}, {0x1F}, {0}};
  for (uint32_t i = 0; i < 3; ++i) Create(&textures_[i], DDSCAPS_TEXTURE, i < 2 ? kPlain : kSmall, kTexture0 + i);

  static constexpr DWORD kCode[] = {D3DVS_VERSION(1, 1), D3DSIO_M4x4, 0xC00F0000, 0x90E40000,
                                    0xA0E40000,  // m4x4 oPos, v0, c0
                                    D3DSIO_MOV,          0xD00F0000,  0x90E40001, D3DSIO_END};  // mov oD0, v1
  static constexpr D3DVERTEXELEMENT9 kElements[] = {{0, 0, D3DDECLTYPE_FLOAT3, 0, D3DDECLUSAGE_POSITION, 0},
                                                    {0, 12, D3DDECLTYPE_D3DCOLOR, 0, D3DDECLUSAGE_COLOR, 0}};
  host::D3dCommands start;
  start.Viewport(0, 0, 256, 256).Render(D3DRS_LIGHTING, 0).Render(D3DRS_CULLMODE, D3DCULL_NONE);
  start.Stage(0, D3DTSS_COLOROP, D3DTOP_MODULATE)
      .Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE)
      .Stage(0, D3DTSS_TEXTUREMAP, kTexture0);
  start.Add(D3DDP2OP_CREATEVERTEXSHADERDECL, D3DHAL_DP2CREATEVERTEXSHADERDECL{kShader, 2}, kElements);
  start.Add(D3DDP2OP_CREATEVERTEXSHADERFUNC, D3DHAL_DP2CREATEVERTEXSHADERFUNC{kShader, sizeof(kCode)}, kCode);
  for (DWORD block = 1; block <= 2; ++block)
    start.StateBlock(D3DHAL_STATESETBEGIN, block).Render(D3DRS_ALPHAREF, block).StateBlock(D3DHAL_STATESETEND, block);
  // The shader and the state blocks have to exist before a stream in draws_ that names them is
  // sent. What is written here does not count in Words, since the caller's own Send starts over.
  Send(start.Bytes().data(), start.Bytes().size());

  for (uint32_t what = 0; what < kBetween; ++what)
    for (uint32_t size = 0; size < 2; ++size) {
      host::D3dCommands& commands = draws_[what][size];
      // kConstants alone draws with the vertex shader. The others name a vertex format as
      // declaration and 0 as function, which means fixed functions.
      const DWORD declaration = what == kConstants ? kShader : kFormat, shader = what == kConstants ? kShader : 0;
      commands.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{declaration});
      commands.Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{shader});
      if (what == kOwnMemory) commands.Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof(Vertex)});
      else commands.Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{0, kVertexBuffer, sizeof(Vertex)});
      commands.Add(D3DDP2OP_SETINDICES, D3DHAL_DP2SETINDICES{kIndexBuffer, 2});
      for (uint32_t i = 0; i < (size ? kDraws : 1); ++i) AddDraw(&commands, static_cast<Between>(what), i);
    }
}

// Adds what changes before draw i, then the draw. Where a setting has two values, odd picks one,
// so it differs from that of the draw before.
void DrawCalls::AddDraw(host::D3dCommands* commands, Between what, uint32_t i) const {
  static const float kNumbers[4 * 20] = {};
  const DWORD odd = i % 2;
  const bool isObject = what == kObject || what == kMaterial;
  if (what == kTexture || isObject)
    commands->Stage(0, D3DTSS_TEXTUREMAP, kTexture0 + odd * (what == kMaterial ? 2 : 1));
  if (what == kMaterial) {
    for (const DWORD filter : {D3DTSS_MAGFILTER, D3DTSS_MINFILTER, D3DTSS_MIPFILTER})
      commands->Stage(0, filter, D3DTEXF_POINT + odd);
    for (const DWORD address : {D3DTSS_ADDRESSU, D3DTSS_ADDRESSV})
      commands->Stage(0, address, odd ? D3DTADDRESS_CLAMP : D3DTADDRESS_WRAP);
  }
  // The matrix moves the scene along x by a hundredth for each draw: 0 for the first, 0.1 for the
  // eleventh.
  if (what == kWorld || isObject)
    commands->Transform(D3DTS_WORLD, D3DMATRIX{{{1, 0, 0, 0}, {0, 1, 0, 0}, {0, 0, 1, 0}, {i * 0.01f, 0, 0, 1}}});
  if (what == kConstants) commands->VertexConstants(4, kNumbers);
  if (isObject) {
    commands->Render(D3DRS_ALPHABLENDENABLE, odd).Render(D3DRS_SRCBLEND, odd ? D3DBLEND_SRCALPHA : D3DBLEND_ONE);
    commands->Render(D3DRS_DESTBLEND, odd ? D3DBLEND_INVSRCALPHA : D3DBLEND_ZERO);
    commands->Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{0, kVertexBuffer + odd, sizeof(Vertex)});
    commands->Add(D3DDP2OP_SETINDICES, D3DHAL_DP2SETINDICES{kIndexBuffer + odd, 2});
  }
  if (what == kCulling) commands->Render(D3DRS_CULLMODE, odd ? D3DCULL_CW : D3DCULL_CCW);
  if (what == kViewport) commands->Viewport(0, 0, 256 - 128 * odd, 256);
  if (what == kOperation) commands->Stage(0, D3DTSS_COLOROP, odd ? D3DTOP_ADD : D3DTOP_MODULATE);
  if (what == kSecondTexture)
    commands->Stage(1, D3DTSS_TEXTUREMAP, odd ? kTexture0 + 1 : 0)
        .Stage(1, D3DTSS_COLOROP, odd ? D3DTOP_MODULATE : D3DTOP_DISABLE);
  if (what == kStateBlock) {
    commands->StateBlock(D3DHAL_STATESETEXECUTE, 1 + odd);
    return;
  }
  const DWORD type = what == kStrip && odd ? D3DPT_TRIANGLESTRIP : D3DPT_TRIANGLELIST;
  // With indices, 33 triangles take 99 of them. Without, kOtherStart begins at vertex 0, 3, 6, 9,
  // 12 and then 0 again, and kOwnMemory takes 10 triangles, which are 30 vertices; both stay
  // within the 64.
  if (what == kIndices || isObject)
    commands->Add(D3DDP2OP_DRAWINDEXEDPRIMITIVE, D3DHAL_DP2DRAWINDEXEDPRIMITIVE{type, 0, 0, kVertices, 0, 33});
  else
    commands->Add(D3DDP2OP_DRAWPRIMITIVE,
                  D3DHAL_DP2DRAWPRIMITIVE{type, what == kOtherStart ? 3 * (i % 5) : 0, what == kOwnMemory ? 10u : 1u});
}

// Any number above 1 gives the stream of kDraws draws; 0 and 1 give the one with a single draw.
void DrawCalls::Draw(Between what, uint32_t draws) {
  static const Vertex kOwn[kVertices] = {};
  if (draws_[0][0].IsEmpty()) MakeScene();
  const std::vector<uint8_t>& commands = draws_[what][draws > 1].Bytes();
  Send(commands.data(), commands.size(), what == kOwnMemory ? kOwn : nullptr, kVertices);
}

void DrawCalls::Shade() {
  static const host::D3dCommands commands = [] {
    // kShader and kPlain hide the constants of the same names above: here the handle is 7, and
    // kPlain is the swizzle that keeps the components in order.
    constexpr DWORD kShader = 7, kColours = 7 << 16, kAlpha = 8 << 16, kPlain = 0xE4 << 16, kComplement = 6 << 24;
    const auto reg = [](DWORD file, DWORD number) { return 1u << 31 | file << D3DSP_REGTYPE_SHIFT | number; };
    std::vector<DWORD> code = {D3DPS_VERSION(1, 3)};
    for (DWORD i = 0; i < 4; ++i) code.insert(code.end(), {D3DSIO_TEX, reg(D3DSPR_TEXTURE, i) | 15 << 16});
    // Pairs that wait for each other in turn.
    for (DWORD i = 0; i < 8; ++i) {
      // Pair i writes one temporary and reads the other, which the pair before has just written:
      // pair 1 makes r1 from r0. Pair 0 reads an input instead, since no temporary has a value
      // yet.
      const DWORD to = i % 2, texture = reg(D3DSPR_TEXTURE, i % 4) | kPlain, input = reg(D3DSPR_INPUT, i % 2) | kPlain;
      const DWORD from = i ? reg(D3DSPR_TEMP, 1 - to) | kPlain : input;
      code.insert(code.end(), {D3DSIO_LRP, reg(D3DSPR_TEMP, to) | kColours, from | kComplement, texture, input});
      code.insert(code.end(),
                  {D3DSIO_MAD | D3DSI_COISSUE, reg(D3DSPR_TEMP, to) | kAlpha, from, input, texture | kComplement});
    }
    code.push_back(D3DSIO_END);
    host::D3dCommands all;
    all.Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kFormat})
        .Add(D3DDP2OP_SETVERTEXSHADERFUNC, D3DHAL_DP2VERTEXSHADER{0});
    all.Add(D3DDP2OP_SETSTREAMSOURCE, D3DHAL_DP2SETSTREAMSOURCE{0, kVertexBuffer, sizeof(Vertex)});
    for (DWORD i = 0; i < 4; ++i) all.Stage(i, D3DTSS_TEXTUREMAP, kTexture0);
    // The size is in bytes: the version, 8 tokens for textures, 8 pairs of 10 and the end make 90
    // tokens, or 360 bytes.
    all.Add(D3DDP2OP_CREATEPIXELSHADER, D3DHAL_DP2CREATEPIXELSHADER{kShader, DWORD(4 * code.size())}, code);
    all.Add(D3DDP2OP_SETPIXELSHADER, D3DHAL_DP2PIXELSHADER{kShader});
    all.Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1});
    // Deleting the shader at the end lets the next call create handle 7 anew from the same stream.
    all.Add(D3DDP2OP_SETPIXELSHADER, D3DHAL_DP2PIXELSHADER{0})
        .Add(D3DDP2OP_DELETEPIXELSHADER, D3DHAL_DP2PIXELSHADER{kShader});
    return all;
  }();
  if (draws_[0][0].IsEmpty()) MakeScene();
  Send(commands.Bytes().data(), commands.Bytes().size());
}

void DrawCalls::FillTexture() {
  // Built at the first call only. The source is not freed, because the stream goes on naming its
  // handle.
  static const host::D3dCommands commands = [this] {
    static uint32_t pixels[256 * 256];
    constexpr DWORD kSource = 20;
    Surface& source = *new Surface;
    source.local.lpGbl = &source.global;
    source.local.lpSurfMore = &source.more;
    source.local.ddsCaps.dwCaps = DDSCAPS_TEXTURE | DDSCAPS_SYSTEMMEMORY;
    source.more.dwSurfaceHandle = kSource;
    source.global.wWidth = source.global.wHeight = 256;
    source.global.lPitch = 4 * 256;
    source.global.fpVidMem = reinterpret_cast<ULONG>(pixels);
    source.global.ddpfSurface = kPlain;
    DD_CREATESURFACEEXDATA announce = {0, &program_, &source.local, E_FAIL};
    DdCreateSurfaceEx(&announce);
    if (announce.ddRVal != DD_OK) abort();
    host::D3dCommands copy;
    copy.Add(D3DDP2OP_TEXBLT, D3DHAL_DP2TEXBLT{kTexture0, kSource, {0, 0}, {0, 0, 256, 256}, 0});
    return copy;
  }();
  if (draws_[0][0].IsEmpty()) MakeScene();
  Send(commands.Bytes().data(), commands.Bytes().size());
}

// The board shows the texture's pages, and takes back what was written there.
void DrawCalls::FillServices() {
  // The texture comes from MakeScene, so a call that draws, shades or fills has to come first.
  CSurface* texture = DdSurfaceOf(&textures_[0].local);
  const CDevLockGuard lock(texture->pdev);
  uint8_t* pixels = SurfaceGetAddress(texture, nullptr, 1, kViewAccessBoth);
  // The texture's 262144 bytes are 64 pages, and one byte written touches a page. volatile keeps
  // the compiler from dropping the writes.
  for (uint32_t page = 0; page < 256 * 256 * 4 / 4096; ++page) *const_cast<volatile uint8_t*>(pixels + 4096 * page) = 0;
  DevSurfaceUnmap(texture);
}

uint32_t DrawCalls::Words() const { return ring_->write - start_ + (frames_->write - framesStart_); }

void DrawCalls::Services(uint32_t kicks) {
  EngGetCurrentThreadId();
  while (kicks--) KernelStoreRegister(ring_->endRegister, ring_->RingEnd());
}

}  // namespace bench
