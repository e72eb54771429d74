#include "versionmanagement/conflict_document.h"

#include <algorithm>
#include <array>

#include "base/errors.h"
#include "geodatabase/attachments.h"
#include "geodatabase/cursor.h"
#include "geodatabase/history.h"
#include "geodatabase/row_lineage.h"
#include "sibling/visible_rows.h"

namespace orvane::versions {
namespace {

// Of a class that no layer shows.
constexpr int32_t kNoLayer = -1;

enum State { kBranch, kAncestor, kDefault, kStates };
constexpr const char* kStateKeys[kStates] = {c_branchVersion, c_ancestorVersion, c_defaultVersion};

struct Category {
  IdSet ConflictClass::*ids;
  const char* key;
  State deletedIn;
};

constexpr Category kCategories[] = {
    {&ConflictClass::updateUpdate, c_updateUpdateConflicts, kStates},
    {&ConflictClass::updateDelete, c_updateDeleteConflicts, kDefault},
    {&ConflictClass::deleteUpdate, c_deleteUpdateConflicts, kBranch},
};

constexpr AttachmentRole kShownOfAttachments[] = {AttachmentRole::AttachmentId, AttachmentRole::GlobalId,
                                                  AttachmentRole::ParentKey,    AttachmentRole::Name,
                                                  AttachmentRole::ContentType,  AttachmentRole::Size};

using Tables = std::array<ComPtr<ITable>, kStates>;
// Null where a state has no row that the caller may see.
using RowStates = std::array<ComPtr<IRow>, kStates>;
using RowsById = std::map<int64_t, RowStates>;

HRESULT Check(const VersionOperation& operation, HRESULT result, LogText message, const auto&... arguments) {
  if (Succeeded(result)) return S_OK;
  return operation.call.server.LogOf("ConflictResponse")
      .Failure(result, "%s (%s)", message.With(arguments...), ErrorText(result));
}

HRESULT OpenStates(const VersionOperation& operation, const String& name, Tables* tables) {
  ComPtr<IWorkspace> state;
  RETURN_IF_FAILED(operation.workspace->OpenTable(name, (*tables)[kBranch].Out()));
  HRESULT opened = operation.version->GetAncestor(state.Out());
  if (Succeeded(opened)) opened = state->OpenTable(name, (*tables)[kAncestor].Out());
  RETURN_IF_FAILED(
      Check(operation, opened, "Unable to open ancestor version table (%s) when returning conflicts", name));
  opened = operation.workspace->At({}, state.Out());
  if (Succeeded(opened)) opened = state->OpenTable(name, (*tables)[kDefault].Out());
  return Check(operation, opened, "Unable to open default version table (%s) when returning conflicts", name);
}

// Whether the caller may see a row that was found.
using RowTest = std::function<HRESULT(IRow* row, bool* isVisible)>;

// The conflicts of one class, written through the layers that show it.
class ClassWriter {
 public:
  ClassWriter(ConflictClass conflicts, const Tables& tables, JSONWriter& writer)
      : m_left(std::move(conflicts)), m_tables(tables), m_writer(writer) {}

  // Those that the filter finds and that have not been written yet; nothing for none.
  HRESULT Write(int32_t layerId, const QueryFilter& filter, FeatureJSON features, const RowTest& test = {}) {
    const int before = m_objects;
    for (const Category& category : kCategories) {
      RowsById rows;
      RETURN_IF_FAILED(ReadRows(filter, category, test, &rows));
      if (rows.empty()) continue;
      if (m_objects == before) StartObject(layerId);
      m_writer.StartArray(category.key);
      for (const auto& [id, states] : rows) RETURN_IF_FAILED(WriteEntry(id, states, features));
      m_writer.EndArray();
      IdSet others;
      for (const int64_t id : m_left.*category.ids) {
        if (!rows.contains(id)) others.Add(id);
      }
      m_left.*category.ids = std::move(others);
    }
    if (m_objects > before) m_writer.EndObject();
    return S_OK;
  }

