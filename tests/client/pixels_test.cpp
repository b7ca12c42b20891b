// Pixels that programs write and read are those of a plain array.
#include <random>

#include "host/engine/clip.h"
#include "tests/client/desktop.h"
#include "tests/random.h"

using client::Program;
using host::GlCommands;

namespace {

// The size code is the power of two of a pixel's bytes: 0, 1 and 2 stand for 1, 2 and 4 bytes.
struct Format { const char* name; uint32_t code, sizeCode, flags = 0; };

class ClientPixels : public client::Desktop, public testing::WithParamInterface<Format> {
 protected:
  // The images are larger than the window of 60 x 40, so clipping to it makes a difference. kMost
  // is the side of the user's array in pixels.
  static constexpr LONG kWide = 70, kHigh = 50, kMost = 128;
  static constexpr RECTL kArea = {30, 20, 90, 60};
  static constexpr uint32_t kPlain = 5, kOther = 6, kBuffer = 1;

  ClientPixels() : Desktop(160, 120) {}

  uint32_t Bytes() const { return 1u << GetParam().sizeCode; }
  // Of the user's array, which has guards on all sides.
  uint32_t Get(const uint8_t* memory, size_t i) const {
    // Starts from 0, as smaller pixels fill just the low bytes. Values of all formats can then be
    // compared as they are.
    uint32_t value = 0;
    std::memcpy(&value, memory + i * Bytes(), Bytes());
    return value;
  }
  void Set(uint8_t* memory, size_t i, uint32_t value) const { std::memcpy(memory + i * Bytes(), &value, Bytes()); }
  uint32_t Mask() const { return Bytes() == 4 ? ~0u : (1u << 8 * Bytes()) - 1; }
};

using ClientPixelsOfBlocks = client::Desktop;
using ClientPixelsOfWindows = client::Desktop;

}  // namespace

