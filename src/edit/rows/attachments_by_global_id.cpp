/*
 * Adds, updates and deletes attachments that are named by global id. Each entry point opens one
 * AttachmentRows for the call, looks up once for the whole request what the user may reach, and
 * only then goes through the inputs. The per-input lambdas find their ids, parents and files by
 * index, so those lists must keep the order and length of the request. A refused input gets its
 * result filled and returns a failure code, which the shared loop uses to decide whether to go on.
 */
#include "com/error_info.h"
#include "edit/rows/attachment_edits.h"
#include "edit/rows/attachment_steps.h"
#include "json/document.h"
#include "layer/editor_tracking.h"
#include "module/results.h"
#include "request/request_values.h"
#include "request/uploads.h"

namespace orvane {
namespace {

constexpr std::string_view kAddByGlobalId = "GraphicFeatureLayer::AddAttachments2";
constexpr std::string_view kUpdateByGlobalId = "GraphicFeatureLayer::UpdateAttachments2";
constexpr std::string_view kDeleteByGlobalId = "GraphicFeatureLayer::DeleteAttachmentsByGlobalIDs";

using JSONObjects = std::vector<ComPtr<IJSONObject>>;

JSONObjects ReadObjects(IJSONArray* array) {
  JSONObjects objects;
  for (int32_t i = 0; i < array->Count(); ++i) {
    // An element that cannot be had as an object fails the whole call, before any row is touched.
    if (!array->Get(i, &objects.emplace_back())) Fail(E_FAIL);
  }
  return objects;
}

std::vector<String> TextsOf(const JSONObjects& objects, std::string_view key) {
  std::vector<String> texts;
  // A missing member still adds an empty text, so that text i belongs to object i.
  for (const ComPtr<IJSONObject>& object : objects) texts.push_back(Member<String>(object, key).value_or(""));
  return texts;
}

HRESULT RefuseFile(HRESULT failure, EditResult failed, EditResult* result) {
  *result = std::move(failed);
  // The result must be filled first, because the error text is taken from its description.
  return Refuse(failure, result->description);
}

// In the form of the store; a text that is no GUID fails the input, an empty one with `whenEmpty`.
HRESULT ReadGlobalId(const String& text, std::optional<EditErrorKind> whenEmpty, String* globalId, EditResult* result) {
  // Files is searched by exact text, so the client's own spelling of the id, such as its letter
  // case, is replaced by that of GuidText.
  if (const std::optional<Guid> given = GuidOf(text)) {
    *globalId = GuidText(*given);
    return S_OK;
  }
  // Without whenEmpty an empty text is reported like any other text that is no GUID.
  const bool isMissing = text.empty() && whenEmpty;
  return RefuseFile(E_INVALIDARG, isMissing ? FailedEdit(*whenEmpty, E_INVALIDARG) : InvalidGlobalId(text), result);
}

// The attachments of one call, in its version.
class AttachmentRows {
 public:
  // Without their bytes, by global id.
  using Files = std::unordered_map<String, Attachment>;

  // Keeps references to the arguments, so the object must not outlive the entry point that makes
  // it.
  AttachmentRows(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options,
                 EditOutcome& outcome)
      : m_layer(layer), m_method(method), m_options(options), m_outcome(outcome) {
    m_attachments = OpenAttachments(layer, method, LayerRequestOf(options));
    m_table = m_attachments->GetTable();
  }

  // With onlyInReach the search goes through the access rules for updates; otherwise it asks the
  // attachments directly. Comparing both answers tells a missing file from one that is closed to
  // the user.
  Files Find(std::span<const String> globalIds, bool onlyInReach) const {
    Files files;
    AttachmentQuery wanted;
    wanted.globalIds = ParseGlobalIdSet(globalIds).ids;
    // No usable id means no match, so no query is run without a criterion.
    if (wanted.globalIds.empty()) return files;
    const auto keep = [&](Attachment& file) { files.emplace(file.globalId, file); };
    if (onlyInReach) {
      const QueryRules rules = EditByIdRules(Access::Update, m_method);
      FindAccessibleAttachments(m_layer, LayerRequestOf(m_options), rules, wanted, keep);
    } else {
      m_attachments->Find(wanted, keep);
    }
    return files;
  }

  void EditEach(size_t count, const std::function<HRESULT(size_t input, EditResult* result)>& edit) const {
    EditEachAttachment(m_attachments, count, m_options, m_outcome, edit);
  }

