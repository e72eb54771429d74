/*
 * Writes the conflicts of a version as JSON, with each row as the branch, the common ancestor and
 * DEFAULT have it. ConflictResponse fetches the classes in conflict, and WriteClass opens the
 * table of each in the three states and offers it to one layer after another. A ClassWriter holds
 * the ids that are still unwritten, so a row shown by one layer is not repeated by the next.
 * Attachment tables, which have no layer of their own, are shown through the layers that own them.
 * The caller must have opened the array that receives the objects.
 */
#include <algorithm>
#include <array>

#include "base/errors.h"
#include "geodatabase/attachments.h"
#include "geodatabase/cursor.h"
#include "geodatabase/history.h"
#include "geodatabase/row_lineage.h"
#include "json/writer.h"
#include "sibling/visible_rows.h"
#include "versionmanagement/handlers.h"

namespace orvane::versions {
namespace {

// Of a class that no layer shows.
constexpr int32_t kNoLayer = -1;

// kStates is the number of states and, in kCategories, also stands for no state. The order must
// match kStateKeys, which is indexed by State, as Tables and RowStates are.
enum State { kBranch, kAncestor, kDefault, kStates };
constexpr const char* kStateKeys[kStates] = {"branchVersion", "ancestorVersion", "defaultVersion"};

struct Category {
  // A pointer to member, so that one loop in Write can read and shrink each of the id sets in
  // turn.
  IdSet ConflictClass::* ids;
  const char* key;
  // The state that has no row in this category, which ReadRows therefore does not query. kStates
  // equals none of them, so nothing is skipped. The ancestor is read in each category.
  State deletedIn;
};

constexpr Category kCategories[] = {
    {&ConflictClass::updateUpdate, "updateUpdateConflicts", kStates},
    {&ConflictClass::updateDelete, "updateDeleteConflicts", kDefault},
    {&ConflictClass::deleteUpdate, "deleteUpdateConflicts", kBranch},
};

constexpr AttachmentRole kShownOfAttachments[] = {AttachmentRole::AttachmentId, AttachmentRole::GlobalId,
                                                  AttachmentRole::ParentKey,    AttachmentRole::Name,
                                                  AttachmentRole::ContentType,  AttachmentRole::Size};

using Tables = std::array<ComPtr<ITable>, kStates>;
// Null where a state has no row that the caller may see.
using RowStates = std::array<ComPtr<IRow>, kStates>;
using RowsById = std::map<int64_t, RowStates>;

// Its failures are logged here, and once more by the handler.
auto Check(const VersionOperation& operation, auto&& step, LogText message, const auto&... arguments) {
  return Checked(step, [&](HRESULT failure) {
    return operation.call.server.LogOf("ConflictResponse")
        .Failure(failure, "%s (%s)", message.With(arguments...), ErrorText(failure));
  });
}

// The slots follow State. A failure to open the branch's own table goes up without an entry in the
// log here; the other two are logged with the name of the table.
Tables OpenStates(const VersionOperation& operation, const String& name) {
  const auto openAncestor = [&] {
    const ComPtr<IWorkspace> ancestor = operation.version->GetAncestor();
    return ancestor->OpenTable(name);
  };
  Tables tables;
  tables[kBranch] = operation.workspace->OpenTable(name);
  tables[kAncestor] =
      Check(operation, openAncestor, "Unable to open ancestor version table (%s) when returning conflicts", name);
  tables[kDefault] = Check(
      operation, [&] { return operation.workspace->At({})->OpenTable(name); },
      "Unable to open default version table (%s) when returning conflicts", name);
  return tables;
}

// Whether the caller may see a row that was found.
using RowTest = std::function<bool(IRow* row)>;

// The conflicts of one class, written through the layers that show it.
class ClassWriter {
 public:
  // The conflicts are the writer's own copy, because Write takes ids out of them. The tables and
  // the JSON writer are only referred to and must outlive this object.
  ClassWriter(ConflictClass conflicts, const Tables& tables, JSONWriter& writer)
      : m_left(std::move(conflicts)), m_tables(tables), m_writer(writer) {}