// Two copies say what is right: model holds the image from its top row down, and expected holds
// the user's memory byte for byte. Each round does something at random to the engine's image,
// repeats it on these arrays and then compares both sides. Since the whole of the user's array is
// compared after a copy, writes beside the area are noticed as well.
TEST_P(ClientPixels, AreThoseOfPlainArrays) {
  std::minstd_rand random(3 + Given("SEED"));
  Program program(session, kArea);
  // Both cover parts of the window, which must not change what is copied.
  program.window.Cover({{45, 30, 60, 200}, {70, 0, 80, 40}});
  program.Open(width, height);
  for (const uint32_t resource : {kPlain, kOther})
    ASSERT_EQ(program.Make(resource, {.flags = GetParam().flags,
                                      .kind = kResourcePlain,
                                      .format = GetParam().code,
                                      .width = kWide,
                                      .height = kHigh}),
              0u);
  constexpr uint32_t kUserBytes = kMost * kMost * 4;
  auto* user = static_cast<uint8_t*>(program.process.Allocate(kUserBytes));
  const ClientCreateBufferReply pages = program.MakePages(kBuffer, kUserBytes);
  std::vector<uint32_t> model(kWide * kHigh);
  std::vector<uint8_t> expected(kUserBytes);
  const auto fill = [&] {
    // The generator stays below 2^31, so the highest bit would remain 0 without the factor.
    for (uint32_t i = 0; i < kUserBytes; i += 4) *reinterpret_cast<uint32_t*>(user + i) = random() * 3;
    std::memcpy(expected.data(), user, kUserBytes);
  };
  // Row 0 of the user's array is row 49 of the image. This overwrites the start of that array, so
  // it has to be filled again before the next round.
  const auto read = [&] {  // all rows, the lowest first
    ClientReadPixels request;
    request.resource = kPlain;
    request.right = kWide;
    request.bottom = kHigh;
    request.pitch = kWide * Bytes();
    request.rowStep = 1;
    request.address = reinterpret_cast<uint32_t>(user);
    ASSERT_EQ(program.Ask(request), 0u);
    for (LONG y = 0; y < kHigh; ++y)
      for (LONG x = 0; x < kWide; ++x)
        ASSERT_EQ(Get(user, y * kWide + x), model[(kHigh - 1 - y) * kWide + x]) << x << ", " << kHigh - 1 - y;
  };
  // Everything has a known value at first.
  fill();
  // Uploads the image in full and serves as the template for the later requests, which change what
  // they need.
  ClientCopyPixels whole;
  whole.copy.resource = kPlain;
  whole.copy.area = whole.copy.bitmap = {0, 0, kWide, kHigh};
  whole.copy.address = reinterpret_cast<uint32_t>(user);
  whole.copy.order = kPixelsBgra;
  whole.copy.rowLength = kWide;
  whole.copy.isUpload = 1;
  whole.copy.sizeCode = GetParam().sizeCode;
  ASSERT_EQ(program.Ask(whole), 0u);
  for (LONG i = 0; i < kWide * kHigh; ++i) model[i] = Get(user, i);
  read();

  for (uint32_t round = 0; round < 150 && !HasFailure(); ++round) {
    SCOPED_TRACE(round);
    fill();
    // Left runs from -5 to 74 and top from -5 to 54, so areas may stick out of the image of 70 x
    // 50 or miss it altogether.
    const LONG left = random() % (kWide + 10) - 5, top = random() % (kHigh + 10) - 5, wide = 1 + random() % 40,
               high = 1 + random() % 30;
    // 0 is a copy in a packet, 1 the same by a function, 2 an upload from pages and 3 one from the
    // program's memory.
    const uint32_t kind = random() % 4;
    SCOPED_TRACE(testing::Message() << "kind " << kind << ": " << left << ", " << top << ", " << wide << " x " << high);
    if (kind < 2) {  // by a function or in a packet
      ClientCopyPixels request = whole;
      ClientPixelCopy& copy = request.copy;
      copy.area = {left, top, left + wide, top + high};
      copy.bitmap = {0, 0, wide, high};
      copy.isBottomUp = random() % 2;
      copy.isUpload = random() % 2;
      // Up to seven pixels after each row belong to no row and have to stay as they are.
      copy.rowLength = wide + random() % 8;
      copy.isClipped = random() % 2;
      // A clipped copy needs the window. Others name it half of the time, which must not clip
      // them.
      copy.window = copy.isClipped || random() % 2 ? program.Window() : 0;
      // Leaves 256 pixels in front of the bitmap. It ends below pixel 1700 of at least 16384, so
      // there is room behind it, too.
      const uint32_t start = 2 * kMost;
      copy.address += start * Bytes();
      if (Bytes() == 4 && random() % 2) copy.order = kPixelsRgba;
      std::vector<RECTL> parts = {copy.area};
      // What lies on the screen over the window doesn't count here, and packets aren't clipped.
      if (copy.isClipped && kind) parts = {kArea};
      for (const RECTL& part : parts) {
        // The window's place on the screen is used as a place in the image. A clipped copy of the
        // columns 25 to 44 thus touches just 30 to 44.
        const RECTL r = host::Intersect(host::Intersect(part, copy.area), {0, 0, kWide, kHigh});
        for (LONG y = r.top; y < r.bottom; ++y)
          for (LONG x = r.left; x < r.right; ++x) {
            // Rows count from the edge of the whole area, not of the part that is left. With top =
            // -3 and high = 10, image row 0 is bitmap row 3, or 6 if the lowest row comes first.
            const LONG row = copy.isBottomUp ? high - 1 - (y - top) : y - top;
            const size_t at = start + row * copy.rowLength + x - left;
            // Swaps red and blue, 0xFF112233 to 0xFF332211. Doing it twice changes nothing, so it
            // serves for both directions.
            const auto order = [&](uint32_t pixel) {
              return copy.order == kPixelsRgba ? (pixel & 0xFF00FF00) | (pixel & 255) << 16 | (pixel >> 16 & 255)
                                               : pixel;
            };
            // An upload changes the image and leaves the user's array alone; a download does the
            // opposite.
            if (copy.isUpload) model[y * kWide + x] = order(Get(user, at));
            else Set(expected.data(), at, order(model[y * kWide + x]));
          }
      }
      if (kind) ASSERT_EQ(program.Ask(request), 0u);
      else ASSERT_EQ(program.Send(GlCommands().Packet(kPacketCopyPixels, 1, copy)), 0u);
      ASSERT_TRUE(std::memcmp(user, expected.data(), kUserBytes) == 0)
          << copy.isUpload << copy.isBottomUp << copy.isClipped << " " << left << ", " << top;
    } else {  // as textures get them: from pages or from the program's memory
      // Unlike the copies above, these aren't cut to the image: a box that sticks out changes
      // nothing, though the send still succeeds.
      const bool isClients = kind == 3, isIn = left >= 0 && top >= 0 && left + wide <= kWide && top + high <= kHigh;
      std::memcpy(reinterpret_cast<void*>(pages.address), user, kUserBytes);
      ClientTextureUpload upload = {};
      upload.buffer = kBuffer;
      const uint32_t start = 4 * (random() % 100);
      // An offset into the buffer for pages, an address for the program's memory. Both lead to the
      // same bytes.
      upload.address = (isClients ? pages.address : 0) + start;
      upload.deviceAddress = pages.deviceAddress + start;
      upload.destination = kPlain;
      upload.box = {left, top, 0, left + wide, top + high, 1};
      upload.isClients = isClients;
      ASSERT_EQ(program.Send(GlCommands().Packet(kPacketUploads, 1, upload)), 0u);
      // The rows follow each other without gaps, wide pixels apart. The pages are a copy of the
      // user's array, so the values can be taken from there.
      for (LONG y = 0; isIn && y < high; ++y)
        for (LONG x = 0; x < wide; ++x) model[(top + y) * kWide + left + x] = Get(user + start, y * wide + x);
    }
    read();
  }
  // One image from another.
  ClientTextureUpload copy = {};
  copy.buffer = ~0u;
  copy.source = kPlain;
  copy.destination = kOther;
  ASSERT_EQ(program.Send(GlCommands().Packet(kPacketUploads, 1, copy)), 0u);
  whole.copy.resource = kOther;
  whole.copy.isUpload = 0;
  ASSERT_EQ(program.Ask(whole), 0u);
  for (LONG i = 0; i < kWide * kHigh; ++i) ASSERT_EQ(Get(user, i), model[i]) << i;

  // Rows may be left out, and those that aren't there are passed over; what lies on the left of the image is 0.
  fill();
  ClientReadPixels request;
  request.resource = kPlain;
  request.left = -6;
  request.right = kWide + 20;
  request.top = -4;
  request.bottom = kHigh + 9;
  request.pitch = kMost * Bytes();
  request.rowStep = 3;
  request.address = reinterpret_cast<uint32_t>(user);
  ASSERT_EQ(program.Ask(request), 0u);
  LONG row = 0;
  // Starts at y = 58 and takes every third row. 58, 55 and 52 are below the image but still use up
  // rows of the array, so image row 49 lands in row 3.
  for (LONG y = request.bottom - 1; y >= request.top; y -= 3, ++row) {
    if (y < 0 || y >= kHigh) continue;
    // Six columns of 0, then the 70 of the image. The 20 asked for on its right keep what the
    // array held before.
    for (LONG x = 0; x < 6 + kWide; ++x) Set(expected.data(), row * kMost + x, x < 6 ? 0 : model[y * kWide + x - 6]);
  }
  for (uint32_t i = 0; i < kUserBytes / Bytes(); ++i)
    ASSERT_EQ(Get(user, i), Get(expected.data(), i)) << i % kMost << ", " << i / kMost;
}

