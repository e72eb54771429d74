#pragma once

#include <vector>

#include "module/platform.h"
#include "sql/fields.h"

// A field as the service describes it.
namespace orvane {

// A field as a layer publishes it: `PropertyInfo{field}`, with the alias and the rights that the map gives it.
struct PropertyInfo : Field {
  // Markup in its values is let through.
  bool trusted = false;
};
using PropertyInfos = std::vector<PropertyInfo>;

// As RowMapping and the feature writers take them.
Fields ToFields(const PropertyInfos& infos);

}  // namespace orvane
