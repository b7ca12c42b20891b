#include "driver/shaders/vs/ir_scheduler.h"

#include "driver/shaders/vs/hw_encoder.h"

namespace {

constexpr uint16_t kNone = 0xFFFF;
constexpr uint32_t kTries = 8;  // operations that are looked at for one place

// Registers whose values may be exchanged: temporaries and scratch registers, but for the pinned ones.
constexpr uint32_t kMovable = kIrScratches + kHwScratches;
constexpr bool IsFixed(uint32_t reg) { return reg >= kMovable || IrIsPinned(reg); }
constexpr uint32_t kTemporariesToUse = 0xFFFF & ~kIrPinnedTemporaries;

// What the two operations of one instruction can't both have.
enum Needs : uint8_t {
  kNeedsAddress = 1,
  kNeedsOutput = 2,
  kNeedsSlot = 4,
  kNeedsAddressWrite = 8,
  kNeedsSourceC = 16,
  kNeedsSharedSwizzle = 32,
};
constexpr uint8_t kHighConstant = 0xFF;  // equal to no other

struct Step {
  uint16_t firstEdge;
  uint16_t pending;         // operations that have to run before; kNone once this one has its place
  uint16_t lateFor;         // the node in which it would wait for the node before
  uint16_t height;          // nodes to the end of the longest chain of results that begins here
  uint16_t value;           // that it writes; kNone in a fixed register
  uint16_t sources[3];      // values that it reads
  union {
    uint16_t overwritten[4];  // while linking: who wrote the components before
    uint16_t nextReady;       // then: the next operation of its unit that could run, higher ones first
  };
  uint8_t input;            // register + 1
  uint8_t constant;         // register + 1, or kHighConstant
  uint8_t needs;
  uint8_t issueClass;
  uint8_t unit;
  uint8_t components;  // that it writes
  uint8_t reg;
  bool isQuick;  // a scratch register delivers the result in time
};
static_assert(sizeof(Step) == 32);

// Everything that has to stay in one register: writes of different components are one value once a source reads them
// together. Its number is that of the operation that begins it.
struct Value {
  uint16_t end;       // the last operation with it
  uint16_t accesses;  // that have no place yet
  uint16_t next;      // that begins in the same register
  uint16_t startNode;  // kNone before it lives
  uint16_t writers;
  uint8_t reg;
  uint8_t components;
};

// One word, because there are many of them: what comes later, whether it reads a result, and the next edge.
class Edge {
 public:
  Edge(uint32_t to, bool isResult, uint32_t next) : word_(next << 16 | (isResult ? 0x8000 : 0) | to) {}
  uint32_t To() const { return word_ & 0x7FFF; }
  bool IsResult() const { return word_ & 0x8000; }
  uint32_t Next() const { return word_ >> 16; }

 private:
  uint32_t word_;
};

// One byte for each component.
constexpr uint32_t PerComponent(uint32_t components) { return components * 0x204081 & 0x01010101; }

class Scheduler {
 public:
  Scheduler(DevVector<IrOperation>* operations, DevVector<IrNode>* nodes)
      : operations_(operations->begin()), nodes_(nodes), count_(operations->Size()) {}
  ~Scheduler() {
    DevFree(steps_);
    DevFree(edges_);
  }

  void Run() {
    steps_ = static_cast<Step*>(DevAlloc(count_ * (sizeof(Step) + sizeof(Value))));
    values_ = reinterpret_cast<Value*>(steps_ + count_);
    if (!steps_ || !GrowEdges() || !Link()) return;
    while (first_ < count_) PlaceNode();
    WriteRegisters();
  }

 private:
  bool GrowEdges();
  bool AddEdge(uint32_t from, uint32_t to, bool isResult) {
    if (edgeCount_ == edgeRoom_ && !GrowEdges()) return false;
    edges_[edgeCount_] = {to, isResult, steps_[from].firstEdge};
    steps_[from].firstEdge = static_cast<uint16_t>(edgeCount_++);
    ++steps_[to].pending;
    return true;
  }
  uint32_t ValueOf(uint32_t writer);
  uint32_t Merge(uint32_t a, uint32_t b);
  bool LinkSource(uint32_t at, uint32_t reg, uint32_t components, uint16_t* value);
  bool LinkOverwritten(uint32_t at);
  bool Link();

