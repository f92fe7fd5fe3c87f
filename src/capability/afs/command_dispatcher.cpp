#include "capability/afs/command_dispatcher.h"

namespace roz {

extern "C" u32 TZVideoCommandDispatcher(u32 command, const DispatcherInput* input,
                                        DispatcherOutput* output) {
  if (input == nullptr || output == nullptr) return kDispatcherBadArguments;
  if (input->size != sizeof(*input) || output->size != sizeof(*output)) {
    return kDispatcherBadArguments;
  }
  if (input->mark1 != kDispatcherMark1 || input->mark2 != kDispatcherMark2) {
    return kDispatcherBadArguments;
  }

  const DecisionModel model(input->family, input->revision);
  bool passes = false;
  switch (command) {
    case kDispatcherGetModelLevel:
      output->modelLevel = model.GetModelFeatureLevel();
      return kDispatcherDone;
    case kDispatcherCheckLevel:
      output->levelPasses = model.CheckMode(input->level, input->inputs, &output->result);
      return kDispatcherDone;
    case kDispatcherAssessComposition:
      output->compositionLevel = model.AssessPcomMode(input->inputs, &output->result, &passes);
      output->compositionPasses = passes;
      return kDispatcherDone;
    case kDispatcherAssessOtherRoad:
      output->otherLevel = model.AssessSvMode(input->inputs, &output->otherResult, &passes);
      output->otherPasses = passes;
      return kDispatcherDone;
    default:
      return kDispatcherUnknownCommand;
  }
}

}  // namespace roz