  // Those that the filter finds and that have not been written yet; nothing for none.
  void Write(int32_t layerId, const QueryFilter& filter, FeatureJSON features, const RowTest& test = {}) {
    const int before = m_objects;
    for (const Category& category : kCategories) {
      const RowsById rows = ReadRows(filter, category, test);
      if (rows.empty()) continue;
      // The first category with rows opens the object. StartObject raises m_objects above before,
      // so later categories of the same call add their arrays to the object that is already open.
      if (m_objects == before) StartObject(layerId);
      m_writer.StartArray(category.key);
      for (const auto& [id, states] : rows) WriteEntry(id, states, features);
      m_writer.EndArray();
      IdSet others;
      // Ids that were written leave the set. With 4, 7 and 9 in it and rows found for 4 and 9,
      // only 7 stays for the next layer. The rest is gathered in a new set because the old one is
      // still being read.
      for (const int64_t id : m_left.*category.ids) {
        if (!rows.contains(id)) others.Add(id);
      }
      m_left.*category.ids = std::move(others);
    }
    if (m_objects > before) m_writer.EndObject();
  }

  // A class of which nothing could be shown still tells that it has conflicts.
  void Finish(int32_t layerId) {
    // Objects of any earlier layer count, so the bare object with just a layer id comes only when
    // no call of Write found a row.
    if (m_objects > 0) return;
    StartObject(layerId);
    m_writer.EndObject();
  }

 private:
  void StartObject(int32_t layerId) {
    ++m_objects;
    m_writer.StartObject();
    m_writer.Write(c_layerId, layerId);
  }

  RowsById ReadRows(const QueryFilter& filter, const Category& category, const RowTest& test) const {
    const IdSet& ids = m_left.*category.ids;
    // The ancestor of a row is its state at the common moment, which can differ from row to row.
    // If 4 and 9 have 100 and 7 has 250, the ancestor is opened twice, and asked for 4 and 9, then
    // for 7. Ids without a common moment are gathered under 0.
    std::map<Moment, IdSet> byCommon;
    for (const int64_t id : ids) {
      byCommon[GetCommonMoment(m_tables[kBranch], id).value_or(0)].Add(id);
    }
    RowsById rows;
    for (const auto& [moment, common] : byCommon) {
      const ComPtr<ITable> ancestor = OpenTableAt(m_tables[kAncestor], "", moment);
      ReadState(ancestor, kAncestor, filter, common, test, &rows);
    }
    for (const State state : {kBranch, kDefault}) {
      if (state != category.deletedIn) ReadState(m_tables[state], state, filter, ids, test, &rows);
    }
    return rows;
  }

  // The filter is taken by value because the ids are set in it and it is then moved into the
  // search, while the caller needs its own again for the next state.
  static void ReadState(ITable* table, State state, QueryFilter filter, const IdSet& ids, const RowTest& test,
                        RowsById* rows) {
    if (ids.IsEmpty()) return;
    filter.ids = ids;
    const ComPtr<ICursor> cursor = table->Search(std::move(filter), false);
    while (const ComPtr<IRow> row = cursor->NextRow()) {
      // Indexing makes an entry with three null rows if no other state has found this id, so one
      // visible state is enough for the conflict to be written. An empty test accepts each row
      // found.
      if (!test || test(row)) (*rows)[row->Id()][state] = row;
    }
  }

  void WriteEntry(int64_t id, const RowStates& states, FeatureJSON& features) {
    // The note and the inspected mark are read from the branch's table, also for a row deleted
    // there. Without a record the defaults of Conflict are written.
    const Conflict conflict = GetConflict(m_tables[kBranch], id).value_or(Conflict());
    m_writer.StartObject();
    for (const State state : {kBranch, kAncestor, kDefault}) {
      if (states[state]) features.Write(kStateKeys[state], states[state]);
    }
    m_writer.Write(c_note, conflict.note);
    m_writer.Write("isInspected", conflict.isInspected);
    if (conflict.category != ConflictCategory::None)
      m_writer.Write(c_category, TextOf(conflictCategories, static_cast<int32_t>(conflict.category)));
    m_writer.EndObject();
  }

