// The board is late. Programs change, destroy and reuse what they have drawn with as early as they may, and no picture
// suffers.
#include "tests/client/desktop.h"

using client::Program;
using host::GlCommands;

namespace {

// The member order has to agree with kInput, which tells the driver what a vertex holds: four
// floats of place, a colour of four bytes and two floats of coordinates. That makes 7 * 4 = 28
// bytes, the stride that the draws pass on.
struct Corner { float x, y, z, w; uint32_t colour; float u, v; };
constexpr ClientVertexInput kInput =
    host::GlInputOf(host::kGlPlace4 | host::kGlOnScreen | host::kGlColour | host::kGlCoordinates);
// 24 cells, eight in a row, give three rows, and with 10 pixels a side the picture is 80 by 30.
constexpr uint32_t kStride = sizeof(Corner), kCells = 24, kAcross = 8, kCell = 10;

// The picture consists of cells, each drawn by a call of its own.
class ClientLateDraws : public client::Desktop {
 protected:
  static constexpr uint32_t kStream = 1, kIndices = 2, kTexture = 5, kBuffer = 10, kList = 3, kSide = 8;

  ClientLateDraws() : Desktop(120, 60) {}
  // Leaves a program whose context 1 is ready to draw. The tests don't set the drawables, the
  // render states or the vertex input of that context again, so what is sent here has to hold for
  // their draws.
  void SetUp() override {
    Desktop::SetUp();
    // The window becomes {20, 10, 100, 40}. Wrong() and the pixel copies add the same 20 and 10 to
    // get from a cell to its place on the desktop.
    program.emplace(session, RECTL{20, 10, 20 + kAcross * kCell, 10 + kCells / kAcross * kCell});
    program->Open(width, height);
    ClientCreateContextReply reply = {};
    ASSERT_EQ(program->MakeContext(1, &reply), 0u);
    // Volatile, because the number of a finished draw turns up here without the test writing it.
    slot = reinterpret_cast<const volatile uint32_t*>(reply.slot);
    const GlCommands start = GlCommands()
                                 .Drawables(client::kBack, client::kDepth)
                                 .Render(D3DRS_CULLMODE, D3DCULL_NONE)
                                 .Render(D3DRS_ZENABLE, 0)
                                 .Packet(kPacketVertexInput, 1, kInput)
                                 .Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 100});
    ASSERT_EQ(program->Send(start), 0u);
  }
  // The program works on the desktop's session, so it has to end first.
  void TearDown() override {
    program.reset();
    Desktop::TearDown();
  }

  // For cells 0 to 23 no channel overflows into the next: cell 23 has 0x30 + 23 * 9 = 0xFF as its
  // blue, and 0xC893FF altogether. The colours differ from cell to cell, so a draw that got
  // another cell's data shows.
  static uint32_t Colour(uint32_t cell) { return 0x102030 + cell * 0x080509; }
  // Swaps red and blue of Colour() and makes it opaque, since the vertices keep their colour in
  // the other order: cell 0 goes from 0x102030 to 0xFF302010.
  static uint32_t Bytes(uint32_t cell) {  // red first
    const uint32_t colour = Colour(cell);
    return 0xFF000000 | (colour & 0xFF00) | colour >> 16 | (colour & 255) << 16;
  }
  static std::array<Corner, 4> Quad(uint32_t cell, uint32_t bytes) {
    std::array<Corner, 4> corners;
    // Places count from the window's corner. The division and the remainder are taken in whole
    // numbers before they become floats: cell 9 is at 9 % 8 * 10 = 10 and 9 / 8 * 10 = 10.
    const float x = cell % kAcross * kCell, y = cell / kAcross * kCell;
    for (uint32_t i = 0; i < 4; ++i) {
      // The corners go round the cell, as a quad needs them: left top, right top, right bottom,
      // left bottom.
      const float right = i == 1 || i == 2, down = i > 1;
      corners[i] = {x + right * kCell, y + down * kCell, 0.5f, 1, bytes, right, down};
    }
    return corners;
  }
  // Presents the picture and compares the desktop with what the cells should show in the end. The
  // tests call it after their last change, so a draw that has taken later data leaves its cell
  // empty or in a wrong colour.
  std::string Wrong() {
    EXPECT_EQ(program->Present(kAcross * kCell, kCells / kAcross * kCell), 0u);
    std::vector<std::pair<RECTL, uint32_t>> expected;
    for (uint32_t i = 0; i < kCells; ++i) {
      // Cell 9 is expected at {30, 20, 40, 30} on the desktop.
      const LONG x = 20 + i % kAcross * kCell, y = 10 + i / kAcross * kCell;
      expected.push_back({{x, y, x + LONG(kCell), y + LONG(kCell)}, Colour(i)});
    }
    return Difference(expected);
  }

  // Puts the data at the start of the one block that the test has, over what the call before left
  // there. A driver that still reads the memory after its call has returned thus finds the next
  // cell's data. The data must fit into 65536 bytes, and the address into 32 bits.
  template <class Data>
  uint32_t Copy(const Data& data) {
    std::memcpy(memory(), data.data(), data.size() * sizeof data[0]);
    return reinterpret_cast<uint32_t>(memory());
  }
  void* memory() {
    // Allocated in the program's own process at the first use, and the same block from then on, so
    // SetUp() must have made the program.
    if (!memory_) memory_ = program->process.Allocate(65536);
    return memory_;
  }
  // Sends a request that needs one handle. The pointer to member tells both the kind of request
  // and where the handle goes, which is why unlocking a texture works with it too.
  template <class Request>
  void Destroy(uint32_t Request::*handle, uint32_t which) {
    Request request;
    request.*handle = which;
    EXPECT_EQ(program->Ask(request), 0u);
  }
  // The stream is filled by way of Copy(), so the memory that its data came from is overwritten by
  // the next call of Copy().
  template <class Data>
  void MakeStream(uint32_t stream, const Data& data) {
    ClientCreateStream request;
    request.stream = stream;
    request.address = Copy(data);
    request.size = data.size() * sizeof data[0];
    ASSERT_EQ(program->Ask(request), 0u);
  }
  // The offset counts bytes from the start of the stream; the address lies in the program's
  // memory.
  void Upload(uint32_t stream, uint32_t offset, uint32_t address, uint32_t size) {
    ClientUploadStream request;
    request.stream = stream;
    request.offset = offset;
    request.address = address;
    request.size = size;
    ASSERT_EQ(program->Ask(request), 0u);
  }
  void MakeTexture(uint32_t colour) {
    EXPECT_EQ(program->MakeTexture(kTexture, kSide, std::vector<uint32_t>(kSide * kSide, 0xFF000000 | colour)), 0u);
  }
  // The commands name the stream but carry none of its vertices. What the stream holds when the
  // draw is sent must therefore be kept for it until the board has read it.
  GlCommands DrawStream() const {
    return GlCommands()
        .Packet(kPacketStreams, 1, 0u, kStream, kStride, 0u)
        .Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 0, 0, 0},
                ClientRange{0, 4, 0, 4});
  }
  // The corners are white, and the stage selects the texture alone, so the cell shows the
  // texture's colour and nothing else. The vertices travel in the commands; the texels are what
  // may change too early.
  GlCommands Textured(uint32_t cell) const {
    const auto corners = Quad(cell, ~0u);
    return GlCommands()
        .Sampler(0, kSamplerTexture, kTexture)
        .Stage(0, D3DTSS_COLOROP, D3DTOP_SELECTARG1)
        .Stage(0, D3DTSS_COLORARG1, D3DTA_TEXTURE)
        .Vertices(host::kGlQuads, kInput, corners.data(), 4);
  }

  std::optional<Program> program;
  const volatile uint32_t* slot = nullptr;

 private:
  void* memory_ = nullptr;
};

}  // namespace

