/*
 * Holds the checks that the JSON and PBF readers share: whether a layer can take the edits, and
 * whether the deletes are of the right kind. Both refuse through call.answers, so a return means
 * that the check was passed.
 */
#include "edit/gathering.h"

#include "edit/edit_answers.h"
#include "rest/lookup.h"
#include "service/graphic_orvane.h"

namespace orvane {

const GraphicFeatureLayer* FindEditedLayer(const ApplyEditsCall& call, int32_t id) {
  const GraphicFeatureLayer* found = FindDataTable(call.service, id);
  if (!found) call.answers.RefuseWithText(400, "Parser error: The layer doesn't exist.");
  CheckTimeReference(*found, call.parameters, call.answers);

  const auto require = [&](bool isSupported, const char* property) {
    if (isSupported) return;
    call.answers.RefuseWithText(400, "%s is false for layer %s (with id: %ld).", property, found->name, id);
  };
  const auto& abilities = found->versioning;
  // An ability is required only when the request uses it, so a plain edit by object ids passes on
  // a layer with neither.
  if (call.parameters.useGlobalIds) {
    require(abilities.supportsApplyEditsWithGlobalIds, "supportsApplyEditsWithGlobalIds");
  }
  if (call.parameters.useObjectIdsForAdds) require(abilities.supportsOidReservation, "supportsOidReservation");
  return found;
}

void CheckDeletes(const ApplyEditsCall& call, const TableChanges& changes) {
  const auto refuse = [&](const char* why) { call.answers.RefuseWithText(400, "Invalid request: %s", why); };
  const bool byObjectId = !changes.deletes.empty(), byGlobalId = !changes.deletesGlobalIds.empty();
  // The mix is tested first, so that it gets its own message. Object id 5 alone is refused with
  // useGlobalIds and passes without it; two empty lists pass.
  if (byObjectId && byGlobalId) refuse("the deletes parameter cannot have objectIds and globalIds.");
  if (byObjectId && call.parameters.useGlobalIds) refuse("deletes with OIDS is not supported with useGlobalId.");
  if (byGlobalId && !call.parameters.useGlobalIds) {
    refuse("globalIds for the deletes is not supported when useGlobalIds is false.");
  }
}

}  // namespace orvane
