/*
 * Writes the outcome of edits as JSON members into the object that the writer has open. Small
 * tables pair a JSON key with the optional list it comes from, and shared loops write an array per
 * key with the rows of several tables in it. An unset list generally shows as an error entry,
 * which keeps it apart from a list that is set but empty. WriteTableEditResults fixes the order of
 * the parts.
 */
#include "edit/result_writers.h"

#include <algorithm>

#include "edit/network_requests.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

using Tables = std::span<const TableEditResult>;

// Pairs a key with a pointer to the member that holds its rows. The order of the entries in the
// arrays below is the order in the answer.
template <class Results>
struct ResultList {
  const char* key;
  std::optional<EditResults> Results::* rows;
};

constexpr ResultList<TableEditResult> kRowLists[] = {
    {c_addResults, &TableEditResult::addResults},
    {c_updateResults, &TableEditResult::updateResults},
    {"deleteResults", &TableEditResult::deleteResults},
};

constexpr ResultList<AttachmentEditsResults> kAttachmentLists[] = {
    {c_addResults, &AttachmentEditsResults::addResults},
    {"deleteResults", &AttachmentEditsResults::deleteResults},
    {c_updateResults, &AttachmentEditsResults::updateResults},
};

constexpr ResultList<AssetMapsEditsResults> kAssetMapLists[] = {
    {c_addResults, &AssetMapsEditsResults::addResults},
    {c_updateResults, &AssetMapsEditsResults::updateResults},
};

// The caller must have the array open, because rows of several tables may go into it.
void WriteRows(JSONWriter& writer, const EditResults& results, bool withGlobalId) {
  for (const EditResult& result : results) {
    writer.StartObject();
    WriteEditResultMembers(writer, result, withGlobalId);
    writer.EndObject();
  }
}

// Takes the place of a table's rows inside the array, for example with the message "Error in
// addResults operation."
void WriteErrorEntry(JSONWriter& writer, const char* key) {
  writer.StartObject();
  writer.StartObject(c_error);
  writer.Write(c_code, 500);
  writer.Write(c_message, Format("Error in %s operation.", key));
  writer.Write(c_description, "Orvane returned no results.");
  writer.EndObject();
  writer.EndObject();
}

void WriteRowsOrError(JSONWriter& writer, const char* key, const std::optional<EditResults>& rows, bool withGlobalId) {
  rows ? WriteRows(writer, *rows, withGlobalId) : WriteErrorEntry(writer, key);
}

// A table without any list was passed over, or changed only as a consequence of other edits.
bool HasSomethingToTell(const TableEditResult& table, const std::optional<EditResults>& rows) {
  // An unset list is worth telling only if the table has another one: with adds set and updates
  // unset, the updates get an error entry.
  return rows ? !rows->empty() : table.addResults || table.updateResults || table.deleteResults;
}

void WriteRowLists(JSONWriter& writer, const GraphicOrvane& service, Tables tables, EmptyLists emptyLists) {
  for (const ResultList<TableEditResult>& list : kRowLists) {
    const auto tells = [&](const TableEditResult& table) { return HasSomethingToTell(table, table.*list.rows); };
    // A key is left out only if no table has anything to tell for it. With EmptyLists::Written it
    // appears even if its array stays empty.
    if (emptyLists == EmptyLists::LeftOut && std::none_of(tables.begin(), tables.end(), tells)) continue;
    writer.StartArray(list.key);
    for (const TableEditResult& table : tables) {
      // Asked per table, as tables that share the array may differ in this. The id must be that of
      // a layer of the service, since the result is used at once.
      const bool withGlobalId = service.layers.GetLayer(table.layerOrTableId)->HasGlobalIDField();
      WriteRowsOrError(writer, list.key, table.*list.rows, withGlobalId);
    }
    writer.EndArray();
  }
}

void WriteSplitResults(JSONWriter& writer, Tables tables) {
  if (std::all_of(tables.begin(), tables.end(), [](const auto& table) { return table.splitResults.empty(); })) return;
  writer.StartArray("splitResults");
  for (const TableEditResult& table : tables) {
    for (const SplitEdit& split : table.splitResults) {
      writer.StartObject();
      writer.Write(c_objectId, split.objectId);
      writer.StartArray("results");
      // value() throws if a split has no results, so a split that is listed must have them set.
      for (const int64_t id : split.results.value()) writer.Write({}, id);
      writer.EndArray();
      writer.EndObject();
    }
  }
  writer.EndArray();
}

// What became of the attachments or of the asset maps; nothing where none were sent.
template <class Results, size_t count>
void WriteFileResults(JSONWriter& writer, Tables tables, const char* key,
                      std::optional<Results> TableEditResult::* member, const ResultList<Results> (&lists)[count]) {
  // One table with such results is enough to write the object, and then with all the keys of
  // `lists`, even where an array stays empty.
  if (std::all_of(tables.begin(), tables.end(), [&](const auto& table) { return !(table.*member); })) return;
  writer.StartObject(key);
  for (const ResultList<Results>& list : lists) {
    writer.StartArray(list.key);
    for (const TableEditResult& table : tables) {
      // A table without the member adds nothing here, while one that has it but lacks this list
      // adds an error entry. Global ids are asked for whatever the layer has.
      if (const auto& files = table.*member) WriteRowsOrError(writer, list.key, *files.*list.rows, true);
    }
    writer.EndArray();
  }
  writer.EndObject();
}

}  // namespace

void WriteEditResults(JSONWriter& writer, const char* key, const EditResults& results, bool withGlobalId) {
  // No rows means no key at all, unlike the lists of tables under EmptyLists::Written.
  if (results.empty()) return;
  writer.StartArray(key);
  WriteRows(writer, results, withGlobalId);
  writer.EndArray();
}

void WriteEditMoment(JSONWriter& writer, std::optional<Moment> moment) {
  if (moment) writer.Write("editMoment", *moment);
}

void WriteTableEditResults(JSONWriter& writer, const GraphicOrvane& service, Tables tables, EmptyLists emptyLists) {
  WriteRowLists(writer, service, tables, emptyLists);
  WriteSplitResults(writer, tables);
  // Only the service's applyEdits has them, which answers table by table.
  for (const TableEditResult& table : tables) WriteNetworkResults(writer, table);
  WriteFileResults(writer, tables, "attachments", &TableEditResult::attachmentEditsResults, kAttachmentLists);
  WriteFileResults(writer, tables, c_assetMaps, &TableEditResult::assetMapsEditsResults, kAssetMapLists);
}

}  // namespace orvane
