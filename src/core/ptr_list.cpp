#include "core/ptr_list.h"

#include <new>

namespace roz {
namespace {

bool Holds(const PtrList* list, const u32* key) {
  if (list == nullptr || key == nullptr) return false;
  const PtrListNode* node = list->head;
  while (node != nullptr && node->value != key) node = node->next;
  return node != nullptr;
}

}  // namespace

PtrList::~PtrList() { Clear(); }

PtrListNode* PtrList::Insert(void* value, PtrListNode* after) {
  if (value == nullptr) return nullptr;
  PtrListNode* const next = after != nullptr ? after->next : head;
  PtrListNode* const node = new (std::nothrow) PtrListNode{next, after, value};
  if (node == nullptr) return nullptr;

  (after != nullptr ? after->next : head) = node;
  (next != nullptr ? next->prev : tail) = node;
  ++count;
  return node;
}

void* PtrList::Remove(PtrListNode* node) {
  if (node == nullptr) return nullptr;
  (node->prev != nullptr ? node->prev->next : head) = node->next;
  (node->next != nullptr ? node->next->prev : tail) = node->prev;
  --count;
  void* const value = node->value;
  delete node;
  return value;
}

void PtrList::Clear() {
  while (head != nullptr) Remove(head);
}

u32 FindInPtrList(const PtrList* list, const u32* key) { return Holds(list, key) ? *key : 0; }

void SetInPtrList(PtrList* list, u32* key, u32 word) {
  if (Holds(list, key)) *key = word;
}

}  // namespace roz
