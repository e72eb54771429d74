#pragma once

#include "sql/date_zone.h"
#include "sql/tree/node.h"
#include "sql/tree/store_text.h"

namespace kelvo::sql {

// What an Expression holds.
struct Compiled {
  NodePtr root;
  StoreText store;
  std::vector<int> usedFields;
  std::vector<String> usedClasses;
  bool wasReadInZone = DateZoneScope::Zone() != nullptr;
};

ExpressionPtr Compile(NodePtr root);

}  // namespace kelvo::sql
