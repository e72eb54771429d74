/*
 * Adds, updates or deletes attachments of the one feature that the address names, and answers with
 * the results. Each handler makes an AttachmentOperation for its call, with the constants of its
 * kind of edit. Begin comes first, since it reads the parameters and finds the layer that the
 * later steps use. The feature id, the layer and the file are checked next, and only then does Run
 * enter the engine, which calls back into a lambda that does the change. A refusal leaves by
 * exception, so each step can rely on the checks before it.
 */
#include "edit/edit_answers.h"
#include "edit/edit_parameters.h"
#include "edit/engine.h"
#include "edit/handlers.h"
#include "edit/result_writers.h"
#include "edit/rows/attachment_edits.h"
#include "host/environment.h"
#include "host/rest.h"
#include "json/vocabulary.h"
#include "json/writer.h"
#include "request/uploads.h"
#include "rest/errors.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

// A file that cannot be read is found out before anything is locked for it.
void TryToRead(const path& file) {
  // Opening may succeed where reading does not, so one byte is asked for. How many bytes came is
  // not looked at: an empty file passes as long as Read returns a success code.
  const ComPtr<IStream> stream = OpenFile(file.native());
  char first = 0;
  uint32_t read = 0;
  ThrowIfFailed(stream->Read(&first, 1, &read));
}

// What differs between the three operations, apart from their steps. The parameter table is held
// by reference, which a constexpr object can do because the tables have static storage.
struct OperationFacts {
  EditOperationKind kind;
  const char* method;
  const char* resultKey;
  const char* failureText;
  const ParameterTable<AttachmentEditParameters>& parameters;
};

constexpr OperationFacts kAddAttachment = {EditOperationKind::AddAttachments,
                                           "GraphicOrvane::HandleREST_AddAttachmentOperation", "addAttachmentResult",
                                           "Unable to add feature attachment.", kAddAttachmentParameters};
constexpr OperationFacts kUpdateAttachment = {
    EditOperationKind::UpdateAttachments, "GraphicOrvane::HandleREST_UpdateAttachmentOperation",
    "updateAttachmentResult", "Unable to update feature attachment.", kUpdateAttachmentParameters};
constexpr OperationFacts kDeleteAttachments = {
    EditOperationKind::DeleteAttachments, "GraphicOrvane::HandleREST_DeleteAttachmentsOperation",
    "deleteAttachmentResults", "Unable to delete feature attachments.", kDeleteAttachmentsParameters};

// Empty for whatever does not lie in the upload folder, links followed: a request must not read the server's files.
path FileOfRequest(IJSONObject* attachment) {
  const String folder = UploadFolder();
  // The empty path is no error here. ReadAttachment finds that it is no regular file and answers
  // as for a missing one.
  if (folder.empty()) return {};
  return FindInside(folder, Member<String>(attachment, "uploadedFilePath").value_or("")).value_or(path());
}

// One change to the attachments of the feature of the address.
class AttachmentOperation {
 public:
  // The call and the facts are kept by reference and must outlive the operation. The handlers use
  // it as a temporary within one statement, with facts that are constants.
  AttachmentOperation(ServiceCall& call, const OperationFacts& facts)
      : m_call(call), m_facts(facts), m_trace(call, facts.method), m_answers(call, facts.method) {}

  void Add();
  void Update();
  void Delete();

 private:
  void Begin();
  void CheckLayer() const;
  int64_t FeatureId() const;
  void ReadAttachment(int32_t statusWithoutFile, Attachment& attachment) const;
  void Run(const LayerOperation& operation) const;
  void WriteResults(JSONWriter& writer, const EditResults& results) const;

  ServiceCall& m_call;
  const OperationFacts& m_facts;
  const ServerAndRestLogReporter m_trace;
  // Being const, it cannot be switched to a result file, so these operations answer directly.
  const EditAnswers m_answers;
  AttachmentEditParameters m_parameters;
  // Null until Begin has run. The steps after it dereference this without a check.
  GraphicFeatureLayer* m_layer = nullptr;
};

void AttachmentOperation::Add() {
  Attachment attachment;
  Begin();
  // The id is checked before the layer, so a wrong feature id gives 404 even where the layer has
  // no attachments.
  attachment.parentId = FeatureId();
  CheckLayer();
  ReadAttachment(400, attachment);
  // The lambda refers to the local attachment. That holds because Run returns only after the edit
  // is over.
  Run([&](const EditOptions& options, EditOutcome& outcome) {
    AddAttachments(*m_layer, {&attachment, 1}, options, outcome);
  });
}

void AttachmentOperation::Update() {
  Attachment attachment;
  Begin();
  attachment.parentId = FeatureId();
  // The refusal does not return, which is why the next line may dereference the optional.
  if (!m_parameters.attachmentId) m_answers.RefuseWithText(404, "attachment id missing.");
  attachment.id = *m_parameters.attachmentId;
  CheckLayer();
  // A missing file is answered with 404 here, but with 400 by Add.
  ReadAttachment(404, attachment);
  Run([&](const EditOptions& options, EditOutcome& outcome) {
    UpdateAttachments(*m_layer, {&attachment, 1}, options, outcome);
  });
}

void AttachmentOperation::Delete() {
  Begin();
  // Unlike in the other two operations the layer comes first: one that is not editable gives 500
  // even when the feature id is wrong as well.
  CheckLayer();
  const int64_t featureId = FeatureId();
  Run([&](const EditOptions& options, EditOutcome& outcome) {
    DeleteAttachments(*m_layer, m_parameters.attachmentIds, featureId, options, outcome);
  });
}

