#pragma once

#include "capability/model/cap_model_storage.h"
#include "core/root_object.h"

namespace roz {

// The model of one class of GPUs as "zorvacea.xml" in the current folder describes it. Owns all of
// its records.
class DescriptionFile {
 public:
  // Out of memory also stands for a missing or unreadable file, or one without the class.
  Result Load(u32 classId);
  const CapModelRoot& GetModel() const { return model_; }

 private:
  class Reader;

  CapModelStorage storage_;
  CapModelRoot model_;
};

}  // namespace roz
