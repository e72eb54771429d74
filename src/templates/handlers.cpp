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
  TemplateRequest(ServiceCall& call, std::string_view method)
      : call(call), reporter(call, method), manager(call.server) {}

  HRESULT Begin(const ParameterTable<ShareTemplatesRestParameters>& keys,
                std::initializer_list<std::string_view> formats = {"json"}) {
    RETURN_IF_FAILED(Begin(formats));
    return keys.Read(call.request.input, &parameters);
  }

  HRESULT Begin(std::initializer_list<std::string_view> formats = {"json"}) {
    SetOperationCategory(call, names::RequestCategory::SharedTemplates);
    const HRESULT opened = manager.store.Open(call.server.data.workspace);
    if (opened == E_NOT_FOUND) {
      return reporter.RefuseWithText(
          400, Message(Msg::SharedTemplatesNotSupported),
          {.details = {"Prepare the file with a plan that says \"sharedTemplates\": true."}});
    }
    RETURN_IF_FAILED(opened);
    return RequireFormat(call, formats);
  }

  // `complete` checks each and adds to it, before the next is read.
  HRESULT ReadTemplates(const auto& complete, std::vector<RequestedTemplate>* wanted) const {
    for (int32_t i = 0; parameters.sharedTemplates && i < parameters.sharedTemplates->Count(); ++i) {
      ComPtr<IJSONObject> json;
      if (parameters.sharedTemplates->Get(i, json.Out()) != S_OK) {
        return RefuseRequest(E_FAIL, Message(Msg::TemplateEditsNotParsed));
      }
      RETURN_IF_FAILED(PopulateFromJSON(manager, json, &wanted->emplace_back()));
      RETURN_IF_FAILED(complete(wanted->back()));
    }
    return S_OK;
  }

  ServiceCall& call;
  const ServerAndRestLogReporter reporter;
  SharedTemplateManager manager;
  ShareTemplatesRestParameters parameters;
};

HRESULT RequireGlobalId(const RequestedTemplate& wanted) {
  return wanted.row.globalId == kNullGuid ? RefuseRequest(E_FAIL, Message(Msg::GlobalIdFieldMissing)) : S_OK;
}

HRESULT RequireMembersOfAdd(const RequestedTemplate& wanted) {
  const SharedTemplate& row = wanted.row;
  const std::pair<const char*, bool> members[] = {
      {c_name, row.name.has_value()},      {c_type, row.type.has_value()},
      {kVisible, row.visible.has_value()}, {kDefinition, wanted.definition != nullptr},
      {c_status, row.status.has_value()},  {c_layerId, wanted.layerId.has_value()}};
  for (const auto& [key, isGiven] : members) {
    if (!isGiven) return RefuseRequest(E_FAIL, Message(Msg::ParameterRequired, key));
  }
  return ValidateDefinitionNotEmpty(wanted);
}

}  // namespace

HRESULT HandleREST_SharedTemplatesResource(ServiceCall& call) {
  TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesResource");
  RETURN_IF_FAILED(request.Begin());
  return AnswerTemplateFields(request.manager, call.response);
}

HRESULT HandleREST_SharedTemplatesTemplatesResource(ServiceCall& call) {
  TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesTemplatesResource");
  RETURN_IF_FAILED(request.Begin(kTemplateListParameters, {"json", "pbf"}));
  IdSet ids;
  ids.AddAll(request.parameters.ids);
  std::vector<SharedTemplate> found;
  if (!ids.IsEmpty()) RETURN_IF_FAILED(request.manager.store.Search({}, ids, TemplateStore::Definitions::Read, &found));
  std::erase_if(found, std::not_fn(MaySee));
  const ComPtr<ISpatialReference>& outSR = request.parameters.outSR;
  return AnswerTemplates(request.manager, found, outSR ? outSR : call.server.info->spatialReference, call);
}

HRESULT HandleREST_SharedTemplatesQueryOperation(ServiceCall& call) {
  TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesQueryOperation");
  RETURN_IF_FAILED(request.Begin(kTemplateQueryParameters, {"json", "pbf"}));
  std::vector<SharedTemplate> found;
  RETURN_IF_FAILED(FilterTemplates(request.manager, request.parameters, &found));
  return AnswerTemplates(request.manager, found, nullptr, call);
}

HRESULT HandleREST_SharedTemplatesAddOperation(ServiceCall& call) {
  TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesAddOperation");
  RETURN_IF_FAILED(request.Begin(kTemplateAddParameters));
  const auto complete = [&](RequestedTemplate& read) {
    if (!request.parameters.useGlobalIds) read.row.globalId = NewGuid();
    RETURN_IF_FAILED(RequireGlobalId(read));
    return RequireMembersOfAdd(read);
  };
  std::vector<RequestedTemplate> wanted;
  RETURN_IF_FAILED(request.ReadTemplates(complete, &wanted));
  std::vector<SharedTemplate> stored;
  RETURN_IF_FAILED(CreateEditingTemplates(request.manager, std::move(wanted), &stored));
  return WriteTemplateResults(stored, call.response);
}

HRESULT HandleREST_SharedTemplatesUpdateOperation(ServiceCall& call) {
  TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesUpdateOperation");
  RETURN_IF_FAILED(request.Begin(kTemplateUpdateParameters));
  std::vector<RequestedTemplate> wanted;
  RETURN_IF_FAILED(request.ReadTemplates(RequireGlobalId, &wanted));
  std::vector<SharedTemplate> stored;
  RETURN_IF_FAILED(UpdateEditingTemplates(request.manager, std::move(wanted), &stored));
  return WriteTemplateResults(stored, call.response);
}

HRESULT HandleREST_SharedTemplatesDeleteOperation(ServiceCall& call) {
  TemplateRequest request(call, "GraphicOrvane::HandleREST_SharedTemplatesDeleteOperation");
  RETURN_IF_FAILED(request.Begin(kTemplateDeleteParameters));
  std::vector<Guid> globalIds;
  for (const String& text : request.parameters.globalIds) {
    const std::optional<Guid> globalId = GuidOf(text);
    if (!globalId) return RefuseRequest(E_FAIL, Message(Msg::InvalidGuid, EncodeMarkup(text)));
    globalIds.push_back(*globalId);
  }
  RETURN_IF_FAILED(DeleteEditingTemplates(request.manager, globalIds));
  return AnswerDocument(call.response, R"({"success":true})");
}

}  // namespace orvane
