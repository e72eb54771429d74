/*
 * Keeps the field groups of a class and their contingent values in two catalogue tables, tests
 * rows against them and gives them to clients as JSON or protocol buffers. ReadFieldGroups fills
 * info->fieldGroups, which AllowsCombination and QueryContingentValues then work from, and
 * WriteFieldGroups stores them again. Throughout, entry i of a combination belongs to field i of
 * its group, and that field's type decides how the value is read, compared and written. A subtype
 * of -1 makes a combination count for all subtypes.
 */
#include "geodatabase/schema/contingent_values.h"

#include "base/enum_values.h"
#include "geodatabase/dates.h"
#include "geodatabase/json_requests.h"
#include "geodatabase/schema/catalogue_sql.h"
#include "geodatabase/schema/contingent_values.pb.h"
#include "geodatabase/store/store.h"
#include "json/document.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "sql/conversions.h"

namespace kelvo {

using namespace schema;

namespace {

using Entry = ContingentValue::Entry;
using Message = kelvoPBuffer::ContingentValues;

// By Entry::Kind.
constexpr std::string_view kKindNames[] = {"any", "null", "code", "range"};
// The kind is the index into the names and also what ReadEntry casts back to, so both must have
// the same order. This check notices a missing name but not two that are swapped.
static_assert(std::size(kKindNames) == ValueCount<Entry::Kind>());

// The one JSON form, in the catalogue and in answers: [{"type": "code", "code": 2}, {"type": "any"},
// {"type": "null"}, {"type": "range", "min": 1, "max": 5}].
void WriteEntries(const TableInfo& info, const FieldGroup& group, const ContingentValue& value, const JSONName& name,
                  JSONWriter& writer) {
  writer.StartArray(name);
  for (size_t i = 0; i < value.entries.size(); ++i) {
    const Entry& entry = value.entries[i];
    const FieldType type = info.fields[group.fields[i]].type;
    writer.StartObject();
    writer.Write(c_type, kKindNames[static_cast<int>(entry.kind)]);
    // Any and Null need no value, their type says it all.
    if (entry.kind == Entry::Kind::Code) writer.Write(c_code, ValueForJSON(entry.value, type));
    if (entry.kind == Entry::Kind::Range) {
      writer.Write("min", ValueForJSON(entry.value, type));
      writer.Write("max", ValueForJSON(entry.high, type));
    }
    writer.EndObject();
  }
  writer.EndArray();
}

// Names are stored, not positions, so a group still finds its fields when the columns have moved.
// ReadFieldGroups looks them up again.
void WriteFieldNames(const TableInfo& info, const FieldGroup& group, const JSONName& name, JSONWriter& writer) {
  writer.StartArray(name);
  for (int field : group.fields) writer.Write({}, info.fields[field].name);
  writer.EndArray();
}

void ReadEntry(IJSONObject* json, FieldType type, Entry* entry) {
  const String kind = Member<String>(json, c_type).value_or("");
  const auto found = std::find(std::begin(kKindNames), std::end(kKindNames), kind);
  if (found == std::end(kKindNames)) Fail(E_DATABASE, "The catalogue holds a damaged contingent value.");
  entry->kind = static_cast<Entry::Kind>(found - kKindNames);
  // A member that is absent leaves the value empty, which is how a range without "max" stays open
  // at the top. One that is there must fit the type of the field, or reading fails.
  const auto read = [&](std::string_view key, Variant* value) {
    const Variant stored = json->GetVariant(key);
    if (stored.Type() == VT_EMPTY) return;
    std::optional<Variant> fitted = FitValue(stored, type);
    if (!fitted) Fail(E_FIELD_VALUE);
    *value = *std::move(fitted);
  };
  // The lower end of a range shares entry->value with the code of a single value; only the upper
  // end has a place of its own.
  read(entry->kind == Entry::Kind::Range ? "min" : "code", &entry->value);
  read("max", &entry->high);
}

void ReadValues(FileReader& file, const Fields& fields, FieldGroup* group) {
  for (CachedStatement row = file.Query(
           "SELECT subtype, retired, contents FROM kelvo_contingent_value WHERE field_group = ? ORDER BY rowid",
           group->id);
       row->Next();) {
    ContingentValue& value = group->values.emplace_back();
    value.subtype = row->Integer32(0);
    value.retired = row->Integer(1) != 0;
    const ComPtr<IJSONArray> entries = ParseJSON<IJSONArray>(row->Text(2));
    for (int field : group->fields) {
      ComPtr<IJSONObject> entry;
      // The number of entries read so far is the index of the next: 0 for the first field, 1 for
      // the second. ReadEntry fills the new entry in place.
      entries->Get(static_cast<int32_t>(value.entries.size()), &entry);
      ReadEntry(entry, fields[field].type, &value.entries.emplace_back());
    }
  }
}

// Above 0 also for what cannot be compared.
int Compare(const Variant& a, const Variant& b, FieldType type) {
  // A text cell may point into these strings, so they must live until the cells are compared.
  String memoryA, memoryB;
  const std::optional<Cell> cellA = VariantToCell(a, type, &memoryA), cellB = VariantToCell(b, type, &memoryB);
  // Returning 1 makes each test in Matches fail, since they ask for 0 or for at most 0. What
  // cannot be compared therefore matches no code and no range.
  return cellA && cellB ? CompareCells(*cellA, *cellB) : 1;
}

bool Matches(const Entry& entry, const Variant& value, FieldType type) {
  // Any comes before the test for null because it accepts null too. Past the next line the value
  // is known to be there, so an entry of kind Null falls through to false.
  if (entry.kind == Entry::Kind::Any) return true;
  if (value.IsNothing()) return entry.kind == Entry::Kind::Null;
  if (entry.kind == Entry::Kind::Code) return Compare(entry.value, value, type) == 0;
  // Both ends belong to the range. With min 1 and max 5, the value 5 compares as below 0 and then
  // 0 and matches, while 6 gives above 0 against the maximum. The second call swaps its arguments
  // so that a failed comparison refuses the value here as well.
  return entry.kind == Entry::Kind::Range && Compare(entry.value, value, type) <= 0 &&
         (entry.high.IsNothing() || Compare(value, entry.high, type) <= 0);
}

// The pointers in groups lead into *info, so the two must stay together.
struct LayerGroups {
  int32_t id;
  TableInfoPtr info;
  std::vector<const FieldGroup*> groups;
};

// Its combinations list values of all its fields, and may list subtypes.
bool TellsOnly(const Fields& published, const TableInfo& info, const FieldGroup& group) {
  const auto isPublished = [&](int field) { return published.Find(info.fields[field].name) >= 0; };
  const bool namesSubtypes =
      std::ranges::any_of(group.values, [](const ContingentValue& value) { return value.subtype != -1; });
  // One field that is not published hides the whole group, as each combination has an entry for
  // it. The subtype field counts only if some combination names a subtype.
  return std::ranges::all_of(group.fields, isPublished) &&
         (!namesSubtypes || (info.subtypeField >= 0 && isPublished(info.subtypeField)));
}

void WriteGroup(const TableInfo& info, const FieldGroup& group, JSONWriter& writer) {
  writer.StartObject();
  writer.Write(c_name, group.name);
  writer.Write("restrictive", group.restrictive);
  WriteFieldNames(info, group, "fields", writer);
  writer.StartArray("contingentValues");
  for (const ContingentValue& value : group.values) {
    writer.StartObject();
    // Subtype and retired are written only when they differ from the usual case, so a reader must
    // take their absence as "all subtypes" and "not retired".
    if (value.subtype != -1) writer.Write("subtype", value.subtype);
    if (value.retired) writer.Write("retired", true);
    WriteEntries(info, group, value, "values", writer);
    writer.EndObject();
  }
  writer.EndArray();
  writer.EndObject();
}

Variant AnswerAsJSON(std::span<const LayerGroups> layers) {
  JSONWriter writer;
  writer.StartObject();
  writer.StartArray(c_layers);
  for (const LayerGroups& layer : layers) {
    writer.StartObject();
    writer.Write(c_id, layer.id);
    writer.StartArray("fieldGroups");
    for (const FieldGroup* group : layer.groups) WriteGroup(*layer.info, *group, writer);
    writer.EndArray();
    writer.EndObject();
  }
  writer.EndArray();
  writer.EndObject();
  writer.Finish();
  return writer.TakeText();
}

void EncodeValue(const Variant& value, FieldType type, Message::Value* message) {
  String memory;
  const std::optional<Cell> cell = VariantToCell(value, type, &memory);
  if (!cell) Fail(E_UNEXPECTED);
  // Dates go out as the integer of their cell, whereas the JSON answer passes them through
  // ValueForJSON.
  if (cell->kind == Cell::Int || cell->kind == Cell::Date) message->set_integer(cell->i);
  if (cell->kind == Cell::Real) message->set_number(cell->r);
  if (cell->kind == Cell::Text) message->set_text(String(cell->View()));
}

// Says the same as WriteGroup in the other format; a change to one usually needs the same change
// in the other.
void EncodeGroup(const TableInfo& info, const FieldGroup& group, Message::FieldGroup* message) {
  message->set_name(group.name);
  message->set_restrictive(group.restrictive);
  for (int field : group.fields) message->add_fields(info.fields[field].name);
  for (const ContingentValue& value : group.values) {
    Message::Combination* combination = message->add_contingentvalues();
    if (value.subtype != -1) combination->set_subtype(value.subtype);
    if (value.retired) combination->set_retired(true);
    for (size_t i = 0; i < value.entries.size(); ++i) {
      const Entry& entry = value.entries[i];
      const FieldType type = info.fields[group.fields[i]].type;
      Message::Entry* encoded = combination->add_values();
      // The cast needs the kinds in the .proto file to have the same numbers as Entry::Kind.
      encoded->set_kind(static_cast<Message::Entry::Kind>(entry.kind));
      if (!entry.value.IsNothing()) EncodeValue(entry.value, type, encoded->mutable_value());
      if (!entry.high.IsNothing()) EncodeValue(entry.high, type, encoded->mutable_high());
    }
  }
}

Variant AnswerAsPbf(std::span<const LayerGroups> layers) {
  Message message;
  for (const LayerGroups& layer : layers) {
    Message::Layer* encoded = message.add_layers();
    encoded->set_id(layer.id);
    for (const FieldGroup* group : layer.groups) EncodeGroup(*layer.info, *group, encoded->add_fieldgroups());
  }
  return Variant::FromBytes(message.SerializeAsString());
}

}  // namespace

void schema::ReadFieldGroups(FileReader& file, TableInfo* info) {
  // info->fields must be filled before this, because the stored names are turned into positions in
  // it. A name that is not found becomes -1.
  for (CachedStatement row = file.Query(
           "SELECT id, name, restrictive, fields FROM kelvo_field_group WHERE dataset = ? ORDER BY id", info->id);
       row->Next();) {
    FieldGroup group{row->Integer32(0), String(row->Text(1)), {}, row->Integer(2) != 0, {}};
    const ComPtr<IJSONArray> names = ParseJSON<IJSONArray>(row->Text(3));
    String name;
    for (int32_t i = 0; names->Get(i, &name); ++i) group.fields.push_back(info->fields.Find(name));
    // Another program has dropped a column.
    if (std::ranges::count(group.fields, -1) > 0) continue;
    // Reading the values needs the type of each field, so it comes after the test above. A group
    // that was passed over keeps its rows in the catalogue until WriteFieldGroups replaces those
    // of the class.
    ReadValues(file, info->fields, &info->fieldGroups.emplace_back(std::move(group)));
  }
}

void schema::WriteFieldGroups(SqliteConnection& connection, const TableInfo& info) {
  // All groups are inserted afresh and may get other ids; those in info are not updated.
  DeleteFieldGroups(connection, info.id);
  JSONWriter writer;
  for (const FieldGroup& group : info.fieldGroups) {
    WriteFieldNames(info, group, {}, writer);
    writer.Finish();
    connection.Execute("INSERT INTO kelvo_field_group(dataset, name, fields, restrictive) VALUES(?, ?, ?, ?)", info.id,
                       group.name, writer.TakeText(), group.restrictive);
    // Must be taken before the values are inserted, since each insert changes the last id.
    const int64_t id = connection.LastInsertId();
    for (const ContingentValue& value : group.values) {
      WriteEntries(info, group, value, {}, writer);
      writer.Finish();
      connection.Execute(
          "INSERT INTO kelvo_contingent_value(field_group, subtype, contents, retired) VALUES(?, ?, ?, ?)", id,
          value.subtype, writer.TakeText(), value.retired);
    }
  }
}

void schema::DeleteFieldGroups(SqliteConnection& connection, int32_t dataset) {
  // The values go first: they are found through the rows of their groups, which the next statement
  // removes.
  connection.Execute(
      "DELETE FROM kelvo_contingent_value WHERE field_group IN (SELECT id FROM kelvo_field_group WHERE dataset = ?)",
      dataset);
  connection.Execute("DELETE FROM kelvo_field_group WHERE dataset = ?", dataset);
}

bool schema::AllowsCombination(const TableInfo& info, const FieldGroup& group, int32_t subtype,
                               std::span<const Variant> values) {
  bool listsAny = false;
  for (const ContingentValue& listed : group.values) {
    if (listed.subtype != -1 && listed.subtype != subtype) continue;
    // Set before the match is tested, and for retired combinations too. If all that is listed for
    // subtype 2 is retired, subtype 2 may take nothing, while a subtype that is not listed at all
    // may take anything.
    listsAny = true;
    bool matches = !listed.retired;
    // The values must be in the order of group.fields and no more than those. Whether the group is
    // restrictive plays no part here; that is left to the caller.
    for (size_t i = 0; matches && i < values.size(); ++i) {
      matches = Matches(listed.entries[i], values[i], info.fields[group.fields[i]].type);
    }
    if (matches) return true;
  }
  return !listsAny;
}

Variant IWorkspace::QueryContingentValues(std::span<const LayerClass> classes, std::string_view format) {
  std::vector<LayerGroups> layers;
  for (const LayerClass& layer : classes) {
    const DatasetEntryPtr entry = GetStore().GetCatalogue()->Find(layer.name);
    if (!entry) Fail(E_NOT_FOUND, Format("There is no class '%s'.", layer.name));
    // Datasets without a table have no fields to group and are passed over, while an unknown name
    // fails the whole query.
    if (!entry->table) continue;
    LayerGroups told{layer.layerId, InUtc(entry->table, layer.dates), {}};
    for (const FieldGroup& group : told.info->fieldGroups) {
      // Without a list of published fields all groups are told. The pointers lead into told.info,
      // which moves into the list along with them.
      if (!layer.published || TellsOnly(*layer.published, *told.info, group)) told.groups.push_back(&group);
    }
    if (!told.groups.empty()) layers.push_back(std::move(told));
  }
  if (EqualNoCase(format, "json")) return AnswerAsJSON(layers);
  if (EqualNoCase(format, "pbf")) return AnswerAsPbf(layers);
  Fail(E_INVALIDARG, Format("Contingent values cannot be given as '%s'.", format));
}

}  // namespace kelvo
