#include "driver/shaders/vs/ir_scheduler.h"

#include "driver/shaders/vs/hw_encoder.h"

namespace {

constexpr uint16_t kNone = 0xFFFF;
constexpr uint32_t kTries = 16;  // operations that are looked at for one place
constexpr uint32_t kMovable = kIrScratches + kHwScratches;  // registers below may be exchanged, but for the pinned ones

bool IsFixed(uint32_t reg) { return reg >= kMovable || IrIsPinned(reg); }

// What two operations of one instruction have to share.
enum Shares : uint8_t {
  kTakesAddress = 1,
  kWritesOutput = 2,
  kWritesSlot = 4,
  kWritesAddress = 8,
  kTakesSourceC = 16,
  kTakesSharedSwizzle = 32,
};
constexpr uint8_t kHighConstant = 0xFF;  // equal to no other

// An operation, and the value that begins with it. A value is everything that has to stay in one register: writes of
// different components belong together once a source reads them together.
struct Item {
  // The operation.
  uint16_t firstEdge;
  uint16_t pending;         // operations that have to run before and haven't
  uint16_t lateFor;         // the node in which it would wait for the node before
  uint16_t value;           // that it writes; kNone in a register that never changes
  uint16_t sourceValues[3];
  uint16_t overwritten[4];  // who wrote the components before
  uint8_t input;            // register + 1
  uint8_t constant;         // register + 1, or kHighConstant
  uint8_t shares;
  uint8_t issueClass;

  // The value. Its registers' other values are known by their neighbours: first those that live, then those to come.
  uint16_t end;       // last operation with it
  uint16_t accesses;  // that haven't run
  uint16_t previous, next;
  uint16_t startNode;  // kNone before it lives
  uint8_t reg;
  uint8_t components;
};

struct Edge {
  uint16_t to : 15;
  uint16_t isResult : 1;  // not only an order
  uint16_t next;
};

class Scheduler {
 public:
  Scheduler(DevVector<IrOperation>* operations, DevVector<IrNode>* nodes)
      : operations_(operations->begin()), nodes_(nodes), count_(operations->Size()) {}
  ~Scheduler() {
    DevFree(items_);
    DevFree(edges_);
  }

  void Run() {
    items_ = static_cast<Item*>(DevAlloc(count_ * sizeof(Item)));
    if (!items_ || !GrowEdges() || !Link()) return;
    Place();
    WriteRegisters();
  }

 private:
  bool GrowEdges();
  bool AddEdge(uint32_t from, uint32_t to, bool isResult);
  uint32_t ValueOf(uint32_t item);
  uint32_t Merge(uint32_t a, uint32_t b);
  bool LinkSource(uint32_t at, uint32_t reg, uint32_t components, uint16_t* value);
  bool LinkOverwritten(uint32_t at);
  bool Link();

  bool IsFree(uint32_t reg, uint32_t components, uint32_t until, uint32_t value) const;
  void Move(uint32_t value, uint32_t reg);
  bool FindRegister(uint32_t at);
  bool ForwardThroughScratch(uint32_t reader);
  uint32_t RegisterOf(uint32_t at) const {
    const Item& item = items_[at];
    return item.value == kNone ? item.reg : items_[item.value].reg;
  }
  bool IsLate(uint32_t at) const;
  void MarkLate(uint32_t at, uint32_t node);
  bool CanWriteScratch(const IrNode& node, uint32_t writer) const;
  uint32_t FindFiller(uint32_t but);
  uint32_t FindPartner(uint32_t at);
  void Start(uint32_t at);
  void Access(uint32_t value);
  void Finish(uint32_t at);
  void Place();
  void WriteRegisters();

