// Programs on both heads of a late board draw, change what they have drawn with, share it and give it back, in any
// order. Modes and devices change, processes end. What the windows show is foretold.
#include <random>
#include <span>

#include "host/engine/direct3d.h"
#include "host/engine/drawing.h"
#include "tests/client/desktop.h"
#include "tests/random.h"

using client::Program;
using host::GlCommands;

namespace {

// One vertex as it lies in memory: 4 floats of place, the colour, 2 floats of texture coordinates,
// 28 bytes in all. kInput describes the same fields in the same order, and kStride is the size of
// this struct, so a field that is added or moved here needs a matching change in kInput.
struct Corner { float x, y, z, w; uint32_t colour; float u, v; };
constexpr ClientVertexInput kInput =
    host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour | host::kGlCoordinates);
// A window is a grid of 6 by 4 cells, 24 in all, numbered row by row. With cells of 8 pixels it
// measures 48 by 32.
constexpr uint32_t kStride = sizeof(Corner), kAcross = 6, kDown = 4, kCells = kAcross * kDown;
constexpr LONG kCell = 8;
constexpr LONG kWide = kAcross * kCell, kHigh = kDown * kCell;

using Random = std::minstd_rand;
// The widest entry of kModes has 160 pixels, so the desktops of the two heads never meet. What
// lies between them belongs to neither.
constexpr LONG kSecondHead = 200;  // where its desktop begins
SURFOBJ WholeDesktop() {
  SURFOBJ both = {};
  both.sizlBitmap = {2 * kSecondHead, 200};
  return both;
}
// That any desktop has.
uint32_t SomeColour(Random& random) {
  // Picks 5, 6 and 5 bits and widens each part to 8 by repeating its upper bits: red 17 becomes 17
  // << 3 | 17 >> 2 = 140, and 140 >> 3 is 17 again. So a colour passes through a 16-bit mode
  // without rounding, and the tests can compare for equality.
  const uint32_t red = random() & 31, green = random() & 63, blue = random() & 31;
  return (red << 3 | red >> 2) << 16 | (green << 2 | green >> 4) << 8 | (blue << 3 | blue >> 2);
}
// Takes 0xRRGGBB to the value that a pixel of the screen holds. At 32 bits it stays as it is,
// otherwise it is packed as 5-6-5: 0xFF0000 >> 8 & 0xF800 gives 0xF800.
uint32_t InBits(uint32_t colour, uint32_t bits) {
  return bits == 32 ? colour : (colour >> 8 & 0xF800) | (colour >> 5 & 0x7E0) | (colour >> 3 & 0x1F);
}
// What a texture is expected to be: one colour all over. Players that share a texture hold the
// same Texels, so that a change by one is at once expected by the others. The identity comes from
// the reply to its creation and is what another program passes to share it.
struct Texels { uint32_t width, height, colour, identity; };

// A program together with a model of what it has drawn. Each step sends something through the
// driver and at the same moment notes in back, front, kept_ or a Texels which colour has to
// result. ReadBack compares back with real pixels, and the fixture compares front with the screen.
class Player : public Program {
 public:
  // The device has to be known before FollowWindow, and the client created before Begin, which
  // makes resources and contexts and draws the first black picture. The window's size is fixed
  // here; its place is given in coordinates of the desktop that spans both heads.
  Player(Session& session, host::Display& display, uint32_t head, POINTL place, Random& random)
      : Program(session, WholeDesktop(), {place.x, place.y, place.x + kWide, place.y + kHigh}),
        place(place), session_(session), random_(random) {
    this->head = head;
    device = &display;
    user_ = static_cast<uint8_t*>(process.Allocate(kUserBytes));
    EXPECT_TRUE(FollowWindow());
    EXPECT_EQ(Create(), 0u);
    Begin();
  }

  // Now and then everything that the driver asks for is refused in turn, until it has all.
  ULONG Escape(ULONG code, ULONG inputBytes, void* input, ULONG outputBytes, void* output) override {
    const uint32_t function = code == kEscapeClient ? *static_cast<uint32_t*>(input) : 0;
    // Commands that still wait have to reach the engine before any other request, or a texture
    // could be dropped or a cell presented before the drawing that the model has already counted.
    // An execute request is left out, since that is how the waiting commands themselves travel.
    if (function != ClientExecute::kNumber) Flush();
    // Attaching goes through this each time once refuses is set, other requests one time in eight.
    // Destroying the client is left out, and so is an escape that carries no client function.
    if (refuses && (random_() % 8 == 0 || function == ClientAttach::kNumber) && function &&
        function != ClientDestroy::kNumber) {
      for (const bool ofMiniport : {false, true})
        for (uint32_t k = 1;; ++k) {
          if (ofMiniport) session_.miniport.RefuseRequest(k);
          else host::RefuseAllocation(k);
          // A failed attempt may leave its status in the output. The bytes are kept here and put
          // back before the next attempt, so that each one starts with what the caller had passed.
          const std::vector<uint8_t> before(static_cast<uint8_t*>(output), static_cast<uint8_t*>(output) + outputBytes);
          const ULONG result = Program::Escape(code, inputBytes, input, outputBytes, output);
          const bool wasRefused = ofMiniport ? session_.miniport.HasRefused() : host::AllocationsAsked() >= k;
          session_.miniport.RefuseRequest(0);
          host::RefuseAllocation(0);
          const uint32_t status = function ? *static_cast<uint32_t*>(output) : 0;
          if (result == 1 && !status) return result;
          // A failure has to come from the refusal, or be one of the two answers that callers deal
          // with themselves: Begin takes a refused resource for one that is already there, and
          // DrawBuffer tries another kind of buffer.
          EXPECT_TRUE(wasRefused || status == kClientResourceRefused || status == kClientBufferRefused)
              << function << ": " << status;
          // The call never got as far as its k-th demand, so the failure is its true answer and a
          // higher k would change nothing.
          if (!wasRefused) return result;
          std::copy(before.begin(), before.end(), static_cast<uint8_t*>(output));
        }
    }
    return Program::Escape(code, inputBytes, input, outputBytes, output);
  }

