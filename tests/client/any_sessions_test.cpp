// Sessions of two programs that work, but for a wrong word here and there. While the driver reads what they have written, other
// threads of theirs change it.
#include <atomic>
#include <cstdlib>
#include <random>
#include <set>
#include <thread>

#include "tests/client/desktop.h"
#include "tests/client/everything.h"

using client::Program;

namespace {

// Writes into the memory that a call is about.
class Scribbler {
 public:
  explicit Scribbler(uint32_t seed) : thread_([this, seed](std::stop_token stop) {
      std::minstd_rand random(seed);
      while (!stop.stop_requested()) {
        for (uint32_t i = 0; i < 50; ++i) {
          std::lock_guard guard(lock_);
          if (!words_) break;
          volatile uint32_t& word = words_[random() % count_];
          word = random() % 2 ? word ^ 1u << random() % 32 : random() % 3 ? random() % 32 : random() * 3;
          hasBegun_ = true;
        }
        std::this_thread::yield();
      }
    }) {}
  // It is at work when this returns.
  void Start(uint32_t address, uint32_t bytes) {
    Set(address, bytes);
    while (!hasBegun_) std::this_thread::yield();
  }
  void Stop() { Set(0, 0); }

 private:
  void Set(uint32_t address, uint32_t bytes) {
    std::lock_guard guard(lock_);
    words_ = bytes ? reinterpret_cast<volatile uint32_t*>(address) : nullptr;
    count_ = bytes / 4;
    hasBegun_ = false;
  }

  std::mutex lock_;
  volatile uint32_t* words_ = nullptr;
  uint32_t count_ = 0;
  std::atomic<bool> hasBegun_ = false;
  std::jthread thread_;
};

class Liar : public Program {
 public:
  Liar(Session& session, const RECTL& area, std::minstd_rand& random, Scribbler& scribbler)
      : Program(session, area), random_(random), scribbler_(scribbler) {}

  ULONG Escape(ULONG code, ULONG inputBytes, void* input, ULONG outputBytes, void* output) override {
    ++calls;
    std::vector<uint32_t> words(inputBytes / 4);
    std::memcpy(words.data(), input, inputBytes);
    // What the request names lies where it says; the request itself is in the driver's hands already.
    uint32_t address = 0, bytes = 0;
    std::vector<uint8_t> before;
    if (code == kEscapeClient) {
      switch (words[0]) {
        case ClientExecute::kNumber: address = words[8], bytes = words[10]; break;
        case ClientCreateList::kNumber: address = words[random_() % 2 ? 8 : 12], bytes = 16; break;
        case ClientCreateStream::kNumber: address = words[8], bytes = 8; break;
        case ClientUploadStream::kNumber: address = words[10], bytes = words[8]; break;
        case ClientCreateShader::kNumber: address = words[8], bytes = 60; break;
        case ClientCopyPixels::kNumber: address = words[12], bytes = 1600; break;
      }
      if (bytes >= 4) {
        before.resize(bytes);
        std::memcpy(before.data(), reinterpret_cast<void*>(address), bytes);
        if (words[0] == ClientExecute::kNumber && random_() % 2) Change(reinterpret_cast<uint32_t*>(address), bytes / 4);
        if (random_() % 2) scribbler_.Start(address, bytes);
      }
      if (words.size() > 6 && random_() % 8 == 0) Change(&words[6], words.size() - 6);
    }
    const ULONG result = Program::Escape(code, inputBytes, words.data(), outputBytes, output);
    scribbler_.Stop();
    if (!before.empty()) std::memcpy(reinterpret_cast<void*>(address), before.data(), bytes);
    if (code == kEscapeClient && !*static_cast<const uint32_t*>(output)) served.insert(words[0]);
    return result;
  }

  uint32_t calls = 0;
  std::set<uint32_t> served;  // functions that have worked

 private:
  void Change(uint32_t* words, uint32_t count) {
    const uint32_t edges[] = {0, 1, 2, 3, 4, 13, 255, 4096, 0x10000, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFC, 0xFFFFFFFF, uint32_t(random_() * 3)};
    for (uint32_t n = 1 + random_() % 2; n; --n) {
      uint32_t& word = words[random_() % count];
      word = random_() % 2 ? edges[random_() % std::size(edges)] : word ^ 1u << random_() % 32;
    }
  }

  std::minstd_rand& random_;
  Scribbler& scribbler_;
};

// Has a picture on its head, a surface of its own, and vertices.
class Bystander : public Program {
 public:
  // The desktop lies on both heads.
  Bystander(Session& session, const SURFOBJ& desktop, const RECTL& area) : Program(session, desktop, area) { head = 1; }

