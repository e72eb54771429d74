#pragma once

#include <concepts>

#include "module/log.h"

namespace orvane {

// Runs a step, and logs its failure on the way to whoever answers it. The client does not see the text.
//
//   Logged([&] { WriteLayer(layer); }, kMethod, "Failed to write layer %d.", layer.id);
template <std::invocable Step>
auto Logged(const Step& step, std::string_view method, LogText text, const auto&... arguments) {
  try {
    return step();
  } catch (const HResultError&) {
    LogError(method, text, arguments...);
    throw;
  }
}

}  // namespace orvane
