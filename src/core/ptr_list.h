#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

struct PtrListNode {
  PtrListNode* next = nullptr;  // toward the tail
  PtrListNode* prev = nullptr;
  void* value = nullptr;
};

// A doubly linked list of pointers, the newest at the head. It does not own what they point to and
// has no lock.
class PtrList {
 public:
  PtrList() = default;
  ~PtrList();
  PtrList(const PtrList&) = delete;
  PtrList& operator=(const PtrList&) = delete;

  // At the head, or behind `after`. Null, and nothing changes, without a value or memory.
  PtrListNode* Insert(void* value, PtrListNode* after = nullptr);
  void* Remove(PtrListNode* node);  // the node's value
  void Clear();

  u32 count = 0;
  PtrListNode* head = nullptr;
  PtrListNode* tail = nullptr;
};

// For lists whose values are words that several objects share: the word behind `key` as long as the
// list holds that pointer. Find answers 0 otherwise, Set does nothing. The list may be null.
u32 FindInPtrList(const PtrList* list, const u32* key);
void SetInPtrList(PtrList* list, u32* key, u32 word);

}  // namespace roz
