#include "edit/gathering.h"

#include "edit/edit_answers.h"
#include "service/graphic_orvane.h"

namespace orvane {

HRESULT FindEditedLayer(const ApplyEditsCall& call, int32_t id, const GraphicFeatureLayer** layer) {
  const GraphicFeatureLayer* found = call.service.layers.GetLayer(id);
  if (!found) return call.answers.RefuseWithText(400, "Parser error: The layer doesn't exist.");
  RETURN_IF_FAILED(CheckTimeReference(*found, call.parameters, call.answers));

  const auto refuse = [&](const char* property) {
    return call.answers.RefuseWithText(400, "%s is false for layer %s (with id: %ld).", property, found->name, id);
  };
  if (call.parameters.useGlobalIds && !found->versioning.supportsApplyEditsWithGlobalIds) {
    return refuse("supportsApplyEditsWithGlobalIds");
  }
  if (call.parameters.useObjectIdsForAdds && !found->versioning.supportsOidReservation) {
    return refuse("supportsOidReservation");
  }
  *layer = found;
  return S_OK;
}

HRESULT CheckDeletes(const ApplyEditsCall& call, const TableChanges& changes) {
  const auto refuse = [&](const char* why) { return call.answers.RefuseWithText(400, "Invalid request: %s", why); };
  const bool byObjectId = !changes.deletes.empty(), byGlobalId = !changes.deletesGlobalIds.empty();
  if (byObjectId && byGlobalId) return refuse("the deletes parameter cannot have objectIds and globalIds.");
  if (byObjectId && call.parameters.useGlobalIds) return refuse("deletes with OIDS is not supported with useGlobalId.");
  if (byGlobalId && !call.parameters.useGlobalIds) {
    return refuse("globalIds for the deletes is not supported when useGlobalIds is false.");
  }
  return S_OK;
}

}  // namespace orvane
