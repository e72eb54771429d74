/*
 * Writes the rows of a cursor, a single number or a count as the text of an answer in JSON,
 * GeoJSON or PBF. WriteResultSet names the columns and picks the encoder; a single number takes
 * the same path through a cursor of one row. A count has no rows and is written directly.
 */
#include "map/result_sets.h"

#include "base/text.h"
#include "geodatabase/cursor.h"
#include "json/vocabulary.h"
#include "json/writer.h"

namespace kelvo {
namespace {

// Stands in for a table where the result is one number, so that WriteResultNumber needs no writer
// of its own. It can only be read; rows cannot be fetched as objects, changed or deleted.
class NumberCursor : public Object<ICursor> {
 public:
  NumberCursor(Fields fields, int32_t number) : m_fields(std::move(fields)), m_number(Cell::OfInt(number)) {}

  const Fields& GetFields() noexcept override { return m_fields; }
  // The first call finds m_isRead false, sets it and hands out the cell; later calls give null.
  // The cell belongs to the cursor, so the pointer is good only as long as the cursor lives.
  const Cell* Next(int64_t*) override { return std::exchange(m_isRead, true) ? nullptr : &m_number; }
  const std::shared_ptr<const Projector>& GetProjector() noexcept override { return m_projector; }
  ComPtr<IRow> NextRow() override { Fail(E_NOTIMPL); }
  void Update(IRow*) override { Fail(E_NOTIMPL); }
  void Delete() override { Fail(E_NOTIMPL); }

 private:
  const Fields m_fields;
  const Cell m_number;
  const std::shared_ptr<const Projector> m_projector;
  bool m_isRead = false;
};

void WriteFields(const Fields& fields, JSONWriter& writer) {
  writer.StartArray("fields");
  for (const Field& field : fields) {
    writer.StartObject();
    writer.Write(c_name, field.name);
    writer.Write(c_type, TextOf(fieldTypes, static_cast<int32_t>(field.type)));
    writer.Write("alias", field.alias);
    writer.EndObject();
  }
  writer.EndArray();
}

String WriteJSON(ICursor& rows, const FeatureFormat& format, RowHook hook) {
  const bool isGeoJson = format.shape.format == ShapeFormat::GeoJson;
  JSONWriter writer;
  writer.StartObject();
  isGeoJson ? writer.Write(c_type, "FeatureCollection") : WriteFields(*format.presentedFields, writer);
  writer.StartArray(c_features);
  FeatureJSON features(writer, *format.presentedFields, format, std::move(hook));
  const Cell* row = rows.Next();
  // One row more than the limit is fetched but not written. With a limit of 2 and three rows, the
  // loop ends holding the third, which sets the mark below; with exactly two rows it ends on null
  // and there is no mark.
  for (int64_t written = 0; row && written < format.recordLimit; ++written, row = rows.Next()) {
    features.Write(row);
  }
  writer.EndArray();
  if (row) writer.Write(c_exceededTransferLimit, true);
  if (row && isGeoJson) {
    writer.StartObject(c_properties);
    writer.Write(c_exceededTransferLimit, true);
    writer.EndObject();
  }
  writer.EndObject();
  writer.Finish();
  return writer.TakeText();
}

}  // namespace

ResultFormat ResultFormatOf(std::string_view format) {
  if (EqualNoCase(format, "pbf")) return ResultFormat::Pbf;
  return EqualNoCase(format, "geojson") ? ResultFormat::GeoJson : ResultFormat::Json;
}

String WriteResultSet(ResultFormat format, ICursor& rows, const Fields& described, int64_t pageSize, RowHook hook) {
  FeatureFormat features{.writeGeometry = false, .recordLimit = pageSize, .presentedFields = rows.GetFields()};
  // Columns are matched by position, so `described` must not have more of them than the cursor.
  // Only names and aliases are taken; the types stay those of the cursor.
  for (int i = 0; i < described.Count(); ++i) {
    (*features.presentedFields)[i].name = described[i].name;
    (*features.presentedFields)[i].alias = described[i].alias;
  }
  if (format == ResultFormat::Pbf) {
    features.shape.format = ShapeFormat::Pbf;
    return FeaturePBF().Encode(&rows, features, std::move(hook));
  }
  if (format == ResultFormat::GeoJson) features.shape.format = ShapeFormat::GeoJson;
  return WriteJSON(rows, features, std::move(hook));
}

String WriteResultNumber(ResultFormat format, const String& name, int32_t number) {
  const Fields fields = {{.name = name, .alias = name, .type = FieldType::Integer}};
  // A page of 1 is enough: the second call of Next gives null, so the result is not marked as cut
  // off.
  return WriteResultSet(format, *Make<NumberCursor>(fields, number), fields, 1, {});
}

String WriteResultCount(ResultFormat format, int64_t count) {
  // The count travels in the properties of a collection without features, so the answer is still
  // GeoJSON.
  if (format == ResultFormat::GeoJson)
    return Format(R"({"type":"FeatureCollection","properties":{"count":%d},"features":[]})", count);
  if (format == ResultFormat::Json) return Format(R"({"count":%d})", count);
  return FeaturePBF().EncodeCount(static_cast<uint64_t>(count));
}

}  // namespace kelvo
