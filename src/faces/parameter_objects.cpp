/*
 * Gives each parameter interface a concrete class and enters them all in the object map under
 * their class identities. The interfaces already hold the storage and the accessors, so the
 * template adds only the identity, and one table serves all the classes. The registration is a
 * constant at namespace scope, so it is made as the program or module starts up.
 */
#include "faces/parameter_objects.h"

#include "module/com_object.h"
#include "module/object_map.h"

namespace orvane::versions {
namespace {

template <class Interface>
class ParameterObject final : public ComObject<Interface> {
 public:
  const ClassIdentity& Identity() const noexcept override { return Interface::kClass; }
};

template <class Interface>
constexpr ObjectMapEntry EntryFor() {
  return EntryOf<ParameterObject<Interface>>(Interface::kClass);
}

// An interface left out of this table still compiles, but gets no entry.
constexpr ObjectMapEntry kParameterClasses[] = {
    EntryFor<IVMServerCreateParams>(),
    EntryFor<IVMServerDeleteParams>(),
    EntryFor<IVMServerPurgeLockParams>(),
    EntryFor<IVMServerVersionInfosParams>(),
    EntryFor<IVMServerLockInfosParams>(),
    EntryFor<IVMServerReconcileParams>(),
    EntryFor<IVMServerStartEditingParams>(),
    EntryFor<IVMServerStopEditingParams>(),
    EntryFor<IVMServerStartReadingParams>(),
    EntryFor<IVMServerStopReadingParams>(),
    EntryFor<IVMServerDeleteForwardEditsParams>(),
    EntryFor<IVMServerAlterParams>(),
    EntryFor<IVMServerDifferencesParams>(),
    EntryFor<IVMServerPostParams>(),
    EntryFor<IVMServerConflictsParams>(),
    EntryFor<IVMServerInspectConflictsParams>(),
    EntryFor<IVMServerRestoreRowsParams>(),
    EntryFor<IVMServerDiagnosticsVerifyParams>(),
    EntryFor<IVMServerPartialPostParams>(),
};
const ObjectMapRegistration kParameterRegistration(kParameterClasses);

}  // namespace
}  // namespace orvane::versions
