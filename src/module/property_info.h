#pragma once

#include <optional>
#include <vector>

#include "module/platform.h"
#include "sql/fields.h"

// A field as the service describes it.
namespace orvane {

// A field as a layer publishes it: `PropertyInfo{field}`, with the alias and the rights that the map gives it.
struct PropertyInfo : Field {
  // Markup in its values is let through.
  bool trusted = false;
  // The name has a table's name in front.
  bool nameQualified = false;
  // Where the column has another type than clients are told.
  std::optional<FieldType> databaseType;
};
using PropertyInfos = std::vector<PropertyInfo>;

// As RowMapping and the feature writers take them.
Fields ToFields(const PropertyInfos& infos);

}  // namespace orvane
