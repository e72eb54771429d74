#pragma once

#include <optional>

#include "com/work.h"
#include "geodatabase/validation.h"
#include "networks/topology.h"
#include "sibling/members.h"
#include "sibling/operation.h"

// What the three operations go through: read the parameters, open the version in the client's session, make one edit
// that is whole or absent, and answer.
namespace orvane::validation {

using Call = SiblingCall;

struct EditParameters : ChangingParameters {
  String gdbVersion;
  Guid sessionId;
  bool returnEdits = false;
  // What is wrong inside the member `badKey`, where a reader says more.
  std::optional<String> badPart;
};

// A failure with the code and its sentence, as a fault of the request.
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
  Parameters Begin(const ParameterTable<Parameters>& table) {
    log.Begin("Begin %s", name);
    Parameters parameters;
    const ComPtr<IJSONObject> input = ParseInput();
    const HRESULT read = Guarded([&] { table.Read(input, &parameters); });
    if (Failed(read)) Fail(ReportKey(RefuseWith(read), parameters.badPart.value_or(String(parameters.badKey))));
    Check([&] { GetVersion(parameters); }, "GetVersion failure");
    return parameters;
  }

  // Runs `work`, which reports its failures and adds its members to the answer, and saves. `editsFailure` is the line
  // for edits that cannot be told.
  void Edit(bool returnEdits, const Work<void(IJSONObject* answer)>& work,
            const char* editsFailure = "ServiceEditsResponse failure") const;

  // These two do not report.
  // E_LAYER_MISSING for data without error tables.
  ComPtr<IValidation> GetValidation() const;
  // That of the map's first topology layer, else of its first parcel fabric. `step` tells where it has failed.
  ComPtr<ITopology> GetTopology(TopologyStep* step) const;

  ComPtr<IVersion> version;
  ComPtr<IWorkspace> workspace;

 private:
  void GetVersion(const EditParameters& parameters);

  ServerSideSession m_session;
};

}  // namespace orvane::validation
