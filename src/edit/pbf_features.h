#pragma once

#include <map>
#include <vector>

#include "base/text.h"
#include "geodatabase/pbf_edits.h"
#include "module/data_object.h"

namespace orvane {

class GraphicFeatureLayer;

// Turns the features of one layer edit into data objects of a layer or table. All that it is given must outlive it.
class PbfFeatureReader {
 public:
  // From the layer's fields to those of the edit.
  using FieldMap = std::map<String, String, NoCaseLess>;

  // `header` may be null as long as no feature has a shape; `otherwise` is the reference where it names none. With a
  // field map only its fields are read.
  PbfFeatureReader(const GraphicFeatureLayer& layer, const kelvoPBuffer::LayerEdit& edit,
                   const kelvoPBuffer::LayerHeader* header, ISpatialReference* otherwise,
                   const FieldMap* fieldMap = nullptr);

  // Both fill the objects that `row` has again. A field that the feature does not carry stays absent or VT_EMPTY, so
  // that an update leaves its column alone.
  void Read(const kelvoPBuffer::KelvoTypes_Feature& feature, DataObject* row) const;
  void ReadAttributes(const kelvoPBuffer::KelvoTypes_Feature& feature, DataObject* row) const;

 private:
  struct Attribute {
    const Field* field;
    std::string_view source;
  };

  const GraphicFeatureLayer& m_layer;
  const kelvoPBuffer::LayerEdit& m_edit;
  const kelvoPBuffer::LayerHeader* m_header;
  ISpatialReference* m_otherwise;
  std::vector<Attribute> m_attributes;
};

}  // namespace orvane