  void Unlink(uint32_t value) {
    Item& v = items_[value];
    (v.previous == kNone ? values_[v.reg] : items_[v.previous].next) = v.next;
    if (v.next != kNone) items_[v.next].previous = v.previous;
  }
  void LinkFirst(uint32_t value) {
    Item& v = items_[value];
    v.previous = kNone;
    v.next = values_[v.reg];
    if (v.next != kNone) items_[v.next].previous = static_cast<uint16_t>(value);
    values_[v.reg] = static_cast<uint16_t>(value);
  }

  IrOperation* operations_;
  DevVector<IrNode>* nodes_;
  uint32_t count_;
  Item* items_ = nullptr;
  Edge* edges_ = nullptr;
  uint32_t edgeCount_ = 0, edgeRoom_ = 0;
  uint32_t node_ = 0;               // that is being filled
  uint32_t first_ = 0;              // the first operation that has no place yet
  uint16_t writers_[kIrRegisters][4];  // while linking: the last writer of each component
  uint16_t values_[kMovable] = {};  // the first value of each register
  uint32_t ready_[2][kMaxScheduledOperations / 32] = {};  // by unit
};

bool Scheduler::GrowEdges() {
  uint32_t room = edgeRoom_ ? edgeRoom_ * 2 : count_ * 4;
  auto* grown = room < kNone ? static_cast<Edge*>(DevAlloc(room * sizeof(Edge))) : nullptr;
  if (!grown) return false;
  if (edgeCount_) __builtin_memcpy(grown, edges_, edgeCount_ * sizeof(Edge));
  DevFree(edges_);
  edges_ = grown;
  edgeRoom_ = room;
  return true;
}

bool Scheduler::AddEdge(uint32_t from, uint32_t to, bool isResult) {
  if (edgeCount_ == edgeRoom_ && !GrowEdges()) return false;
  edges_[edgeCount_] = {static_cast<uint16_t>(to), isResult, items_[from].firstEdge};
  items_[from].firstEdge = static_cast<uint16_t>(edgeCount_++);
  ++items_[to].pending;
  return true;
}

// Until everything is linked, `value` leads to an earlier operation of the same value, and from the first to itself.
uint32_t Scheduler::ValueOf(uint32_t item) {
  while (items_[item].value != item) item = items_[item].value = items_[items_[item].value].value;
  return item;
}

uint32_t Scheduler::Merge(uint32_t a, uint32_t b) {
  if (a == b) return a;
  if (a > b) {
    uint32_t swap = a;
    a = b;
    b = swap;
  }
  items_[b].value = static_cast<uint16_t>(a);
  if (items_[b].end > items_[a].end) items_[a].end = items_[b].end;
  items_[a].accesses += items_[b].accesses;
  items_[a].components |= items_[b].components;
  return a;
}

// The components of a source come after the operations that write them, and become one value.
bool Scheduler::LinkSource(uint32_t at, uint32_t reg, uint32_t components, uint16_t* value) {
  uint32_t found = kNone, last = kNone;
  for (const uint16_t* writer = writers_[reg]; components; components >>= 1, ++writer) {
    if (!(components & 1) || *writer == kNone || *writer == last) continue;
    last = *writer;
    if (!AddEdge(last, at, true)) return false;
    if (!IsFixed(reg)) found = found == kNone ? ValueOf(last) : Merge(found, ValueOf(last));
  }
  if (found != kNone) {
    items_[found].end = static_cast<uint16_t>(at);
    ++items_[found].accesses;
  }
  *value = static_cast<uint16_t>(found);
  return true;
}

// In a register that can't be exchanged, a write comes after everything that had to do with the components before.
bool Scheduler::LinkOverwritten(uint32_t at) {
  const Item& item = items_[at];
  uint32_t last = kNone;
  for (uint32_t c = 0; c < 4; ++c) {
    uint32_t writer = item.overwritten[c];
    if (item.value != kNone) {
      // Other values may have used the register in between; they can be exchanged.
      const uint32_t value = ValueOf(at);
      if (value == at) return true;
      while (writer != kNone && writer >= value && ValueOf(writer) != value) writer = items_[writer].overwritten[c];
      if (writer != kNone && writer < value) writer = kNone;
    }
    if (writer == kNone || writer == last) continue;
    last = writer;
    for (uint32_t e = items_[writer].firstEdge; e != kNone; e = edges_[e].next)
      if (edges_[e].isResult && edges_[e].to < at && !AddEdge(edges_[e].to, at, false)) return false;
    if (!AddEdge(writer, at, false)) return false;
  }
  return true;
}

bool Scheduler::Link() {
  for (auto& components : writers_)
    for (uint16_t& writer : components) writer = kNone;

  for (uint32_t i = 0; i < count_; ++i) {
    const IrOperation& operation = operations_[i];
    Item& item = items_[i];
    item.firstEdge = item.lateFor = item.startNode = kNone;
    item.sourceValues[0] = item.sourceValues[1] = item.sourceValues[2] = kNone;
    item.issueClass = HwOpcodeRowOf(operation.operation)->issueClass;

    item.shares = operation.usesAddress ? kTakesAddress : 0;
    if (operation.Unit() || operation.sourceCount == 3) item.shares |= kTakesSourceC;
    for (uint32_t s = 0; s < operation.sourceCount; ++s) {
      const IrSource& source = operation.sources[s];
      if (source.file == kHwInput) item.input = source.reg + 1;
      if (source.file == kHwConstant) item.constant = source.relative || source.reg >= 16 ? kHighConstant : source.reg + 1;
      if (source.swizzle != kHwIdentity && (s || operation.Unit())) item.shares |= kTakesSharedSwizzle;
      if (source.tracked != kIrNone && !LinkSource(i, source.tracked, source.reads, &item.sourceValues[s])) return false;
    }
    uint16_t none;
    if (operation.ReadsShaderAddress() && !LinkSource(i, kIrShaderAddress, 1u << operation.addressComponent, &none))
      return false;

    uint32_t reg = operation.destTracked;
    item.value = IsFixed(reg) ? kNone : static_cast<uint16_t>(i);
    if (reg >= kIrOutputs) item.shares |= kWritesOutput;
    else if (reg >= kIrSlots) item.shares |= kWritesSlot;
    else if (reg >= kIrAddresses) item.shares |= kWritesAddress;
    item.end = static_cast<uint16_t>(i);
    item.accesses = 1;
    item.reg = static_cast<uint8_t>(reg);
    item.components = operation.writeMask;
    for (uint32_t c = 0; c < 4; ++c) {
      item.overwritten[c] = kNone;
      if (!(operation.writeMask >> c & 1)) continue;
      item.overwritten[c] = writers_[reg][c];
      writers_[reg][c] = static_cast<uint16_t>(i);
    }
  }

  for (uint16_t& value : values_) value = kNone;
  for (uint32_t i = count_; i--;) {
    if (!LinkOverwritten(i)) return false;
    if (items_[i].value == i) LinkFirst(i);
    if (!items_[i].pending) ready_[operations_[i].Unit()][i / 32] |= 1u << i % 32;
  }
  for (uint32_t i = 0; i < count_; ++i) {
    Item& item = items_[i];
    if (item.value != kNone) item.value = static_cast<uint16_t>(ValueOf(i));
    for (uint16_t& value : item.sourceValues)
      if (value != kNone) value = static_cast<uint16_t>(ValueOf(value));
  }
  return true;
}

// Whether a register can take a value from now on, and keep it until an operation has run in the old order.
bool Scheduler::IsFree(uint32_t reg, uint32_t components, uint32_t until, uint32_t value) const {
  for (uint32_t other = values_[reg]; other != kNone; other = items_[other].next) {
    const Item& o = items_[other];
    bool lives = o.startNode != kNone;
    if (!lives && other > until) return true;
    if (other != value && o.components & components) return false;
  }
  return true;
}

void Scheduler::Move(uint32_t value, uint32_t reg) {
  Unlink(value);
  items_[value].reg = static_cast<uint8_t>(reg);
  LinkFirst(value);
}

// Makes room for a result that is written before its turn.
bool Scheduler::FindRegister(uint32_t at) {
  uint32_t value = items_[at].value;
  if (value == kNone || IsFree(items_[value].reg, operations_[at].writeMask, at, value)) return true;
  if (items_[value].startNode != kNone) return false;
  for (uint32_t reg = 0; reg < kHwTemporaries; ++reg) {
    if (IsFixed(reg) || !IsFree(reg, items_[value].components, items_[value].end, value)) continue;
    Move(value, reg);
    return true;
  }
  return false;
}

// Scratch registers deliver the results of simple operations in time.
bool Scheduler::IsLate(uint32_t at) const {
  uint32_t reg = RegisterOf(at);
  return reg < kIrScratches || reg >= kMovable || HwOpcodeRowOf(operations_[at].operation)->latencyClass >= 3;
}

void Scheduler::MarkLate(uint32_t at, uint32_t node) {
  for (uint32_t e = items_[at].firstEdge; e != kNone; e = edges_[e].next)
    if (edges_[e].isResult) items_[edges_[e].to].lateFor = static_cast<uint16_t>(node);
}

// A node whose result moved to a scratch register reads one of them at most, and writes one, beside one temporary.
bool Scheduler::CanWriteScratch(const IrNode& node, uint32_t writer) const {
  uint32_t read = kNone;
  for (uint32_t at : node.units) {
    if (at == kIrNoOperation) continue;
    if (at != writer && RegisterOf(at) >= kIrScratches && RegisterOf(at) < kMovable) return false;
    for (uint32_t s = 0; s < operations_[at].sourceCount; ++s) {
      uint32_t value = items_[at].sourceValues[s];
      if (value == kNone || items_[value].reg < kIrScratches) continue;
      if (read != kNone && read != items_[value].reg) return false;
      read = items_[value].reg;
    }
  }
  return true;
}

// Moves what the last node has written to scratch registers, as far as the reader would wait for it.
bool Scheduler::ForwardThroughScratch(uint32_t reader) {
  const IrNode& last = (*nodes_)[node_ - 1];
  const Item& r = items_[reader];
  bool moved = false;
  for (uint32_t writer : last.units) {
    if (writer == kIrNoOperation || !IsLate(writer)) continue;
    uint32_t value = items_[writer].value;
    if (value == kNone || (value != r.sourceValues[0] && value != r.sourceValues[1] && value != r.sourceValues[2])) continue;
    if (items_[value].startNode != node_ - 1 || HwOpcodeRowOf(operations_[writer].operation)->latencyClass >= 3) continue;
    if (!CanWriteScratch(last, writer)) continue;
    for (uint32_t reg = kIrScratches; reg < kMovable; ++reg) {
      if (!IsFree(reg, items_[value].components, items_[value].end, value)) continue;
      Move(value, reg);
      moved = true;
      break;
    }
  }
  if (!moved) return false;

  // The other readers needn't wait either.
  for (uint32_t writer : last.units)
    if (writer != kIrNoOperation) MarkLate(writer, kNone);
  for (uint32_t writer : last.units)
    if (writer != kIrNoOperation && IsLate(writer)) MarkLate(writer, node_);
  return r.lateFor != node_;
}

// An operation that is ready and needn't wait, in place of one that would.
uint32_t Scheduler::FindFiller(uint32_t but) {
  uint32_t tries = kTries;
  for (uint32_t word = but / 32; word <= (count_ - 1) / 32; ++word)
    for (uint32_t bits = ready_[0][word] | ready_[1][word]; bits; bits &= bits - 1) {
      uint32_t at = word * 32 + __builtin_ctz(bits);
      if (at == but || items_[at].lateFor == node_) continue;
      if (FindRegister(at)) return at;
      if (!--tries) return kNone;
    }
  return kNone;
}

// An operation for the other unit of the same instruction.
uint32_t Scheduler::FindPartner(uint32_t at) {
  const Item& item = items_[at];
  uint32_t unit = 1 - operations_[at].Unit();
  bool mayWait = item.lateFor == node_;
  uint32_t tries = kTries;
  for (uint32_t word = first_ / 32; word <= (count_ - 1) / 32; ++word)
    for (uint32_t bits = ready_[unit][word]; bits; bits &= bits - 1) {
      uint32_t other = word * 32 + __builtin_ctz(bits);
      const Item& o = items_[other];
      if (o.lateFor == node_ && !mayWait) continue;
      if (o.shares & item.shares || o.issueClass == item.issueClass ||
          (o.input && item.input && o.input != item.input) ||
          (o.constant && item.constant && (o.constant != item.constant || o.constant == kHighConstant))) {
      } else if (FindRegister(other)) {
        return other;
      }
      if (!--tries) return kNone;
    }
  return kNone;
}

void Scheduler::Start(uint32_t at) {
  uint32_t value = items_[at].value;
  ready_[operations_[at].Unit()][at / 32] &= ~(1u << at % 32);
  if (value == kNone || items_[value].startNode != kNone) return;
  items_[value].startNode = static_cast<uint16_t>(node_);
  Move(value, items_[value].reg);
}

void Scheduler::Access(uint32_t value) {
  if (value != kNone && !--items_[value].accesses) Unlink(value);
}

void Scheduler::Finish(uint32_t at) {
  for (uint32_t s = 0; s < operations_[at].sourceCount; ++s) Access(items_[at].sourceValues[s]);
  Access(items_[at].value);
  bool late = IsLate(at);
  for (uint32_t e = items_[at].firstEdge; e != kNone; e = edges_[e].next) {
    uint32_t to = edges_[e].to;
    if (late && edges_[e].isResult) items_[to].lateFor = static_cast<uint16_t>(node_ + 1);
    if (!--items_[to].pending) ready_[operations_[to].Unit()][to / 32] |= 1u << to % 32;
  }
  items_[at].pending = kNone;
}

void Scheduler::Place() {
  while (first_ < count_) {
    uint32_t at = first_;
    if (items_[at].lateFor == node_ && !ForwardThroughScratch(at)) {
      uint32_t filler = FindFiller(at);
      if (filler != kNone) at = filler;
    }
    Start(at);
    uint32_t partner = FindPartner(at);
    IrNode* node = &(*nodes_)[node_];
    node->units[operations_[at].Unit()] = at;
    node->units[1 - operations_[at].Unit()] = partner == kNone ? kIrNoOperation : partner;
    if (partner != kNone) Start(partner);
    Finish(at);
    if (partner != kNone) Finish(partner);
    ++node_;
    while (first_ < count_ && items_[first_].pending == kNone) ++first_;
  }
}

void Scheduler::WriteRegisters() {
  auto write = [this](uint32_t value, uint8_t* file, uint8_t* reg, uint8_t* tracked) {
    if (value == kNone) return;
    *tracked = items_[value].reg;
    bool scratch = *tracked >= kIrScratches;
    *file = scratch ? kHwScratch : kHwTemporary;
    *reg = scratch ? *tracked - kIrScratches : *tracked;
  };
  for (uint32_t i = 0; i < count_; ++i) {
    IrOperation* operation = &operations_[i];
    write(items_[i].value, &operation->destFile, &operation->destReg, &operation->destTracked);
    for (uint32_t s = 0; s < operation->sourceCount; ++s) {
      IrSource* source = &operation->sources[s];
      write(items_[i].sourceValues[s], &source->file, &source->reg, &source->tracked);
    }
  }
  nodes_->Resize(node_, {});
}

}  // namespace

void ScheduleOperations(DevVector<IrOperation>* operations, DevVector<IrNode>* nodes) {
  if (operations->Size() > 1) Scheduler(operations, nodes).Run();
}
