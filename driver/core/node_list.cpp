/*
 * Allocates and frees the nodes that carry payload pointers; the payloads stay with their owners.
 */
#include "driver/core/node_list.h"

ListNode* ListAppend(NodeList* list, void* payload) {
  auto* node = new ListNode;
  if (!node) return nullptr;
  node->payload = payload;
  LinkLast(list, node);
  ++list->count;
  return node;
}

void ListRemove(NodeList* list, ListNode* node) {
  if (!node) return;
  Unlink(list, node);
  --list->count;
  delete node;
}

ListNode* ListFind(const NodeList* list, const void* payload, ListNode* start) {
  // The start node itself is tested too. A null start means the whole list.
  ListNode* node = start ? start : list->first;
  while (node && node->payload != payload) node = node->next;
  return node;
}

void ListClear(NodeList* list) {
  while (list->first) ListRemove(list, list->first);
}
