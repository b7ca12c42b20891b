// What the miniport says about the heads of a board: each one's mode, and the outputs that it drives.
#pragma once

#include "driver/core/pdev.h"

// Some lookups select an output table first; the OutputSlot... ones read the one that was selected last.
struct CHeadTable : DevObject {
  explicit CHeadTable(CPdev* pdev);

  HeadRecord* heads;   // four
  HeadRecord* mirror;  // outputs that repeat another head
  const OutputTable* selected;
};

BOOL HeadTableCreate(CPdev* pdev);
void HeadTableDestroy(CPdev* pdev);

// Outputs and heads count from 0. An output or head that doesn't exist, -1 among them, answers like an inactive one.
uint32_t OutputSlotIsActive(const CHeadTable* table, uint32_t output);
BOOL OutputSlotCell(const CHeadTable* table, uint32_t output, POINTL* cell);
int32_t OutputSlotPipe(const CHeadTable* table, uint32_t output);  // -1: inactive

BOOL IsOutputOnHead(CHeadTable* table, uint32_t output, uint32_t head);
int32_t FindHeadForOutput(CHeadTable* table, uint32_t output);              // -1: none
int32_t HeadOutputPipe(CHeadTable* table, uint32_t output, uint32_t head);  // -1: inactive
HeadRecord* HeadRecordOfOutput(CHeadTable* table, uint32_t output);         // null: none
int32_t OutputPipe(CHeadTable* table, uint32_t output);                     // -1: none
int32_t MirrorRecordFirstOutput(CHeadTable* table);                         // -1: none
// The part of the head's desktop that the output shows. FALSE when it shows none.
BOOL HeadOutputRect(CHeadTable* table, uint32_t output, uint32_t head, RECTL* rect);
// The n-th active output of the board.
BOOL OutputEnumerate(CHeadTable* table, uint32_t n, uint32_t* output);
// The n-th of those that a pipe drives.
BOOL FindOutputOfPipe(CHeadTable* table, uint32_t pipe, uint32_t n, uint32_t* output);