// Overwrites or replaces one stream for each cell without waiting, in four ways: by one upload, by
// four small ones, by a packet among the commands, and by a new stream under the old handle.
TEST_F(ClientLateDraws, StreamsChangeRightBehindTheirDraws) {
  enum How { kWhole, kPieces, kInPackets, kMadeAnew, kHows };
  for (uint32_t how = 0; how < kHows; ++how) {
    SCOPED_TRACE(how);
    // It starts with cell 0's corners in colour 0, so a draw that has missed its upload doesn't
    // look right by chance.
    if (how != kMadeAnew) MakeStream(kStream, Quad(0, 0));
    for (uint32_t i = 0; i < kCells; ++i) {
      const auto corners = Quad(i, Bytes(i));
      GlCommands commands;
      if (how == kWhole) Upload(kStream, 0, Copy(corners), sizeof corners);
      // 20 bytes are the place and the colour of one corner, 16 + 4. The coordinates behind them
      // stay as they are, since this draw sets no texture. Corner k starts at k * 28.
      if (how == kPieces)
        for (uint32_t k = 0; k < 4; ++k) Upload(kStream, k * kStride, Copy(corners) + k * kStride, 20);
      // The upload has to come before the draw in the same commands. In the other ways the
      // commands are still empty here.
      if (how == kInPackets) commands.Packet(kPacketUploadStream, 1, kStream, uint32_t{sizeof corners}, corners);
      if (how == kMadeAnew) MakeStream(kStream, corners);
      ASSERT_EQ(program->Send(commands.Append(DrawStream())), 0u);
      // Destroyed while the draw may still be waiting. The next cell takes the same handle again.
      if (how == kMadeAnew) Destroy(&ClientDestroyStream::stream, kStream);
    }
    EXPECT_EQ(Wrong(), "");
    if (how != kMadeAnew) Destroy(&ClientDestroyStream::stream, kStream);
    // Each way draws the same colours in the same places, so without clearing, the picture of the
    // way before could hide a failure.
    ASSERT_EQ(program->Send(GlCommands().Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 100})), 0u);
  }
}