  void Begin(uint32_t width, uint32_t height) {
    Open(width, height);
    // The others may guess the number of a surface, and share it.
    for (uint32_t i = 0; i < 40; ++i) {
      ASSERT_EQ(Make(kSurface, kDescription), 0u);
      if (i == 39) break;
      ClientDestroyResource request;
      request.resource = kSurface;
      ASSERT_EQ(Ask(request), 0u);
    }
    for (const uint32_t target : {uint32_t(kSurface), uint32_t(client::kBack)}) {
      host::GlCommands rows;
      rows.Drawables(target, client::kDepth);
      for (LONG y = 0; y < LONG(kSide); ++y) rows.Clear(D3DCLEAR_TARGET, 0x102030 + 0x050301 * y, {0, y, kSide, y + 1});
      ASSERT_EQ(Send(rows), 0u);
    }
    ASSERT_EQ(Present(50, 40), 0u);
    ClientCreateBuffer request;
    request.buffer = 1;
    request.kind = kBufferInPages;
    request.size = kBytes;
    ClientCreateBufferReply reply = {};
    ASSERT_EQ(Ask(request, &reply), 0u);
    vertices_ = reinterpret_cast<const uint32_t*>(reply.address);
    std::memset(reinterpret_cast<void*>(reply.address), 0x5A, kBytes);
    pixels_ = static_cast<uint32_t*>(process.Allocate(kSide * kSide * 4));
  }
  std::vector<uint32_t> All() {
    ClientReadPixels request;
    request.resource = kSurface;
    request.right = request.bottom = kSide;
    request.pitch = kSide * 4;
    request.rowStep = 1;
    request.address = reinterpret_cast<uint32_t>(pixels_);
    EXPECT_EQ(Ask(request), 0u);
    std::vector<uint32_t> all(pixels_, pixels_ + kSide * kSide);
    all.insert(all.end(), vertices_, vertices_ + kBytes / 4);
    return all;
  }

 private:
  static constexpr uint32_t kSurface = 9, kSide = 40, kBytes = 4096;
  static constexpr ClientResourceDescription kDescription = {.kind = kResourcePlain, .format = client::kA8R8G8B8, .width = kSide, .height = kSide};
  const uint32_t* vertices_ = nullptr;
  uint32_t* pixels_ = nullptr;
};

class ClientSessions : public client::Desktop {
 protected:
  ClientSessions() : Desktop(120, 90, [](host::BoardProfile& profile) {
      profile.miniport.outputs = 2;
      profile.miniport.features |= kFeatureMirror;
    }) {}
};

}  // namespace

TEST_F(ClientSessions, EndWellWhateverTheySay) {
  const auto given = [](const char* name, uint32_t otherwise) {
    const char* value = std::getenv(name);
    return value ? uint32_t(std::strtoul(value, nullptr, 0)) : otherwise;
  };
  const uint32_t calls = given("CLIENT_CALLS", 4000), seed = given("CLIENT_SEED", 1);
  std::minstd_rand random(seed);
  Scribbler scribbler(seed);
  // Somebody on the other head has nothing to do with them.
  ASSERT_TRUE(EnableDevice(1, {LONG(width), 0}));
  SURFOBJ wide = {};
  wide.sizlBitmap = {2 * LONG(width), LONG(height)};
  Bystander bystander(session, wide, {130, 10, 180, 50});
  bystander.Begin(width, height);
  const std::vector<uint32_t> before = bystander.All(), desktop = Pixels(session.Pdev(1));
  ASSERT_EQ(desktop[10 * width + 10] & 0xFFFFFF, 0x102030u);
  uint32_t done = 0, steps = 0, right = 0;
  std::set<uint32_t> served;
  struct One {
    std::unique_ptr<Liar> program;
    client::Steps steps;
    size_t next;
  } both[2] = {};
  while (done < calls) {
    One& one = both[random() % 2];
    if (!one.program || one.next >= one.steps.size() + 20) {
      if (one.program) {
        if (random() % 2) one.program->Ask(ClientDestroy());
        done += one.program->calls;
        served.merge(one.program->served);
      }
      const LONG x = random() % 100 - 20, y = random() % 80 - 20;
      one.program = std::make_unique<Liar>(session, RECTL{x, y, x + 50, y + 40}, random, scribbler);
      one.steps = client::EverythingOf(*one.program, width, height);
      one.next = 0;
    }
    const size_t i = one.next++;
    const uint32_t status = one.steps[i < one.steps.size() && random() % 16 ? i : random() % one.steps.size()].second();
    EXPECT_LE(status, 90u);
    ++steps;
    right += !status;
    if (random() % 512 == 0) {
      ASSERT_TRUE(session.heads[0]->AssertMode(false) && session.heads[0]->AssertMode(true));
      for (One& each : both)
        if (each.program) each.program->Ask(ClientAttach());
    }
    if (random() % 32 == 0) session.board.Run();
  }
  EXPECT_GT(right, steps / 3);
  EXPECT_EQ(served.size(), 39u);
  EXPECT_TRUE(Pixels(session.Pdev(1)) == desktop);
  EXPECT_TRUE(bystander.All() == before);
}