  // A new row for an id below 0.
  HRESULT Store(IJSONObject* file, int64_t id, const String& globalId, EditResult* result) const {
    // An add passes -1 and an update the id of the stored row; on success the result carries the
    // id that StoreRow gives back. On failure the object id in the result is -1 for both, and only
    // the global id names the input.
    const bool insert = id < 0;
    std::optional<String> uploaded;
    // The upload is fetched before any row is created or opened, so a failure here leaves the
    // table alone and is reported as UploadNotAvailable.
    HRESULT stored = Guarded([&] { uploaded = FindUploadedFile(file); });
    EditErrorKind kind = EditErrorKind::UploadNotAvailable;
    if (Succeeded(stored)) {
      // From here on a failure belongs to the row, so the kind changes before the store is called.
      kind = insert ? EditErrorKind::AttachmentNotAdded : EditErrorKind::AttachmentNotUpdated;
      stored = GuardedOut(&id, [&] { return StoreRow(file, uploaded, id); });
    }
    *result = Failed(stored) ? FailedStore(kind, stored, -1, globalId) : EditResult::Success(id, globalId);
    return Failed(stored) ? LogFailure(stored, m_method) : S_OK;
  }

  // A row that is already gone counts as deleted. For a request of [A, A] the lookup made before
  // the loop knows A both times: the first input deletes it, the second gets E_NO_SUCH_ROW, and
  // both report success.
  HRESULT Delete(const Attachment& file, EditResult* result) const {
    const HRESULT deleted = Guarded([&] { m_attachments->Delete(file.id); });
    // A request may name one twice.
    if (Succeeded(deleted) || deleted == E_NO_SUCH_ROW) {
      *result = EditResult::Success(file.id, file.globalId);
      return S_OK;
    }
    *result = FailedEdit(EditErrorKind::AttachmentNotDeleted, deleted, file.id, file.globalId);
    return LogFailure(deleted, m_method);
  }

 private:
  std::optional<String> FindUploadedFile(IJSONObject* file) const {
    const String id = Member<String>(file, "uploadId").value_or("");
    // Without an upload id the row is stored from what the object itself carries.
    if (id.empty()) return std::nullopt;
    const UploadedItemData item = FetchUpload(id);
    // Counted as soon as the file is fetched, so it stays counted if storing the row then fails.
    m_outcome.dataBytes += static_cast<int64_t>(item.size);
    return item.localPath;
  }

  int64_t StoreRow(IJSONObject* file, const std::optional<String>& uploaded, int64_t id) const {
    const ComPtr<IRow> row = id < 0 ? m_table->CreateRow() : m_table->GetRow(id);
    // FillRow gets a null view when there is no upload and a view that is not null when there is
    // one; in that case StoreWithFile brings the bytes.
    m_attachments->FillRow(file, id < 0, uploaded ? std::string_view("") : std::string_view(), row);
    uploaded ? m_attachments->StoreWithFile(row, *uploaded) : row->Store();
    return row->Id();
  }