// A draw that has just been sent is still pending: its target is busy and the slot lacks its
// number. Waiting for everything, or for the target alone, must change both.
TEST_F(ClientLateDraws, AreWaitedFor) {
  ClientQueryBusy busy;
  ClientWaitResource wait;
  busy.resource = wait.resource = client::kBack;
  const auto quad = Quad(0, Bytes(0));
  for (const bool isForAll : {true, false}) {
    SCOPED_TRACE(isForAll);
    // 8 in the first round and 7 in the second, so what the first one left in the slot can't pass
    // for the second's number.
    const uint32_t fence = 7 + isForAll;
    ASSERT_EQ(program->Send(GlCommands().Vertices(host::kGlQuads, kInput, quad.data(), 4, fence)), 0u);
    ClientBusyReply reply = {};
    ASSERT_EQ(program->Ask(busy, &reply), 0u);
    EXPECT_TRUE(reply.isBusy);
    EXPECT_NE(*slot, fence);
    // The back buffer is what the draw goes to, so a wait for that resource must cover it.
    ASSERT_EQ(isForAll ? program->Ask(ClientWaitIdle()) : program->Ask(wait), 0u);
    EXPECT_EQ(*slot, fence);
    ASSERT_EQ(program->Ask(busy, &reply), 0u);
    EXPECT_FALSE(reply.isBusy);
  }
}

// The vertices of the whole picture stay the same, and four indices choose the cell. They are
// overwritten right after the draw, so one that reads them late shows a later cell and leaves its
// own empty.
TEST_F(ClientLateDraws, IndicesChangeRightBehindTheirDraws) {
  std::vector<Corner> all;
  for (uint32_t i = 0; i < kCells; ++i)
    for (const Corner& corner : Quad(i, Bytes(i))) all.push_back(corner);
  MakeStream(kStream, all);
  // Four zeros to begin with make a quad without area.
  MakeStream(kIndices, std::array<uint16_t, 4>());
  for (uint32_t i = 0; i < kCells; ++i) {
    std::array<uint16_t, 4> indices;
    // Cell 5 has the corners 20 to 23. The last index is 95, well within 16 bits.
    for (uint32_t k = 0; k < 4; ++k) indices[k] = 4 * i + k;
    Upload(kIndices, 0, Copy(indices), sizeof indices);
    ASSERT_EQ(
        program->Send(GlCommands()
                          .Packet(kPacketStreams, 1, 0u, kStream, kStride, 0u)
                          .Packet(kPacketIndexedDraws, 1, ClientIndexedDraw{0, 4, host::kGlQuads, kIndices, 2, 0})),
        0u);
  }
  EXPECT_EQ(Wrong(), "");
}

