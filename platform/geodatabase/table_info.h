#pragma once

#include <map>
#include <memory>
#include <vector>

#include "geodatabase/rules.h"
#include "geodatabase/tracking.h"
#include "geodatabase/types.h"
#include "sql/fields.h"

// The description of a class: fields, subtypes, indexes, rules and history.
namespace kelvo {

inline constexpr Guid kFeatureClassId = "52353152-891A-11D0-BEC6-00805F7C4268"_guid;
inline constexpr Guid kTableClassId = "7A566981-C114-11D2-8A28-006097AFF44E"_guid;
inline constexpr Guid kAnnotationClassId = "3FF1675E-4FFB-4D9B-9438-767CE04DE34A"_guid;
inline constexpr Guid kAnnotationExtensionId = "F245DFEB-851B-4981-9860-4BACC8C0A688"_guid;
inline constexpr Guid kDimensionClassId = "8C0ECA0E-F66E-474C-855F-6542701E8009"_guid;
inline constexpr Guid kDimensionExtensionId = "A6280912-4D2F-49C0-AD2E-A4E625798BC8"_guid;

// The columns that the geodatabase keeps equal to the measures of the shape.
inline constexpr std::string_view kLengthField = "shape_length";
inline constexpr std::string_view kAreaField = "shape_area";
// Whether such shapes have one.
constexpr bool HasArea(GeometryType type) { return type == GeometryType::Polygon || type == GeometryType::Any; }
constexpr bool HasLength(GeometryType type) { return type == GeometryType::Polyline || HasArea(type); }

struct Subtype {
  int32_t code = 0;
  String name;
  // By field position.
  std::map<int, DomainPtr> domains;
  std::map<int, Variant> defaults;

  friend bool operator==(const Subtype&, const Subtype&) = default;
};

struct Index {
  String name;
  std::vector<int> fields;
  bool ascending = true, unique = false;

  friend bool operator==(const Index&, const Index&) = default;
};

// One combination that the fields of a group may hold together.
struct ContingentValue {
  struct Entry {
    enum class Kind { Any, Null, Code, Range } kind = Kind::Any;
    Variant value, high;  // a range runs from `value` to `high`

    friend bool operator==(const Entry&, const Entry&) = default;
  };
  std::vector<Entry> entries;  // one for each field of the group
  int32_t subtype = -1;        // -1: every subtype
  bool retired = false;        // rows that hold it may keep it, no other may take it

  friend bool operator==(const ContingentValue&, const ContingentValue&) = default;
};

// Fields whose values depend on each other. A restrictive group refuses combinations that it does not list.
struct FieldGroup {
  int32_t id = 0;
  String name;
  std::vector<int> fields;
  bool restrictive = true;
  std::vector<ContingentValue> values;

  friend bool operator==(const FieldGroup&, const FieldGroup&) = default;
};

// All that the catalogue knows of one class. Members of type `int` are positions in `fields`, -1 for none.
struct TableInfo {
  // Both fall back to the field's own.
  DomainPtr DomainOf(int field, int32_t subtype) const;
  Variant DefaultOf(int field, int32_t subtype) const;
  // Null for a code that is none.
  const Subtype* FindSubtype(int32_t code) const;
  // Whether the geodatabase alone fills that field.
  bool IsMaintained(int field) const;
  // The same, or a rule calculates it: nobody need bring values for it.
  bool IsFilled(int field) const;

  String name, alias, modelName;
  int32_t id = 0;      // from 1, never given twice; not a layer id
  int32_t parent = 0;  // the feature dataset
  bool registered = false, editable = true, cogo = false, isView = false;
  Guid classId, extensionId;
  FeatureType featureType = FeatureType::Simple;
  String source;  // the table that a view shows

  Fields fields;  // in the order of the table's columns
  int objectId = -1, globalId = -1, shape = -1, length = -1, area = -1;
  bool globalIdUnique = false;
  std::vector<Index> indexes;
  std::vector<int> fullText;

  int subtypeField = -1;
  int32_t defaultSubtype = 0;
  std::vector<Subtype> subtypes;
  std::vector<FieldGroup> fieldGroups;
  std::vector<AttributeRule> rules;  // in evaluation order
  Tracking tracking;

  std::vector<int32_t> relationships;  // every relationship class in which the class has a role
  int32_t attachments = -1;            // the relationship class that leads to them
  bool holdsAttachments = false;       // of another class, which may be gone
  DatasetType controller = DatasetType::AnyDataset, controller2 = DatasetType::AnyDataset;

  Registration registration = Registration::NotVersioned;
  int64_t historySince = -1;

  // Domains must be the same objects, as they are for as long as a connection finds them unchanged.
  friend bool operator==(const TableInfo&, const TableInfo&) = default;
};

using TableInfoPtr = std::shared_ptr<const TableInfo>;

}  // namespace kelvo
