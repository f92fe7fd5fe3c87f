/*
 * Works out how a scaling is split into work items and groups, and fills the constants and
 * coefficient tables that the shader operations read. ForShader and ForKernel turn a request into
 * a layout: taps first, then threads, then the shared tile, since SetTile reads what the earlier
 * steps left. BuildShaderConstants stores the layout in layout_, writes the thread and parameter
 * blocks from it and from request_, and then fills the tables. The first failure skips the writes
 * after it and is returned.
 */
#include <algorithm>
#include <iterator>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "platform/rounding.h"
#include "vp/scale/filter_table.h"
#include "vp/scale/video_scaler.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

// An item makes fewer pixels of a picture that shrinks, since it reads more for each.
u32 CountPixelsPerItem(const ScalerRequest& request) {
  return request.GetRatioX() > 1 || request.GetRatioY() > 1 ? 4 : 8;
}

void ChooseTaps(ScalerLayout* layout, i32 filter) {
  layout->tapsAcross = filter == kFilter4x4 ? 4 : 8;
  layout->tapsDown = filter == kFilter4x4 || filter == kFilter8x4 ? 4 : 8;
}

// Keeps the fractions, unlike TruncatedSize, so that callers can add to a size and divide it
// before they cut it to whole items.
struct Size {
  explicit Size(const FloatRect& rect)
      : width(rect.right - rect.left), height(rect.bottom - rect.top) {}
  f32 width, height;
};

void SetThreads(ScalerLayout* layout, u32 width, u32 height, u32 groupWidth, u32 groupHeight) {
  layout->threads.global[0] = width;
  layout->threads.global[1] = height;
  layout->threads.local[0] = groupWidth;
  layout->threads.local[1] = groupHeight;
}

// One column of pixels for each that a group reads, and what the filter needs beside them.
void SetTile(ScalerLayout* layout, f32 ratioX, u32 rows) {
  const u32 groupWidth = layout->threads.local[0];
  // An enlarged picture counts as ratio 1, so the tile doesn't get narrower than the group's own
  // pixels. With 32 items of 4 pixels, ratio 1.5 and 8 taps this is 192 + 32 + 8 = 232 columns;
  // two rows of them take 1856 bytes.
  layout->tileWidth =
      TruncateTo<u32>(f32(groupWidth * layout->pixelsPerItem) * std::max(1.0f, ratioX)) +
      groupWidth + layout->tapsAcross;
  layout->threads.sharedBytes = rows * layout->tileWidth * 4;
  // The division is of integers and comes first: 8 pixels with 32 items give 2 * 32 * 16 = 1024
  // bytes, but a layout with one pixel per item gets 0.
  layout->threads.extraSharedBytes = layout->pixelsPerItem / 4 * groupWidth * 16;
}

}  // namespace

ScalerLayout ScalerLayout::ForShader(const ScalerRequest& request) {
  const Size size(request.toRect);
  const u32 width = TruncateTo<u32>(size.width), height = TruncateTo<u32>(size.height);
  const f32 ratioX = request.GetRatioX(), ratioY = request.GetRatioY();
  ScalerLayout layout;
  ChooseTaps(&layout, request.filter);
  if (request.filter == kFilter2x2) {
    SetThreads(&layout, RoundUp(TruncateTo<u32>((size.width + 1) * 0.5f), 32),
               RoundUp(TruncateTo<u32>((size.height + 1) * 0.5f), 2), 32, 2);
  } else if (request.filter != kFilter4x4) {
    layout.pixelsPerItem = CountPixelsPerItem(request);
    const f32 pixels = f32(layout.pixelsPerItem);
    // Adding pixels - 1 makes the division round up: 1921 columns at 8 pixels per item are 1928 /
    // 8 = 241 items, then 256 to fill the groups of 32.
    SetThreads(&layout, RoundUp(TruncateTo<u32>((size.width + pixels - 1) / pixels), 32),
               RoundUp(height, 2), 32, 2);
  } else if (request.isHalfSize != 0 && request.isRgb == 0) {
    layout.pixelsPerItem = 1;
    SetThreads(&layout, RoundUp(width, 15), RoundUp(height, 4), 16, 4);
  } else {
    // Here an item makes four rows of one column, so the height is divided instead of the width.
    // pixelsPerItem keeps its 8, which still counts in extraSharedBytes.
    layout.rowsPerItem = 4;
    SetThreads(&layout, RoundUp(width, 8), RoundUp(TruncateTo<u32>((size.height + 3) / 4), 16), 8,
               16);
  }
  const bool is4x4 = request.filter == kFilter4x4;
  SetTile(&layout, ratioX, is4x4 ? layout.threads.local[1] : 2);
  if (is4x4) {
    // Four taps need three rows more than the group's own. Ratio 1.01 with 16 * 4 rows gives
    // 67.64, and adding 0.9999 before the cut makes that 68 whole rows.
    layout.sourceRows = f32(layout.threads.local[1] * layout.rowsPerItem) * ratioY + 3;
    layout.tileRows = TruncateTo<u32>(layout.sourceRows + 0.9999f);
    if (layout.rowsPerItem != 1) {
      // Shared memory now holds tileRows for each column of the group, in place of the tile that
      // SetTile counted: 8 * 68 * 4 = 2176 bytes.
      layout.threads.sharedBytes = layout.threads.local[0] * layout.tileRows * 4;
    }
  }
  return layout;
}