  // Does one random thing and returns its name for the log, or an empty string where nothing could
  // be done, such as drawing with a slot that holds nothing. The cell, colour and context are
  // drawn before the choice, whether or not the chosen step uses them. Things that are drawn with
  // have several cases, so that they come up more often than making or dropping them.
  const char* Step(std::span<std::unique_ptr<Player>> all) {
    // Contexts run from 0 to 3: context / 2 is the engine's context and context % 2 the one of
    // Direct3D's within it. Number 3 is thus the second of the second.
    const uint32_t cell = random_() % kCells, colour = SomeColour(random_), context = random_() % 4;
    switch (random_() % 30) {
      case 0: return Show(), "present";
      case 1: return ShowPart(), "present a part";
      case 2:
        return SendTo(context, GlCommands().Clear(D3DCLEAR_TARGET, colour, AreaOf(cell))), Drawn(cell, colour, "clear");
      case 3: return DrawVertices(context, cell, colour);
      case 4: return MakeTexture(colour, all);
      case 5: case 6: return ChangeTexture(context, colour);
      case 7: case 8: case 9: return DrawTexture(context, cell);
      case 10: return DropTexture();
      case 11: return MakeStream(cell, colour);
      case 12: return ChangeStream(context, cell, colour);
      case 13: case 14: return DrawStream(context);
      case 15: return DropStream();
      case 16: case 17: case 18: return DrawBuffer(context, cell, colour);
      case 19: return DropBuffer();
      case 20: return DrawList(context, cell, colour);
      case 21: return CopyIn(context, cell, colour);
      case 22: return DrawElsewhere(context, cell, colour);
      case 23: return ReadBack(cell), "read";
      case 24: case 25: return DrawOwnCommands(context, cell, colour);
      case 26: return DrawIndices(context, cell, colour);
      case 27: return DrawKept(context, cell, colour);
      case 28: return ShowKept(cell);
      default: return OpenContext(context);
    }
  }

  void Flush() {
    if (waiting_.Words().empty()) return;
    // Emptied before it is sent, so that a flush which happens during the sending finds nothing
    // and cannot send the same commands twice. The engine's contexts are numbered from 1,
    // waitingFor_ from 0.
    const GlCommands commands = std::exchange(waiting_, {});
    EXPECT_EQ(Send(commands, 1 + waitingFor_), 0u);
  }

  // After a change of the mode. Streams, and textures that were to be made again, are there.
  void Return(host::Display& display) {
    device = &display;
    ASSERT_TRUE(FollowWindow());
    const uint32_t before = client;
    // Attaches the same client to the device that is shown now. The model of the streams is left
    // alone here, as they have to survive; the contexts and the picture are made anew in Begin.
    ASSERT_EQ(Ask(ClientAttach()), 0u) << before;
    for (uint32_t i = 0; i < kThings; ++i) {
      // A texture made with a word of 0 is lost with the mode. Its slot is simply forgotten, and
      // MakeTexture uses the number again without destroying it first.
      if (!isKept_[i]) textures_[i] = nullptr;
      // Buffers, unlike those textures, are given back explicitly before their numbers are free.
      // Clearing the entry also forgets its fence, which belonged to a context that Begin is about
      // to replace.
      if (buffers_[i].kind) Destroy(&ClientDestroyBuffer::buffer, kBuffer + i);
      buffers_[i] = {};
    }
    // Its pixels have been kept.
    if (hasKept_) MakeKept();
    Begin();
  }
  // While its device is disabled.
  void Rest() {
    // Gives back up to three streams or buffers. Nothing is drawn here, since the device is off;
    // only requests that need no picture are made.
    for (uint32_t i = random_() % 4; i; --i) random_() % 2 ? DropStream() : DropBuffer();
  }

  void Show() {
    EXPECT_EQ(Present(kWide, kHigh), 0u);
    // A present leaves the back buffer as it was, so front becomes a copy and back goes on being
    // expected.
    std::copy_n(back, kCells, front);
  }

  // Turns a cell of the window into coordinates of its head's own surface. For the window at 265,
  // 44 on the second head, cell 7 is {8, 8, 16, 16} in the window and {73, 52, 81, 60} on the
  // head, because 265 - 200 = 65.
  RECTL AreaOnHead(uint32_t cell) const {
    const RECTL r = AreaOf(cell);
    const LONG x = place.x - LONG(head) * kSecondHead, y = place.y;
    return {r.left + x, r.top + y, r.right + x, r.bottom + y};
  }

  bool refuses = false;
  // The colours that the cells of the back buffer and of the window on the screen must have, as
  // 0xRRGGBB. Waiting commands may have changed back already, but front changes only along with
  // requests that go out at once, so the screen can be checked while commands wait.
  uint32_t back[kCells] = {}, front[kCells] = {};
  const POINTL place;

 private:
  // Numbers of the things that a program makes, ten apart, so that adding a slot below kThings
  // never runs into the next sort. The largest use of the user memory is a stream of at most 4 *
  // 28 + 8999 = 9111 bytes, which fits into kUserBytes.
  static constexpr uint32_t kThings = 3, kTexture = 10, kStream = 20, kBuffer = 30, kOwn = 40, kList = 50, kOther = 60,
                            kKept = 61, kUserBytes = 16384, kR5G6B5 = 23;
  static constexpr uint32_t kKeys[] = {5, 6};
  // A stream holds one quad, whose vertices already carry their place. Drawing it therefore fills
  // the cell noted here and not the one that the step has picked.
  struct Stream { bool isThere = false; uint32_t cell = 0, colour = 0; };
  // A kind of 0 means that the slot is free. The fence is the number that the board writes once it
  // has done with the buffer's contents, 0 if there is nothing to wait for, and context tells in
  // whose slot it will appear.
  struct Buffer { uint32_t kind = 0, choice = 0, address = 0, deviceAddress = 0, fence = 0, context = 0; };
  // The slot is where fences arrive. The texture and stream are the index of what was last bound
  // plus 1; 0 means that it has to be bound before the next draw.
  struct Context { const volatile uint32_t* slot = nullptr; uint32_t slotDeviceAddress = 0, texture = 0, stream = 0; };

  // Swaps red and blue and makes the colour opaque, for the byte order that vertices use: 0x123456
  // becomes 0xFF563412.
  static uint32_t Turned(uint32_t colour) {
    return 0xFF000000 | (colour & 0xFF00) | colour >> 16 | (colour & 255) << 16;
  }
  static std::array<Corner, 4> Quad(uint32_t cell, uint32_t colour) {
    std::array<Corner, 4> corners;
    const RECTL r = AreaOf(cell);
    for (uint32_t i = 0; i < 4; ++i) {
      // The corners go round the cell: upper left, upper right, lower right, lower left. For cell
      // 7 these are (8, 8), (16, 8), (16, 16) and (8, 16), with texture coordinates of 0 or 1 on
      // the same sides.
      const bool right = i == 1 || i == 2, down = i > 1;
      corners[i] = {float(right ? r.right : r.left),
                    float(down ? r.bottom : r.top),
                    0.5f,
                    1,
                    Turned(colour),
                    float(right),
                    float(down)};
    }
    return corners;
  }
  static RECTL AreaOf(uint32_t cell) {
    // Columns come from the remainder and rows from the quotient: cell 7 is in column 1 of row 1
    // and gives {8, 8, 16, 16}. The right and lower edges are not part of the cell.
    const LONG x = cell % kAcross * kCell, y = cell / kAcross * kCell;
    return {x, y, x + kCell, y + kCell};
  }