// One handle gets new texels for each cell, either written through a lock or by making the texture
// anew. Draws that still wait must keep the texels they were sent with.
TEST_F(ClientLateDraws, TexturesChangeRightBehindTheirDraws) {
  enum How { kLocked, kMadeAnew, kHows };
  for (uint32_t how = 0; how < kHows; ++how) {
    SCOPED_TRACE(how);
    if (how == kLocked) MakeTexture(0);
    for (uint32_t i = 0; i < kCells; ++i) {
      if (how == kMadeAnew) MakeTexture(Colour(i));
      if (how == kLocked) {
        ClientLockResource lock;
        lock.resource = kTexture;
        ClientLockReply reply = {};
        ASSERT_EQ(program->Ask(lock, &reply), 0u);
        // Rows lie reply.pitch bytes apart, which may be more than kSide * 4, so the row's offset
        // is added in bytes before the cast to texels.
        for (uint32_t y = 0; y < kSide; ++y)
          for (uint32_t x = 0; x < kSide; ++x)
            reinterpret_cast<uint32_t*>(reply.address + y * reply.pitch)[x] = 0xFF000000 | Colour(i);
        Destroy(&ClientUnlockResource::resource, kTexture);
      }
      ASSERT_EQ(program->Send(Textured(i)), 0u);
      // The texture goes before the board is known to have drawn with it.
      if (how == kMadeAnew) Destroy(&ClientDestroyResource::resource, kTexture);
    }
    EXPECT_EQ(Wrong(), "");
    if (how == kLocked) Destroy(&ClientDestroyResource::resource, kTexture);
    ASSERT_EQ(program->Send(GlCommands().Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 100})), 0u);
  }
}

