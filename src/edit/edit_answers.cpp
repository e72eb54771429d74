/*
 * Writes the answers of the REST edits, whether they went well or not. WriteEditResponse puts the
 * document into the response or, in a job, into a result file whose address it then answers with.
 * The refusals run through Report, which throws once the answer is set, so callers need no return
 * after them. The two free functions are checks to be made before an edit begins.
 */
#include "edit/edit_answers.h"

#include "edit/edit_parameters.h"
#include "json/writer.h"
#include "request/answers.h"
#include "request/output_files.h"
#include "request/refusals.h"
#include "service/graphic_orvane.h"

namespace orvane {

// The flag follows the server: where it is not in process, the answers stay direct even after this
// call.
void EditAnswers::UseResultFileInJob() { m_toResultFile = m_call.server.inProcess; }

ResultFile EditAnswers::NameResultFile() const {
  const ServiceMap& map = m_call.server.map;
  OutputFile named = NameOutputFile(map.outputDirectory, map.virtualOutputDirectory, "_opx_applyEdits_", "json");
  return {std::move(named.path), std::move(named.url)};
}

void EditAnswers::WriteEditResponse(const Work<void(JSONWriter&)>& write) const {
  JSONWriter answer;
  if (!m_toResultFile) {
    write(answer);
    return AnswerDocument(m_call.response, answer);
  }
  ResultFile file;
  // Naming, writing and committing are guarded together, because the edits are saved by now and
  // any failure has to be told as such. The address is answered only after the commit, so it does
  // not point to half a file.
  const HRESULT written = Guarded([&] {
    file = NameResultFile();
    const ComPtr<IStream> stream = CreateFile(file.path);
    JSONWriter writer(stream);
    write(writer);
    writer.Finish();
    ThrowIfFailed(stream->Commit());
  });
  // A client that took them for refused would send them again.
  if (Failed(written)) {
    String words;
    Ignore(LogFailure(written, m_method, &words));
    Fail(AnswerError(m_call.response, 500, "The edits were saved, but their results could not be written.",
                     {.code = written, .details = {words}}));
  }
  answer.StartObject();
  answer.Write(c_status, c_completed);
  answer.Write("resultUrl", file.url);
  answer.EndObject();
  AnswerDocument(m_call.response, answer);
}

// Where no result file can be had, the error itself is the job's answer.
void EditAnswers::Report(int32_t code, std::string_view message, ErrorDetails more) const {
  ResultFile file;
  // The details point to a local variable. That works because AnswerError is done with them before
  // Fail leaves this scope.
  if (m_toResultFile && Succeeded(GuardedOut(&file, [&] { return NameResultFile(); }))) more.job = &file;
  Fail(AnswerError(m_call.response, code, message, more));
}

void EditAnswers::ReportErrorList(int32_t status, HRESULT failure, std::vector<String> details) const {
  Report(status, {}, {.code = failure, .details = std::move(details)});
}

void EditAnswers::ReportEditFailure(HRESULT failure, EditErrors errors) const {
  // The operation may have answered on its own before it failed. Its answer is kept, and nothing
  // is logged or collected again.
  if (HasReported()) Fail(E_ANSWERED);
  String words;
  Ignore(LogFailure(failure, m_method, &words));
  // The engine's words are added only when no row failed; otherwise the lines of the rows give the
  // reasons.
  if (errors.failedCount == 0 && !words.empty()) errors.descriptions.push_back(std::move(words));
  // An edit that is not of single rows, like a division, has no failed ones. And a full disk is no row's fault, on
  // whichever it shows.
  const bool isWrongInput = failure != E_DATABASE && (errors.failedCount > 0 || failure == E_INVALIDARG ||
                                                      failure == E_NO_SUCH_ROW || failure == E_NO_CUT);
  // One bad row makes failedCount 1 and so passes on 400. The same row under E_DATABASE passes on
  // 500.
  ReportErrorList(StatusOfEdit(failure, isWrongInput ? 400 : 500), failure, std::move(errors.descriptions));
}

void CheckTimeReference(const GraphicFeatureLayer& layer, const EditParameters& parameters,
                        const EditAnswers& answers) {
  if (parameters.timeReferenceUnknownClient || !HasDateFieldsWithUnknownTimeReference(layer)) return;
  const String text = Message(Msg::DatabaseTimeExpected, "timeReferenceUnknownClient", "false", "true");
  LogError(answers.Method(), text);
  answers.RefuseWithText(400, text);
}

void CheckLayerEditable(const GraphicFeatureLayer& layer, const EditAnswers& answers) {
  if (!layer.source.isEditable) answers.RefuseWithText(500, "Layer or table not editable.");
}

}  // namespace orvane