  const GraphicFeatureLayer& m_layer;
  const std::string_view m_method;
  const EditOptions& m_options;
  // Changed by const methods too: the loop appends the results and FindUploadedFile adds to
  // dataBytes.
  EditOutcome& m_outcome;
  ComPtr<IAttachments> m_attachments;
  ComPtr<ITable> m_table;
};

// For each text, whether it names a row that the user may update.
std::vector<bool> FindParentsInReach(const GraphicFeatureLayer& layer, const EditOptions& options,
                                     std::span<const String> globalIds) {
  // The answer is read by input index, so the mapping has to give one id for each text, including
  // those that match no row.
  const std::vector<int64_t> ids = MapGlobalIdsToObjectIds(OpenTable(layer, kAddByGlobalId, options), globalIds);
  const IdSet updatable = FindUpdatableIds(layer, kAddByGlobalId, options, ids);
  std::vector<bool> inReach;
  for (int64_t id : ids) inReach.push_back(updatable.Contains(id));
  return inReach;
}

HRESULT RefuseParent(const GraphicFeatureLayer& layer, const String& globalId, const String& parent,
                     EditResult* result) {
  // Where users may not update the rows of others, the answer leaves open whether the parent is
  // missing or belongs to someone else.
  const bool isOwned = !AllowOthersToUpdate(layer);
  const EditErrorKind kind = isOwned ? EditErrorKind::NotFoundOrNotOwned : EditErrorKind::NotFound;
  *result = FailedEdit(kind, E_PARENT_NOT_ACCESSIBLE, -1, globalId);
  return Refuse(E_PARENT_NOT_ACCESSIBLE, Message(isOwned ? Msg::ObjectNotAccessible : Msg::ObjectMissing, parent));
}

// The returned code is the same for all callers; only the extended code in the result differs,
// E_ATTACHMENT_MISSING for an update and E_FAIL for a delete.
HRESULT RefuseMissing(const String& globalId, HRESULT extendedCode, EditResult* result) {
  *result = FailedEdit(EditErrorKind::AttachmentMissing, extendedCode, -1, globalId);
  return Refuse(E_ATTACHMENT_MISSING, Message(Msg::AttachmentMissing, globalId));
}

}  // namespace

void AddAttachments2(const GraphicFeatureLayer& layer, IJSONArray* adds, const EditOptions& options,
                     EditOutcome& outcome) {
  const JSONObjects files = ReadObjects(adds);
  // Returns before the attachments are opened, with the outcome unchanged.
  if (files.empty()) return;
  const AttachmentRows rows(layer, kAddByGlobalId, options, outcome);
  const std::vector<String> globalIds = TextsOf(files, c_globalId), parents = TextsOf(files, c_parentGlobalId);
  const std::vector<bool> inReach = FindParentsInReach(layer, options, parents);

  rows.EditEach(files.size(), [&](size_t input, EditResult* result) {
    String globalId;
    // The checks run from the id to the parent to its reach, and the first that fails gives the
    // error: an input with neither id nor parent reports GlobalIdMissing.
    RETURN_IF_FAILED(ReadGlobalId(globalIds[input], EditErrorKind::GlobalIdMissing, &globalId, result));
    const std::optional<Guid> parent = GuidOf(parents[input]);
    if (!parent)
      return RefuseFile(E_FAIL, FailedEdit(EditErrorKind::ParentGlobalIdMissing, E_FAIL, -1, parents[input]), result);
    // The id to be added is already known to be valid here, so the refusal can name it.
    if (!inReach[input]) return RefuseParent(layer, globalId, GuidText(*parent), result);
    RETURN_IF_FAILED(rows.Store(files[input], -1, globalId, result));
    LogStep(kAddByGlobalId, "Added an attachment with object id: %lld and globalId: %s (parentGlobalId: %s) to %s: %s.",
            result->objectId, globalId, *parent, layer.KindWord(), layer.name);
    return S_OK;
  });
}

void UpdateAttachments2(const GraphicFeatureLayer& layer, IJSONArray* updates, const EditOptions& options,
                        EditOutcome& outcome) {
  const JSONObjects files = ReadObjects(updates);
  if (files.empty()) return;
  const AttachmentRows rows(layer, kUpdateByGlobalId, options, outcome);
  const std::vector<String> globalIds = TextsOf(files, c_globalId);
  // Holds only files that the user may update, so an id that is absent may be missing or closed.
  const AttachmentRows::Files inReach = rows.Find(globalIds, true);

  rows.EditEach(files.size(), [&](size_t input, EditResult* result) {
    String globalId;
    RETURN_IF_FAILED(ReadGlobalId(globalIds[input], std::nullopt, &globalId, result));
    const auto stored = inReach.find(globalId);
    if (stored == inReach.end()) {
      // If no parent can be closed to the user, an absent id can only be missing. Otherwise the
      // two cases are not told apart and the input is reported as not accessible.
      if (!GuardsParents(layer)) return RefuseMissing(globalId, E_ATTACHMENT_MISSING, result);
      *result = FailedEdit(EditErrorKind::AttachmentNotAccessible, E_ATTACHMENT_NOT_ACCESSIBLE, -1, globalId);
      return Refuse(E_ATTACHMENT_NOT_ACCESSIBLE, Message(Msg::AttachmentNotAccessible, globalId));
    }
    // The id found in the store, not one from the request, makes this an update of that row.
    RETURN_IF_FAILED(rows.Store(files[input], stored->second.id, globalId, result));
    LogStep(kUpdateByGlobalId,
            "Updated the attachment with objectId: %lld, globalId: %s (parentGlobalId: %s) in %s: %s.",
            result->objectId, globalId, stored->second.parentGlobalId, layer.KindWord(), layer.name);
    return S_OK;
  });
}

void DeleteAttachmentsByGlobalIDs(const GraphicFeatureLayer& layer, std::span<const String> globalIds,
                                  const EditOptions& options, EditOutcome& outcome) {
  if (globalIds.empty()) return;
  const AttachmentRows rows(layer, kDeleteByGlobalId, options, outcome);
  // Both lookups happen before the first delete, so later inputs are judged by the state at the
  // start of the call.
  const AttachmentRows::Files known = rows.Find(globalIds, false), inReach = rows.Find(globalIds, true);

  rows.EditEach(globalIds.size(), [&](size_t input, EditResult* result) {
    String globalId;
    RETURN_IF_FAILED(ReadGlobalId(globalIds[input], EditErrorKind::GlobalIdEmpty, &globalId, result));
    const auto stored = known.find(globalId);
    // Unlike an update, a delete can tell the cases apart: in neither map the file is missing, in
    // known alone it is closed.
    if (stored == known.end()) return RefuseMissing(globalId, E_FAIL, result);
    if (inReach.contains(globalId)) return rows.Delete(stored->second, result);
    *result = FailedEdit(EditErrorKind::AttachmentNotAccessible, E_FAIL, -1, globalId);
    // The message names the parent, since it is the parent that the user may not edit.
    return Refuse(E_ATTACHMENT_NOT_ACCESSIBLE, Message(Msg::ObjectNotAccessible, stored->second.parentGlobalId));
  });
}

}  // namespace orvane
