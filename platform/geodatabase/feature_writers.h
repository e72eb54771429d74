#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <utility>
#include <vector>

#include "base/collections.h"
#include "geometry/encoding.h"
#include "sql/fields.h"

// Rows as the features of an answer: JSON, GeoJSON, PBF and AMF.
namespace kelvo {

class AMFWriter;
class IRow;
class JSONWriter;
struct ICursor;

// How rows become features, in every format.
struct FeatureFormat {
  // Its format tells JSON from GeoJSON, and plain PBF geometries from compact ones.
  ShapeOutput shape;
  // Position and name written, in this order; empty: all. The shape is never an attribute, and is written by the
  // switches below whether it is listed or not.
  std::vector<std::pair<int, String>> columns;
  bool writeGeometry = true, writeCentroid = false, writeEnvelope = false;
  // Else blob fields are left out.
  bool writeBlobs = false;
  // GeoJSON: else the object id stands among the properties alone.
  bool writeId = true;
  // JSON: numbers of a field with a scale above 0 are rounded to that many decimals.
  bool applyScale = false;
  // JSON: FeatureJSON::GlobalIds is filled.
  bool collectGlobalIds = false;

  // What only PBF needs, since it writes the whole answer.
  bool keepFeaturesWhenExceeded = true;
  int64_t recordLimit = -1;
  // Empty or None: as the fields have them.
  String objectIdField, globalIdField;
  GeometryType geometryType = GeometryType::None;
  // A copy of the cursor's fields with the aliases and types that the layer presents.
  std::optional<Fields> presentedFields;
};

// The decimals that keep coordinates within that offset; -2, which is all of them, when it is 0.
int DecimalsFor(double maxAllowableOffset);

// The service's last word on a copy of each row's cells. Texts that it puts in live until its next call.
using RowHook = std::function<HRESULT(std::span<Cell> cells)>;

// Writes features into a document that the caller opens and closes:
//   JSON     {"attributes":{…},"geometry":{…},"centroid":{…},"envelope":{…}}, the last three only with a shape
//   GeoJSON  {"type":"Feature","id":1,"geometry":{…} or null,"properties":{…}}
// Dates are milliseconds since 1970, blobs Base64, the other date types their ISO texts.
class FeatureJSON {
 public:
  // `fields` are the cursor's, perhaps with presented types: a date or time text in a Date field is written as a date.
  // For a cursor's steps format.shape.projector must be the cursor's.
  FeatureJSON(JSONWriter& writer, const Fields& fields, const FeatureFormat& format, RowHook hook = {});
  ~FeatureJSON();

  // One element of the open array. After a failure the document is of no use.
  void Write(const Cell* row);
  // The same from a row, whose fields are found by name and whose shape is written in the reference that it has. The
  // name is empty for an element.
  void Write(std::string_view name, IRow* row);

  // Of the features written, in their order.
  const std::vector<String>& GlobalIds() const;

 private:
  class Encoder;
  std::unique_ptr<Encoder> m_encoder;
};

// Whole answers as the message `Answer` of features.proto.
class FeaturePBF {
 public:
  // Reads the cursor to its end or to the row behind the record limit, which is not written and sets the exceeded mark.
  // A failed row fails the answer. Shapes go through the cursor's projector; format.shape.reference is the answer's.
  String Encode(ICursor* cursor, const FeatureFormat& format, RowHook hook);
  String EncodeCount(uint64_t count);
  String EncodeObjectIds(std::string_view field, bool exceeded, std::span<const int64_t> ids);

  // Of the last Encode; features that were dropped for the limit's sake count.
  int64_t FeatureCount() const { return m_featureCount; }

 private:
  int64_t m_featureCount = 0;
};

// The pieces that all AMF answers share.
class FeatureAMF {
 public:
  explicit FeatureAMF(AMFWriter& writer) : m_writer(writer) {}

  // The caller writes the values and ends the object. A feature has attributes and geometry; a field has name, alias,
  // type and length.
  void StartFeature();
  void StartField();
  // Each one value, an anonymous object with the members of the JSON form; null for none.
  void WriteSpatialReference(ISpatialReference* reference);
  void WriteGeometry(const Shape* shape, ShapeEncoder& asJSON);
  // The dynamic members hasZ and hasM of the open object, each only when it is true.
  void WriteZMFlags(bool hasZ, bool hasM);

 private:
  AMFWriter& m_writer;
  int32_t m_featureClass = -1, m_fieldClass = -1;
};

}  // namespace kelvo
