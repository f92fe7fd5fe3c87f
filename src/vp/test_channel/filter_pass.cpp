#include "vp/test_channel/filter_pass.h"

namespace roz {

Result RunFilterPass(const OperationCall& call, const ShaderDispatchRow& row, PassGroups groups,
                     const ConstantWords& constants, std::initializer_list<SurfaceBase*> surfaces,
                     const ThreadGrid* counted) {
  ShaderPass pass(row, true);
  Result result = counted != nullptr
                      ? pass.SetGroups(call.device, groups.across, groups.down, *counted)
                      : pass.SetGroups(call.device, groups.across, groups.down, row.threads[0],
                                       row.threads[1], groups.dimensions);
  if (result == kResultOk) result = pass.SetConstants(call.device, constants);
  if (result != kResultOk) return result;
  return pass.Run(call.device, surfaces, call.operation == row.alternative);
}

}  // namespace roz