// The last part names the tests; GoogleTest wants such names to be unique and without spaces.
INSTANTIATE_TEST_SUITE_P(, ClientPixels,
                         testing::Values(Format{"L8", 50, 0}, Format{"R5G6B5", 23, 1}, Format{"A8R8G8B8", 21, 2},
                                         Format{"LinearL8", 50, 0, kResourceLinear},
                                         Format{"LinearR5G6B5", 23, 1, kResourceLinear}),
                         [](const auto& info) { return info.param.name; });

// Their blocks are larger than what a program asks for.
TEST_F(ClientPixelsOfBlocks, ArentCopied) {
  constexpr uint32_t kDxt1 = 0x31545844, kDxt3 = 0x33545844, kYuy2 = 0x32595559;
  Program program(session, {0, 0, 50, 50});
  program.Open(width, height);
  auto* user = static_cast<uint8_t*>(program.process.Allocate(128));
  for (const uint32_t format : {kDxt1, kDxt3, kYuy2}) {
    // The format's code serves as the resource's number, too, so the three don't clash.
    ASSERT_EQ(program.Make(format, {.kind = kResourcePlain, .format = format, .width = 64, .height = 64}), 0u);
    ClientCopyPixels request;
    request.copy.resource = format;
    request.copy.area = request.copy.bitmap = {0, 0, 50, 1};
    request.copy.address = reinterpret_cast<uint32_t>(user);
    request.copy.order = kPixelsBgra;
    request.copy.rowLength = 50;
    // Both ways have to refuse, each with a code of its own.
    EXPECT_EQ(program.Ask(request), uint32_t{kClientCopyNoTarget});
    ClientReadPixels read;
    read.resource = format;
    read.left = -2;
    read.right = 49;
    read.pitch = 102;
    read.bottom = read.rowStep = 1;
    read.address = reinterpret_cast<uint32_t>(user);
    EXPECT_EQ(program.Ask(read), uint32_t{kClientReadFailed});
  }
}

