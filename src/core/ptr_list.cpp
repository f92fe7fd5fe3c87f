#include "core/ptr_list.h"

#include "core/first_form.h"

namespace roz {

u32 FindInPtrList(const PtrList*, const u32* key) {
  ROZ_FIRST_FORM();
  return {};
}

void SetInPtrList(PtrList*, u32* key, u32 word) { ROZ_FIRST_FORM(); }

PtrList::~PtrList() { ROZ_FIRST_FORM(); }

PtrListNode* PtrList::Insert(void* value, PtrListNode* after) {
  ROZ_FIRST_FORM();
  return {};
}

void* PtrList::Remove(PtrListNode*) {
  ROZ_FIRST_FORM();
  return {};
}

void PtrList::Clear() { ROZ_FIRST_FORM(); }

}  // namespace roz
