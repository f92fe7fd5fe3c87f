#include "core/resource/resource_manager.h"

#include "core/first_form.h"

namespace roz {

ResourceManager::~ResourceManager() { ROZ_FIRST_FORM(); }

}  // namespace roz