// Pictures of a whole window come in several pieces.
TEST_F(ClientPixelsOfWindows, AreReadWithoutSeams) {
  constexpr uint32_t kPicture = 5, kWide = 500, kHigh = 300, kPitch = kWide + 7;
  Program program(session, {0, 0, kWide, kHigh});
  program.Open(width, height);
  ASSERT_EQ(program.Make(
                kPicture, {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = kWide, .height = kHigh}), 0u);
  auto* user = static_cast<uint32_t*>(program.process.Allocate(kPitch * kHigh * 4));
  // The factor is odd, so different places have different values modulo 2^32. A piece that lands
  // in the wrong place can't go unnoticed.
  const auto pixel = [](uint32_t x, uint32_t y) { return (y * kWide + x) * 2654435761u; };
  for (uint32_t i = 0; i < kWide * kHigh; ++i) user[i] = pixel(i % kWide, i / kWide);
  ClientCopyPixels write;
  write.copy.resource = kPicture;
  write.copy.area = write.copy.bitmap = {0, 0, kWide, kHigh};
  write.copy.address = reinterpret_cast<uint32_t>(user);
  write.copy.order = kPixelsBgra;
  write.copy.rowLength = kWide;
  write.copy.isUpload = 1;
  write.copy.sizeCode = 2;
  ASSERT_EQ(program.Ask(write), 0u);
  // Removes the uploaded pixels, so that they can't pass for pixels read. The seven past each row
  // have to remain 0.
  std::fill_n(user, kPitch * kHigh, 0);
  ClientReadPixels read;
  read.resource = kPicture;
  read.right = kWide;
  read.bottom = kHigh;
  read.pitch = kPitch * 4;
  read.rowStep = 1;
  read.address = reinterpret_cast<uint32_t>(user);
  ASSERT_EQ(program.Ask(read), 0u);
  // The lowest row comes first again: row 299 of the picture is at the start of the array.
  for (uint32_t y = 0; y < kHigh; ++y)
    for (uint32_t x = 0; x < kPitch; ++x)
      ASSERT_EQ(user[(kHigh - 1 - y) * kPitch + x], x < kWide ? pixel(x, y) : 0) << x << ", " << y;
}
