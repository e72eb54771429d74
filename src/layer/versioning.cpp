/*
 * Derives from the registration of a layer's table which versions, history and kinds of edit the
 * layer offers. InitVersionAndChangeTrackingInfo stores the answers in `layer.versioning` and logs
 * the two that can have an obstacle. Most of the small questions further down read the table or
 * its flags instead, so they do not depend on that call; IsNotVersionedRegistration does, as it
 * reads the stored registration.
 */
#include "layer/versioning.h"

#include "geodatabase/history.h"
#include "geodatabase/versions.h"
#include "module/log.h"

namespace orvane {
namespace {

// Why a layer cannot do something, for the log.
struct Obstacle {
  // The defaults serve twice: for a refusal without a reason of its own, and in Decide for the log
  // line of a property that is supported.
  int32_t logCode = LogCode::Detail;
  Msg reason{};
};

// A missing table counts as not versioned, which makes the questions built on this false instead
// of failing.
Registration RegistrationOf(ITable* table) { return table ? table->Info()->registration : Registration::NotVersioned; }

// True for archiving alone, for versions with archiving and for branches.
bool HasPastMoments(Registration registration) {
  return registration != Registration::NotVersioned && registration != Registration::Versioned;
}

std::optional<Obstacle> ObstacleToOidReservation(const TableInfo& info) {
  if (!info.registered) return Obstacle{LogCode::ClassNotRegistered, Msg::ClassNotRegistered};
  if (info.registration != Registration::BranchVersioned) return Obstacle{LogCode::Detail, Msg::NotBranchVersioned};
  return std::nullopt;
}

// The first obstacle found is the one logged, so the order sets which reason is reported.
// `registrationType` must be stored before the call, since the check for traditional versions
// reads it.
std::optional<Obstacle> ObstacleToEditsWithGlobalIds(const GraphicFeatureLayer& layer, const TableInfo& info) {
  const LayerAttachments& files = layer.attachments;
  if (!info.registered) return Obstacle{LogCode::ClassNotRegistered, Msg::ClassNotRegistered};
  if (!layer.HasGlobalIDField()) return Obstacle{LogCode::ClassWithoutGlobalId, Msg::ClassWithoutGlobalId};
  if (!IsNotVersionedRegistration(layer)) return Obstacle{LogCode::ClassVersioned, Msg::ClassVersioned};
  if (info.registration == Registration::BranchVersioned) {
    // Branched data asks this of its attachments and does not go on to the uniqueness checks
    // below. A missing attachment table counts as not branched.
    const bool filesFollow = RegistrationOf(files.table) == Registration::BranchVersioned && files.relatedByGlobalId;
    return !files.hasAttachments || filesFollow ? std::nullopt : std::optional(Obstacle{});
  }
  // What is left here is data without versions or with archiving alone.
  if (!info.globalIdUnique) return Obstacle{LogCode::GlobalIdNotUnique, Msg::GlobalIdNotUnique};
  if (!files.hasAttachments) return std::nullopt;
  if (!files.tableHasGlobalId) return Obstacle{LogCode::AttachmentsWithoutGlobalId, Msg::AttachmentsWithoutGlobalId};
  if (!files.relatedByGlobalId)
    return Obstacle{LogCode::AttachmentsNotRelatedByGlobalId, Msg::AttachmentsNotRelatedByGlobalId};
  // The table is used without a null check, which relies on `hasAttachments` having been tested
  // above.
  if (!files.table->Info()->globalIdUnique)
    return Obstacle{LogCode::AttachmentGlobalIdNotUnique, Msg::AttachmentGlobalIdNotUnique};
  return std::nullopt;
}

// No obstacle means true. A registered, branched table thus logs "supportsOidReservation = true",
// and one with archiving alone logs false with the reason NotBranchVersioned.
bool Decide(const GraphicFeatureLayer& layer, std::string_view property, const std::optional<Obstacle>& obstacle) {
  const Obstacle told = obstacle.value_or(Obstacle{});
  LogMessage(kLogStep, "GraphicFeatureLayer::LogInitSupportsPropertiesMessage", told.logCode, "%s = %s; %s: %s. %s",
             property, obstacle ? "false" : "true", layer.KindWord(), layer.name, MessageFormat(told.reason));
  return !obstacle;
}

}  // namespace

void InitVersionAndChangeTrackingInfo(GraphicFeatureLayer& layer) {
  const TableInfoPtr info = layer.source.table->Info();
  LayerVersioning& facts = layer.versioning;
  facts.registrationType = info->registration;
  // The qualified name picks the function that takes a registration; the one in this namespace
  // takes a layer and would hide it.
  facts.isDataVersioned = kelvo::IsVersioned(info->registration);
  // Versioned data is not marked as change tracked even if its table is, so the two flags are
  // never both true.
  facts.isChangeTracked = !facts.isDataVersioned && IsChangeTracked(*info);
  facts.syncCanReturnChanges = layer.HasGlobalIDField() && (facts.isDataVersioned || facts.isChangeTracked);
  facts.supportsRollbackOnFailureParameter = !facts.isDataVersioned;
  facts.startArchivingMoment = info->historySince;
  facts.supportsOidReservation = Decide(layer, "supportsOidReservation", ObstacleToOidReservation(*info));
  facts.supportsApplyEditsWithGlobalIds =
      Decide(layer, "supportsApplyEditsWithGlobalIds", ObstacleToEditsWithGlobalIds(layer, *info));

  // `versionName` is left as it was when the data is not versioned or the workspace does not offer
  // IVersion.
  const auto version = facts.isDataVersioned ? query<IVersion>(layer.source.workspace) : nullptr;
  if (version) facts.versionName = version->GetInfo().name;
}

bool IsVersioned(const GraphicFeatureLayer& layer) { return kelvo::IsVersioned(RegistrationOf(layer.source.table)); }

bool IsBranched(const GraphicFeatureLayer& layer) {
  return RegistrationOf(layer.source.table) == Registration::BranchVersioned;
}

bool IsArchived(const GraphicFeatureLayer& layer) { return HasPastMoments(RegistrationOf(layer.source.table)); }

bool IsAttachmentTableArchived(const GraphicFeatureLayer& layer) {
  return HasPastMoments(RegistrationOf(layer.attachments.table));
}

// Narrower than IsArchived: versions with archiving can be read at a past moment but are left out
// here.
bool RecordsEditMoments(Registration registration) {
  return registration == Registration::ArchivingOnly || registration == Registration::BranchVersioned;
}

// Despite the name it is true for branches too, which lets them pass in
// ObstacleToEditsWithGlobalIds.
bool IsNotVersionedRegistration(const GraphicFeatureLayer& layer) {
  const Registration registration = layer.versioning.registrationType;
  return registration != Registration::Versioned && registration != Registration::VersionedWithArchiving;
}

bool HasLastEditTime(const GraphicFeatureLayer& layer) { return layer.source.isRegisteredTable; }

Date GetLastEditDate(const GraphicFeatureLayer& layer) {
  return HasLastEditTime(layer) ? layer.source.table->GetLastEdit() : -1;
}

Moment GetLastEditMoment(const GraphicFeatureLayer& layer) {
  Date last = GetLastEditDate(layer);
  // The later edit wins: with -1 for the rows and 500 for the attachments, 500 is converted. If
  // both are 0 or less, the answer is 0.
  if (layer.attachments.table) last = std::max(last, layer.attachments.table->GetLastEdit());
  return last > 0 ? ToMoment(last) : 0;
}

bool IsFullTextIndexSupported(const GraphicFeatureLayer& layer) { return layer.source.isRegisteredTable; }

}  // namespace orvane