// All in one call: each cell is drawn, read, and written over with what the next one should have.
TEST_F(ClientLateDraws, PixelsMoveRightBehindTheirDraws) {
  // Sources and results lie in one block. Each takes 24 * 100 pixels, or 9600 bytes, so both need
  // 19200 of its 65536.
  constexpr uint32_t kRow = kCell, kPixels = kCell * kCell;
  auto* const user = static_cast<uint32_t*>(memory());
  uint32_t *const source = user, *const read = user + kCells * kPixels;
  GlCommands all;
  for (uint32_t i = 0; i < kCells; ++i) {
    std::fill_n(source + i * kPixels, kPixels, Colour(i));
    // Cell i is drawn in colour number 24 - i instead of its final one: cell 0 gets Colour(24) and
    // cell 23 gets Colour(1). Cell 12 alone has the same in both. So what is read back can be told
    // from what is uploaded.
    const auto corners = Quad(i, Bytes(kCells - i));
    ClientPixelCopy copy;
    copy.resource = client::kBack;
    // The area counts from the desktop's corner while the quad counts from the window's, hence the
    // 20 and 10.
    copy.area.left = 20 + i % kAcross * kCell;
    copy.area.top = 10 + i / kAcross * kCell;
    copy.area.right = copy.area.left + kCell;
    copy.area.bottom = copy.area.top + kCell;
    copy.bitmap = {0, 0, kCell, kCell};
    copy.order = kPixelsBgra;
    copy.rowLength = kRow;
    copy.sizeCode = 2;
    copy.address = reinterpret_cast<uint32_t>(read + i * kPixels);
    // The first draw is copied to the program; then the cell is drawn again and its final pixels
    // are copied over it. If either copy overtook its draw, the pixels read or the picture would
    // be wrong.
    all.Vertices(host::kGlQuads, kInput, corners.data(), 4).Packet(kPacketCopyPixels, 1, copy);
    // Changing the copy for its second use relies on Packet() having taken the contents of the
    // first.
    copy.isUpload = 1;
    copy.address = reinterpret_cast<uint32_t>(source + i * kPixels);
    all.Vertices(host::kGlQuads, kInput, corners.data(), 4).Packet(kPacketCopyPixels, 1, copy);
  }
  ASSERT_EQ(program->Send(all), 0u);
  // Pixels 0 to 99 belong to cell 0, the next hundred to cell 1. The top byte is left out, as
  // Colour() has 24 bits.
  for (uint32_t i = 0; i < kCells * kPixels; ++i)
    ASSERT_EQ(read[i] & 0xFFFFFF, Colour(kCells - i / kPixels)) << i / kPixels;
  EXPECT_EQ(Wrong(), "");

  // The same with the texels of a texture that all cells have.
  MakeTexture(0);
  // 256 bytes of texels for each cell, 6144 together; those of cell 3 begin at 768.
  const ClientCreateBufferReply pages = program->MakePages(kBuffer, kCells * kSide * kSide * 4);
  GlCommands textured;
  textured.Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 100});
  for (uint32_t i = 0; i < kCells; ++i) {
    const uint32_t start = i * kSide * kSide * 4;
    // The texels of the whole picture are ready before the commands go out. The texture holds a
    // cell's texels just between its upload and the next one, so uploads and draws must take
    // effect strictly in turn.
    std::fill_n(reinterpret_cast<uint32_t*>(pages.address + start), kSide * kSide, 0xFF000000 | Colour(i));
    ClientTextureUpload upload = {};
    upload.buffer = kBuffer;
    upload.deviceAddress = pages.deviceAddress + start;
    upload.destination = kTexture;
    upload.box = {0, 0, 0, kSide, kSide, 1};
    textured.Packet(kPacketUploads, 1, upload).Append(Textured(i));
  }
  ASSERT_EQ(program->Send(textured), 0u);
  EXPECT_EQ(Wrong(), "");
}

// Buffers belong to the program. It writes there again once its slot has the draw's number, or gives them away.
TEST_F(ClientLateDraws, BuffersChangeWhenTheirDrawsAreDone) {
  // Goes through three kinds of memory, each once with a single buffer that is written again and
  // once with a new buffer for each cell.
  for (const uint32_t kind : {uint32_t{kBufferInVideoMemory}, uint32_t{kBufferInPages}, uint32_t{kBufferOfClient}})
    for (const bool isMadeAnew : {false, true}) {
      SCOPED_TRACE(testing::Message() << kind << isMadeAnew);
      uint32_t address = 0;
      for (uint32_t i = 0; i < kCells; ++i) {
        if (!i || isMadeAnew) {
          ClientCreateBuffer request;
          request.buffer = kBuffer;
          request.kind = kind;
          request.size = 4096;
          request.choice = 1;
          // The program brings its own memory for this kind and leaves the address 0 for the
          // others. Either way the vertices go to the address in the reply.
          request.address = kind == kBufferOfClient ? reinterpret_cast<uint32_t>(memory()) : 0;
          ClientCreateBufferReply reply = {};
          ASSERT_EQ(program->Ask(request, &reply), 0u);
          address = reply.address;
        }
        const auto corners = Quad(i, Bytes(i));
        std::memcpy(reinterpret_cast<void*>(address), &corners, sizeof corners);
        // The low byte counts cells from 1, and the rest tells the round as long as the kinds are
        // below 4: kind 2, made anew, cell 5 gives 0x100 * (2 + 4) + 6 = 0x606. A number left by
        // an earlier draw thus doesn't end the wait below.
        const uint32_t fence = 0x100 * (kind + 4 * isMadeAnew) + i + 1;
        // The stream packet names a buffer here and ends in ~0, where DrawStream() names a stream
        // and ends in 0. The range draw carries the fence.
        ASSERT_EQ(program->Send(GlCommands()
                                    .Packet(kPacketStreams, 1, 0u, kBuffer, kStride, ~0u)
                                    .Packet(kPacketRangeDraws, 1,
                                            ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 1, fence, 0},
                                            ClientRange{0, 4, 0, 4})),
                  0u);
        if (isMadeAnew) {
          // There is no wait here: the draw must still find its vertices although the buffer's
          // handle is gone.
          Destroy(&ClientDestroyBuffer::buffer, kBuffer);
        } else if (kind != kBufferOfClient) {  // which has been read already
          // Writing the next cell before the slot has the number would change a draw that still
          // waits. The loop gives up after 1000 rounds, so a lost number fails the test instead of
          // hanging it.
          for (uint32_t k = 0; k < 1000 && *slot != fence; ++k) session.board.Wait();
          ASSERT_EQ(*slot, fence);
        }
      }
      EXPECT_EQ(Wrong(), "");
      if (!isMadeAnew) Destroy(&ClientDestroyBuffer::buffer, kBuffer);
      ASSERT_EQ(program->Send(GlCommands().Clear(D3DCLEAR_TARGET, 0, {0, 0, 100, 100})), 0u);
    }
}

