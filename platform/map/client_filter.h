#pragma once

#include "geodatabase/filter.h"
#include "geodatabase/table.h"

// The one way from what a client says about a layer's rows to what its table is searched with. A table reads texts
// against all of its columns, so they go on as they were understood against the published fields, not as they came:
// "a.b" must not be the published b now and a hidden "a.b" there.
namespace kelvo {

// Who speaks, and of what.
struct ClientScope {
  ITable* table = nullptr;
  const Fields& published;
  std::string_view user;
  // Holds whatever he says.
  Condition restriction{};
  DateZonePtr dates{};
  // Of the layer's time.
  std::string_view startField{}, endField{};
};

// From a filter with his words, unchecked, to what the search takes. `definition` is another condition of his.
QueryFilter ReadClientFilter(const ClientScope& scope, const Condition& definition, QueryFilter filter);

// With the user for CURRENT_USER.
Condition ReadClientCondition(const Condition& said, const Fields& published, std::string_view user);

// The names in a list of fields. One that holds a comma stands in double quotes; any other may.
std::vector<String> SplitFieldList(std::string_view list);
// The same as SQL takes them, whatever they hold. None when one of them is no field.
std::optional<std::vector<String>> QuoteFieldNames(std::string_view list, const Fields& fields);

// An order for SQL from fields with or without ASC or DESC, which clients need not put in quotes either.
String ReadClientOrder(std::string_view order, const Fields& fields);

}  // namespace kelvo
