#pragma once

#include <memory>
#include <new>
#include <utility>

namespace roz {

// std::make_unique for a library without exceptions: null when memory is short.
template <class T, class... Arguments>
std::unique_ptr<T> Make(Arguments&&... arguments) {
  return std::unique_ptr<T>(new (std::nothrow) T(std::forward<Arguments>(arguments)...));
}

}  // namespace roz
