#include "core/ptr_list.h"

#include <gtest/gtest.h>

#include <vector>

namespace roz {
namespace {

std::vector<u32> ReadForward(const PtrList& list) {
  std::vector<u32> values;
  for (const PtrListNode* node = list.head; node != nullptr; node = node->next) {
    values.push_back(*static_cast<u32*>(node->value));
  }
  return values;
}

std::vector<u32> ReadBackward(const PtrList& list) {
  std::vector<u32> values;
  for (const PtrListNode* node = list.tail; node != nullptr; node = node->prev) {
    values.push_back(*static_cast<u32*>(node->value));
  }
  return values;
}

TEST(PtrList, KeepsBothDirectionsWhereverNodesComeAndGo) {
  u32 values[] = {0, 1, 2, 3, 4};
  PtrList list;
  PtrListNode* const oldest = list.Insert(&values[0]);
  PtrListNode* const newest = list.Insert(&values[1]);
  PtrListNode* const middle = list.Insert(&values[2], newest);
  PtrListNode* const last = list.Insert(&values[3], oldest);
  EXPECT_EQ(ReadForward(list), (std::vector<u32>{1, 2, 0, 3}));
  EXPECT_EQ(ReadBackward(list), (std::vector<u32>{3, 0, 2, 1}));
  EXPECT_EQ(list.count, 4u);

  EXPECT_EQ(list.Insert(nullptr), nullptr);
  EXPECT_EQ(list.Remove(nullptr), nullptr);
  EXPECT_EQ(list.Remove(middle), &values[2]);
  EXPECT_EQ(list.Remove(newest), &values[1]);
  EXPECT_EQ(list.Remove(last), &values[3]);
  EXPECT_EQ(ReadForward(list), (std::vector<u32>{0}));
  EXPECT_EQ(ReadBackward(list), (std::vector<u32>{0}));

  list.Insert(&values[4]);
  list.Clear();
  EXPECT_EQ(list.count, 0u);
  EXPECT_EQ(list.head, nullptr);
  EXPECT_EQ(list.tail, nullptr);
}

TEST(PtrList, SharesWordsOnlyWhileItHoldsThem) {
  u32 held = 5, other = 6;
  PtrList list;
  list.Insert(&held);
  EXPECT_EQ(FindInPtrList(&list, &held), 5u);
  EXPECT_EQ(FindInPtrList(&list, &other), 0u);
  EXPECT_EQ(FindInPtrList(nullptr, &held), 0u);

  SetInPtrList(&list, &held, 7);
  SetInPtrList(&list, &other, 7);
  SetInPtrList(nullptr, &other, 7);
  EXPECT_EQ(held, 7u);
  EXPECT_EQ(other, 6u);
}

}  // namespace
}  // namespace roz
