#pragma once

// An extract under a lasting address: its name comes from the request, so the same request always leads to the same
// file, which is made anew only when its layers have been edited. A side file tells when it was made.

#include "base/process.h"
#include "host/stores.h"
#include "sync/creation/replica_request.h"

namespace orvane {

class ResultFiles;

// Whether the request asks for one and can have it. Where it cannot, the log says why.
bool IsDurableRequest(const ReplicaRequest& request, const ReplicaPlan& plan);

// Its operations answer their failures.
class DurableOutput {
 public:
  // Both must outlive it.
  DurableOutput(const ReplicaRequest& request, const ReplicaPlan& plan) : m_request(request), m_plan(plan) {}

  // From now on no other request tests or makes this output.
  void Lock();
  // Those that the file was made with; nothing when it must be made anew.
  std::optional<std::vector<String>> WarningsIfCurrent() const;
  // "DurableUrl/<name>".
  String Key() const;
  // Readers get the old file or the new one, and never one with the other's side file.
  String Replace(const path& file, std::span<const String> warnings, ResultFiles& files);
  void Unlock();

 private:
  // Chooses the name, and gives what stands for it in the name of the lock.
  Guid Name();
  void WriteSideFile(std::span<const String> warnings) const;
  String SideFileKey() const { return Key() + ".meta.json"; }

  const ReplicaRequest& m_request;
  const ReplicaPlan& m_plan;
  ComPtr<IStore> m_store;
  String m_name;
  // Taken before the rows are read: an edit that they may lack lies after it.
  Moment m_generated = 0;
  NamedLock m_lock;
};

}  // namespace orvane