ScalerLayout ScalerLayout::ForKernel(const ScalerRequest& request) {
  const Size size(request.toRect);
  const u32 width = TruncateTo<u32>(size.width);
  const f32 ratioY = request.GetRatioY();
  ScalerLayout layout;
  ChooseTaps(&layout, request.filter);
  if (request.filter == kFilter4x4 && request.isHalfSize != 0) {
    layout.pixelsPerItem = 1;
    SetThreads(&layout, RoundUp(width, 16), RoundUp(TruncateTo<u32>(size.height), 4), 16, 4);
  } else {
    // These kernels pack rows into an item where the shaders with eight taps pack pixels, by the
    // same rule of 4 or 8. 1080 rows at 8 make 1087 / 8 = 135 items, then 144 for groups of 16.
    layout.rowsPerItem = request.filter == kFilter4x4 ? 4 : CountPixelsPerItem(request);
    const f32 rows = f32(layout.rowsPerItem);
    SetThreads(&layout, RoundUp(width, 8),
               RoundUp(TruncateTo<u32>((size.height + rows - 1) / rows), 16), 8, 16);
  }
  const u32 groupRows = layout.threads.local[1] * layout.rowsPerItem;
  layout.sourceRows = f32(groupRows) * ratioY + f32(layout.tapsDown - 1);
  SetTile(&layout, request.GetRatioX(), layout.threads.local[1]);
  return layout;
}

// The block begins with the rectangles; each filter then wants other values, a register each.
Result VideoScaler::WriteParameters(VideoDevice* device) {
  const ScalerRequest& request = request_;
  const bool isRgb = request.isRgb != 0;
  const TruncatedSize toSize(request.toRect), fromSize(request.fromRect);
  // Half size without RGB takes a block of one register and needs nothing from the layout.
  if (request.isHalfSize != 0 && !isRgb) {
    return parameters_.Write(
        device, ConstantWords().AddRow(0, toSize.width, toSize.height, 0, i32(request.variant)));
  }

  u32 first = 0;
  switch (request.filter) {
    case kFilter2x2:
      first = 4;
      break;
    case kFilter4x4:
      first = 5;
      break;
    case kFilter8x8:
    case kFilter8x4:
      first = 7;
      break;
    case kFilterAdaptive:
      first = 6;
      break;
    default:
      ROZ_LOG(kLogScaling);
      return kResultOk;
  }
  // The RGB forms start one register later: 8x8 then begins at byte 8 * 16 = 128 instead of 112.
  if (isRgb) ++first;

  constexpr u32 kRegister = 16;
  ConstantWords words;
  u32 offset = first * kRegister;
  const auto addSize = [&](i32 x, i32 y, const TruncatedSize& size) {
    words.AddRow(offset, x, y, size.width, size.height);
    offset += kRegister;
  };
  const auto add = [&](auto value) {
    words.Add(offset, value);
    offset += kRegister;
  };
  const TruncatedRect toPlace(request.toRect), fromPlace(request.fromRect);
  addSize(fromPlace.left, fromPlace.top, fromSize);
  addSize(toPlace.left, toPlace.top, toSize);
  // The vertical ratio shares the register of the horizontal one. It goes first because add moves
  // the offset on.
  words.Add(offset + 4, request.GetRatioY());
  add(request.GetRatioX());

  const bool hasEightTaps = request.filter == kFilter8x8 || request.filter == kFilter8x4;
  if (hasEightTaps) {
    add(8u);
    add(request.variant);
  }
  if (isRgb) add(request.gamma);
  if (request.filter == kFilter4x4) {
    add(layout_.tileRows);
    add(layout_.rowsPerItem);
    add(layout_.sourceRows);
  } else if (request.filter != kFilter2x2) {
    add(layout_.tileWidth);
    add(layout_.pixelsPerItem);
  }
  if (request.filter != kFilter2x2) {
    add(0u);
    if (request.filter != kFilterAdaptive || isRgb) add(layout_.threads.sharedBytes);
  }
  return parameters_.Write(device, words);
}

Result VideoScaler::BuildShaderConstants(VideoDevice* device) {
  layout_ = ScalerLayout::ForShader(request_);
  const ScalerThreads& threads = layout_.threads;
  Result result = threads_.WriteThreads(device, {.width = threads.global[0],
                                                 .height = threads.global[1],
                                                 .groupWidth = threads.local[0],
                                                 .groupHeight = threads.local[1],
                                                 .hasFractions = true});
  if (result == kResultOk) result = WriteParameters(device);

  // 4x4 places its taps in steps of 1/128 of a source pixel, the others in steps of 1/32. 2x2 gets
  // no tables.
  const u32 phases = request_.filter == kFilter4x4 ? 128 : 32;
  if (request_.filter != kFilter2x2) {
    if (result == kResultOk) {
      result = FillCoefficientTable(device, horizontalTable_.Get(), layout_.tapsAcross, phases,
                                    request_.GetRatioX());
    }
    if (result == kResultOk) {
      result = FillCoefficientTable(device, verticalTable_.Get(), layout_.tapsDown, phases,
                                    request_.GetRatioY());
    }
    if (result == kResultOk) result = FillFixedFourTapTable(device, fourTapTable_.Get());
  }
  if (result == kResultOk && request_.isRgb != 0) {
    result =
        WriteBuffer(device, matrix_.Get(), kLockRewrite, request_.matrix, sizeof(request_.matrix));
  }
  return result;
}

}  // namespace roz
