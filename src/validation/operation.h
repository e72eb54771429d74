#pragma once

#include <functional>
#include <optional>

#include "geodatabase/validation.h"
#include "networks/topology.h"
#include "request/answers.h"
#include "sibling/members.h"
#include "sibling/sessions.h"
#include "sibling/sibling_server.h"

// What the three operations go through: read the parameters, open the version in the client's session, make one edit
// that is whole or absent, and answer.
namespace orvane::validation {

using Call = ServerCall<SiblingServer>;

struct EditParameters : RequestParameters {
  String gdbVersion;
  Guid sessionId;
  bool returnEdits = false;
  // What is wrong inside the member `badKey`, where a reader says more.
  std::optional<String> badPart;
};

// Fails with the code and its sentence, as a fault of the request.
HRESULT RefuseWith(HRESULT code);

// One request. The methods that can fail have logged and answered the failure when they return it.
class Operation {
 public:
  explicit Operation(Call& call);

  // Logs `message` and answers the code. The client sees `details`, not the message.
  HRESULT Report(HRESULT failure, std::string_view message, std::string_view details = {}) const;
  // Reports the result of a step if it is a failure.
  HRESULT Check(HRESULT result, std::string_view message, std::string_view details = {}) const {
    return Failed(result) ? Report(result, message, details) : S_OK;
  }

  // Reads the parameters, and opens the version that they name.
  template <const auto& keys, class Parameters>
  HRESULT Begin(Parameters* parameters) {
    log.Begin("Begin %s", name);
    ComPtr<IJSONObject> input;
    RETURN_IF_FAILED(RequireFormat(call));
    RETURN_IF_FAILED(Check(ParseJSON(call.request.input, input.Out()), "ParseString failure"));
    if (const HRESULT read = ReadKeys<keys>(input, parameters); Failed(read)) {
      return Report(RefuseWith(read), Format("Deserialize%sParams failure", name),
                    parameters->badPart.value_or(String(parameters->badKey)));
    }
    return Check(GetVersion(*parameters), "GetVersion failure");
  }

  // Runs `work`, which reports its failures and adds its members to the answer, and saves.
  HRESULT Edit(bool returnEdits, const std::function<HRESULT(IJSONObject* answer)>& work) const;

  // These three do not report.
  // E_LAYER_MISSING for data without error tables.
  HRESULT GetValidation(ComPtr<IValidation>* validation) const;
  // That of the map's first topology layer, else of its first parcel fabric. `step` is the line for a failure.
  HRESULT GetTopology(ComPtr<ITopology>* topology, const char** step) const;
  // A client's geometry that names no reference lies in the map's.
  HRESULT CompleteReference(Shape* shape) const;

  Call& call;
  const String name;  // "UpdateErrors"
  const MethodLog log;
  ComPtr<IVersion> version;
  ComPtr<IWorkspace> workspace;

 private:
  HRESULT GetVersion(const EditParameters& parameters);

  ServerSideSession m_session;
};

}  // namespace orvane::validation
