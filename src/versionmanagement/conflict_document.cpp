#include "versionmanagement/conflict_document.h"

#include <algorithm>
#include <array>


#include "geodatabase/cursor.h"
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

using Tables = std::array<ComPtr<ITable>, kStates>;
// Null where a state has no row that the caller may see.
using RowStates = std::array<ComPtr<IRow>, kStates>;
using RowsById = std::map<int64_t, RowStates>;

HRESULT OpenStates(const VersionOperation& operation, const String& name, Tables* tables) {
  ComPtr<IWorkspace> state;
  RETURN_IF_FAILED(operation.Check(operation.workspace->OpenTable(name, (*tables)[kBranch].Out()), "ConflictResponse failure"));
  HRESULT opened = operation.version->GetAncestor(state.Out());
  if (Succeeded(opened)) opened = state->OpenTable(name, (*tables)[kAncestor].Out());
  RETURN_IF_FAILED(operation.Check(opened, "Unable to open ancestor version table (%s) when returning conflicts", name));
  opened = operation.workspace->At({}, state.Out());
  if (Succeeded(opened)) opened = state->OpenTable(name, (*tables)[kDefault].Out());
  return operation.Check(opened, "Unable to open default version table (%s) when returning conflicts", name);
}

// One search for each state.
HRESULT ReadRows(const Tables& tables, QueryFilter filter, const IdSet& ids, State deletedIn, RowsById* rows) {
  if (ids.IsEmpty()) return S_OK;
  filter.ids = ids;
  for (const State state : {kBranch, kAncestor, kDefault}) {
    if (state == deletedIn) continue;
    ComPtr<ICursor> cursor;
    ComPtr<IRow> row;
    RETURN_IF_FAILED(tables[state]->Search(MakeFilter(filter), false, cursor.Out()));
    HRESULT read;
    while ((read = cursor->Next(row.Out())) == S_OK) (*rows)[row->Id()][state] = row;
    RETURN_IF_FAILED(read);
  }
  return S_OK;
}

HRESULT WriteEntry(ITable* inBranch, int64_t id, const RowStates& states, FeatureJSON& features, JSONWriter& writer) {
  Conflict conflict;
  RETURN_IF_FAILED(GetConflict(inBranch, id, &conflict));
  writer.StartObject();
  for (const State state : {kBranch, kAncestor, kDefault}) {
    if (states[state]) RETURN_IF_FAILED(features.Write(kStateKeys[state], states[state]));
  }
  writer.Write(c_note, conflict.note);
  writer.Write(c_isInspected, conflict.isInspected);
  if (conflict.category != ConflictCategory::None) {
    writer.Write(c_category, TextOf(conflictCategories, static_cast<int32_t>(conflict.category)));
  }
  writer.EndObject();
  return S_OK;
}

// Writes the conflicts that this layer shows and takes them out of `left`. S_FALSE and nothing for none.
HRESULT WriteLayer(int32_t layerId, const VisibleRows& visible, const Tables& tables, ConflictClass* left, JSONWriter& writer) {
  FeatureJSON features = visible.FeatureWriter(writer);
  bool isOpen = false;
  for (const Category& category : kCategories) {
    RowsById rows;
    RETURN_IF_FAILED(ReadRows(tables, visible.Filter(), left->*category.ids, category.deletedIn, &rows));
    if (rows.empty()) continue;
    if (!std::exchange(isOpen, true)) {
      writer.StartObject();
      writer.Write(c_layerId, layerId);
    }
    writer.StartArray(category.key);
    for (const auto& [id, states] : rows) RETURN_IF_FAILED(WriteEntry(tables[kBranch], id, states, features, writer));
    writer.EndArray();
    IdSet others;
    for (const int64_t id : left->*category.ids) {
      if (!rows.contains(id)) others.Add(id);
    }
    left->*category.ids = std::move(others);
  }
  if (isOpen) writer.EndObject();
  return isOpen ? S_OK : S_FALSE;
}

// A class goes under its last layer. Where that has a definition, its other layers may show the rest.
HRESULT WriteClass(const SiblingServer& server, ConflictClass conflicts, const Tables& tables, ISpatialReference* outputReference,
                   JSONWriter& writer) {
  std::vector<int32_t> layerIds = server.Tables().LayerIdsOf(conflicts.dataset);
  std::ranges::reverse(layerIds);
  bool isShown = false;
  for (const int32_t layerId : layerIds) {
    VisibleRows visible;
    RETURN_IF_FAILED(visible.Open(server.Map(), layerId, outputReference));
    const HRESULT written = WriteLayer(layerId, visible, tables, &conflicts, writer);
    RETURN_IF_FAILED(written);
    isShown |= written == S_OK;
  }
  if (isShown) return S_OK;
  writer.StartObject();
  writer.Write(c_layerId, layerIds.empty() ? kNoLayer : layerIds.front());
  writer.EndObject();
  return S_OK;
}

}  // namespace

HRESULT ConflictResponse(const VersionOperation& operation, ISpatialReference* outputReference, JSONWriter& writer) {
  std::vector<ConflictClass> classes;
  RETURN_IF_FAILED(operation.Check(operation.version->GetConflicts(&classes), "GetConflictClasses failure"));
  for (const ConflictClass& conflicts : classes) {
    Tables tables;
    RETURN_IF_FAILED(OpenStates(operation, conflicts.dataset, &tables));
    RETURN_IF_FAILED(operation.Check(WriteClass(operation.call.server, conflicts, tables, outputReference, writer), "ConflictResponse failure"));
  }
  return S_OK;
}

}  // namespace orvane::versions
