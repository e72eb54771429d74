#pragma once

#include <concepts>
#include <functional>
#include <type_traits>
#include <utility>

#include "com/hresult.h"

namespace kelvo {

// Work that throws its refusals. A plain std::function<void(…)> would take a function that returns an HRESULT, too, and
// lose its failure; here that does not compile.
template <class Signature>
class Work;

template <class... Arguments>
class Work<void(Arguments...)> : public std::function<void(Arguments...)> {
 public:
  Work() = default;
  template <class Function>
    requires(std::invocable<Function&, Arguments...> &&
             !std::same_as<std::invoke_result_t<Function&, Arguments...>, HRESULT>)
  Work(Function function) : std::function<void(Arguments...)>(std::move(function)) {}
};

}  // namespace kelvo