  uint32_t RegisterOf(const Step& step) const { return step.value == kNone ? step.reg : values_[step.value].reg; }
  bool IsLate(const Step& step) const {
    return !step.isQuick || step.value == kNone || values_[step.value].reg < kIrScratches;
  }
  bool IsFree(uint32_t reg, uint32_t components, uint32_t until, uint32_t value);
  uint32_t FindRegister(uint32_t at);
  void Live(const Value& value) {
    living_[value.reg] += PerComponent(value.components);
    unused_ &= ~(1u << value.reg);
  }
  void Die(const Value& value) {
    living_[value.reg] -= PerComponent(value.components);
    if (!living_[value.reg]) unused_ |= 1u << value.reg & kTemporariesToUse;
  }
  bool CanWriteScratch(uint32_t writer) const;
  void MarkLate(const Step& step, uint32_t node);
  bool ForwardThroughScratch(const Step& reader);
  void AddReady(uint32_t at);
  uint32_t FindNext(bool mayWait, uint32_t* reg);
  uint32_t FindPartner(const Step& step, uint32_t* reg);
  void Start(uint32_t at, uint32_t reg);
  void Access(uint32_t value);
  void Finish(uint32_t at);
  void PlaceNode();
  void WriteRegisters();

  IrOperation* operations_;
  DevVector<IrNode>* nodes_;
  uint32_t count_;
  Step* steps_ = nullptr;
  Value* values_ = nullptr;
  Edge* edges_ = nullptr;
  uint32_t edgeCount_ = 0, edgeRoom_ = 0;
  uint16_t writers_[kIrRegisters][4];  // while linking: the last writer of each component

