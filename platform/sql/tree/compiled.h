#pragma once

#include "sql/tree/node.h"
#include "sql/tree/store_text.h"

namespace kelvo::sql {

// What an Expression holds.
struct Compiled {
  NodePtr root;
  StoreText store;
  std::vector<int> usedFields;
  std::vector<String> usedClasses;
};

// `dates` is the zone for which the tree was made.
ExpressionPtr Compile(NodePtr root, const DateZone* dates = nullptr);

}  // namespace kelvo::sql