// A draw is done when there is nothing to do, too.
TEST_F(ClientLateDraws, WindowsThatNobodySeesAreDoneAsWell) {
  // One window lies left of the 120 by 60 desktop, one on it and one beyond its right bottom
  // corner. The first and the last show no pixel, and the numbers of their draws must arrive all
  // the same.
  const auto corners = Quad(0, ~0u);
  for (const RECTL& area : {RECTL{-90, 0, -10, 30}, RECTL{20, 10, 100, 40}, RECTL{500, 500, 580, 530}}) {
    program->window.Move(area);
    // Each area gives a number of its own: -90 makes 0x2FA6, 20 makes 0x3014 and 500 makes 0x31F4.
    const uint32_t fence = 0x3000 + area.left;
    ASSERT_EQ(program->Send(GlCommands().Vertices(host::kGlQuads, kInput, corners.data(), 4, fence)), 0u);
    session.board.Run();
    EXPECT_EQ(*slot, fence) << area.left;
  }
  // Nor has this context ever drawn.
  ClientCreateContextReply other = {};
  // The second context has a slot of its own, which must get the number of its very first draw.
  ASSERT_EQ(program->MakeContext(2, &other), 0u);
  ASSERT_EQ(
      program->Send(
          GlCommands().Drawables(client::kBack, client::kDepth).Vertices(host::kGlQuads, kInput, corners.data(), 4, 99),
          2),
      0u);
  session.board.Run();
  EXPECT_EQ(*reinterpret_cast<const volatile uint32_t*>(other.slot), 99u);
}

TEST_F(ClientLateDraws, ListsGoRightBehindTheirDraws) {
  // Each cell's list is made, drawn and destroyed under the same handle and from the same memory,
  // so what the draw needs must outlive both.
  for (uint32_t i = 0; i < kCells; ++i) {
    const auto corners = Quad(i, Bytes(i));
    ClientCreateList request;
    request.list = kList;
    request.records = 1;
    request.vertices = 4;
    request.stride = kStride;
    request.vertexAddress = Copy(corners);
    // Behind the vertices, which take 4 * 28 = 112 bytes of the block.
    request.recordAddress = request.vertexAddress + 1024;
    const ClientListPart part = {0, host::kGlQuads, 0, 4};
    std::memcpy(reinterpret_cast<void*>(request.recordAddress), &part, sizeof part);
    ASSERT_EQ(program->Ask(request), 0u);
    ASSERT_EQ(program->Send(GlCommands().Packet(kPacketLists, 1, kList, 0u)), 0u);
    Destroy(&ClientDestroyList::list, kList);
  }
  EXPECT_EQ(Wrong(), "");
}

