#include "service/removal/managed_datasets.h"

#include "geodatabase/dataset.h"
#include "host/server_object.h"
#include "module/com_object.h"
#include "module/log.h"

namespace orvane {

void Remover::Fail(Msg message, int32_t logCode) const {
  const std::optional<ErrorInfo> cause = TakeErrorInfo();
  const std::string_view text = MessageFormat(message);
  if (cause && !cause->description.empty()) {
    LogMessage(kLogFailure, method, logCode, "%s. %s", text, cause->description);
  } else {
    LogMessage(kLogFailure, method, logCode, text);
  }
  kelvo::Fail(SetComErrorInfo(identity, E_FAIL, text, IConfigurationFactory::kIids[1]));
}

void Remover::DeleteDatasets(IWorkspace* workspace, std::span<const String> names, bool ownDomains) const {
  LogMessage(kLogSummary, method, LogCode::DatasetRemovalStarted, Msg::DatasetRemovalStarted);
  const HRESULT deleted = Guarded([&] { workspace->DeleteDatasets(names, ownDomains); });
  if (Failed(deleted)) Fail(Msg::DatasetsNotRemoved, LogCode::DatasetsNotRemoved);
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

String GetNameToDelete(IDataset* dataset) {
  const ComPtr<IFeatureDataset> parent =
      dataset->Type() == DatasetType::FeatureClass ? dataset->GetParent() : ComPtr<IFeatureDataset>();
  return parent ? parent->Name() : dataset->Name();
}

}  // namespace orvane
