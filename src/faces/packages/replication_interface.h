#pragma once

// The replicas of the service for callers in its own process, who are not asked for capabilities. Whose replicas they
// reach, and whose rows these hold, follows from the request in which they call.

#include "faces/com_values.h"
#include "faces/packages/package_changes.h"
#include "faces/packages/replication.h"

namespace orvane {

// What an import may be given.
enum class ReplicaImportSource : int32_t { DeltaFileGdb = 3 };

// A missing object is E_INVALIDARG, a missing out value E_POINTER.
struct IGraphicOrvaneReplication : IUnknown {
  static constexpr Guid kIids[] = {"C58E1F47-3A92-4D06-B7E5-6F20A94C8D13"_guid};

  virtual HRESULT CreateReplica(std::string_view name, IZRNReplicaDescription* description,
                                IValueObject<ReplicaOptions>* options, IValueObject<ExportOptions>* form,
                                GeoDataTransport transport, IValueObject<GeoData>** package) noexcept {
    return GuardedOut(package, [&] {
      return MakeObject(
          orvane::CreateReplica(Service(), {name, ValueOf(description), ValueOf(options), ValueOf(form), transport}));
    });
  }
  virtual HRESULT get_Replicas(IValueObject<std::vector<Replica>>** replicas) noexcept {
    return GuardedOut(replicas, [&] { return MakeObject(GetReplicas(Service())); });
  }
  virtual HRESULT UnregisterReplica(std::string_view name) noexcept {
    return Guarded([&] { return orvane::UnregisterReplica(Service(), name); });
  }
  virtual HRESULT ExportReplicaDataChanges(std::string_view name, IValueObject<ExportOptions>* form,
                                           GeoDataTransport transport, IValueObject<GeoData>** changes) noexcept {
    return GuardedOut(changes, [&] {
      return MakeObject(orvane::ExportReplicaDataChanges(Service(), std::nullopt, name, ValueOf(form), transport,
                                                         kZippedDataVersion));
    });
  }
  virtual HRESULT ImportReplicaDataChanges(ReplicaImportSource source, ReconcilePolicy policy,
                                           IValueObject<GeoData>* changes, bool* hasConflicts) noexcept {
    if (hasConflicts && source != ReplicaImportSource::DeltaFileGdb) return E_INVALIDARG;
    return GuardedOut(hasConflicts, [&] {
      return orvane::ImportReplicaDataChanges(Service(), std::nullopt, policy, ValueOf(changes));
    });
  }
  // E_POINTER without the replica.
  virtual HRESULT AlterReplica(IValueObject<Replica>* altered) noexcept {
    return altered ? Guarded([&] { return orvane::AlterReplica(Service(), altered->Value()); }) : E_POINTER;
  }

 private:
  virtual GraphicOrvane& Service() noexcept = 0;
};

}  // namespace orvane
