/*
 * Finds the head record or the mirror record in which an output is active, and derives the
 * output's pipe, grid cell and rectangle from it. The devices of an adapter share one table, whose
 * records lie in memory that the device reaches through `shared`. Searching functions point
 * `selected` at the outputs of one record, and the slot readers then read from there. A slot
 * reader's answer therefore belongs to the last search, and even a plain question can move the
 * selection.
 */
#include "driver/display/head_table.h"

#include "driver/core/geometry.h"

namespace {

// The first record in which the output is active; kMaximumHeads when there is none.
uint32_t FindHead(CHeadTable* table, uint32_t output) {
  uint32_t head = 0;
  while (head < kMaximumHeads && !IsOutputOnHead(table, output, head)) ++head;
  // The head that was found stays selected, so a caller can read the output's slot at once.
  return head;
}

}  // namespace

CHeadTable::CHeadTable(CPdev* pdev)
    : heads(pdev->shared->headRecords), mirror(&pdev->shared->mirrorRecord), selected(&heads->outputs) {}

BOOL HeadTableCreate(CPdev* pdev) {
  // A device that isn't alone uses the table that is already there, and the result only says
  // whether there is one.
  if (IsSolePdev(pdev)) pdev->adapter->headTable = new CHeadTable(pdev);
  return pdev->adapter->headTable != nullptr;
}

void HeadTableDestroy(CPdev* pdev) {
  // The other devices still use the table.
  if (!IsSolePdev(pdev)) return;
  delete pdev->adapter->headTable;
  pdev->adapter->headTable = nullptr;
}

uint32_t OutputSlotIsActive(const CHeadTable* table, uint32_t output) {
  // The number is unsigned, so -1 arrives as a huge value and fails the range test.
  return output < kOutputs ? table->selected->outputs[output].active : 0;
}

BOOL OutputSlotCell(const CHeadTable* table, uint32_t output, POINTL* cell) {
  if (!OutputSlotIsActive(table, output)) return FALSE;
  const OutputPlace& place = table->selected->outputs[output];
  *cell = {static_cast<LONG>(place.column), static_cast<LONG>(place.row)};
  return TRUE;
}

int32_t OutputSlotPipe(const CHeadTable* table, uint32_t output) {
  return OutputSlotIsActive(table, output) ? static_cast<int32_t>(table->selected->outputs[output].pipe) : -1;
}

BOOL IsOutputOnHead(CHeadTable* table, uint32_t output, uint32_t head) {
  if (head >= kMaximumHeads) return FALSE;
  table->selected = &table->heads[head].outputs;
  return OutputSlotIsActive(table, output) != 0;
}

int32_t FindHeadForOutput(CHeadTable* table, uint32_t output) {
  uint32_t head = FindHead(table, output);
  return head < kMaximumHeads ? static_cast<int32_t>(head) : -1;
}

int32_t HeadOutputPipe(CHeadTable* table, uint32_t output, uint32_t head) {
  return IsOutputOnHead(table, output, head) ? OutputSlotPipe(table, output) : -1;
}

HeadRecord* HeadRecordOfOutput(CHeadTable* table, uint32_t output) {
  uint32_t head = FindHead(table, output);
  if (head < kMaximumHeads) return &table->heads[head];
  // The mirror record is tried last, so an output that is active in both answers with its head.
  // The matching record stays selected, which OutputPipe relies on.
  table->selected = &table->mirror->outputs;
  return OutputSlotIsActive(table, output) ? table->mirror : nullptr;
}

int32_t OutputPipe(CHeadTable* table, uint32_t output) {
  return HeadRecordOfOutput(table, output) ? OutputSlotPipe(table, output) : -1;
}

int32_t MirrorRecordFirstOutput(CHeadTable* table) {
  table->selected = &table->mirror->outputs;
  for (uint32_t output = 0; output < kOutputs; ++output)
    if (OutputSlotIsActive(table, output)) return static_cast<int32_t>(output);
  return -1;
}

BOOL HeadOutputRect(CHeadTable* table, uint32_t output, uint32_t head, RECTL* rect) {
  POINTL cell;
  if (!IsOutputOnHead(table, output, head) || !OutputSlotCell(table, output, &cell)) return FALSE;
  const ModeRecord& mode = table->heads[head].mode;
  SIZEL size = {static_cast<LONG>(mode.width), static_cast<LONG>(mode.height)};
  SwapExtentsForRotation(&size, mode.rotation);
  // With an unturned 2560 x 1024 mode in two columns and one row, the cell in column 1 gets 1280
  // to 2560 across and 0 to 1024 down. A count of 0 leaves the size undivided.
  if (table->selected->columns) size.cx /= static_cast<LONG>(table->selected->columns);
  if (table->selected->rows) size.cy /= static_cast<LONG>(table->selected->rows);
  *rect = {cell.x * size.cx, cell.y * size.cy, (cell.x + 1) * size.cx, (cell.y + 1) * size.cy};
  return TRUE;
}

BOOL OutputEnumerate(CHeadTable* table, uint32_t n, uint32_t* output) {
  // The mirrored output is counted with the mirror record only.
  const int32_t mirrored = MirrorRecordFirstOutput(table);
  for (uint32_t head = 0; head <= kMaximumHeads; ++head) {
    const bool isMirror = head == kMaximumHeads;
    table->selected = isMirror ? &table->mirror->outputs : &table->heads[head].outputs;
    for (uint32_t i = 0; i < kOutputs; ++i) {
      // Skipped outputs end the condition before `n--`, so they use up no number. With n = 1 the
      // first output that counts lowers n to 0, and the second is the answer.
      if (!OutputSlotIsActive(table, i) || (!isMirror && static_cast<int32_t>(i) == mirrored) || n--) continue;
      *output = i;
      return TRUE;
    }
  }
  return FALSE;
}

BOOL FindOutputOfPipe(CHeadTable* table, uint32_t pipe, uint32_t n, uint32_t* output) {
  // OutputPipe moves the selection, which does no harm here because each OutputEnumerate call
  // starts again from the first head.
  for (uint32_t i = 0; OutputEnumerate(table, i, output); ++i)
    if (OutputPipe(table, *output) == static_cast<int32_t>(pipe) && !n--) return TRUE;
  return FALSE;
}
