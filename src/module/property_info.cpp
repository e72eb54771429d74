/*
 * Copies only the Field part of each entry, so `trusted` is left behind.
 */
#include "module/property_info.h"

namespace orvane {

Fields ToFields(const PropertyInfos& infos) {
  Fields fields;
  for (const Field& field : infos) fields.Add(field);
  return fields;
}

}  // namespace orvane
