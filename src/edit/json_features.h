#pragma once

#include <memory>

#include "edit/json_documents.h"
#include "edit/rows/edit_source.h"
#include "json/parameters.h"

namespace orvane {

class EditAnswers;
class GraphicFeatureLayer;

extern const ParameterName kFeatureNames[3];

// Turns features in JSON into data objects of one layer or table.
class JSONFeatureReader {
 public:
  explicit JSONFeatureReader(const GraphicFeatureLayer& layer) : m_layer(layer) {}

  // Both fill the objects that `row` has again. Attributes name published fields in any case; those that are absent
  // stay so, and null is VT_NULL. Without "attributes" there are no properties. Misspelt names are refused.
  void Read(IJSONObject* feature, DataObject* row);
  void ReadAttributes(IJSONObject* feature, DataObject* row);

 private:
  struct Attribute {
    String key;
    // Null for a name that is no field.
    const Field* field = nullptr;
  };

  const Field* FieldAt(size_t position, const String& key);
  void ReadGeometry(IJSONObject* feature, DataObject* row) const;

  const GraphicFeatureLayer& m_layer;
  // Those of the feature before, which nearly always has the same in the same order.
  std::vector<Attribute> m_attributes;
};

// The adds or updates of a request, converted as they are written; null for a null list. Shapes that name no reference
// are in that of the first one that does, else in `inSR`, which may be null. A feature that cannot be read is answered,
// and ends the edit with E_ANSWERED.
std::unique_ptr<EditSource> OpenJSONSource(const GraphicFeatureLayer& layer, std::unique_ptr<FeatureList> features,
                                           const EditAnswers& answers, ISpatialReference* inSR);

}  // namespace orvane