void AttachmentOperation::Begin() {
  // Parameters are read before the layer is looked up, so a bad parameter is refused first.
  m_facts.parameters.Read(m_call.request.input, &m_parameters);
  m_layer = &GetDataTable(m_call);
}

void AttachmentOperation::CheckLayer() const {
  CheckLayerEditable(*m_layer, m_answers);
  if (m_layer->attachments.hasAttachments) return;
  Fail(AnswerError(m_call.response, 500, "Layer or table does not support attachments.",
                   {.details = {"'orvane prepare' gives them to it, by a plan with \"attachments\": true."}}));
}

int64_t AttachmentOperation::FeatureId() const {
  // The address part "12" gives 12 and 0 is accepted, while "abc" gives no number and "-1" a
  // negative one, which both end in the 404 below.
  const std::optional<int64_t> id = StringToInt64(ResourceId(m_call, "features"));
  // To the layer such an id would mean any feature.
  if (!id || *id < 0) m_answers.RefuseWithText(404, "Wrong feature id.");
  return *id;
}

// The file was sent ahead, or came with the request.
void AttachmentOperation::ReadAttachment(int32_t statusWithoutFile, Attachment& attachment) const {
  path file;
  // The upload id wins when both are sent. When neither is, the path stays empty and the check for
  // a regular file answers.
  if (!m_parameters.uploadId.empty()) {
    const UploadedItemData item = FetchUpload(m_parameters.uploadId);
    file = item.localPath;
    attachment.name = item.fileName;
    // An upload has its content type from the extension of its name, as ".jpg" of "photo.jpg". A
    // file that came with the request brings its own type, or an empty one.
    attachment.contentType = ContentTypeOf(PathOf(item.fileName).extension().string());
  } else if (m_parameters.attachment) {
    file = FileOfRequest(m_parameters.attachment);
    attachment.name = Member<String>(m_parameters.attachment, "clientFileName").value_or("");
    attachment.contentType = Member<String>(m_parameters.attachment, c_contentType).value_or("");
  }
  // The overload with an error code returns false instead of throwing, so a missing file, a folder
  // and a path that cannot be looked at all get the same answer.
  if (std::error_code ignored; !std::filesystem::is_regular_file(file, ignored)) {
    Fail(AnswerError(m_call.response, statusWithoutFile, "Attachment file not found.",
                     {.details = {"It comes in the field 'attachment' of a multipart form, or by its uploadId."}}));
  }
  // A file that exists but cannot be read is answered with 500, apart from the missing one above.
  if (const HRESULT read = Guarded([&] { TryToRead(file); }); Failed(read)) {
    m_answers.ReportErrorList(500, LogFailure(read, m_facts.method), {m_facts.failureText});
  }
  // A name given in the parameters replaces that of the file, less its folders: "img/photo.jpg"
  // becomes "photo.jpg". The content type is set already and does not follow the new name.
  if (!m_parameters.fileName.empty()) attachment.name = PathOf(m_parameters.fileName).filename().string();
  attachment.dataFile = file.native();
  attachment.keywords = m_parameters.keywords;
  attachment.exifInfo = m_parameters.exifInfo;
}

void AttachmentOperation::Run(const LayerOperation& operation) const {
  const PerformEditRequest request = RequestFrom(m_parameters, m_facts.kind, {m_layer->id});
  EditOutcome outcome;
  PerformEditResults results;
  const HRESULT result =
      GuardedOut(&results, [&] { return PerformLayerEdit(m_call.server, request, operation, outcome); });
  // The outcome lives outside the guarded call, so the results of single rows are still there
  // after a failure. The failure text stands in where no row has a reason of its own.
  if (Failed(result)) {
    EditErrors errors;
    CollectEditErrors(outcome.results, m_facts.failureText, &errors);
    m_answers.ReportEditFailure(result, std::move(errors));
  }
  m_answers.WriteEditResponse([&](JSONWriter& writer) {
    writer.StartObject();
    WriteEditMoment(writer, results.editMoment);
    WriteResults(writer, outcome.results);
    writer.EndObject();
  });
}

// A delete has a list, also when it is empty; the others have their one result.
void AttachmentOperation::WriteResults(JSONWriter& writer, const EditResults& results) const {
  const bool isList = m_facts.kind == EditOperationKind::DeleteAttachments;
  if (isList) writer.StartArray(m_facts.resultKey);
  for (const EditResult& result : results) {
    // Outside a list the key belongs to the object itself, as in "addAttachmentResult": {...},
    // while a delete gives "deleteAttachmentResults": [{...}, {...}]. Two results without a list
    // would repeat the key; Add and Update pass one attachment each.
    isList ? writer.StartObject() : writer.StartObject(m_facts.resultKey);
    WriteEditResultMembers(writer, result, false);
    writer.EndObject();
  }
  if (isList) writer.EndArray();
}

}  // namespace

void HandleREST_AddAttachmentOperation(ServiceCall& call) { AttachmentOperation(call, kAddAttachment).Add(); }

void HandleREST_UpdateAttachmentOperation(ServiceCall& call) { AttachmentOperation(call, kUpdateAttachment).Update(); }

void HandleREST_DeleteAttachmentsOperation(ServiceCall& call) {
  AttachmentOperation(call, kDeleteAttachments).Delete();
}

}  // namespace orvane
