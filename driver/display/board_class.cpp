/*
 * Asks the miniport for the board's id and sorts a few ids into class 1 or 4; other ids are
 * reported with class 0.
 */
#include "driver/display/board_class.h"

#include "driver/core/requests.h"

void BoardClassQuery(BoardClass* board, const HANDLE* miniport) {
  *board = {};
  const uint32_t selector = 0;
  BoardIdReply reply = {};
  if (!miniport || !MiniportRequest(*miniport, kRequestBoardId, &selector, &reply)) return;
  board->boardId = reply.board;
  board->revision = reply.revision;
  switch (reply.board) {
    case 849: case 1024: case 1280: case 1281: board->boardClass = 1; break;
    case 2384: case 2432: case 2448: board->boardClass = 4; break;
  }
}
