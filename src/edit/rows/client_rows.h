#pragma once

#include "edit/rows/edit_source.h"
#include "geodatabase/row_mapper.h"
#include "layer/edit_call.h"

// From the features that a client sends to rows that may be stored.
namespace orvane {

// Settles the reference of incoming shapes (`given`, or the map's when that is null or unknown), with the datum
// transformation to the data. E_FAIL when that of the options does not lead there.
ComPtr<ISpatialReference> SetupInputReference(const GraphicFeatureLayer& layer, std::string_view method,
                                              ISpatialReference* given, const EditOptions& options);

// Markup that a browser would run, in a text field that is not trusted, is refused or made harmless as the layer says.
// `field` is a position among the property infos. S_FALSE when the value may stay as it is.
HRESULT ScreenMarkup(const GraphicFeatureLayer& layer, int field, const Variant& value, Variant* harmless);

// Brings the rows of one add or update into rows of the table, by the layer's rules. A row that they refuse is a value:
// any number of them may be.
class ClientRows {
 public:
  enum class Purpose { Add, Update };

  ClientRows(const GraphicFeatureLayer& layer, Purpose purpose, std::string_view method, ITable* table,
             const EditSource& source, const EditOptions& options);

  // `stored` is the row that an update changes, else null. `object` is left with what may be written.
  HRESULT Validate(DataObject* object, IRow* stored, EditError* error);
  HRESULT Write(const DataObject& object, IRow* row, EditError* error);

 private:
  HRESULT Screen(DataObject* object, IRow* stored) const;

  const GraphicFeatureLayer& m_layer;
  const Purpose m_purpose;
  RowMapper m_mapper;
};

// The text that a client gave for the global id; empty when there is none.
std::string_view GetGlobalIdValue(const GraphicFeatureLayer& layer, const DataObject& object);
// -1 when it is missing or no integer.
int64_t GetObjectIdValue(const GraphicFeatureLayer& layer, const DataObject& object);

}  // namespace orvane
