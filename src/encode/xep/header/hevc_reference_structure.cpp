#include "encode/xep/header/hevc_reference_structure.h"

#include <algorithm>
#include <iterator>

namespace roz {
namespace {

// clang-format off
constexpr HevcPosition kOneLayer[] = {
    {0, 0, 0}, {0, 0, 1, 0}};
constexpr HevcPosition kTwoLayers[] = {
    {0, 0, 0}, {1, 0, 1, 0}, {0, 0, 2, 1}};
constexpr HevcPosition kThreeLayers[] = {
    {0, 0, 0}, {2, 0, 1, 0}, {1, 0, 2, 1}, {2, 2, 3, 2, 0}, {0, 0, 4, 3}};
constexpr HevcPosition kFourLayers[] = {
    {0, 0, 0}, {3, 0, 1, 0}, {2, 0, 2, 1}, {3, 2, 3, 2, 0}, {1, 0, 4, 3},
    {3, 4, 5, 4, 0}, {2, 4, 6, 5, 1}, {3, 6, 7, 6, 0}, {0, 0, 8, 7}};

// More layers add sets behind those of fewer.
constexpr HevcReferenceSet kSets[] = {
    {1, {{1, true}}},
    {1, {{2, true}}},
    {2, {{1, true}, {2, false}}},
    {1, {{4, true}}},
    {2, {{1, true}, {4, false}}},
    {2, {{2, true}, {4, false}}},
    {2, {{1, true}, {6, false}}},
    {1, {{8, true}}}};
// clang-format on

const HevcReferenceStructure kStructures[] = {{kOneLayer, std::span(kSets, 1), 1},
                                              {kTwoLayers, std::span(kSets, 2), 1},
                                              {kThreeLayers, std::span(kSets, 4), 2},
                                              {kFourLayers, std::span(kSets, 8), 3, 5}};

const HevcReferenceStructure kLegacyStructures[] = {
    {kOneLayer, std::span(kSets, 1), 1, 4, true, true},
    {kTwoLayers, std::span(kSets, 2), 1, 4, true, true},
    {kThreeLayers, std::span(kSets, 4), 2, 4, true, true},
    {kFourLayers, std::span(kSets, 8), 2, 4, true, true}};

const HevcReferenceStructure& Choose(const HevcReferenceStructure (&structures)[4],
                                     u32 temporalLayerCount) {
  return structures[std::clamp<u32>(temporalLayerCount, 1, std::size(structures)) - 1];
}

}  // namespace

const HevcReferenceStructure& GetHevcReferenceStructure(u32 temporalLayerCount) {
  return Choose(kStructures, temporalLayerCount);
}

const HevcReferenceStructure& GetLegacyHevcReferenceStructure(u32 temporalLayerCount) {
  return Choose(kLegacyStructures, temporalLayerCount);
}

}  // namespace roz
