#pragma once

#include <vector>

#include "base/text.h"

// The routes of all servers of the program, as their tables state them.
namespace kelvo::test {

struct RouteOfServer {
  // With that text for each id.
  String Address(std::string_view id) const {
    return "/" + Join(Split(Replace(path, "*", id) + "/" + operation, "/"), "/");
  }

  String type, path, operation, callers, word, parameters, lenient;
};

std::vector<RouteOfServer> AllRoutes();

}  // namespace kelvo::test