  const char* Drawn(uint32_t cell, uint32_t colour, const char* how) { return back[cell] = colour, how; }
  // Each of the two contexts has two of Direct3D's. Several things may go out together.
  void SendTo(uint32_t context, const GlCommands& commands) {
    // One batch goes to one of the engine's contexts. If the commands that wait are for the other
    // one, they leave first.
    if (context / 2 != waitingFor_) Flush();
    waitingFor_ = context / 2;
    uint32_t& selected = selected_[context / 2];
    // A packet that selects is added only when the Direct3D context changes, and selected_ is
    // updated in the same expression. It describes the state at the end of the queue, not what the
    // engine has already carried out.
    if (selected != context % 2) waiting_.Packet(kPacketSelectContext, 1, kKeys[selected = context % 2]);
    waiting_.Append(commands);
    // One time in three the commands stay and go out together with later ones. A caller that
    // depends on their having been sent must flush or make a request.
    if (random_() % 3) Flush();
  }
  template <class Request>
  void Destroy(uint32_t Request::*handle, uint32_t which) {
    Request request;
    request.*handle = which;
    EXPECT_EQ(Ask(request), 0u);
  }
  // Copies the data into the process's own memory and returns its address there. Each call without
  // an offset overwrites the one before, so two things that one request needs must lie at
  // different offsets, as in DrawList.
  template <class Data>
  uint32_t User(const Data& data, uint32_t offset = 0) {
    std::memcpy(user_ + offset, data.data(), data.size() * sizeof data[0]);
    return reinterpret_cast<uint32_t>(user_ + offset);
  }
  // Calls have read it.
  void Scribble() {
    // Commands that wait may still point into this memory, so they go first. After that its
    // contents are spoilt: whatever the engine were to read later than the call would show as
    // wrong pixels.
    Flush();
    std::memset(user_, random_() % 256, kUserBytes);
  }

