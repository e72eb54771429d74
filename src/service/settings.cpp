/*
 * Fills the service's settings from its configuration by walking one table of keys from top to
 * bottom. Each row either names a boolean member, which is stored directly, or a reader function
 * for values that need more than true or false. Some readers use what earlier rows have stored, so
 * the order of the table is part of the logic. The same table serves the check for unknown names
 * and the list for the reference, so a new key is added there once. Wrong values mostly cost a
 * warning and fall back to a stated meaning, but those for access rights and a few others end the
 * start through Fail.
 */
#include "service/settings.h"

#include <algorithm>
#include <cmath>
#include <variant>

#include "base/time.h"
#include "host/configuration.h"
#include "host/environment.h"
#include "host/service_environment.h"
#include "layer/membership.h"
#include "module/log.h"
#include "module/results.h"
#include "service/graphic_orvane.h"
#include "service/response_caching.h"
#include "service/setting_text.h"

namespace orvane {
namespace {

constexpr char kReadProperties[] = "GraphicOrvane::ReadProperties";
constexpr char kAllowOthersToQuery[] = "allowOthersToQuery", kAllowOthersToUpdate[] = "allowOthersToUpdate",
               kAllowOthersToDelete[] = "allowOthersToDelete";
constexpr char kOfExtension[] = "extensions.Orvane.properties", kOfService[] = "the service's own properties";
constexpr char kRespectsSummerTime[] = "dateFieldsRespectsDayLightSavingTime";

// One key while it is read.
struct Reading {
  // The whole service is at hand because some readers reach beyond the settings: ownership is also
  // passed to the map server, and the zone of dates goes into `service.time`.
  GraphicOrvane& service;
  ServiceSettings& settings;
  // The extension's property set, also while a row of the map service is read. Readers use it to
  // fetch companion keys of their own.
  IPropertySet* properties;
  const char* key;
  // Empty when the key is absent or its text is empty, since SettingText treats both alike. A
  // reader therefore cannot tell `""` from a key that was left out.
  std::optional<String> text;
};

// A word that nobody knows has a meaning all the same, but hardly the one that was meant.
void TellUnreadable(std::string_view key, std::string_view text, std::string_view meaning) {
  // Only writes the warning. The caller must store the value that `meaning` names, or the log and
  // the settings disagree.
  LogWarning(kReadProperties, "The property %s has the value '%s', which cannot be read and counts as %s.", key, text,
             meaning);
}

// Any word but "true" is false.
bool ReadBoolean(std::string_view key, const std::optional<String>& text) {
  // An absent text gives false without a warning, so a caller whose default is true has to test
  // the text first, as ReadFlag does. "TRUE" gives true, "no" gives false with a warning.
  const bool value = Says(text, "true");
  if (text && !value && !Says(text, "false")) TellUnreadable(key, *text, "false");
  return value;
}

const char* Capitalised(bool value) { return value ? "True" : "False"; }

// Depends on the row `enableZDefaults` above: while that is off, the height keeps its default of 0
// and nothing is checked or logged.
void ReadZDefault(const Reading& reading) {
  if (!reading.settings.enableZDefaults) return;
  const std::optional<double> number = ParseNumber(reading.text.value_or(""));
  double& value = reading.settings.zDefaultValue;
  // NaN counts as a number to the parser but must not become a height, so it is stored as 0 too.
  // "12.5" gives 12.5, "abc" gives 0.
  value = number && !std::isnan(*number) ? *number : 0;
  // The configurator's warning is for a text that was given; the coded message after it is written
  // for an absent one as well, because heights were switched on without a readable value.
  if (reading.text && !number) TellUnreadable(reading.key, *reading.text, "0");
  if (!number) {
    LogMessage(kLogSummary, kReadProperties, LogCode::ZDefaultNotReadable, Msg::PropertyNotParsed, reading.key,
               reading.text.value_or(""), Format("%f", value));
  } else if (std::isnan(*number)) {
    LogMessage(kLogFailure, kReadProperties, LogCode::ZDefaultNotReadable, Msg::PropertyIsNaN, reading.key,
               Format("%f", value));
  }
  if (reading.text) LogMessage(kLogSummary, kReadProperties, LogCode::ZDefault, "%s: %f", reading.key, value);
}

void ReadUpdateWithoutM(const Reading& reading) {
  // Without a text the default stays and nothing is logged.
  if (!reading.text) return;
  const bool allowed = reading.settings.allowUpdateWithoutMValues = ReadBoolean(reading.key, reading.text);
  LogMessage(kLogSummary, kReadProperties, LogCode::AllowUpdateWithoutMValues, "%s: %s", reading.key,
             BoolText(allowed));
}

void ReadGeometryUpdates(const Reading& reading) {
  ServiceSettings& settings = reading.settings;
  // The test is turned round against ReadBoolean, because the default here is true: only "false"
  // switches geometry updates off. "no" leaves them on, and the next step warns that it counted as
  // "true".
  if (reading.text) settings.allowGeometryUpdates = !Says(reading.text, "false");
  if (settings.allowGeometryUpdates && reading.text && !Says(reading.text, "true"))
    TellUnreadable(reading.key, *reading.text, "true");
  // This line sums up flags that other rows have read, so the rows for topology and true curves
  // must stay above this one; otherwise it would report their defaults.
  LogDetail(kReadProperties,
            "allowGeometryUpdates = %s, includeTopologyLayer = %s, suportsMultipleTopologyLayers = %s, "
            "allowTrueCurvesUpdates = %s.onlyAllowTrueCurveUpdatesByTrueCurveClients = %s.",
            Capitalised(settings.allowGeometryUpdates), Capitalised(settings.includeTopologyLayer),
            Capitalised(settings.supportsMultipleTopologyLayers), Capitalised(settings.allowTrueCurvesUpdates),
            Capitalised(settings.onlyAllowTrueCurveUpdatesByTrueCurveClients));
}

// Who may see or change what must not hang on a slip.
bool ReadRight(const char* key, const std::optional<String>& text) {
  // Stricter than ReadBoolean: "yes" does not count as false with a warning but ends the reading
  // with E_INVALIDARG. An absent text is still a plain false.
  const bool allows = Says(text, "true");
  if (text && !allows && !Says(text, "false")) {
    Fail(LogAndRefuse(E_INVALIDARG, kReadProperties, "The property %s must be true or false, not '%s'.", key, *text));
  }
  return allows;
}

void ReadOwnership(const Reading& reading) {
  OwnershipAccess& access = reading.settings.ownershipAccessControl;
  // Assigns the whole structure, so the rights of others return to their defaults before any is
  // read. If ownership is off, they stay there and the map server is not told.
  access = {.enabled = ReadRight(reading.key, reading.text)};
  if (!access.enabled) {
    LogDetail(kReadProperties, "Ownership-based Access Control is not enabled.");
    return;
  }
  // The companion keys are read here, from the extension's properties, and not at their own rows,
  // which do nothing. They are thus checked only when ownership is on.
  const auto allows = [&](const char* key) { return ReadRight(key, SettingText(reading.properties, key)); };
  access.othersMayUpdate = allows(kAllowOthersToUpdate);
  access.othersMayDelete = allows(kAllowOthersToDelete);
  const std::optional<String> mayQuery = SettingText(reading.properties, kAllowOthersToQuery);
  if (!mayQuery) LogDetail(kReadProperties, "allowOthersToQuery: is missing, using value: true for it.");
  // The default differs from the other two rights: an absent key lets others query. With only
  // `enableOwnershipBasedAccessControl` set to "true", others may query, but neither update nor
  // delete.
  access.othersMayQuery = !mayQuery || allows(kAllowOthersToQuery);
  // Comes after all rights are read, so the map server gets the complete rule, and gets none if
  // one of the words was refused.
  reading.service.map.server->PutOwnership(access);
  LogDetail(kReadProperties,
            "Ownership-based Access Control is enabled. allowOthersToQuery = %s, allowOthersToUpdate = %s, "
            "allowOthersToDelete = %s.",
            Capitalised(access.othersMayQuery), Capitalised(access.othersMayUpdate),
            Capitalised(access.othersMayDelete));
}

void ReadRealm(const Reading& reading) {
  if (!reading.text) return;
  reading.settings.realm = *reading.text;
  LogDetail(kReadProperties, "Realm is %s. ", *reading.text);
}

// A rule that is not `other` leaves the key's default.
template <VersionCreationRule ServiceSettings::* member, VersionCreationRule other>
void ReadVersionRule(const Reading& reading) {
  // Starts from the default in ServiceSettings, so that it is written down in one place. `rule`
  // refers to the setting itself, so the assignment further down changes the service's settings.
  VersionCreationRule& rule = reading.settings.*member = ServiceSettings().*member;
  if (!reading.text) return;
  const VersionCreationRule named = StringToVersionCreationRule(*reading.text);
  LogDetail(kReadProperties, "%s input = %s; interpreted rule = %s.", reading.key, *reading.text,
            VersionCreationRuleToString(named));
  // Only one rule besides the default is accepted for each key. For `syncVersionCreationRule` the
  // default is PerDownloadedMap and the other is PerUser: a text that means None, or nothing
  // known, leaves PerDownloadedMap and brings a warning, while naming the default itself passes
  // silently.
  if (named == other) rule = other;
  if (named != rule) {
    TellUnreadable(reading.key, *reading.text, VersionCreationRuleToString(rule));
  }
}

void ReadDirectionPolicy(const Reading& reading) {
  if (!reading.text) return;
  // An absent key keeps UseBidirectional. A word that is not in the table is not replaced by that
  // default but stops the reading, after the offending text has gone to the log.
  const std::optional<int32_t> code = CodeOfNoCase(invalidLayerSyncDirectionPolicies, *reading.text);
  if (!code) {
    LogMessage(kLogFailure, kReadProperties, LogCode::SyncDirectionPolicyUnsupported,
               "%s is not a supported value for %s.", *reading.text, reading.key);
    // Fail does not return, which is what allows `*code` to be read below.
    Fail(E_SYNC_DIRECTION_POLICY, Message(Msg::SyncDirectionPolicyUnsupported));
  }
  // The code is cast without a check, so the codes in the table of policies must equal the values
  // of InvalidSyncDirectionPolicy.
  reading.settings.invalidLayerSyncDirectionPolicy = InvalidSyncDirectionPolicy{*code};
  LogDetail(kReadProperties, "%s = %s.", reading.key, TextOf(invalidLayerSyncDirectionPolicies, *code));
}

void ReadMaxCacheAge(const Reading& reading) {
  // A text that is not wholly a number still counts by what LeadingInteger finds in it, and the
  // warning quotes that number.
  const int64_t seconds = LeadingInteger(reading.text.value_or(""));
  if (reading.text && !ParseInteger(*reading.text)) TellUnreadable(reading.key, *reading.text, std::to_string(seconds));
  // Zero, negative numbers and those beyond 2147483647 leave the age as it was, 300 by default.
  // "600" gives 600, while "0" and "3000000000" both leave 300; the range test also keeps the cast
  // from overflowing.
  if (seconds > 0 && seconds <= INT32_MAX) reading.settings.maxCacheAge = static_cast<int32_t>(seconds);
  LogDetail(kReadProperties, "%s = %ld.", reading.key, reading.settings.maxCacheAge);
}

void ReadDateFieldsZone(const Reading& reading) {
  // Passes on the properties and not the text, because ReadTimeFields also needs the key for
  // summer time and reads both itself.
  if (reading.text) ReadTimeFields(reading.service, reading.properties);
}

// Cached answers always tell when their layer was last changed.
void ReadLastModified(const Reading& reading) {
  ServiceSettings& settings = reading.settings;
  // Needs `enableQueryResponseCaching` from the row above. ReadBoolean stands first so that an
  // unreadable word is warned of even when caching already decides the result. With caching on,
  // "false" still gives true.
  settings.includeLastModifiedHeader = ReadBoolean(reading.key, reading.text) || settings.enableQueryResponseCaching;
  // The text decides the value only while caching is off, so only then is it logged as the
  // setting.
  if (reading.text && !settings.enableQueryResponseCaching) {
    LogDetail(kReadProperties, "%s = %s.", reading.key, BoolText(settings.includeLastModifiedHeader));
  }
}

void ReadCachedLayers(const Reading& reading) {
  // Cleared before anything else, so that entries of an earlier reading do not survive when the
  // key is absent, caching is off or the text cannot be parsed.
  reading.settings.layerCacheExpirations.clear();
  if (!reading.text || !reading.settings.enableQueryResponseCaching) return;
  try {
    // The map is assigned only after the whole text has been parsed. A faulty list therefore
    // leaves no half of its layers behind; the error is replaced by E_ABORT and goes on to the
    // caller.
    reading.settings.layerCacheExpirations = ParseLayerCache(*reading.text);
  } catch (const HResultError&) {
    Fail(Logged(E_ABORT, kReadProperties, "Exception while reading layerCache property."));
  }
  LogDetail(kReadProperties, "%s = %s.", reading.key, *reading.text);
}

// Read with the row above it, or where it is needed.
void ReadElsewhere(const Reading&) {}

// When a flag's value goes to the log. AsGiven writes its text instead; OrAbsent also says that there is none.
enum class Report { Never, Always, WhenGiven, WhenTrue, AsGiven, AsGivenOrAbsent };
// Service stands for the extension's property set, MapService for what the map server's
// GetProperty returns. A row is looked up in its own source only.
enum class Source { Service, MapService };

using Flag = bool ServiceSettings::*;

struct Reader {
  void (*read)(const Reading& reading);
  // Shown in the reference and not used while reading. The value that really applies comes from
  // ServiceSettings or the code of the reader, so a changed default must be changed here too.
  const char* standard = "";
};

struct Setting {
  const char* key;
  const char* meaning;
  // The kind of target decides how the row is read and where its default for the reference comes
  // from: a Flag takes it from ServiceSettings, a Reader brings its own text.
  std::variant<Flag, Reader> target;
  // Has an effect on Flag rows only. Rows with a Reader name it just to reach `source`, since
  // readers write their own log lines.
  Report report = Report::Never;
  Source source = Source::Service;
};

using S = ServiceSettings;
using enum Report;
using enum Source;

// A reader may rely on the rows above its own. The start refuses other names, and the reference lists these.
constexpr Setting kSettings[] = {
    {"enableZDefaults", "vertices that come without a height get one", &S::enableZDefaults},
    {"zDefaultValue", "that height", Reader{ReadZDefault, "0"}},
    {"allowUpdateWithoutMValues", "updates may leave out the measures of their layer",
     Reader{ReadUpdateWithoutM, "false"}},
    {"includeTopologyLayer", "serves the map's topology", &S::includeTopologyLayer},
    // Stored configurations spell it so.
    {"suportsMultipleTopologyLayers", "serves all of them, where the map has several",
     &S::supportsMultipleTopologyLayers},
    {"allowTrueCurvesUpdates", "updates may bring shapes with curves, and replace such", &S::allowTrueCurvesUpdates},
    {"onlyAllowTrueCurveUpdatesByTrueCurveClients", "that only by clients that send `trueCurveClient=true`",
     &S::onlyAllowTrueCurveUpdatesByTrueCurveClients},
    {"allowGeometryUpdates", "false: updates change only attributes", Reader{ReadGeometryUpdates, "true"}},
    {"enableOwnershipBasedAccessControl", "on layers with editor tracking a row belongs to its creator",
     Reader{ReadOwnership, "false"}},
    {kAllowOthersToQuery, "others then see the row", Reader{ReadElsewhere, "true"}},
    {kAllowOthersToUpdate, "others may then change it", Reader{ReadElsewhere, "false"}},
    {kAllowOthersToDelete, "others may then delete it", Reader{ReadElsewhere, "false"}},
    {"realm", "is read and told in the log, but has no effect", Reader{ReadRealm}},
    {"syncEnabled", "the service starts only on data that can be synchronised", &S::syncEnabled, AsGivenOrAbsent},
    {"allowDisconnectedEditingForNVDataWithoutChangeTracking",
     "the description of data without history says `supportsDisconnectedEditing`",
     &S::allowDisconnectedEditingForNVDataWithoutChangeTracking, WhenTrue},
    {"syncVersionCreationRule", "or `versionPerUser`: the versions of replicas of traditionally versioned data",
     Reader{ReadVersionRule<&S::syncVersionCreationRule, VersionCreationRule::PerUser>, "`versionPerDownloadedMap`"}},
    {"syncBranchVersionCreationRule", "or `versionPerDownloadedMap`: the same with branches",
     Reader{ReadVersionRule<&S::syncBranchVersionCreationRule, VersionCreationRule::PerDownloadedMap>, "`none`"}},
    {"allowMultiColumnRenderer", "false: a layer whose renderer names several fields has no types",
     &S::allowMultiColumnRenderer},
    {"isUsedForPackaging", "for programs that only package the service", &S::isUsedForPackaging},
    {"setDefaultsToNullForNotNullFieldsInTemplates", "templates name required fields without a default, as null",
     &S::setDefaultsToNullForNotNullFieldsInTemplates, WhenTrue},
    {"canUseTopologicalSortForRelationshipOrdering", "is read and told in the log, but has no effect",
     &S::canUseTopologicalSortForRelationshipOrdering, WhenTrue},
    {"syncRowsMovedOutsideFilter", "a row that has left the filter of a replica is sent as a delete",
     &S::syncRowsMovedOutsideFilter},
    {"invalidLayerSyncDirectionPolicy",
     "or `useSyncDirectionParameterValue`, `ignoreLayersWithInvalidSyncDirections`, `failSyncOperation`: what becomes "
     "of a layer whose `syncDirection` is no known word",
     Reader{ReadDirectionPolicy, "`useBidirectional`"}},
    {"allowMultiLayersPerFeatureClassForSync", "replicas of traditionally versioned data may have a table twice",
     &S::allowMultiLayersPerFeatureClassForSync, Always},
    {"allowBranchVersionedSync", "replicas of data with branches", &S::allowBranchVersionedSync, Always},
    {"allowSyncUploadToServiceOwner", "the owner's replicas upload, though the service offers no editing",
     &S::allowSyncUploadToServiceOwner, Always},
    {"ignoreServiceDomainForReferenceReplicaValidation",
     "a replica belongs to the service under whatever host name it is called",
     &S::ignoreServiceDomainForReferenceReplicaValidation, Always},
    {"ensureTableColumnsOrderPreserved", "fields come in the order of the map", &S::ensureTableColumnsOrderPreserved,
     Always},
    {"exifInfoEnabled", "attachments tell what a camera wrote into them", &S::exifInfoEnabled},
    {"maxCacheAge", "is read and told in the log, but has no effect", Reader{ReadMaxCacheAge}, Never, MapService},
    {"disableBase64EncodingForAttachments", "attachments come as their bytes also in JSON",
     &S::disableBase64EncodingForAttachments, WhenGiven},
    {"allowOneWayRegisterReplicaForServer", "a server may register a replica that goes one way",
     &S::allowOneWayRegisterReplicaForServer, WhenGiven},
    {"allowBidirectionalRegisterReplicaForServer", "the same for one that goes both ways",
     &S::allowBidirectionalRegisterReplicaForServer, WhenGiven},
    {"enforceDefinitionQueryDuringEdit", "edits reach only rows that meet the layer's `definition`",
     &S::enforceDefinitionQueryDuringEdit, WhenGiven},
    {"dateFieldsTimezoneID", "the zone of the dates in the data, where the map names none",
     Reader{ReadDateFieldsZone, "UTC"}},
    {kRespectsSummerTime, "whether that zone has summer time", Reader{ReadElsewhere, "false"}},
    {"enableQueryResponseCaching", "answers of queries may be kept", &S::enableQueryResponseCaching, WhenGiven,
     MapService},
    {"sharedTemplateEditingEnabled", "the service starts only on data that can have shared templates",
     &S::sharedTemplateEditingEnabled, AsGiven},
    {"includeLastModifiedHeader", "answers tell when their layer was last edited, also without keeping them",
     Reader{ReadLastModified, "false"}, Never, MapService},
    {"layerCache", "`[{\"id\": 4, \"expiration\": 60}]`: the layers whose answers are kept, for so many seconds",
     Reader{ReadCachedLayers}, Never, MapService},
    {"filterDifferencesByRelationships", "is read and told in the log, but has no effect",
     &S::filterDifferencesByRelationships, WhenGiven},
    {"enableDurableUrl", "extracts can have a lasting address", &S::enableDurableUrl, WhenGiven},
    {"applyScaleToFloatingPointFieldsInJSONServiceEdits", "service edits round numbers to the scale of their field",
     &S::applyScaleToFloatingPointFieldsInJSONServiceEdits, WhenGiven},
    {"useEstimateForExceedsLimit", "what the description says of estimates for `exceedslimit`",
     &S::useEstimateForExceedsLimit, WhenGiven, MapService},
    {"connectionCheckInterval", "seconds between two looks whether the data can still be reached; 0 is never",
     Reader{ReadElsewhere, "0"}, Never, MapService},
    {"exposeNetworkDataset", "serves the map's network datasets", &S::exposeNetworkDataset},
    {"leaveOutRefusedTopologies", "a topology that cannot be served does not keep the service from starting",
     &S::leaveOutRefusedTopologies},
    // These are read once the layers are there.
    {"xssPreventionEnabled", "texts are checked for script", Reader{ReadElsewhere, "true"}},
    {"xssInputRule", "or `sanitizeInvalid`, which makes such texts harmless instead",
     Reader{ReadElsewhere, "`rejectInvalid`"}},
    {"xssPreventionRule", "or `inputOutput`, which checks answers too", Reader{ReadElsewhere, "`input`"}},
    {"xssTrustedFields", "`{\"Places\": \"description,name\"}`: fields that are not checked", Reader{ReadElsewhere}},
};

void CheckName(const char* place, std::string_view name, enum Source source) {
  // Case is ignored, so "MAXCACHEAGE" passes as `maxCacheAge`.
  const auto found = std::ranges::find_if(kSettings, [&](const Setting& row) { return EqualNoCase(row.key, name); });
  if (found == std::end(kSettings)) {
    Fail(LogAndRefuse(E_INVALIDARG, kReadProperties, "%s has the unknown member '%s'.", place, name));
  }
  // A known name in the wrong place is only a warning, unlike an unknown one. With `maxCacheAge`
  // among the extension's properties, the warning points to the service's own properties, because
  // its row has the source MapService.
  if (found->source != source) {
    LogWarning(kReadProperties, "%s has no effect in %s: it belongs into %s.", name, place,
               found->source == Service ? kOfExtension : kOfService);
  }
}

void ReadFlag(const Reading& reading, Flag member, Report report) {
  bool& value = reading.settings.*member;
  // An absent text must not reach ReadBoolean, which would turn a default of true into false.
  if (reading.text) value = ReadBoolean(reading.key, reading.text);
  // WhenTrue looks at the resulting value and not at the text.
  // `canUseTopologicalSortForRelationshipOrdering` is true by default and is therefore logged even
  // when nobody has set it.
  if (report == Always || (report == WhenGiven && reading.text) || (report == WhenTrue && value)) {
    LogDetail(kReadProperties, "%s = %s.", reading.key, BoolText(value));
  } else if (reading.text && (report == AsGiven || report == AsGivenOrAbsent)) {
    // The raw text is logged here, so "yes" appears as "yes" although the value stored is false;
    // the warning from ReadBoolean tells the difference.
    LogDetail(kReadProperties, "%s = %s.", reading.key, *reading.text);
  } else if (report == AsGivenOrAbsent) {
    LogDetail(kReadProperties, "%s is not present.", reading.key);
  }
}

}  // namespace

void CheckPropertyNames(IPropertySet* properties) {
  // Both places are held against the same table; the source passed along tells CheckName which
  // rows belong there. The first unknown name ends the check, so later ones show up only after it
  // has been corrected.
  for (const NamedValue& own : properties->Items()) CheckName(kOfExtension, own.name, Service);
  CheckCapabilityWords(
      "Orvane", "Query,Create,Update,Delete,Uploads,Editing,Extract,Append,Sync,ChangeTracking,SharedTemplateEditing");
  // A host of another kind may have no definition.
  const ServiceDefinition* definition = RequestScope::Service();
  // Without a definition the loop runs over a default-made Settings, a temporary that lasts until
  // the loop ends.
  for (const auto& [name, value] : definition ? definition->properties : Settings())
    CheckName(kOfService, name, MapService);
}

void CheckCapabilityWords(std::string_view extension, std::string_view known) {
  const ServiceDefinition* definition = RequestScope::Service();
  // Both the definition and the extension within it may be absent; then, as when no capabilities
  // are given, an empty list is checked.
  const ExtensionDefinition* own = definition ? definition->FindExtension(extension) : nullptr;
  for (const String& word : Split(own ? own->capabilities.value_or("") : "", ",")) {
    if (!HasCapability(known, word))
      Fail(LogAndRefuse(E_INVALIDARG, kReadProperties, "extensions.%s.capabilities has the unknown word '%s'.",
                        extension, word));
  }
}

// Builds the reference in the order of the table. The notes hold pointers to the table's literals,
// which live as long as the program, so a caller may keep them.
std::vector<SettingNote> ServiceSettingNotes() {
  std::vector<SettingNote> notes;
  for (const Setting& row : kSettings) {
    const Flag* flag = std::get_if<Flag>(&row.target);
    // Defaults of flags are read from a newly made ServiceSettings and so follow any change there.
    // Those of readers are the texts written in the table.
    const char* standard = flag ? BoolText(ServiceSettings().*(*flag)) : std::get<Reader>(row.target).standard;
    notes.push_back({row.key, standard, row.meaning, row.source == Service});
  }
  return notes;
}

void ReadProperties(GraphicOrvane& service, IPropertySet* properties) {
  // The settings are not reset first: an absent flag keeps what `service.settings` already holds,
  // which is the default only for newly made settings. When a reader fails, the values of the rows
  // above it remain stored.
  for (const Setting& setting : kSettings) {
    // Made anew for each row, but its settings refer to the service's own, which is how a reader
    // sees the results of the rows above.
    const Reading reading = {service, service.settings, properties, setting.key,
                             setting.source == Service ? SettingText(properties, setting.key)
                                                       : SettingText(service.map.server, setting.key)};
    if (const Flag* flag = std::get_if<Flag>(&setting.target)) {
      ReadFlag(reading, *flag, setting.report);
    } else {
      std::get<Reader>(setting.target).read(reading);
    }
  }
}

void ReadTimeFields(GraphicOrvane& service, IPropertySet* properties) {
  constexpr char kTimeMethod[] = "GraphicOrvane::ReadTimeFields";
  const auto text = [&](const char* key) {
    // One source serves both keys of this method: a null `properties` switches the zone and its
    // summer time to the map server together, and they are not mixed.
    return properties ? SettingText(properties, key) : SettingText(service.map.server, key);
  };
  const std::optional<String> zone = text("dateFieldsTimezoneID");
  if (!zone) {
    LogTrace(kTimeMethod, "No time zone is specified for Date Fields. Default timezone for date field is UTC.");
    // Returns before touching `service.time`, so without a zone the flag `hasDateFieldsTimeZone`
    // stays as it was.
    return;
  }
  ComPtr<ITimeReference> reference;
  if (Failed(CreateTimeReference(*zone, reference.Out()))) {
    LogMessage(kLogFailure, kTimeMethod, LogCode::TimeZoneNotCreated, Msg::TimeZoneNotCreated, *zone);
    Fail(E_FAIL, Message(Msg::TimeZoneNotCreated, *zone));
  }
  // Whatever is not "true", including an absent key, means no summer time, and an odd word brings
  // no warning here.
  const bool respects = Says(text(kRespectsSummerTime), "true");
  ThrowIfFailed(reference->PutRespectsDaylightSavingTime(respects));
  ThrowIfFailed(reference->PutRespectsDynamicAdjustmentRules(false));
  LogMessage(kLogSummary, kTimeMethod, LogCode::DateFieldsTimeZone, Msg::DateFieldsTimeZone, *zone, BoolText(respects));
  // Stored last, after every call on the reference has succeeded. A failure above leaves
  // `service.time` unchanged, and the flag is not set without a reference to go with it.
  service.time.dateFieldsTimeReference = reference;
  service.time.hasDateFieldsTimeZone = true;
}

// Reads the ownership settings and the tables of the layers, so both must be in place. It only
// warns and does not stop the start.
void TellLayersWithoutOwners(const GraphicOrvane& service) {
  if (!service.settings.ownershipAccessControl.enabled) return;
  std::vector<String> open;
  for (const auto& [id, layer] : service.layers.GetDataObjectTables()) {
    // A network looks after its own rows.
    const bool isOrdinary = TakesEdits(*layer, EditKind::Create) && !IsWrittenByNetwork(*layer);
    // Without a creator field there is nothing to tell whose row it is. The names are gathered
    // first, so that one warning lists all such layers.
    if (isOrdinary && layer->tracking.editorTrackingInfo.creator.empty()) open.push_back(layer->name);
  }
  if (!open.empty()) {
    LogWarning(kReadProperties, "Ownership has no effect on these layers, whose tables track no editors: %s.",
               Join(open, ", "));
  }
}

VersionCreationRule StringToVersionCreationRule(std::string_view text) {
  // An unknown text becomes -1, which is also the value of Undefined. Every negative code is
  // turned into Unknown, so Undefined does not come out of this function and keeps its meaning for
  // GetSyncVersionCreationRule.
  const int32_t code = CodeOfNoCase(versionCreationRules, text).value_or(-1);
  return code < 0 ? VersionCreationRule::Unknown : VersionCreationRule{code};
}

std::string_view VersionCreationRuleToString(VersionCreationRule rule) {
  return TextOf(versionCreationRules, static_cast<int32_t>(rule));
}

VersionCreationRule GetSyncVersionCreationRule(const GraphicOrvane& service) {
  constexpr char kRuleMethod[] = "SyncVersionCreationRuleHelper::GetSyncVersionCreationRule";
  const bool isBranched = service.data.hasBranchVersionedData;
  // Equal flags mean that the data is of both kinds or of neither, and no single rule fits. Past
  // this test exactly one is true, so `isBranched` alone is enough to choose: with branched data
  // only, the branch rule is returned.
  if (isBranched == service.data.hasTraditionalVersionedData) {
    LogTrace(kRuleMethod,
             "SyncVersionCreationRule is undefined because: m_mapHasBranchVersionedData=%1 and "
             "m_mapHasTraditionalVersionedData=%1 .",
             BoolText(isBranched));
    return VersionCreationRule::Undefined;
  }
  const ServiceSettings& settings = service.settings;
  const VersionCreationRule rule =
      isBranched ? settings.syncBranchVersionCreationRule : settings.syncVersionCreationRule;
  LogTrace(kRuleMethod, "SyncVersionCreationRule for %s versioned data = '%s' .", isBranched ? "branch" : "traditional",
           VersionCreationRuleToString(rule));
  return rule;
}

}  // namespace orvane
