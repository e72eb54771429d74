#include "service/removal/managed_datasets.h"

#include "geodatabase/dataset.h"
#include "host/server_object.h"
#include "module/com_object.h"
#include "module/log.h"

namespace orvane {

HRESULT Remover::Fail(Msg message, int32_t logCode) const {
  const std::optional<ErrorInfo> cause = TakeErrorInfo();
  const std::string_view text = MessageFormat(message);
  if (cause && !cause->description.empty()) {
    LogMessage(kLogFailure, method, logCode, "%s. %s", text, cause->description);
  } else {
    LogMessage(kLogFailure, method, logCode, text);
  }
  return SetComErrorInfo(identity, E_FAIL, text, IConfigurationFactory::kIids[1]);
}

HRESULT Remover::DeleteDatasets(IWorkspace* workspace, std::span<const String> names, bool ownDomains) const {
  LogMessage(kLogSummary, method, LogCode::DatasetRemovalStarted, Msg::DatasetRemovalStarted);
  return Failed(workspace->DeleteDatasets(names, ownDomains))
             ? Fail(Msg::DatasetsNotRemoved, LogCode::DatasetsNotRemoved)
             : S_OK;
}

void Remover::LogFinished(std::span<const String> left) const {
  if (left.empty()) {
    LogMessage(kLogSummary, method, LogCode::DatasetRemovalFinished, Msg::DatasetRemovalFinished);
  } else {
    LogWarning(method, "These datasets were not removed: %s.", Join(left, ", "));
  }
  LogMessage(kLogSummary, method, LogCode::RemovalFinished, Msg::RemovalFinished);
}

String TakeReason() {
  const std::optional<ErrorInfo> info = TakeErrorInfo();
  return info ? ErrorInfoText(*info) : "Unidentified error.";
}

HRESULT GetNameToDelete(IDataset* dataset, String* name) {
  ComPtr<IFeatureDataset> parent;
  if (dataset->Type() == DatasetType::FeatureClass) RETURN_IF_FAILED(dataset->GetParent(parent.Out()));
  *name = parent ? parent->Name() : dataset->Name();
  return S_OK;
}

}  // namespace orvane