  void Begin() {
    const CPdev* pdev = PdevOf(device->Pdev());
    struct {
      uint32_t resource, flags, format;
    } const buffers[] = {{client::kFront, kResourceFront, pdev->bitsPerPixel == 16 ? kR5G6B5 : client::kA8R8G8B8},
                         {client::kBack, kResourceBack, client::kA8R8G8B8},
                         {client::kDepth, kResourceDepth, client::kD24S8}};
    for (const auto& buffer : buffers) {
      // The front has the format of the mode, while the back is 32 bits deep in either one. That
      // is why ReadBack compares without converting and Wrong has to convert.
      const ClientResourceDescription wish = {.flags = buffer.flags,
                                              .word = uint32_t(random_() % 2),
                                              .kind = kResourcePlain,
                                              .format = buffer.format,
                                              .width = uint32_t(pdev->width),
                                              .height = uint32_t(pdev->height)};
      const uint32_t status = Make(buffer.resource, wish);
      if (!status) continue;
      // It has come back by itself. The program may want another one nevertheless.
      EXPECT_EQ(status, uint32_t{kClientResourceRefused});
      if (random_() % 2) continue;
      Destroy(&ClientDestroyResource::resource, buffer.resource);
      EXPECT_EQ(Make(buffer.resource, wish), 0u);
    }
    for (uint32_t i : {0, 2}) OpenContext(i);
    // New pixels are undefined, so the window is cleared and shown before anything is compared.
    // From here on back and front are known in full.
    SendTo(0, GlCommands().Clear(D3DCLEAR_TARGET, 0, {0, 0, kWide, kHigh}));
    std::fill_n(back, kCells, 0);
    Show();
  }
  // Makes one of the engine's contexts with both of Direct3D's inside it, whichever of the pair
  // was asked for: contexts 2 and 3 both lead to number 2. One that is already there is destroyed
  // first or simply created over.
  const char* OpenContext(uint32_t context) {
    const uint32_t first = context & 2;
    ClientCreateContext request;
    request.context = 1 + context / 2;
    if (contexts_[first].slot && random_() % 2) Destroy(&ClientDestroyContext::context, request.context);
    request.window = Window();
    request.target = client::kBack;
    request.depth = client::kDepth;
    std::copy_n(kKeys, 2, request.keys);
    ClientCreateContextReply reply = {};
    EXPECT_EQ(Ask(request, &reply), 0u);
    // A new context starts with the first key selected, so SendTo has to forget the earlier
    // choice.
    selected_[context / 2] = 0;
    // The fences of the old context would never arrive in the new slot. Unless they are cleared,
    // Await would wait for them until it fails.
    for (Buffer& buffer : buffers_)
      if (buffer.context / 2 == context / 2) buffer.fence = 0;
    for (const uint32_t each : {first, first + 1}) {
      // The two fields left out become 0, so that the first draw in the new context binds its
      // texture or stream again.
      contexts_[each] = {reinterpret_cast<const volatile uint32_t*>(reply.slot), reply.slotDeviceAddress};
      // The state that all drawing here relies on: into the back buffer, no culling, no depth
      // test, vertices like Corner, and the colour taken from the vertex. A step that changes any
      // of it has to put it back in the same commands.
      SendTo(each, GlCommands()
                       .Drawables(client::kBack, client::kDepth)
                       .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                       .Render(D3DRS_ZENABLE, 0)
                       .Packet(kPacketVertexInput, 1, kInput)
                       .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
                       .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE));
    }
    return "context";
  }

  // Copies one cell between two resources at equal size. The areas are relative to the window,
  // also where the destination is the front, and the caller updates the model.
  void CopyCell(uint32_t source, uint32_t from, uint32_t destination, uint32_t to) {
    ClientPresent request;
    request.flags = kPresentPlain;
    request.window = Window();
    request.source = source;
    request.destination = destination;
    const RECTL a = AreaOf(from), b = AreaOf(to);
    request.from = {a.left, a.top, 0, a.right, a.bottom, 1};
    request.to = {b.left, b.top, 0, b.right, b.bottom, 1};
    EXPECT_EQ(Ask(request), 0u);
  }
  void ShowPart() {
    const uint32_t from = random_() % kCells, to = random_() % kCells;
    CopyCell(client::kBack, from, client::kFront, to);
    front[to] = back[from];
  }

  const char* DrawVertices(uint32_t context, uint32_t cell, uint32_t colour) {
    const auto corners = Quad(cell, colour);
    SendTo(context, GlCommands().Vertices(host::kGlQuads, kInput, corners.data(), 4));
    return Drawn(cell, colour, "vertices");
  }

  // ---- Textures

  const char* MakeTexture(uint32_t colour, std::span<std::unique_ptr<Player>> all) {
    const uint32_t i = random_() % kThings;
    if (textures_[i]) return "";
    ClientCreateResource request;
    request.resource = kTexture + i;
    // Sides are powers of two from 2 to 32, so the pixels take at most 32 * 32 * 4 = 4096 bytes.
    // That is also the smallest size of a buffer, and FillTexture depends on it.
    request.description = {.kind = kResourceTexture,
                           .format = client::kA8R8G8B8,
                           .width = 1u << (1 + random_() % 5),
                           .height = 1u << (1 + random_() % 5)};
    // Another program's.
    if (Player& other = *all[random_() % all.size()]; &other != this && other.head == head && random_() % 2) {
      const auto& texture = other.textures_[random_() % kThings];
      if (texture) {
        request.identity = texture->identity;
        request.description.width = texture->width;
        request.description.height = texture->height;
        textures_[i] = texture;
      }
    }
    // A word other than 0 asks for the texture to be made again after a change of the mode. Return
    // goes by isKept_ to tell which ones it may still expect.
    isKept_[i] = random_() % 2;
    request.description.word = isKept_[i] ? 1 + random_() % 100 : 0;
    if (!request.identity && random_() % 3 == 0) request.description.flags |= kResourceAsNonLocal;
    ClientCreateResourceReply reply = {};
    uint32_t status = Ask(request, &reply);
    if (status && request.description.flags) {  // there is no such memory
      request.description.flags = 0;
      status = Ask(request, &reply);
    }
    EXPECT_EQ(status, 0u);
    // A shared texture is not filled: it must already show the colour that the other program has
    // given it.
    if (request.identity) return "share a texture";
    textures_[i] =
        std::make_shared<Texels>(Texels{request.description.width, request.description.height, 0, reply.identity});
    FillTexture(random_() % 4, i, colour);
    return "texture";
  }
  // Gives the whole texture one colour in one of three ways: written through a lock, uploaded from
  // a buffer that the engine gave out, or uploaded from the program's own memory. The last one
  // also serves where the chosen slot has no suitable buffer.
  void FillTexture(uint32_t context, uint32_t i, uint32_t colour) {
    Texels& texture = *textures_[i];
    const std::vector<uint32_t> pixels(texture.width * texture.height, 0xFF000000 | colour);
    texture.colour = colour;
    ClientTextureUpload upload = {};
    upload.destination = kTexture + i;
    upload.box = {0, 0, 0, LONG(texture.width), LONG(texture.height), 1};
    const uint32_t b = random_() % kThings;
    Buffer& buffer = buffers_[b];
    const uint32_t how = random_() % 3;
    if (how == 0) {
      ClientLockResource lock;
      lock.resource = kTexture + i;
      ClientLockReply reply = {};
      ASSERT_EQ(Ask(lock, &reply), 0u);
      for (uint32_t y = 0; y < texture.height; ++y)
        for (uint32_t x = 0; x < texture.width; ++x)
          reinterpret_cast<uint32_t*>(reply.address + y * reply.pitch)[x] = pixels[0];
      Destroy(&ClientUnlockResource::resource, kTexture + i);
    } else if (how == 1 && buffer.kind && buffer.kind != kBufferOfClient) {
      // An earlier draw may still be reading from this buffer, so its fence has to pass before the
      // memory is written.
      Await(&buffer);
      std::memcpy(reinterpret_cast<void*>(buffer.address), pixels.data(), pixels.size() * 4);
      upload.buffer = kBuffer + b;
      upload.isClients = random_() % 2;
      // The source is named either by its address in the process or by its address for the device.
      // Buffers of choice 3 use the former in both cases.
      if (upload.isClients || buffer.choice == 3) upload.address = buffer.address;
      else upload.deviceAddress = buffer.deviceAddress;
      SendTo(context, GlCommands().Packet(kPacketUploads, 1, upload));
      Flush();
      // Spoilt as soon as the commands have been sent, without a fence: the upload has to have
      // taken its pixels by then.
      std::memset(reinterpret_cast<void*>(buffer.address), random_() % 256, 4096);
    } else {
      ClientCreateBuffer request;
      request.buffer = kOwn;
      request.kind = kBufferOfClient;
      request.size = pixels.size() * 4;
      request.address = User(pixels);
      ASSERT_EQ(Ask(request), 0u);
      upload.buffer = kOwn;
      upload.address = request.address;
      upload.isClients = 1;
      SendTo(context, GlCommands().Packet(kPacketUploads, 1, upload));
      Scribble();
      Destroy(&ClientDestroyBuffer::buffer, kOwn);
    }
  }
  const char* ChangeTexture(uint32_t context, uint32_t colour) {
    const uint32_t i = random_() % kThings, from = random_() % kThings;
    if (!textures_[i]) return "";
    // Compares the Texels, not the slots. This leaves out a copy onto itself, also where two slots
    // hold the same shared texture under different numbers.
    if (textures_[from] && textures_[from] != textures_[i] && random_() % 4 == 0) {
      ClientTextureUpload upload = {};
      upload.buffer = ~0u;
      upload.source = kTexture + from;
      upload.destination = kTexture + i;
      SendTo(context, GlCommands().Packet(kPacketUploads, 1, upload));
      textures_[i]->colour = textures_[from]->colour;
      return "copy a texture";
    }
    FillTexture(context, i, colour);
    return "change a texture";
  }
  const char* DrawTexture(uint32_t context, uint32_t cell) {
    const uint32_t i = random_() % kThings;
    if (!textures_[i]) return "";
    const auto corners = Quad(cell, ~0u);
    GlCommands commands;
    // Bound only if this context did not use it last. A change of the contents needs no new
    // binding, so an upload must be visible through the old one.
    if (contexts_[context].texture != i + 1) commands.Sampler(0, kSamplerTexture, kTexture + i);
    contexts_[context].texture = i + 1;
    // The vertices are white and the texture alone gives the colour. The last stage packet returns
    // to the vertex colour, which the other draws expect.
    SendTo(context, commands.Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE)
                        .Vertices(host::kGlQuads, kInput, corners.data(), 4)
                        .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE));
    return Drawn(cell, textures_[i]->colour, "draw a texture");
  }
  const char* DropTexture() {
    const uint32_t i = random_() % kThings;
    if (!textures_[i]) return "";
    // Gives up this program's own number. Others that share the texture keep their Texels and go
    // on drawing with it.
    Destroy(&ClientDestroyResource::resource, kTexture + i);
    textures_[i] = nullptr;
    // The number may soon stand for a new texture. Without this, DrawTexture would take the old
    // binding for the new one and leave out the packet.
    for (Context& context : contexts_)
      if (context.texture == i + 1) context.texture = 0;
    return "drop a texture";
  }

  // ---- Streams

  const char* MakeStream(uint32_t cell, uint32_t colour) {
    const uint32_t i = random_() % kThings;
    if (streams_[i].isThere) return "";
    ClientCreateStream request;
    request.stream = kStream + i;
    // The stream is up to 8999 bytes longer than its quad. The rest is whatever lies in the user
    // memory and is never drawn.
    request.size = 4 * kStride + random_() % 9000;
    request.address = User(Quad(cell, colour));
    EXPECT_EQ(Ask(request), 0u);
    Scribble();
    streams_[i] = {true, cell, colour};
    return "stream";
  }
  // Replaces the quad, by a packet among the commands or by requests of their own. A request
  // pushes out what waits, so draws that came before it still have the old corners.
  const char* ChangeStream(uint32_t context, uint32_t cell, uint32_t colour) {
    const uint32_t i = random_() % kThings;
    Stream& stream = streams_[i];
    if (!stream.isThere) return "";
    if (random_() % 2) {
      SendTo(context, GlCommands().Packet(kPacketUploadStream, 1, kStream + i, 4 * kStride, Quad(cell, colour)));
    } else {
      ClientUploadStream request;
      request.stream = kStream + i;
      const auto corners = Quad(cell, colour);
      // At once, or a corner at a time.
      const uint32_t parts = random_() % 2 ? 4 : 1;
      for (uint32_t k = 0; k < parts; ++k) {
        request.offset = k * kStride;
        request.size = 4 * kStride / parts;
        // The corners are copied again each time round, because Scribble has destroyed the
        // previous copy.
        request.address = User(corners) + request.offset;
        EXPECT_EQ(Ask(request), 0u);
        Scribble();
      }
    }
    stream = {true, cell, colour};
    return "change a stream";
  }
  const char* DrawStream(uint32_t context) {
    const uint32_t i = random_() % kThings;
    const Stream& stream = streams_[i];
    if (!stream.isThere) return "";
    GlCommands commands;
    if (contexts_[context].stream != i + 1) commands.Packet(kPacketStreams, 1, 0u, kStream + i, kStride, 0u);
    // The pair shares what is known of the vertex source, so a binding made through one context
    // makes the other bind again. context ^ 1 is the other of the pair: 2 and 3, or 0 and 1.
    contexts_[context ^ 1].stream = 0;
    contexts_[context].stream = i + 1;
    SendTo(context, commands.Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 0, 0, 0},
                                    ClientRange{0, 4, 0, 0}));
    return Drawn(stream.cell, stream.colour, "draw a stream");
  }
  const char* DropStream() {
    const uint32_t i = random_() % kThings;
    if (!streams_[i].isThere) return "";
    // Draws from the stream that still wait are sent ahead of this request, so the cells already
    // noted in the model keep their colour.
    Destroy(&ClientDestroyStream::stream, kStream + i);
    streams_[i] = {};
    for (Context& context : contexts_)
      if (context.stream == i + 1) context.stream = 0;
    return "drop a stream";
  }

  // ---- Buffers

  // Both of Direct3D's contexts know one buffer, or none.
  void BindBuffer(uint32_t context) { contexts_[context].stream = contexts_[context ^ 1].stream = 0; }

  void Await(Buffer* buffer) {
    if (!buffer->fence) return;
    // The command that writes the fence may itself still be waiting. Without this the loop would
    // wait for something that was never sent.
    Flush();
    const volatile uint32_t* slot = contexts_[buffer->context].slot;
    // The signed difference keeps the order right when the numbers wrap: a slot at 0xFFFFFFFF and
    // a fence of 1 give -2, so it goes on waiting. The count ends the loop if the fence does not
    // arrive, and the check below then fails.
    for (uint32_t k = 0; k < 10000 && int32_t(*slot - buffer->fence) < 0; ++k) session_.board.Wait();
    ASSERT_GE(int32_t(*slot - buffer->fence), 0);
    buffer->fence = 0;
  }
  // Draws from a buffer, which is made on the first use of its slot. The program writes the memory
  // directly, so the fence of the last draw must have passed before the next corners go in.
  const char* DrawBuffer(uint32_t context, uint32_t cell, uint32_t colour) {
    const uint32_t i = random_() % kThings;
    Buffer& buffer = buffers_[i];
    if (!buffer.kind) {
      constexpr uint32_t kKinds[] = {kBufferInVideoMemory, kBufferInPages, kBufferOfClient};
      ClientCreateBuffer request;
      request.buffer = kBuffer + i;
      request.kind = kKinds[random_() % 3];
      request.size = 4096 + random_() % 4000;
      request.choice = 1 + random_() % 3;
      // A buffer of the client's lies in the user memory itself, so that every Scribble spoils it
      // too. Its draws keep no fence for that reason: Scribble at the end sends them and
      // overwrites the corners at once.
      request.address = request.kind == kBufferOfClient ? reinterpret_cast<uint32_t>(user_) : 0;
      ClientCreateBufferReply reply = {};
      uint32_t status = Ask(request, &reply);
      if (status == kClientBufferRefused && request.kind == kBufferInVideoMemory) {  // not all boards have such
        request.kind = kBufferInPages;
        status = Ask(request, &reply);
      }
      EXPECT_EQ(status, 0u);
      buffer = {request.kind, request.choice, reply.address, reply.deviceAddress, 0, 0};
    }
    Await(&buffer);
    // Somewhere in the buffer; other things lie around.
    const uint32_t first = random_() % 20, offset = random_() % 40 * 4;
    std::memset(reinterpret_cast<void*>(buffer.address), random_() % 256, 4096);
    const auto corners = Quad(cell, colour);
    std::memcpy(reinterpret_cast<void*>(buffer.address + offset + first * kStride), corners.data(), sizeof corners);
    const bool isSecond = buffer.choice == 2 || buffer.kind == kBufferOfClient;
    // Of the two pairs of vertex numbers one is meant, depending on the buffer. The other is 30 to
    // 34, beyond the last possible corner at 22, so that using the wrong pair would draw filling
    // bytes and be noticed.
    const ClientRange range = isSecond ? ClientRange{30, 34, first, first + 4} : ClientRange{first, first + 4, 30, 34};
    BindBuffer(context);
    ++fence_;
    SendTo(context, GlCommands().Packet(kPacketStreams, 1, 0u, kBuffer + i, kStride, ~0u)
        .Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 1, fence_, offset}, range));
    if (buffer.kind == kBufferOfClient) Scribble();
    else buffer.fence = fence_, buffer.context = context;
    return Drawn(cell, colour, "draw a buffer");
  }
  const char* DropBuffer() {
    const uint32_t i = random_() % kThings;
    if (!buffers_[i].kind) return "";
    // Does not wait for the fence. The board may still be drawing from the buffer, and the cells
    // noted before must come out right all the same.
    Destroy(&ClientDestroyBuffer::buffer, kBuffer + i);
    buffers_[i] = {};
    return "drop a buffer";
  }

  // Makes a list, draws it and destroys it at once. The call of the list may still wait after
  // SendTo, but the request that destroys it pushes it out first.
  const char* DrawList(uint32_t context, uint32_t cell, uint32_t colour) {
    ClientCreateList request;
    request.list = kList;
    request.records = 1;
    request.vertices = 4;
    request.stride = kStride;
    request.vertexAddress = User(Quad(cell, colour));
    // The vertices are at offset 0 and take 112 bytes, so the record at 4096 leaves them whole.
    request.recordAddress = User(std::array{ClientListPart{0, host::kGlQuads, 0, 4}}, 4096);
    EXPECT_EQ(Ask(request), 0u);
    Scribble();
    SendTo(context, GlCommands().Packet(kPacketLists, 1, kList, 0u));
    BindBuffer(context);
    Destroy(&ClientDestroyList::list, kList);
    return Drawn(cell, colour, "a list");
  }

  // Of a kind that the engine reads.
  Buffer* BufferWith(uint32_t cell, uint32_t colour, uint32_t at) {
    const uint32_t i = random_() % kThings;
    Buffer& buffer = buffers_[i];
    if (!buffer.kind || buffer.kind == kBufferOfClient) return nullptr;
    Await(&buffer);
    std::memset(reinterpret_cast<void*>(buffer.address), random_() % 256, 4096);
    const auto corners = Quad(cell, colour);
    std::memcpy(reinterpret_cast<void*>(buffer.address + at), corners.data(), sizeof corners);
    return &buffer;
  }
  // What the program has written for the engine itself.
  const char* DrawOwnCommands(uint32_t context, uint32_t cell, uint32_t colour) {
    // The commands begin at byte 1024 or later, while the corners end at 49 * 4 + 19 * 28 + 112 =
    // 840 at most. They end by 1820 + 28 = 1848, still within the smallest buffer.
    const uint32_t first = random_() % 20, at = 1024 + random_() % 200 * 4;
    const bool hasOffset = random_() % 2;
    const uint32_t offset = hasOffset ? random_() % 50 * 4 : 0;
    Buffer* buffer = BufferWith(cell, colour, offset + first * kStride);
    if (!buffer) return "";
    // The vertices are named by the first and by one past the last. The program raises the fence
    // itself here and gives the device address of the context's slot with it, so that Await can
    // later wait for this buffer as for any other.
    const uint32_t commands[] = {
        0xCF000001, first, first + 4, 2, 0x21212425, ++fence_, contexts_[context].slotDeviceAddress};
    std::memcpy(reinterpret_cast<void*>(buffer->address + at), commands, sizeof commands);
    const uint32_t start = buffer->deviceAddress + at, end = start + sizeof commands;
    BindBuffer(context);
    GlCommands draw;
    draw.Packet(kPacketStreams, 1, 0u, kBuffer + uint32_t(buffer - buffers_), kStride, ~0u);
    // The choice decides which half of the packet describes the commands. The vertex offset, where
    // there is one, stands beside them and matches the place where BufferWith has put the corners.
    const bool isFirst = buffer->choice == 1;
    if (hasOffset)
      draw.Packet(kPacketOffsetRanges, 1,
                  isFirst ? ClientOffsetRange{host::kGlQuads, start, end | 1, offset, 0, 0, 7, 0}
                          : ClientOffsetRange{host::kGlQuads, 0, 0, 7, start, end | 1, offset, 0});
    else
      draw.Packet(kPacketBufferRanges, 1, isFirst ? ClientBufferRange{host::kGlQuads, start, end, 0, 0, 0}
                                                  : ClientBufferRange{host::kGlQuads, 0, 0, start, end, 0});
    SendTo(context, draw);
    buffer->fence = fence_, buffer->context = context;
    return Drawn(cell, colour, "own commands");
  }
  const char* DrawIndices(uint32_t context, uint32_t cell, uint32_t colour) {
    const uint32_t first = random_() % 20, at = 1024 + random_() % 200 * 4;
    Buffer* buffer = BufferWith(cell, colour, first * kStride);
    if (!buffer) return "";
    const bool isLong = random_() % 2;
    for (uint32_t k = 0; k < 4; ++k) {
      // Indices count from the start of the buffer: with first = 5 they are 5, 6, 7 and 8. Four of
      // them take 8 or 16 bytes, which gives the end address below.
      if (isLong) reinterpret_cast<uint32_t*>(buffer->address + at)[k] = first + k;
      else reinterpret_cast<uint16_t*>(buffer->address + at)[k] = first + k;
    }
    const uint32_t start = buffer->deviceAddress + at, end = start + (isLong ? 16 : 8);
    BindBuffer(context);
    SendTo(context, GlCommands()
                        .Packet(kPacketStreams, 1, 0u, kBuffer + uint32_t(buffer - buffers_), kStride, ~0u)
                        .Packet(kPacketRangeDraws, 1,
                                ClientRangeDraw{isLong ? kRangeOfIndices32 : kRangeOfIndices16, 4, host::kGlQuads, 1,
                                                ++fence_, 0},
                                buffer->choice == 2 ? ClientRange{0, 0, start, end} : ClientRange{start, end, 0, 0}));
    buffer->fence = fence_, buffer->context = context;
    return Drawn(cell, colour, "indices");
  }

  // ---- A target of its own, whose pixels outlive the mode

  void MakeKept() {
    // 53 by 35 pixels, a little more than the window, so that its size and row length differ from
    // the window's. Return calls this again under the same number and then expects the old pixels.
    EXPECT_EQ(Make(kKept, {.flags = kResourceSaved,
                           .kind = kResourcePlain,
                           .format = client::kA8R8G8B8,
                           .width = kWide + 5,
                           .height = kHigh + 3}),
              0u);
  }
  const char* DrawKept(uint32_t context, uint32_t cell, uint32_t colour) {
    GlCommands draw;
    // Made on first use, or again after ShowKept has dropped it. The clear goes ahead of the quad
    // in the same commands, since all 24 cells are expected to be known.
    if (!hasKept_) {
      MakeKept();
      hasKept_ = true;
      std::fill_n(kept_, kCells, 0);
      draw.Drawables(kKept, 0).Clear(D3DCLEAR_TARGET, 0, {0, 0, kWide, kHigh});
    }
    const auto corners = Quad(cell, colour);
    // Draws into the kept target and turns back to the window's buffers before the commands end.
    // Only kept_ changes; the window shows nothing of it until ShowKept copies a cell.
    SendTo(context, draw.Drawables(kKept, 0)
                        .Vertices(host::kGlQuads, kInput, corners.data(), 4)
                        .Drawables(client::kBack, client::kDepth));
    kept_[cell] = colour;
    return "draw behind";
  }
  const char* ShowKept(uint32_t to) {
    const uint32_t from = random_() % kCells;
    if (!hasKept_) return "";
    const bool isSeen = random_() % 2;
    CopyCell(kKept, from, isSeen ? client::kFront : client::kBack, to);
    (isSeen ? front : back)[to] = kept_[from];
    if (random_() % 8 == 0) {
      Destroy(&ClientDestroyResource::resource, kKept);
      hasKept_ = false;
    }
    return "show what is behind";
  }

  // ---- Pixels

  const char* CopyIn(uint32_t context, uint32_t cell, uint32_t colour) {
    ClientCopyPixels request;
    request.copy.resource = client::kBack;
    request.copy.area = AreaOnHead(cell);
    request.copy.address = User(std::vector<uint32_t>(kCell * 11, 0xFF000000 | colour));
    request.copy.order = kPixelsBgra;
    request.copy.bitmap = {0, 0, 11, kCell};
    request.copy.rowLength = 11;
    request.copy.sizeCode = 2;
    request.copy.isUpload = 1;
    if (random_() % 2) EXPECT_EQ(Ask(request), 0u);
    else SendTo(context, GlCommands().Packet(kPacketCopyPixels, 1, request.copy));
    Scribble();
    return Drawn(cell, colour, "copy in");
  }
  void ReadBack(uint32_t cell) {
    ClientReadPixels request;
    const RECTL r = AreaOnHead(cell);
    request.resource = client::kBack;
    request.left = r.left, request.top = r.top, request.right = r.right, request.bottom = r.bottom;
    // Rows follow one another without a gap, 32 bytes each, so the 64 pixels can be compared in
    // one run. The upper byte is masked off because the model knows nothing of alpha.
    request.pitch = kCell * 4;
    request.rowStep = 1;
    request.address = reinterpret_cast<uint32_t>(user_);
    EXPECT_EQ(Ask(request), 0u);
    for (LONG k = 0; k < kCell * kCell; ++k)
      ASSERT_EQ(reinterpret_cast<uint32_t*>(user_)[k] & 0xFFFFFF, back[cell]) << k;
  }
  const char* DrawElsewhere(uint32_t context, uint32_t cell, uint32_t colour) {
    // From 8 to 57 pixels a side, so that cell 0, where the quad goes, fits into the smallest.
    EXPECT_EQ(Make(kOther, {.kind = kResourcePlain,
                            .format = client::kA8R8G8B8,
                            .width = 8 + random_() % 50,
                            .height = 8 + random_() % 50}),
              0u);
    const auto corners = Quad(0, colour);
    SendTo(context, GlCommands().Drawables(kOther, 0).Vertices(host::kGlQuads, kInput, corners.data(), 4));
    const bool isSeen = random_() % 2;
    CopyCell(kOther, 0, isSeen ? client::kFront : client::kBack, cell);
    // Comes after the copy and must not change what was copied. The target is then destroyed while
    // the context still draws into it, and only the commands after that return to the window's
    // buffers.
    if (random_() % 2) SendTo(context, GlCommands().Clear(D3DCLEAR_TARGET, random_(), {0, 0, 50, 50}));
    Destroy(&ClientDestroyResource::resource, kOther);
    SendTo(context, GlCommands().Drawables(client::kBack, client::kDepth));
    (isSeen ? front : back)[cell] = colour;
    return "another target";
  }

  Session& session_;
  Random& random_;
  uint8_t* user_;
  // Rises for every draw that carries a fence, in all four contexts alike. 0 is kept to mean that
  // there is none.
  uint32_t fence_ = 0;
  std::shared_ptr<Texels> textures_[kThings];
  bool isKept_[kThings] = {};
  Stream streams_[kThings];
  Buffer buffers_[kThings];
  Context contexts_[4];
  uint32_t selected_[2] = {}, waitingFor_ = 0;
  GlCommands waiting_;
  bool hasKept_ = false;
  uint32_t kept_[kCells] = {};
};

