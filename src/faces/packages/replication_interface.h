#pragma once

// The replicas of the service for callers in its own process, who are not asked for capabilities. Whose replicas they
// reach, and whose rows these hold, follows from the request in which they call. What the methods do is told in
// replication.h and exchange/package_changes.h.

#include <string_view>
#include <vector>

#include "faces/value_classes.h"
#include "geodatabase/sync.h"

namespace orvane {

// What an import may be given.
enum class ReplicaImportSource : int32_t { DeltaFileGdb = 3 };

// A missing object is E_INVALIDARG, a missing out value E_POINTER.
struct IGraphicOrvaneReplication : IUnknown {
  static constexpr Guid kIids[] = {"C58E1F47-3A92-4D06-B7E5-6F20A94C8D13"_guid};

  virtual HRESULT CreateReplica(std::string_view name, IZRNReplicaDescription* description,
                                IValueObject<ReplicaOptions>* options, IValueObject<ExportOptions>* form,
                                GeoDataTransport transport, IValueObject<GeoData>** package) noexcept = 0;
  virtual HRESULT get_Replicas(IValueObject<std::vector<Replica>>** replicas) noexcept = 0;
  virtual HRESULT UnregisterReplica(std::string_view name) noexcept = 0;
  virtual HRESULT ExportReplicaDataChanges(std::string_view name, IValueObject<ExportOptions>* form,
                                           GeoDataTransport transport, IValueObject<GeoData>** changes) noexcept = 0;
  virtual HRESULT ImportReplicaDataChanges(ReplicaImportSource source, ReconcilePolicy policy,
                                           IValueObject<GeoData>* changes, bool* hasConflicts) noexcept = 0;
  // E_POINTER without the replica.
  virtual HRESULT AlterReplica(IValueObject<Replica>* altered) noexcept = 0;
};

}  // namespace orvane
