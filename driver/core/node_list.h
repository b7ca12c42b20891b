// Doubly linked lists.
#pragma once

#include "driver/core/memory.h"

// For every list with a first and a last node, whose nodes know the previous and the next.
void LinkLast(auto* list, auto* node) {
  node->previous = list->last;
  node->next = nullptr;
  (list->last ? list->last->next : list->first) = node;
  list->last = node;
}
void Unlink(auto* list, auto* node) {
  (node->previous ? node->previous->next : list->first) = node->next;
  (node->next ? node->next->previous : list->last) = node->previous;
}

// A list of pointers to objects that others own.
struct ListNode : DevObject {
  ListNode* previous;
  ListNode* next;
  void* payload;
};

struct NodeList {
  NodeList() = default;
  ~NodeList() { ListClear(this); }
  NodeList(const NodeList&) = delete;
  NodeList& operator=(const NodeList&) = delete;

  friend void ListClear(NodeList* list);

  ListNode* first = nullptr;
  ListNode* last = nullptr;
  uint32_t count = 0;
};

// Null when there is no memory for the node.
ListNode* ListAppend(NodeList* list, void* payload);
void ListRemove(NodeList* list, ListNode* node);

// The first node with this payload, from `start` on or from the list's first.
ListNode* ListFind(const NodeList* list, const void* payload, ListNode* start = nullptr);
