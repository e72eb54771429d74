#pragma once

#include "parcelfabric/parameters.h"
#include "sibling/served_tables.h"

// Clients name layers of the map by their ids; the fabric knows classes by their names.
namespace orvane::parcelfabric {

// E_NOTIMPL for an id that the map does not hold, DISP_E_TYPEMISMATCH for a text that is no id.
String MapLayerIDToClassName(const ServedTables& tables, std::string_view layer);

// In place, for every layer of a request but that of a divide. Here an unknown id is E_INVALIDARG with a detail; only
// an entry of the field map stays as it is.
void ConvertLayerIDsToClassNames(const ServedTables& tables, Parameters& parameters);

// E_INVALIDARG, with the text among the "details" of the answer.
[[noreturn]] void RefuseWithDetail(std::string_view detail);

}  // namespace orvane::parcelfabric
