/*
 * Answers the REST requests for shared templates. A handler first builds a TemplateRequest, which
 * opens the template store, checks the format and, where the operation has a parameter table,
 * reads the parameters. Listing and querying then hand rows to the answer writers, whereas adding,
 * updating and deleting pass the parsed input to the edit functions and report the outcome.
 * Refusals leave by Fail, so an edit starts after its input has been read in full.
 */
#include "templates/handlers.h"

#include "base/markup.h"
#include "request/answers.h"
#include "rest/metering.h"
#include "service/graphic_orvane.h"
#include "templates/template_answers.h"
#include "templates/template_edits.h"
#include "templates/template_filter.h"

namespace orvane {
namespace {

// What every handler here begins with.
struct TemplateRequest {
  using Formats = std::initializer_list<std::string_view>;

  TemplateRequest(ServiceCall& call, std::string_view method, Formats formats = {"json"})
      : call(call), reporter(call, method), manager(call.server) {
    SetOperationCategory(call, "sharedTemplates");
    // Guarded turns a failure into a result code, so that a missing template store can be told
    // from other failures: E_NOT_FOUND becomes a 400 with advice, the rest is thrown on.
    const HRESULT opened = Guarded([&] { manager.store.Open(call.server.data.workspace); });
    if (opened == E_NOT_FOUND) {
      Fail(reporter.RefuseWithText(400, Message(Msg::SharedTemplatesNotSupported),
                                   {.details = {"Prepare the file with a plan that says \"sharedTemplates\": true."}}));
    }
    ThrowIfFailed(opened);
    RequireFormat(call, formats);
  }

  TemplateRequest(ServiceCall& call, std::string_view method, const ParameterTable<ShareTemplatesRestParameters>& keys,
                  Formats formats = {"json"})
      : TemplateRequest(call, method, formats) {
    // The delegated constructor has run by now, so an unsupported store or format is refused
    // before any parameter is read.
    keys.Read(call.request.input, &parameters);
  }

  // `complete` checks each and adds to it, before the next is read.
  std::vector<RequestedTemplate> ReadTemplates(const auto& complete) const {
    std::vector<RequestedTemplate> wanted;
    // Without the sharedTemplates parameter the list stays empty, and the edit functions do
    // nothing with an empty list.
    for (int32_t i = 0; parameters.sharedTemplates && i < parameters.sharedTemplates->Count(); ++i) {
      ComPtr<IJSONObject> json;
      if (!parameters.sharedTemplates->Get(i, &json)) {
        Fail(RefuseRequest(E_FAIL, Message(Msg::TemplateEditsNotParsed)));
      }
      wanted.push_back(PopulateFromJSON(manager, json));
      // Works on the element in the list, so that a GUID set here stays in the result.
      complete(wanted.back());
    }
    return wanted;
  }

  ServiceCall& call;
  const ServerAndRestLogReporter reporter;
  SharedTemplateManager manager;
  ShareTemplatesRestParameters parameters;
};

void RequireGlobalId(const RequestedTemplate& wanted) {
  if (wanted.row.globalId == kNullGuid) Fail(RefuseRequest(E_FAIL, Message(Msg::GlobalIdFieldMissing)));
}

void RequireMembersOfAdd(const RequestedTemplate& wanted) {
  const SharedTemplate& row = wanted.row;
  // The first missing member in this order is the one named: without type and status the client
  // hears of type. The type has to be known before the definition is checked below, since that
  // check depends on it.
  const std::pair<const char*, bool> members[] = {
      {c_name, row.name.has_value()},      {c_type, row.type.has_value()},
      {kVisible, row.visible.has_value()}, {kDefinition, wanted.definition != nullptr},
      {c_status, row.status.has_value()},  {c_layerId, wanted.layerId.has_value()}};
  for (const auto& [key, isGiven] : members) {
    if (!isGiven) Fail(RefuseRequest(E_FAIL, Message(Msg::ParameterRequired, key)));
  }
  ValidateDefinitionNotEmpty(wanted);
}

}  // namespace

void HandleREST_SharedTemplatesResource(ServiceCall& call) {
  const TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesResource");
  AnswerTemplateFields(request.manager, call.response);
}

void HandleREST_SharedTemplatesTemplatesResource(ServiceCall& call) {
  const TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesTemplatesResource",
                                kTemplateListParameters, {"json", "pbf"});
  IdSet ids;
  ids.AddAll(request.parameters.ids);
  std::vector<SharedTemplate> found;
  if (!ids.IsEmpty()) found = request.manager.store.Search({}, ids, TemplateStore::Definitions::Read);
  // Templates the caller may not see are left out of the list; they do not cause a refusal.
  std::erase_if(found, std::not_fn(MaySee));
  const ComPtr<ISpatialReference>& outSR = request.parameters.outSR;
  AnswerTemplates(request.manager, found, outSR ? outSR : call.server.info.spatialReference, call);
}

void HandleREST_SharedTemplatesQueryOperation(ServiceCall& call) {
  const TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesQueryOperation",
                                kTemplateQueryParameters, {"json", "pbf"});
  AnswerTemplates(request.manager, FilterTemplates(request.manager, request.parameters), nullptr, call);
}

void HandleREST_SharedTemplatesAddOperation(ServiceCall& call) {
  const TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesAddOperation", kTemplateAddParameters);
  const auto complete = [&](RequestedTemplate& read) {
    // Unless the client asks to keep its own ids, a new one replaces whatever it sent.
    if (!request.parameters.useGlobalIds) read.row.globalId = NewGuid();
    RequireGlobalId(read);
    RequireMembersOfAdd(read);
  };
  WriteTemplateResults(CreateEditingTemplates(request.manager, request.ReadTemplates(complete)), call.response);
}

void HandleREST_SharedTemplatesUpdateOperation(ServiceCall& call) {
  const TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesUpdateOperation",
                                kTemplateUpdateParameters);
  // A change may leave members out, so just the id is required here; UpdateOne takes what it needs
  // from the stored row.
  WriteTemplateResults(UpdateEditingTemplates(request.manager, request.ReadTemplates(RequireGlobalId)), call.response);
}

void HandleREST_SharedTemplatesDeleteOperation(ServiceCall& call) {
  const TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesDeleteOperation",
                                kTemplateDeleteParameters);
  std::vector<Guid> globalIds;
  for (const String& text : request.parameters.globalIds) {
    const std::optional<Guid> globalId = GuidOf(text);
    // One malformed id refuses the request before anything is deleted; its text is encoded because
    // it goes back in the message.
    if (!globalId) Fail(RefuseRequest(E_FAIL, Message(Msg::InvalidGuid, EncodeMarkup(text))));
    globalIds.push_back(*globalId);
  }
  DeleteEditingTemplates(request.manager, globalIds);
  AnswerDocument(call.response, R"({"success":true})");
}

}  // namespace orvane
