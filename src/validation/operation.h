#pragma once

#include <functional>
#include <optional>

#include "geodatabase/validation.h"
#include "networks/topology.h"
#include "sibling/members.h"
#include "sibling/operation.h"

// What the three operations go through: read the parameters, open the version in the client's session, make one edit
// that is whole or absent, and answer.
namespace orvane::validation {

using Call = SiblingCall;

struct EditParameters : RequestParameters {
  String gdbVersion;
  Guid sessionId;
  bool returnEdits = false;
  // What is wrong inside the member `badKey`, where a reader says more.
  std::optional<String> badPart;
};

// Fails with the code and its sentence, as a fault of the request.
HRESULT RefuseWith(HRESULT code);

// On the way to the topology, by the lines that evaluate and updateErrors have for its failure.
struct TopologyStep {
  const char *evaluating = "", *updating = "";
};

class Operation : public SiblingOperation {
 public:
  using SiblingOperation::SiblingOperation;

  // The line has the details behind the message.
  HRESULT Report(HRESULT failure, std::string_view message, std::string_view details = {}) const override;

  // Reads the parameters, and opens the version that they name.
  template <class Parameters>
  HRESULT Begin(const ParameterTable<Parameters>& table, Parameters* parameters) {
    log.Begin("Begin %s", name);
    ComPtr<IJSONObject> input;
    RETURN_IF_FAILED(ParseInput(input.Out()));
    if (const HRESULT read = table.Read(input, parameters); Failed(read))
      return ReportKey(RefuseWith(read), parameters->badPart.value_or(String(parameters->badKey)));
    return Check(GetVersion(*parameters), "GetVersion failure");
  }

  // Runs `work`, which reports its failures and adds its members to the answer, and saves. `editsFailure` is the line
  // for edits that cannot be told.
  HRESULT Edit(bool returnEdits, const std::function<HRESULT(IJSONObject* answer)>& work,
               const char* editsFailure = "ServiceEditsResponse failure") const;

  // These three do not report.
  // E_LAYER_MISSING for data without error tables.
  HRESULT GetValidation(ComPtr<IValidation>* validation) const;
  // That of the map's first topology layer, else of its first parcel fabric. `step` tells where it has failed.
  HRESULT GetTopology(ComPtr<ITopology>* topology, TopologyStep* step) const;

  ComPtr<IVersion> version;
  ComPtr<IWorkspace> workspace;

 private:
  HRESULT GetVersion(const EditParameters& parameters);

  ServerSideSession m_session;
};

}  // namespace orvane::validation
