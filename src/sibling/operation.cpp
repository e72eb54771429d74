/*
 * Gives each request's operation its name, its log and its shared first steps. The constructor
 * derives the name from the route and builds the log from that name; ReportKey and ParseInput then
 * send their failures through the virtual Report, so each server words them in its own way.
 */
#include "sibling/operation.h"

#include "json/in_place.h"
#include "request/jobs.h"

namespace orvane {
namespace {

constexpr int32_t kJobSubmittedCode = 10001;

// The guard is needed because substr(1) throws on an empty word.
String Capitalised(std::string_view word) {
  return word.empty() ? "" : ToUpper(word.substr(0, 1)).append(word.substr(1));
}

// An item is named after its collection, and its operations after themselves.
String NameOf(const RestRoute& route) {
  const std::string_view path = route.path, operation = route.operation;
  const size_t item = path.find("s/*");
  if (!operation.empty()) return (item == String::npos ? Capitalised(path) : "") + Capitalised(operation);
  return (path.empty() ? "Root" : Capitalised(path.substr(0, item))) + "Resource";
}

}  // namespace

void CompleteReference(IMapServer* server, ComPtr<ISpatialReference>* reference) {
  if (!IsUsable(*reference)) *reference = server->GetMap()->GetSpatialReference();
}

SiblingOperation::SiblingOperation(SiblingCall& call)
    : call(call),
      name(NameOf(call.route)),
      log(call.server.LogOf("HandleREST_" + name + (*call.route.operation ? "Operation" : ""))) {}

HRESULT SiblingOperation::ReportKey(HRESULT failure, std::string_view key) const {
  return Report(failure, Format("Deserialize%sParams failure", name), key);
}

ComPtr<IJSONObject> SiblingOperation::ParseInput(const char* failure) const {
  RequireFormat(call);
  return Check([&] { return ParseJSONInPlace(call.request.input); }, failure);
}

void SiblingOperation::AnswerWithJob(bool onlyReads) const {
  orvane::AnswerWithJob(call, call.server.LogOf("ProcessAsyncRequest").Method(), kJobSubmittedCode, onlyReads);
}

}  // namespace orvane
