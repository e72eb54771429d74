#pragma once

#include <vector>

#include "geodatabase/history.h"

// Notes which classes a request has edited, so that their rows can be listed afterwards.
namespace kelvo {

class IDataset;
class IWorkspace;
struct HistoryState;

// What an EditTracker has seen of one version. Nobody else writes during a unit of work, so the images that it wrote
// into a class are one stretch of running numbers.
struct EditLog {
  struct Stretch {
    int32_t dataset = 0;
    bool hasImages = false;
    Moment begun = 0;
    int64_t after = 0, last = 0;
    bool isSaved = false;
  };

  void NoteWrite(HistoryState& state, const TableInfo& info);
  // The clock has gone back to that moment.
  void ForgetAfter(Moment moment);
  void CloseUnit(HistoryState& state);
  void UnitEnded(bool saved) noexcept;

  int64_t version = 0;
  std::vector<Stretch> stretches;
};

// IVersion::GetEditedDatasets.
std::vector<ComPtr<IDataset>> GetEditedDatasets(IWorkspace& version);

}  // namespace kelvo