host::BoardProfile WithAllMemory(uint32_t heads) {
  host::BoardProfile profile = host::PlainProfile(heads);
  profile.miniport.capabilities |= kCapNonLocal | kCapNonLocalHeap;
  return profile;
}
constexpr host::DisplayMode kModes[] = {{120, 90, 60}, {160, 120, 60}};

class AnyClientPrograms : public client::Desktop,
                          public testing::WithParamInterface<host::BoardProfile (*)(uint32_t heads)> {
 protected:
  // The parameter makes the profile of a board with two heads. The modes are replaced, so that
  // ChangeModes can rely on those of kModes.
  AnyClientPrograms() : Desktop(120, 90, [](host::BoardProfile& profile) {
      profile = GetParam()(2);
      profile.miniport.modes = {std::begin(kModes), std::end(kModes)};
    }) {}

  void SetUp() override {
    Desktop::SetUp();
    ASSERT_TRUE(EnableDevice(1, {kSecondHead, 0}));
    for (uint32_t i = 0; i < std::size(players); ++i) Start(i);
    // Wrong expects the strip beside the windows to hold a known colour, so it is painted before
    // the first check.
    for (const uint32_t head : {0, 1}) Paint(head);
  }
  void TearDown() override {
    // Players and games point to displays, so they go first, and the displays of this fixture go
    // before the session that their driver belongs to.
    for (auto& player : players) player.reset();
    for (const uint32_t head : {0, 1}) games[head].reset(), next[head].reset(), old[head].reset();
    Desktop::TearDown();
  }

  host::Display& Shown(uint32_t head) { return next[head] ? *next[head] : *session.heads[head]; }
  void Start(uint32_t player) {
    const uint32_t head = kPlaces[player].x >= kSecondHead;
    players[player] = std::make_unique<Player>(session, Shown(head), head, kPlaces[player], random);
  }
  // An application that draws by Direct3D, and says only once how.
  static constexpr RECTL kPainted = {114, 2, 119, 88};
  struct Game {
    explicit Game(host::Display& display) : directDraw(display) {
      screen = directDraw.Create({.caps = DDSCAPS_PRIMARYSURFACE});
      target = directDraw.Create({.width = kPainted.right - kPainted.left,
                                  .height = kPainted.bottom - kPainted.top,
                                  .caps = DDSCAPS_OFFSCREENPLAIN | DDSCAPS_3DDEVICE});
      // Without both surfaces the context stays empty, and Paint reports that.
      if (!screen || !target) return;
      context.emplace(directDraw, *target);
      context->Send(host::D3dCommands()
                        .Viewport(0, 0, 100, 100)
                        .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                        .Render(D3DRS_ZENABLE, 0)
                        .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
                        .Stage(0, D3DTSS_COLORARG1, D3DTA_DIFFUSE)
                        .Add(D3DDP2OP_SETVERTEXSHADERDECL, D3DHAL_DP2VERTEXSHADER{kFormat}));
    }
    void Paint(uint32_t colour) {
      struct Place { float x, y, z, w; uint32_t colour; };
      // A triangle with sides of 200 covers the target of 5 by 86 pixels completely: its far
      // corner has 5 + 86 = 91, well below 200.
      const Place corners[] = {{0, 0, 0, 1, colour}, {200, 0, 0, 1, colour}, {0, 200, 0, 1, colour}};
      ASSERT_TRUE(context && context->IsOpen());
      ASSERT_EQ(context->Send(host::D3dCommands()
                                  .Add(D3DDP2OP_SETSTREAMSOURCEUM, D3DHAL_DP2SETSTREAMSOURCEUM{0, sizeof corners[0]})
                                  .Add(D3DDP2OP_DRAWPRIMITIVE, D3DHAL_DP2DRAWPRIMITIVE{D3DPT_TRIANGLELIST, 0, 1}),
                              {.data = corners, .bytes = sizeof corners, .count = 3, .format = kFormat}),
                DD_OK);
      ASSERT_EQ(screen->Blt(kPainted, *target, {0, 0, kPainted.right - kPainted.left, kPainted.bottom - kPainted.top}),
                DD_OK);
    }
    static constexpr DWORD kFormat = D3DFVF_XYZRHW | D3DFVF_DIFFUSE;
    host::DirectDraw directDraw;
    std::shared_ptr<host::DrawSurface> screen, target;
    std::optional<host::D3dContext> context;
  };
  // As an application that knows nothing of them.
  void Fill(uint32_t head, const RECTL& area, uint32_t colour) {
    host::Brush brush(host::MakeRgb(colour >> 16, colour >> 8 & 255, colour & 255));
    ASSERT_TRUE(host::Canvas(*Shown(head).Surface()).Fill(area, brush));
  }
  // Colours the strip, one time in three by plain drawing, otherwise through a Direct3D
  // application that is made when first needed. It keeps its state between calls while other
  // programs use the board.
  void Paint(uint32_t head) {
    painted[head] = SomeColour(random);
    if (random() % 3 == 0) return Fill(head, kPainted, painted[head]);
    if (!games[head]) games[head].emplace(Shown(head));
    games[head]->Paint(painted[head]);
  }
  std::string Wrong(uint32_t head) {
    const CPdev* pdev = PdevOf(Shown(head).Pdev());
    const uint32_t bits = pdev->bitsPerPixel;
    Parts expected = {{kPainted, InBits(painted[head], bits)}};
    // Adds the 24 cells of each player on this head, converted to the depth of its mode. For a
    // player on the other head the loop ends at once. An empty answer means that the screen
    // agrees.
    for (const auto& player : players)
      for (uint32_t i = 0; i < kCells && player->head == head; ++i)
        expected.push_back({player->AreaOnHead(i), InBits(player->front[i], bits)});
    return DifferenceOn(pdev, expected);
  }
  // Another program has one head's screen for a while, or both. Some processes end meanwhile.
  void ChangeModes() {
    // A set of bits, 1 to 3: the first head, the second, or both.
    const uint32_t heads = 1 + random() % 3;
    const auto isMeant = [heads](uint32_t head) { return heads >> head & 1; };
    // Nothing may wait across the change, since the commands refer to contexts and resources of
    // the mode that ends.
    for (auto& player : players) player->Flush();
    for (uint32_t head = 0; head < 2; ++head) {
      if (!isMeant(head)) continue;
      games[head].reset();
      ASSERT_TRUE(Shown(head).AssertMode(false));
    }
    // Only with both heads off is no one using the board's memory, so only then can it all be
    // overwritten. What has to survive must have been saved elsewhere by then.
    if (heads == 3) session.board.Overwrite();
    for (auto& player : players) {
      if (!isMeant(player->head)) continue;
      if (random() % 4) player->Rest();
      else player.reset();
    }
    for (uint32_t head = 0; head < 2; ++head) {
      if (!isMeant(head)) continue;
      if (random() % 2) {  // by way of another device
        // The device shown so far is kept disabled beside the new one, or dropped below. It is
        // null if the session's own was shown.
        old[head] = std::move(next[head]);
        next[head] = std::make_unique<host::Display>(*session.driver, session.miniport.Device(head));
        const host::DisplayMode mode = kModes[random() % std::size(kModes)];
        ASSERT_TRUE(next[head]->Enable(
            host::Mode(mode.width, mode.height, random() % 3 ? 32 : 16, 60, {LONG(head) * kSecondHead, 0})));
        if (random() % 2) old[head].reset();
      } else {
        // Returns to the earlier device half the time if there is one, and otherwise turns the
        // same one on again.
        if (old[head] && random() % 2) std::swap(old[head], next[head]);
        ASSERT_TRUE(Shown(head).AssertMode(true));
      }
      // Blackens more than the largest mode, windows included. The players draw themselves again
      // only afterwards, below, or this would wipe out what they show.
      Fill(head, {0, 0, 200, 200}, 0);
      Paint(head);
    }
    // Programs that have ended are started anew and those on a changed head return. The others
    // must not have noticed anything.
    for (uint32_t i = 0; i < std::size(players); ++i) {
      if (!players[i]) Start(i);
      else if (isMeant(players[i]->head)) players[i]->Return(Shown(players[i]->head));
    }
  }

  // Two windows on each head that do not overlap, even in the smaller mode. The farthest right
  // ends at 265 - 200 + 48 = 113, just short of the painted strip at 114.
  static constexpr POINTL kPlaces[] = {{5, 3}, {60, 50}, {210, 7}, {265, 44}};
  // The fixture and all players draw from this one generator, so the same seed gives the same run.
  // An additional draw anywhere changes everything after it.
  Random random{1 + Given("SEED")};
  std::unique_ptr<Player> players[std::size(kPlaces)];
  std::unique_ptr<host::Display> next[2], old[2];  // in the place of the session's, and before those
  std::optional<Game> games[2];
  uint32_t painted[2] = {};
};
INSTANTIATE_TEST_SUITE_P(Boards, AnyClientPrograms, testing::Values(WithAllMemory,
                                                                host::EnginePagesProfile, host::LocalRingsProfile));

}  // namespace