  // A class of which nothing could be shown still tells that it has conflicts.
  void Finish(int32_t layerId) {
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

  HRESULT ReadRows(const QueryFilter& filter, const Category& category, const RowTest& test, RowsById* rows) const {
    const IdSet& ids = m_left.*category.ids;
    std::map<Moment, IdSet> byCommon;
    for (const int64_t id : ids) {
      Moment common = 0;
      RETURN_IF_FAILED(GetCommonMoment(m_tables[kBranch], id, &common));
      byCommon[common].Add(id);
    }
    for (const auto& [moment, common] : byCommon) {
      ComPtr<ITable> ancestor;
      RETURN_IF_FAILED(OpenTableAt(m_tables[kAncestor], "", moment, ancestor.Out()));
      RETURN_IF_FAILED(ReadState(ancestor, kAncestor, filter, common, test, rows));
    }
    for (const State state : {kBranch, kDefault}) {
      if (state != category.deletedIn) RETURN_IF_FAILED(ReadState(m_tables[state], state, filter, ids, test, rows));
    }
    return S_OK;
  }

  static HRESULT ReadState(ITable* table, State state, QueryFilter filter, const IdSet& ids, const RowTest& test,
                           RowsById* rows) {
    if (ids.IsEmpty()) return S_OK;
    filter.ids = ids;
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    RETURN_IF_FAILED(table->Search(MakeFilter(std::move(filter)), false, cursor.Out()));
    HRESULT read;
    while ((read = cursor->Next(row.Out())) == S_OK) {
      bool isVisible = true;
      if (test) RETURN_IF_FAILED(test(row, &isVisible));
      if (isVisible) (*rows)[row->Id()][state] = row;
    }
    return read;
  }

  HRESULT WriteEntry(int64_t id, const RowStates& states, FeatureJSON& features) {
    Conflict conflict;
    RETURN_IF_FAILED(GetConflict(m_tables[kBranch], id, &conflict));
    m_writer.StartObject();
    for (const State state : {kBranch, kAncestor, kDefault}) {
      if (states[state]) RETURN_IF_FAILED(features.Write(kStateKeys[state], states[state]));
    }
    m_writer.Write(c_note, conflict.note);
    m_writer.Write(c_isInspected, conflict.isInspected);
    if (conflict.category != ConflictCategory::None) {
      m_writer.Write(c_category, TextOf(conflictCategories, static_cast<int32_t>(conflict.category)));
    }
    m_writer.EndObject();
    return S_OK;
  }

  ConflictClass m_left;
  const Tables& m_tables;
  JSONWriter& m_writer;
  int m_objects = 0;
};

// The layers whose rows have their attachments in that table.
HRESULT FindOwnersOfAttachments(const ServedTables& served, ITable* files, std::vector<int32_t>* layerIds) {
  for (const auto& [layerId, table] : served.ByLayerId()) {
    RowSet attachments;
    RETURN_IF_FAILED(GetAttachmentsToPost(table, {}, &attachments));
    if (attachments.dataset == files->Name()) layerIds->push_back(layerId);
  }
  return S_OK;
}

// Who sees a row, in whichever state, sees what its attachments are called.
HRESULT WriteAttachments(const VersionOperation& operation, int32_t ownerId, ITable* files, ClassWriter& conflicts,
                         JSONWriter& writer) {
  const SiblingServer& server = operation.call.server;
  Tables owners;
  VisibleRows visible;
  RETURN_IF_FAILED(OpenStates(operation, server.Tables().Find(ownerId)->Name(), &owners));
  RETURN_IF_FAILED(visible.Open(server.Map(), ownerId, nullptr));
  const TableInfoPtr ownerInfo = owners[kBranch]->Info(), info = files->Info();
  const auto hasVisibleOwner = [&](IRow* file, bool* isVisible) {
    Variant key;
    RETURN_IF_FAILED(file->GetValue(RoleOf(file->GetFields(), AttachmentRole::ParentKey), &key));
    QueryFilter filter = visible.IdFilter();
    filter.keyField = ownerInfo->fields[ownerInfo->globalId].name;
    filter.keys = {key.AsText()};
    int64_t count = 0;
    for (size_t state = 0; state < kStates && count == 0; ++state) {
      RETURN_IF_FAILED(owners[state]->Count(MakeFilter(filter), &count));
    }
    *isVisible = count > 0;
    return S_OK;
  };

  Fields shown;
  std::vector<String> names;
  for (const AttachmentRole role : kShownOfAttachments) {
    const Field& field = info->fields[RoleOf(info->fields, role)];
    shown.Add(field);
    names.push_back(field.name);
  }
  return conflicts.Write(kNoLayer, {.subFields = Join(names, ",")}, FeatureJSON(writer, shown, {}), hasVisibleOwner);
}

// A class goes under its last layer. Where that has a definition, its other layers may show the rest.
HRESULT WriteClass(const VersionOperation& operation, const ConflictClass& ofClass, const Tables& tables,
                   ISpatialReference* outputReference, JSONWriter& writer) {
  const SiblingServer& server = operation.call.server;
  std::vector<int32_t> layerIds = server.Tables().LayerIdsOf(ofClass.dataset), ownerIds;
  std::ranges::reverse(layerIds);
  ClassWriter conflicts(ofClass, tables, writer);
  for (const int32_t layerId : layerIds) {
    VisibleRows visible;
    RETURN_IF_FAILED(visible.Open(server.Map(), layerId, outputReference));
    RETURN_IF_FAILED(conflicts.Write(layerId, visible.Filter(), visible.FeatureWriter(writer)));
  }
  if (layerIds.empty()) RETURN_IF_FAILED(FindOwnersOfAttachments(server.Tables(), tables[kBranch], &ownerIds));
  for (const int32_t id : ownerIds)
    RETURN_IF_FAILED(WriteAttachments(operation, id, tables[kBranch], conflicts, writer));
  conflicts.Finish(layerIds.empty() ? kNoLayer : layerIds.front());
  return S_OK;
}

}  // namespace

HRESULT ConflictResponse(const VersionOperation& operation, ISpatialReference* outputReference, JSONWriter& writer) {
  std::vector<ConflictClass> classes;
  RETURN_IF_FAILED(Check(operation, operation.version->GetConflicts(&classes), "GetConflictClasses failure"));
  for (const ConflictClass& conflicts : classes) {
    Tables tables;
    RETURN_IF_FAILED(OpenStates(operation, conflicts.dataset, &tables));
    RETURN_IF_FAILED(WriteClass(operation, conflicts, tables, outputReference, writer));
  }
  return S_OK;
}

}  // namespace orvane::versions
