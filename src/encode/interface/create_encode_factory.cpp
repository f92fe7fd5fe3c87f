#include "encode/interface/create_encode_factory.h"

#include "core/first_form.h"

namespace roz {

std::unique_ptr<EncodeInterfaceFactory> CreateEncodeInterfaceFactory(u32, bool) {
  ROZ_FIRST_FORM();
  return nullptr;
}

}  // namespace roz