// Once a program has drawn a frame, further ones ask nobody for anything, and don't wait for the board.
TEST_F(ClientLateDraws, FramesGoOutAtOnce) {
  ClientCreateBuffer create;
  create.buffer = kBuffer;
  create.kind = kBufferInPages;
  create.size = 4096;
  create.choice = 1;
  ClientCreateBufferReply buffer = {};
  ASSERT_EQ(program->Ask(create, &buffer), 0u);
  // The commands lie 2048 bytes into the buffer, clear of the 112 bytes of vertices at its start.
  constexpr uint32_t kCommands = 2048;
  const auto corners = Quad(0, Bytes(0));
  std::memcpy(reinterpret_cast<void*>(buffer.address), corners.data(), sizeof corners);
  // These words hold the buffer's device address, so they can't be put together before the buffer
  // exists.
  const uint32_t commands[] = {0xCF000001, 0, 4, 2, 0x21211000, buffer.deviceAddress | 3, kStride};
  std::memcpy(reinterpret_cast<uint8_t*>(buffer.address) + kCommands, commands, sizeof commands);
  const uint32_t start = buffer.deviceAddress + kCommands;
  // Draws from the buffer's vertices, by the commands in the buffer, and from vertices sent along,
  // so each of these paths has to do without requests.
  const GlCommands draws =
      GlCommands()
          .Packet(kPacketStreams, 1, 0u, kBuffer, kStride, ~0u)
          .Packet(kPacketRangeDraws, 1, ClientRangeDraw{kRangeOfVertices, 4, host::kGlQuads, 1, 1, 0},
                  ClientRange{0, 4, 0, 0})
          .Packet(kPacketBufferRanges, 1,
                  ClientBufferRange{host::kGlQuads, start, start + uint32_t(sizeof commands), 0, 0, 0})
          .Vertices(host::kGlQuads, kInput, corners.data(), 4, 2);
  ClientSwap swap;
  swap.context = 1;
  swap.resource = client::kBack;
  swap.window = program->Window();
  uint64_t drawn = 0;
  for (uint32_t frame = 0; frame < 4; ++frame) {
    // The first two frames may still set things up. Then the board finishes what it has and the
    // counts start anew, so the checks below see just frames 2 and 3.
    if (frame == 2) {
      session.board.Run();
      drawn = session.board.Progress().pixels;
      session.miniport.ForgetRequests();
      host::RefuseAllocation(0);
    }
    ASSERT_EQ(program->Send(draws), 0u);
    ASSERT_EQ(program->Present(50, 20), 0u);
    ASSERT_EQ(program->Ask(swap), 0u);
  }
  // Two frames of three calls each: Send(), Present() and the swap.
  EXPECT_EQ(host::AllocationsAsked(), 2 * 3u) << "more than a place for the floating-point state in each call";
  EXPECT_EQ(session.miniport.Requests(), 0u);
  // The count of pixels stands still as long as nobody lets the board run. Had a call waited for
  // it, the pending draws would have added to the count.
  EXPECT_EQ(session.board.Progress().pixels, drawn) << "waits for the board";
}

// The test lets the board run when a swap is refused, and counts the frames since. Three may go
// through with 1, 2 and 3; a fourth must be told that it is too early, or the count of 4 fails the
// test.
TEST_F(ClientLateDraws, NobodyIsMoreThanThreeFramesAhead) {
  ClientSwap swap;
  swap.context = 1;
  swap.resource = client::kBack;
  swap.window = program->Window();
  uint32_t ahead = 0, status = 0;
  bool wasHeldBack = false;
  for (uint32_t frame = 0; frame < 30; ++frame) {
    ASSERT_EQ(program->Send(GlCommands().Clear(D3DCLEAR_TARGET, frame, {0, 0, 100, 100})), 0u);
    ASSERT_EQ(program->Present(50, 20), 0u);
    ++ahead;
    if ((status = program->Ask(swap)) == kClientSwapTooEarly) {
      wasHeldBack = true;
      session.board.Run();
      ahead = 0;
      // The refused swap is asked for again, and must go through now that the board has caught up.
      status = program->Ask(swap);
    }
    ASSERT_EQ(status, 0u);
    EXPECT_LE(ahead, 3u);
  }
  EXPECT_TRUE(wasHeldBack);
}