  uint32_t first_ = 0;  // the first operation without a place
  uint32_t node_ = 0;   // that is being filled
  uint32_t last_[2] = {kNone, kNone};  // what the node before does
  uint16_t ready_[2] = {kNone, kNone};  // the first operation of each unit that could run
  uint32_t living_[kMovable] = {};  // values in each register, one byte for each component
  uint32_t unused_ = kTemporariesToUse;  // where nothing lives
  uint16_t coming_[kMovable];       // the first value of each that doesn't live yet, or one before it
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

// ---- What depends on what -------------------------------------------------------------------------------------------

// While values grow together, Step::value leads to an earlier writer of the same value, and from the first to itself.
uint32_t Scheduler::ValueOf(uint32_t writer) {
  while (steps_[writer].value != writer) writer = steps_[writer].value = steps_[steps_[writer].value].value;
  return writer;
}

uint32_t Scheduler::Merge(uint32_t a, uint32_t b) {
  if (a == b) return a;
  if (a > b) {
    uint32_t swap = a;
    a = b;
    b = swap;
  }
  steps_[b].value = static_cast<uint16_t>(a);
  if (values_[b].end > values_[a].end) values_[a].end = values_[b].end;
  values_[a].accesses += values_[b].accesses;
  values_[a].writers += values_[b].writers;
  values_[a].components |= values_[b].components;
  return a;
}

bool Scheduler::LinkSource(uint32_t at, uint32_t reg, uint32_t components, uint16_t* value) {
  uint32_t found = kNone, last = kNone;
  bool fixed = IsFixed(reg);
  for (const uint16_t* writer = writers_[reg]; components; components >>= 1, ++writer) {
    if (!(components & 1) || *writer == kNone || *writer == last) continue;
    last = *writer;
    if (!AddEdge(last, at, true)) return false;
    if (!fixed) found = found == kNone ? ValueOf(last) : Merge(found, ValueOf(last));
  }
  if (found != kNone) {
    values_[found].end = static_cast<uint16_t>(at);
    ++values_[found].accesses;
  }
  *value = static_cast<uint16_t>(found);
  return true;
}

// Within a value or a fixed register, a write comes after everything that had to do with the components before.
bool Scheduler::LinkOverwritten(uint32_t at) {
  const Step& step = steps_[at];
  uint32_t value = step.value == kNone ? kNone : ValueOf(at);
  if (value == at) return true;
  uint32_t last = kNone;
  for (uint32_t c = 0; c < 4; ++c) {
    uint32_t writer = step.overwritten[c];
    // Other values may have used the register in between; they can be exchanged.
    if (value != kNone) {
      while (writer != kNone && writer >= value && ValueOf(writer) != value) writer = steps_[writer].overwritten[c];
      if (writer < value) continue;
    }
    if (writer == kNone || writer == last) continue;
    last = writer;
    for (uint32_t e = steps_[writer].firstEdge; e != kNone; e = edges_[e].Next())
      if (edges_[e].IsResult() && edges_[e].To() < at && !AddEdge(edges_[e].To(), at, false)) return false;
    if (!AddEdge(writer, at, false)) return false;
  }
  return true;
}

bool Scheduler::Link() {
  __builtin_memset(writers_, 0xFF, sizeof(writers_));
  __builtin_memset(coming_, 0xFF, sizeof(coming_));

  for (uint32_t i = 0; i < count_; ++i) {
    const IrOperation& operation = operations_[i];
    const HwOpcodeRow& row = *HwOpcodeRowOf(operation.operation);
    Step& step = steps_[i];
    step.firstEdge = step.lateFor = kNone;
    step.sources[0] = step.sources[1] = step.sources[2] = kNone;
    step.issueClass = row.issueClass;
    step.isQuick = row.latencyClass < 3;
    step.unit = static_cast<uint8_t>(operation.Unit());
    step.components = operation.writeMask;
    uint32_t reg = step.reg = operation.destTracked;

    uint32_t needs = operation.usesAddress ? kNeedsAddress : 0;
    if (step.unit || operation.sourceCount == 3) needs |= kNeedsSourceC;
    if (reg >= kIrAddresses)
      needs |= reg >= kIrOutputs ? kNeedsOutput : reg >= kIrSlots ? kNeedsSlot : kNeedsAddressWrite;
    for (uint32_t s = 0; s < operation.sourceCount; ++s) {
      const IrSource& source = operation.sources[s];
      if (source.swizzle != kHwIdentity && (s || step.unit)) needs |= kNeedsSharedSwizzle;
      if (source.tracked != kIrNone) {
        if (!LinkSource(i, source.tracked, source.reads, &step.sources[s])) return false;
      } else if (source.file == kHwInput) {
        step.input = source.reg + 1;
      }
      if (source.file == kHwConstant)
        step.constant = source.relative || source.reg >= 16 ? kHighConstant : source.reg + 1;
    }
    step.needs = static_cast<uint8_t>(needs);
    uint16_t none;
    if (operation.ReadsShaderAddress() && !LinkSource(i, kIrShaderAddress, 1u << operation.addressComponent, &none))
      return false;

    step.value = kNone;
    if (!IsFixed(reg)) {
      step.value = static_cast<uint16_t>(i);
      values_[i] = {step.value, 1, kNone, kNone, 1, step.reg, step.components};
    }
    for (uint32_t c = 0; c < 4; ++c) {
      step.overwritten[c] = kNone;
      if (!(step.components >> c & 1)) continue;
      step.overwritten[c] = writers_[reg][c];
      writers_[reg][c] = static_cast<uint16_t>(i);
    }
  }

  for (uint32_t i = count_; i--;) {
    Step& step = steps_[i];
    if (!LinkOverwritten(i)) return false;
    if (step.value == i) {
      values_[i].next = coming_[step.reg];
      coming_[step.reg] = step.value;
    }
    uint32_t wait = step.isQuick && step.value != kNone ? 1 : 2, highest = 0;
    for (uint32_t e = step.firstEdge; e != kNone; e = edges_[e].Next()) {
      uint32_t height = steps_[edges_[e].To()].height + (edges_[e].IsResult() ? wait : 1);
      if (height > highest) highest = height;
    }
    step.height = static_cast<uint16_t>(highest);
    if (!step.pending) AddReady(i);
  }
  for (uint32_t i = 0; i < count_; ++i) {
    Step& step = steps_[i];
    if (step.value != kNone) step.value = steps_[step.value].value;  // earlier ones are done
    for (uint16_t& source : step.sources)
      if (source != kNone) source = static_cast<uint16_t>(ValueOf(source));
  }
  return true;
}

// ---- Registers ------------------------------------------------------------------------------------------------------

// Whether a register can take a value from now on, and keep it until an operation has run in the old order.
bool Scheduler::IsFree(uint32_t reg, uint32_t components, uint32_t until, uint32_t value) {
  uint32_t living = living_[reg];
  if (values_[value].reg == reg && values_[value].startNode != kNone) living -= PerComponent(values_[value].components);
  if (living & PerComponent(components) * 0xFF) return false;

  while (coming_[reg] != kNone && values_[coming_[reg]].startNode != kNone) coming_[reg] = values_[coming_[reg]].next;
  for (uint32_t other = coming_[reg]; other <= until; other = values_[other].next)
    if (other != value && values_[other].startNode == kNone && values_[other].components & components) return false;
  return true;
}

// A register for a result that is written before its turn; kNone when there is no room for it.
uint32_t Scheduler::FindRegister(uint32_t at) {
  const Step& step = steps_[at];
  if (step.value == kNone) return step.reg;
  const Value& value = values_[step.value];
  if (at == first_ || IsFree(value.reg, step.components, at, step.value)) return value.reg;
  if (value.startNode != kNone) return kNone;
  for (uint32_t regs = unused_; regs; regs &= regs - 1) {
    uint32_t reg = __builtin_ctz(regs);
    if (IsFree(reg, value.components, value.end, step.value)) return reg;
  }
  return kNone;
}

// ---- Results that come late -----------------------------------------------------------------------------------------

void Scheduler::MarkLate(const Step& step, uint32_t node) {
  for (uint32_t e = step.firstEdge; e != kNone; e = edges_[e].Next())
    if (edges_[e].IsResult()) steps_[edges_[e].To()].lateFor = static_cast<uint16_t>(node);
}

// A node whose result moved to a scratch register reads one of them at most, and writes one, beside one temporary.
bool Scheduler::CanWriteScratch(uint32_t writer) const {
  uint32_t read = kNone;
  for (uint32_t at : last_) {
    if (at == kNone) continue;
    const Step& step = steps_[at];
    if (at != writer && RegisterOf(step) >= kIrScratches && RegisterOf(step) < kMovable) return false;
    for (uint32_t source : step.sources) {
      if (source == kNone || values_[source].reg < kIrScratches) continue;
      if (read != kNone && read != values_[source].reg) return false;
      read = values_[source].reg;
    }
  }
  return true;
}

// Moves what the last node has written to scratch registers, as far as the reader would wait for it.
bool Scheduler::ForwardThroughScratch(const Step& reader) {
  bool moved = false;
  for (uint32_t at : last_) {
    if (at == kNone || !steps_[at].isQuick) continue;
    uint32_t value = steps_[at].value;
    if (value == kNone || (value != reader.sources[0] && value != reader.sources[1] && value != reader.sources[2]))
      continue;
    Value& v = values_[value];
    if (v.startNode != node_ - 1 || v.reg >= kIrScratches || !CanWriteScratch(at)) continue;
    // Nothing is known yet of what later writers will read.
    uint32_t writers = 0;
    for (uint32_t other : last_) writers += other != kNone && steps_[other].value == value;
    if (v.writers != writers) continue;
    for (uint32_t reg = kIrScratches; reg < kMovable; ++reg) {
      if (!IsFree(reg, v.components, v.end, value)) continue;
      Die(v);
      v.reg = static_cast<uint8_t>(reg);
      Live(v);
      moved = true;
      break;
    }
  }
  if (!moved) return false;

  // The other readers needn't wait either.
  for (uint32_t at : last_)
    if (at != kNone) MarkLate(steps_[at], kNone);
  for (uint32_t at : last_)
    if (at != kNone && IsLate(steps_[at])) MarkLate(steps_[at], node_);
  return reader.lateFor != node_;
}

// ---- Nodes ----------------------------------------------------------------------------------------------------------

void Scheduler::AddReady(uint32_t at) {
  Step& step = steps_[at];
  uint16_t* link = &ready_[step.unit];
  while (*link != kNone && (steps_[*link].height > step.height || (steps_[*link].height == step.height && *link < at)))
    link = &steps_[*link].nextReady;
  step.nextReady = *link;
  *link = static_cast<uint16_t>(at);
}

// The operation that the most depends on, of those that could run.
uint32_t Scheduler::FindNext(bool mayWait, uint32_t* reg) {
  uint32_t next[2] = {ready_[0], ready_[1]};
  for (uint32_t tries = kTries; tries; --tries) {
    uint32_t unit = next[0] == kNone || (next[1] != kNone && steps_[next[1]].height > steps_[next[0]].height);
    uint32_t at = next[unit];
    if (at == kNone) break;
    const Step& step = steps_[at];
    if (mayWait || step.lateFor != node_ || ForwardThroughScratch(step)) {
      *reg = FindRegister(at);
      if (*reg != kNone) return at;
    }
    next[unit] = step.nextReady;
  }
  return kNone;
}

// An operation for the other unit of the same instruction.
uint32_t Scheduler::FindPartner(const Step& step, uint32_t* reg) {
  bool mayWait = step.lateFor == node_;
  uint32_t tries = kTries;
  for (uint32_t at = ready_[1 - step.unit]; at != kNone && tries; at = steps_[at].nextReady) {
    const Step& other = steps_[at];
    if (other.needs & step.needs || other.issueClass == step.issueClass) continue;
    if (other.input && step.input && other.input != step.input) continue;
    if (other.constant && step.constant && (other.constant != step.constant || other.constant == kHighConstant))
      continue;
    --tries;
    if (!mayWait && other.lateFor == node_ && !ForwardThroughScratch(other)) continue;
    *reg = FindRegister(at);
    if (*reg != kNone) return at;
  }
  return kNone;
}

void Scheduler::Start(uint32_t at, uint32_t reg) {
  const Step& step = steps_[at];
  uint16_t* link = &ready_[step.unit];
  while (*link != at) link = &steps_[*link].nextReady;
  *link = step.nextReady;
  if (step.value == kNone) return;
  Value& value = values_[step.value];
  if (value.startNode != kNone) return;
  value.startNode = static_cast<uint16_t>(node_);
  value.reg = static_cast<uint8_t>(reg);
  Live(value);
}

void Scheduler::Access(uint32_t value) {
  if (value != kNone && !--values_[value].accesses) Die(values_[value]);
}

void Scheduler::Finish(uint32_t at) {
  Step& step = steps_[at];
  for (uint32_t source : step.sources) Access(source);
  Access(step.value);
  uint32_t lateFor = IsLate(step) ? node_ + 1 : kNone;
  for (uint32_t e = step.firstEdge; e != kNone; e = edges_[e].Next()) {
    Step& to = steps_[edges_[e].To()];
    if (edges_[e].IsResult() && lateFor != kNone) to.lateFor = static_cast<uint16_t>(lateFor);
    if (!--to.pending) AddReady(edges_[e].To());
  }
  step.pending = kNone;
}

void Scheduler::PlaceNode() {
  uint32_t reg, partnerReg = 0;
  uint32_t at = FindNext(false, &reg);
  if (at == kNone) at = FindNext(true, &reg);
  if (at == kNone) {
    // Nothing else finds a register. The old order always works.
    at = first_;
    reg = FindRegister(at);
  }
  Start(at, reg);
  uint32_t partner = FindPartner(steps_[at], &partnerReg);
  if (partner != kNone) Start(partner, partnerReg);
  Finish(at);
  if (partner != kNone) Finish(partner);

  uint32_t unit = steps_[at].unit;
  last_[unit] = at;
  last_[1 - unit] = partner;
  IrNode& node = (*nodes_)[node_++];
  node.units[unit] = at;
  node.units[1 - unit] = partner == kNone ? kIrNoOperation : partner;
  while (first_ < count_ && steps_[first_].pending == kNone) ++first_;
}

void Scheduler::WriteRegisters() {
  auto write = [this](uint32_t value, uint8_t* file, uint8_t* reg, uint8_t* tracked) {
    if (value == kNone) return;
    *tracked = values_[value].reg;
    bool scratch = *tracked >= kIrScratches;
    *file = scratch ? kHwScratch : kHwTemporary;
    *reg = scratch ? *tracked - kIrScratches : *tracked;
  };
  for (uint32_t i = 0; i < count_; ++i) {
    IrOperation* operation = &operations_[i];
    write(steps_[i].value, &operation->destFile, &operation->destReg, &operation->destTracked);
    for (uint32_t s = 0; s < operation->sourceCount; ++s) {
      IrSource* source = &operation->sources[s];
      write(steps_[i].sources[s], &source->file, &source->reg, &source->tracked);
    }
  }
  nodes_->Resize(node_, {});
}

}  // namespace

void ScheduleOperations(DevVector<IrOperation>* operations, DevVector<IrNode>* nodes) {
  if (operations->Size() > 1) Scheduler(operations, nodes).Run();
}
