#pragma once

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "com/date.h"
#include "com/variant.h"
#include "geometry/shape.h"

// Cells, columns and domains.
namespace kelvo {

struct IStream;
struct IXMLSerializeData;

// One value of a row, in place. It owns nothing: bytes of a cursor's cell are good until its next step.
struct Cell {
  enum Kind : uint8_t { Null, Int, Real, Text, Blob, Date };

  Kind kind = Null;
  uint32_t size = 0;
  union {
    int64_t i = 0;  // Of a Date: its Moment.
    double r;
    const char* bytes;
  };

  static Cell OfInt(int64_t value) { return {Int, 0, {.i = value}}; }
  static Cell OfReal(double value) { return {Real, 0, {.r = value}}; }
  static Cell OfDate(Moment moment) { return {Date, 0, {.i = moment}}; }
  static Cell OfText(std::string_view text) { return OfBytes(Text, text); }
  static Cell OfBlob(std::string_view blob) { return OfBytes(Blob, blob); }

  bool IsNull() const { return kind == Null; }
  // Empty for a cell that is neither text nor blob.
  std::string_view View() const { return kind == Text || kind == Blob ? std::string_view(bytes, size) : ""; }

 private:
  // Never a null pointer, which SQLite would take for NULL.
  static Cell OfBytes(Kind kind, std::string_view view) {
    return {kind, static_cast<uint32_t>(view.size()), {.bytes = view.data() ? view.data() : ""}};
  }
};

enum class FieldType : int32_t {
  SmallInteger = 0,
  Integer = 1,
  Single = 2,
  Double = 3,
  String = 4,
  Date = 5,
  OID = 6,
  Geometry = 7,
  Blob = 8,
  Raster = 9,
  GUID = 10,
  GlobalID = 11,
  XML = 12,
  BigInteger = 13,
  DateOnly = 14,
  TimeOnly = 15,
  TimestampOffset = 16,
};

enum class DomainType : int32_t { Range = 1, CodedValues = 2 };
enum class SplitPolicy : int32_t { DefaultValue = 0, Duplicate = 1, GeometryRatio = 2 };
enum class MergePolicy : int32_t { DefaultValue = 0, Sum = 1, WeightedMean = 2 };

struct CodedValue {
  Variant code;
  String name;

  friend bool operator==(const CodedValue&, const CodedValue&) = default;
};

// What a field may hold: one of the codes, or a value from low to high. An end that is not given is open.
struct Domain {
  String name, description;
  DomainType type = DomainType::CodedValues;
  FieldType fieldType = FieldType::Integer;
  std::vector<CodedValue> codes;
  Variant low, high;
  SplitPolicy split = SplitPolicy::DefaultValue;
  MergePolicy merge = MergePolicy::DefaultValue;

  friend bool operator==(const Domain&, const Domain&) = default;
};
using DomainPtr = std::shared_ptr<const Domain>;

// Null is allowed; that is the field's matter. Values are compared as the domain's field type holds them.
bool Allows(const Domain& domain, const Variant& value);
// Null when the value is none of the codes.
const CodedValue* FindCode(const Domain& domain, const Variant& value);

// A null domain is saved and loaded as such.
HRESULT SaveDomain(IStream* stream, const DomainPtr& domain);
HRESULT LoadDomain(IStream* stream, DomainPtr* domain);
// The same as a member of XML type "Domain"; a null domain writes nothing.
HRESULT SaveDomain(IXMLSerializeData* parent, std::string_view name, const DomainPtr& domain);
HRESULT LoadDomain(IXMLSerializeData* parent, int32_t index, DomainPtr* domain);

struct Field {
  String name, alias, modelName;
  FieldType type = FieldType::Integer;
  // The type is a name that was read from some of the cells, and the others may hold anything.
  bool isLoose = false;
  // The column compares texts in a way that only another program knows. Our SQL must ask for a plain comparison.
  bool hasForeignOrder = false;
  int32_t length = 0, precision = 0, scale = 0;
  bool nullable = true, editable = true, required = false;
  Variant defaultValue;
  DomainPtr domain;
  GeometryType geometryType{};
  bool hasZ = false, hasM = false;

  friend bool operator==(const Field&, const Field&) = default;
};

// The columns of a class, a cursor or a layer. A value: a copy may be changed freely.
class Fields {
 public:
  Fields() = default;
  Fields(std::initializer_list<Field> fields) : m_fields(fields) {}

  int Count() const { return static_cast<int>(m_fields.size()); }
  const Field& operator[](int position) const { return m_fields[position]; }
  Field& operator[](int position) { return m_fields[position]; }
  // Case is ignored. The whole name first, since foreign columns may hold dots, then a qualified name's column; else
  // -1.
  int Find(std::string_view name) const;
  // The first field of that type, else -1.
  int FindType(FieldType type) const;
  void Add(Field field) { m_fields.push_back(std::move(field)); }

  auto begin() const { return m_fields.begin(); }
  auto end() const { return m_fields.end(); }
  auto begin() { return m_fields.begin(); }
  auto end() { return m_fields.end(); }

  friend bool operator==(const Fields&, const Fields&) = default;

 private:
  std::vector<Field> m_fields;
};

VARTYPE VariantTypeOf(FieldType type);
// Days, times of day and time stamps count too.
bool IsDateType(FieldType type);
// The kind of every cell of such a field that is not null.
Cell::Kind CellKindOf(FieldType type);
// The value for a field that may not be null and has no default.
Variant BasicDefault(FieldType type);

}  // namespace kelvo
