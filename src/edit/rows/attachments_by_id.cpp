/*
 * Adds, updates and deletes attachments that are named by object id. Each entry point opens the
 * attachments and works out once, before the loop, which parents or files the user may touch. In
 * the loop an input outside that reach is refused without calling the store; for the others the
 * store call runs guarded, and Report turns its code into the result. Where no parent can be
 * closed to the user the reach is left unset and these lookups are skipped.
 */
#include "base/files.h"
#include "com/error_info.h"
#include "edit/rows/attachment_edits.h"
#include "edit/rows/attachment_steps.h"

namespace orvane {
namespace {

constexpr std::string_view kAdd = "GraphicFeatureLayer::AddAttachments";
constexpr std::string_view kUpdate = "GraphicFeatureLayer::UpdateAttachments";
constexpr std::string_view kDelete = "GraphicFeatureLayer::DeleteAttachments";

// The ids that the user may touch; none: all.
using Reach = std::optional<IdSet>;

// An unset reach lets every id pass, whereas an empty set lets none pass.
bool Reaches(const Reach& reach, int64_t id) { return !reach || reach->Contains(id); }

// The member pointer selects parentId or id, so that one function serves both lookups.
std::vector<int64_t> IdsOf(std::span<const Attachment> files, int64_t Attachment::* member) {
  std::vector<int64_t> ids;
  for (const Attachment& file : files) ids.push_back(file.*member);
  return ids;
}

ComPtr<IAttachments> Open(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options) {
  return OpenAttachments(layer, method, LayerRequestOf(options));
}

Reach FindParentsInReach(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options,
                         std::span<const Attachment> files) {
  if (!GuardsParents(layer)) return std::nullopt;
  return FindUpdatableIds(layer, method, options, IdsOf(files, &Attachment::parentId));
}

// By the parents that they have in the store, whatever the request says.
Reach FindFilesInReach(const GraphicFeatureLayer& layer, std::string_view method, const EditOptions& options,
                       std::span<const int64_t> ids, int64_t parent) {
  if (!GuardsParents(layer)) return std::nullopt;
  IdSet found;
  AttachmentQuery wanted;
  wanted.ids.AddAll(ids);
  // Gives the empty set, which reaches nothing; an unset reach here would open all files.
  if (wanted.ids.IsEmpty()) return found;
  // With a parent the query only meets files of that parent, so a file of another one is out of
  // reach too.
  if (parent >= 0) wanted.parents.Add(parent);
  FindAccessibleAttachments(layer, LayerRequestOf(options), EditByIdRules(Access::Update, method), std::move(wanted),
                            [&](Attachment& file) { found.Add(file.id); });
  return found;
}

// Under the address of another feature a file does not exist. A parent below 0 names none.
void CheckFile(IAttachments* attachments, int64_t id, int64_t parent) {
  // Reports by throwing, so callers run it inside Guarded together with the change that it must
  // precede.
  AttachmentQuery wanted;
  wanted.ids.Add(id);
  if (parent >= 0) wanted.parents.Add(parent);
  bool isFound = false;
  // If the set has not taken the id in, the query is skipped and the file counts as not found.
  if (!wanted.ids.IsEmpty()) attachments->Find(wanted, [&](Attachment&) { isFound = true; });
  if (isFound) return;
  // Attachment 7 of feature 3, asked for under feature 5, gives "The feature 5 has no attachment
  // 7."
  Fail(E_NO_SUCH_ROW, parent >= 0 ? Format("The feature %d has no attachment %d.", parent, id)
                                  : Format("There is no attachment %d.", id));
}

HRESULT RefuseFile(HRESULT failure, EditErrorKind kind, int64_t id, EditResult* result) {
  *result = EditResult::Failure(ErrorOf(kind), id);
  return Refuse(failure, result->description);
}

// Makes the result from what the store answered. Results by object id have no extended code.
HRESULT Report(HRESULT stored, std::string_view method, EditErrorKind kind, int64_t id, EditResult* result) {
  // For an add that failed, id is still -1, and the result carries it like that.
  if (Succeeded(stored)) {
    *result = EditResult::Success(id);
    return S_OK;
  }
  *result = FailedStore(kind, stored, id, {});
  result->extendedCode.reset();
  return Refuse(LogFailure(stored, method), result->description);
}

const char* SuccessWord(HRESULT result) { return Succeeded(result) ? "True" : "False"; }

int64_t SizeOf(const Attachment& file) {
  std::error_code error;
  // The overload with an error code does not throw, so a file that cannot be measured counts as 0.
  // With 10 bytes of data and a file of 200 the size is 210; if the file is gone it is 10.
  const auto inFile = file.dataFile.empty() ? 0 : std::filesystem::file_size(PathOf(file.dataFile), error);
  return std::ssize(file.data) + (error ? 0 : static_cast<int64_t>(inFile));
}

// The store makes the global id.
int64_t AddFile(IAttachments* attachments, const Attachment& file) {
  // The attachment is copied, bytes included, only when there is a global id to clear, as the
  // input itself is const.
  if (file.globalId.empty()) return attachments->Add(file.parentId, file);
  Attachment unnamed = file;
  unnamed.globalId.clear();
  return attachments->Add(file.parentId, unnamed);
}

}  // namespace

void AddAttachments(const GraphicFeatureLayer& layer, std::span<const Attachment> files, const EditOptions& options,
                    EditOutcome& outcome) {
  const ComPtr<IAttachments> attachments = Open(layer, kAdd, options);
  const Reach parents = FindParentsInReach(layer, kAdd, options, files);
  EditEachAttachment(attachments, files.size(), options, outcome, [&](size_t input, EditResult* result) {
    const Attachment& file = files[input];
    if (!Reaches(parents, file.parentId))
      return RefuseFile(E_FAIL, EditErrorKind::AttachmentParentNotAccessible, -1, result);
    // Stays -1 if adding fails, and is logged like that.
    int64_t id = -1;
    const HRESULT added = GuardedOut(&id, [&] { return AddFile(attachments, file); });
    // Counted whether or not the store took the file.
    outcome.dataBytes += SizeOf(file);
    LogStep(kAdd,
            "Success = %s while adding Attachment (with OID: %lld ) to Feature/ Object with OID: %d in Layer/ "
            "Table: %s.",
            SuccessWord(added), id, file.parentId, layer.name);
    return Report(added, kAdd, EditErrorKind::AttachmentNotAdded, id, result);
  });
}

void UpdateAttachments(const GraphicFeatureLayer& layer, std::span<const Attachment> files, const EditOptions& options,
                       EditOutcome& outcome) {
  const ComPtr<IAttachments> attachments = Open(layer, kUpdate, options);
  // Two checks are needed, on the parent that the request names and on the one in the store. If
  // attachment 7 belongs to feature 3 and the user may update only feature 5, a request with
  // parent 5 passes the first check and is stopped by the second.
  const Reach parents = FindParentsInReach(layer, kUpdate, options, files);
  // Each file may name another parent, so none limits this lookup; CheckFile compares them file by
  // file.
  const Reach own = FindFilesInReach(layer, kUpdate, options, IdsOf(files, &Attachment::id), -1);
  EditEachAttachment(attachments, files.size(), options, outcome, [&](size_t input, EditResult* result) {
    const Attachment& file = files[input];
    // A file that names no parent is judged by its stored parent alone.
    const bool isParentOpen = file.parentId < 0 || Reaches(parents, file.parentId);
    if (!isParentOpen || !Reaches(own, file.id)) {
      return RefuseFile(E_FAIL, EditErrorKind::NotAccessible, file.id, result);
    }
    const HRESULT updated = Guarded([&] {
      // Must come before the update: if it throws, Guarded returns its code and the store is not
      // changed.
      CheckFile(attachments, file.id, file.parentId);
      attachments->Update(file);
    });
    outcome.dataBytes += SizeOf(file);
    LogStep(kUpdate,
            "Success = %s while updating Attachment (with OID: %lld ) to Feature/ Object with OID: %lld in Layer/ "
            "Table: %s.",
            SuccessWord(updated), file.id, file.parentId, layer.name);
    return Report(updated, kUpdate, EditErrorKind::AttachmentNotUpdated, file.id, result);
  });
}

void DeleteAttachments(const GraphicFeatureLayer& layer, std::span<const int64_t> attachmentIds, int64_t parentObjectId,
                       const EditOptions& options, EditOutcome& outcome) {
  const ComPtr<IAttachments> attachments = Open(layer, kDelete, options);
  // The whole call has one parent, so it can limit the lookup itself.
  const Reach own = FindFilesInReach(layer, kDelete, options, attachmentIds, parentObjectId);
  EditEachAttachment(attachments, attachmentIds.size(), options, outcome, [&](size_t input, EditResult* result) {
    const int64_t id = attachmentIds[input];
    if (!Reaches(own, id)) return RefuseFile(E_FAIL, EditErrorKind::NotAccessible, id, result);
    const HRESULT deleted = Guarded([&] {
      // An id that is named twice passes the reach check both times, as that was worked out before
      // the loop. The second time this check no longer finds the file, and the input fails.
      CheckFile(attachments, id, parentObjectId);
      attachments->Delete(id);
    });
    LogStep(kDelete, "Success = %s while deleting Attachment with ID: %lld in Layer/ Table: %s.", SuccessWord(deleted),
            id, layer.name);
    return Report(deleted, kDelete, EditErrorKind::AttachmentNotDeleted, id, result);
  });
}

}  // namespace orvane
