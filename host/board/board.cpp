#include "host/board/board.h"

#include <sys/mman.h>

#include <cstdio>
#include <cstdlib>
#include <vector>

#include "host/board/machine.h"

namespace host {

struct Board::Inside {
  BoardSetup setup;
  uint8_t* registerWindow;
  uint8_t* aperture;
  std::vector<uint32_t> registers = std::vector<uint32_t>(kRegisterWindowBytes / 4);
  std::function<void()> notify;
};

namespace {

uint8_t* Reserve(uint32_t bytes, int access) {
  void* memory = mmap(nullptr, bytes, access, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) {
    perror("address space for the board");
    abort();
  }
  return static_cast<uint8_t*>(memory);
}

}  // namespace

Board::Board(const BoardSetup& setup) : inside_(new Inside) {
  inside_->setup = setup;
  inside_->registerWindow = Reserve(kRegisterWindowBytes, PROT_NONE);
  inside_->aperture = Reserve(setup.apertureBytes, PROT_READ | PROT_WRITE);
  PlugIn(this);
}

Board::~Board() {
  PullOut(this);
  munmap(inside_->aperture, inside_->setup.apertureBytes);
  munmap(inside_->registerWindow, kRegisterWindowBytes);
}

const BoardSetup& Board::Setup() const { return inside_->setup; }
uint8_t* Board::Registers() const { return inside_->registerWindow; }
uint8_t* Board::Aperture() const { return inside_->aperture; }
void Board::OnNotify(std::function<void()> routine) { inside_->notify = std::move(routine); }

uint32_t Board::Load(uint32_t offset) {
  switch (offset) {
    case kMmioBusStatus: return ChipRevision(inside_->setup.chipWord) < 32 ? 0x50 : 1;
    case kMmioDrainStatus: return 0x00400000;
    case kMmioFetchStatus: return 0x00020000;
    case kMmioProgramStatus: return 0x63A78001;
    case kMmioProgramRoom: return 0x100;
    case kMmioDirectAccess: return 0x00010002;
    default: return inside_->registers[offset / 4];
  }
}

void Board::Store(uint32_t offset, uint32_t value) { inside_->registers[offset / 4] = value; }

}  // namespace host