TEST_P(AnyClientPrograms, SeeWhatTheyHaveDrawn) {
  const uint32_t steps = Given("CALLS", 1000);
  std::string done;
  for (uint32_t i = 0, which = 0; i < steps && !HasFailure(); ++i) {
    if (random() % 3) {
      // Whoever was at work sends what waits before another one goes on. Otherwise a change to a
      // shared texture could reach the engine after a draw that already counts on it.
      players[which]->Flush();
      which = random() % std::size(players);
    }
    Player& player = *players[which];
    // The first half runs with everything granted, the second with refusals, so a failure early on
    // has nothing to do with them.
    player.refuses = i > steps / 2;
    const char* what = "";
    if (random() % 50 == 0) {
      what = "ends";
      // Half of the programs destroy their client themselves, the others just end. The new one in
      // the same place starts with a cleared window.
      if (random() % 2) player.Ask(ClientDestroy());
      players[which].reset();
      Start(which);
    } else if (random() % 80 == 0) {
      what = "sees another mode";
      ChangeModes();
    } else {
      if (random() % 8 == 0) Paint(random() % 2);
      what = player.Step(players);
    }
    if (*what) done += std::to_string(which) + ' ' + what + '\n';
    // The screens are compared about once in forty steps, and after the last one in any case.
    if (random() % 40 && i + 1 < steps) continue;
    for (const uint32_t head : {0, 1}) EXPECT_EQ(Wrong(head), "") << head;
  }
  // The last 500 characters of the log are enough to see what led to the failure, since the loop
  // stops at the first one.
  if (HasFailure()) std::fputs(done.substr(done.size() > 500 ? done.size() - 500 : 0).c_str(), stderr);
}
