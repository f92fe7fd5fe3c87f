#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

u32 FindInPtrList(const PtrList*, const u32* key);

void SetInPtrList(PtrList*, u32* key, u32 word);  // 0 when absent

struct PtrListNode {
  PtrListNode *next = nullptr, *prev = nullptr;
  void* value = nullptr;
};  // next: toward the tail

// Newest at the head; does not own the values.
class PtrList {
 public:
  PtrList() = default;
  ~PtrList();
  PtrList(const PtrList&) = delete;
  u32 count = 0;
  PtrListNode *head = nullptr, *tail = nullptr;
  PtrListNode* Insert(void* value, PtrListNode* after = nullptr);
  void* Remove(PtrListNode*);
  void Clear();
};

}  // namespace roz