  ConflictClass m_left;
  const Tables& m_tables;
  JSONWriter& m_writer;
  int m_objects = 0;
};

// The layers whose rows have their attachments in that table.
std::vector<int32_t> FindOwnersOfAttachments(const ServedTables& served, ITable* files) {
  std::vector<int32_t> layerIds;
  for (const auto& [layerId, table] : served.ByLayerId()) {
    const std::optional<RowSet> attachments = GetAttachmentsToPost(table, {});
    if (attachments && attachments->dataset == files->Name()) layerIds.push_back(layerId);
  }
  return layerIds;
}

// Who sees a row, in whichever state, sees what its attachments are called.
void WriteAttachments(const VersionOperation& operation, int32_t ownerId, ITable* files, ClassWriter& conflicts,
                      JSONWriter& writer) {
  const SiblingServer& server = operation.call.server;
  // All three states of the owner are opened, because an owner deleted in one state may still be
  // visible in another.
  const Tables owners = OpenStates(operation, server.Tables().Find(ownerId)->Name());
  const VisibleRows visible(server.Map(), ownerId, nullptr);
  const TableInfoPtr ownerInfo = owners[kBranch]->Info(), info = files->Info();
  const auto hasVisibleOwner = [&](IRow* file) {
    QueryFilter filter = visible.IdFilter();
    filter.keyField = ownerInfo->fields[ownerInfo->globalId].name;
    // The parent key of the file is looked up among the owner's global ids, within what the layer
    // shows. The search ends at the first state with a match, so each file costs one to three
    // counts.
    filter.keys = {file->GetValue(RoleOf(file->GetFields(), AttachmentRole::ParentKey)).AsText()};
    return std::ranges::any_of(owners, [&](const ComPtr<ITable>& owner) { return owner->Count(filter) > 0; });
  };

  Fields shown;
  std::vector<String> names;
  // The query and the writer get the same fields in the same order. The attached data itself is
  // not among them.
  for (const AttachmentRole role : kShownOfAttachments) {
    const Field& field = info->fields[RoleOf(info->fields, role)];
    shown.Add(field);
    names.push_back(field.name);
  }
  conflicts.Write(kNoLayer, {.subFields = Join(names, ",")}, FeatureJSON(writer, shown, {}), hasVisibleOwner);
}

// A class goes under its last layer. Where that has a definition, its other layers may show the rest.
void WriteClass(const VersionOperation& operation, const ConflictClass& ofClass, ISpatialReference* outputReference,
                JSONWriter& writer) {
  const SiblingServer& server = operation.call.server;
  const Tables tables = OpenStates(operation, ofClass.dataset);
  std::vector<int32_t> layerIds = server.Tables().LayerIdsOf(ofClass.dataset);
  // If the class has layers 2 and 5, in that order, 5 is asked first: a row that both show comes
  // under 5, and 2 gets only what 5 left.
  std::ranges::reverse(layerIds);
  ClassWriter conflicts(ofClass, tables, writer);
  for (const int32_t layerId : layerIds) {
    const VisibleRows visible(server.Map(), layerId, outputReference);
    conflicts.Write(layerId, visible.Filter(), visible.FeatureWriter(writer));
  }
  if (layerIds.empty()) {
    for (const int32_t ownerId : FindOwnersOfAttachments(server.Tables(), tables[kBranch]))
      WriteAttachments(operation, ownerId, tables[kBranch], conflicts, writer);
  }
  // After the reversal front() is the last layer of the class. It must not be read when the list
  // is empty, hence the test.
  conflicts.Finish(layerIds.empty() ? kNoLayer : layerIds.front());
}

}  // namespace

void ConflictResponse(const VersionOperation& operation, ISpatialReference* outputReference, JSONWriter& writer) {
  const std::vector<ConflictClass> classes =
      Check(operation, [&] { return operation.version->GetConflicts(); }, "GetConflictClasses failure");
  for (const ConflictClass& conflicts : classes) WriteClass(operation, conflicts, outputReference, writer);
}

}  // namespace orvane::versions
