#include "service/settings.h"

#include <cmath>
#include <variant>

#include "base/time.h"
#include "module/log.h"
#include "module/results.h"
#include "service/graphic_orvane.h"
#include "service/response_caching.h"
#include "service/setting_text.h"

namespace orvane {
namespace {

constexpr char kMethod[] = "GraphicOrvane::ReadProperties";

// One key while it is read.
struct Reading {
  GraphicOrvane& service;
  ServiceSettings& settings;
  IPropertySet* properties;
  const char* key;
  std::optional<String> text;
};

const char* Capitalised(bool value) { return value ? "True" : "False"; }

HRESULT ReadZDefault(const Reading& reading) {
  if (!reading.settings.enableZDefaults) return S_OK;
  const std::optional<double> number = ParseNumber(reading.text.value_or(""));
  double& value = reading.settings.zDefaultValue;
  value = number && !std::isnan(*number) ? *number : 0;
  if (!number) {
    LogMessage(kLogSummary, kMethod, LogCode::ZDefaultNotReadable, Msg::PropertyNotParsed, reading.key,
               reading.text.value_or(""), Format("%f", value));
  } else if (std::isnan(*number)) {
    LogMessage(kLogFailure, kMethod, LogCode::ZDefaultNotReadable, Msg::PropertyIsNaN, reading.key,
               Format("%f", value));
  }
  if (reading.text) LogMessage(kLogSummary, kMethod, LogCode::ZDefault, "%s: %f", reading.key, value);
  return S_OK;
}

HRESULT ReadUpdateWithoutM(const Reading& reading) {
  if (!reading.text) return S_OK;
  const bool allowed = reading.settings.allowUpdateWithoutMValues = Says(reading.text, "true");
  LogMessage(kLogSummary, kMethod, LogCode::AllowUpdateWithoutMValues, "%s: %s", reading.key, BoolText(allowed));
  return S_OK;
}

HRESULT ReadGeometryUpdates(const Reading& reading) {
  ServiceSettings& settings = reading.settings;
  if (reading.text) settings.allowGeometryUpdates = !Says(reading.text, "false");
  LogDetail(kMethod,
            "allowGeometryUpdates = %s, includeTopologyLayer = %s, suportsMultipleTopologyLayers = %s, "
            "allowTrueCurvesUpdates = %s.onlyAllowTrueCurveUpdatesByTrueCurveClients = %s.",
            Capitalised(settings.allowGeometryUpdates), Capitalised(settings.includeTopologyLayer),
            Capitalised(settings.supportsMultipleTopologyLayers), Capitalised(settings.allowTrueCurvesUpdates),
            Capitalised(settings.onlyAllowTrueCurveUpdatesByTrueCurveClients));
  return S_OK;
}

HRESULT ReadOwnership(const Reading& reading) {
  OwnershipAccess& access = reading.settings.ownershipAccessControl;
  access = {.enabled = Says(reading.text, "true")};
  if (!access.enabled) {
    LogDetail(kMethod, "Ownership-based Access Control is not enabled.");
    return S_OK;
  }
  access.othersMayUpdate = Says(SettingText(reading.properties, "allowOthersToUpdate"), "true");
  access.othersMayDelete = Says(SettingText(reading.properties, "allowOthersToDelete"), "true");
  const std::optional<String> mayQuery = SettingText(reading.properties, "allowOthersToQuery");
  if (!mayQuery) LogDetail(kMethod, "allowOthersToQuery: is missing, using value: true for it.");
  access.othersMayQuery = !mayQuery || Says(mayQuery, "true");
  reading.service.map.server->PutOwnership(access);
  LogDetail(kMethod,
            "Ownership-based Access Control is enabled. allowOthersToQuery = %s, allowOthersToUpdate = %s, "
            "allowOthersToDelete = %s.",
            Capitalised(access.othersMayQuery), Capitalised(access.othersMayUpdate),
            Capitalised(access.othersMayDelete));
  return S_OK;
}

HRESULT ReadRealm(const Reading& reading) {
  if (!reading.text) return S_OK;
  reading.settings.realm = *reading.text;
  LogDetail(kMethod, "Realm is %s. ", *reading.text);
  return S_OK;
}

// A rule that is not `other` leaves the key's default.
template <VersionCreationRule ServiceSettings::*member, VersionCreationRule other>
HRESULT ReadVersionRule(const Reading& reading) {
  VersionCreationRule& rule = reading.settings.*member = ServiceSettings().*member;
  if (!reading.text) return S_OK;
  const VersionCreationRule named = StringToVersionCreationRule(*reading.text);
  LogDetail(kMethod, "%s input = %s; interpreted rule = %s.", reading.key, *reading.text,
            VersionCreationRuleToString(named));
  if (named == other) rule = other;
  if (named != rule) {
    LogTrace(kMethod, "Invalid value for %s, setting the rule to the default value of '%s'.", reading.key,
             VersionCreationRuleToString(rule));
  }
  return S_OK;
}

HRESULT ReadDirectionPolicy(const Reading& reading) {
  if (!reading.text) return S_OK;
  const std::optional<int32_t> code = CodeOfNoCase(invalidLayerSyncDirectionPolicies, *reading.text);
  if (!code) {
    LogMessage(kLogFailure, kMethod, LogCode::SyncDirectionPolicyUnsupported, "%s is not a supported value for %s.",
               *reading.text, reading.key);
    return Refuse(E_SYNC_DIRECTION_POLICY, Message(Msg::SyncDirectionPolicyUnsupported));
  }
  reading.settings.invalidLayerSyncDirectionPolicy = InvalidSyncDirectionPolicy{*code};
  LogDetail(kMethod, "%s = %s.", reading.key, TextOf(invalidLayerSyncDirectionPolicies, *code));
  return S_OK;
}

HRESULT ReadMaxCacheAge(const Reading& reading) {
  const int64_t seconds = LeadingInteger(reading.text.value_or(""));
  if (seconds > 0 && seconds <= INT32_MAX) reading.settings.maxCacheAge = static_cast<int32_t>(seconds);
  LogDetail(kMethod, "%s = %ld.", reading.key, reading.settings.maxCacheAge);
  return S_OK;
}

HRESULT ReadDateFieldsZone(const Reading& reading) {
  return reading.text ? ReadTimeFields(reading.service, reading.properties) : S_OK;
}

// Cached answers always tell when their layer was last changed.
HRESULT ReadLastModified(const Reading& reading) {
  ServiceSettings& settings = reading.settings;
  settings.includeLastModifiedHeader = settings.enableQueryResponseCaching || Says(reading.text, "true");
  if (reading.text && !settings.enableQueryResponseCaching) {
    LogDetail(kMethod, "%s = %s.", reading.key, BoolText(settings.includeLastModifiedHeader));
  }
  return S_OK;
}

HRESULT ReadCachedLayers(const Reading& reading) {
  reading.settings.layerCacheExpirations.clear();
  if (!reading.text || !reading.settings.enableQueryResponseCaching) return S_OK;
  if (Failed(ParseLayerCache(*reading.text, &reading.settings.layerCacheExpirations))) {
    return Logged(E_ABORT, kMethod, "Exception while reading layerCache property.");
  }
  LogDetail(kMethod, "%s = %s.", reading.key, *reading.text);
  return S_OK;
}

// When a flag's value goes to the log. AsGiven writes its text instead; OrAbsent also says that there is none.
enum class Report { Never, Always, WhenGiven, WhenTrue, AsGiven, AsGivenOrAbsent };
enum class Source { Service, MapService };

using Flag = bool ServiceSettings::*;
using Reader = HRESULT (*)(const Reading& reading);

struct Setting {
  const char* key;
  std::variant<Flag, Reader> target;
  Report report = Report::Never;
  Source source = Source::Service;
};

using S = ServiceSettings;
using enum Report;
using enum Source;

// A reader may rely on the rows above its own.
constexpr Setting kSettings[] = {
    {"enableZDefaults", &S::enableZDefaults},
    {"zDefaultValue", ReadZDefault},
    {"allowUpdateWithoutMValues", ReadUpdateWithoutM},
    {"includeTopologyLayer", &S::includeTopologyLayer},
    // Stored configurations spell it so.
    {"suportsMultipleTopologyLayers", &S::supportsMultipleTopologyLayers},
    {"allowTrueCurvesUpdates", &S::allowTrueCurvesUpdates},
    {"onlyAllowTrueCurveUpdatesByTrueCurveClients", &S::onlyAllowTrueCurveUpdatesByTrueCurveClients},
    {"allowGeometryUpdates", ReadGeometryUpdates},
    {"enableOwnershipBasedAccessControl", ReadOwnership},
    {"realm", ReadRealm},
    {"syncEnabled", &S::syncEnabled, AsGivenOrAbsent},
    {"allowDisconnectedEditingForNVDataWithoutChangeTracking",
     &S::allowDisconnectedEditingForNVDataWithoutChangeTracking, WhenTrue},
    {"syncVersionCreationRule", ReadVersionRule<&S::syncVersionCreationRule, VersionCreationRule::PerUser>},
    {"syncBranchVersionCreationRule",
     ReadVersionRule<&S::syncBranchVersionCreationRule, VersionCreationRule::PerDownloadedMap>},
    {"allowMultiColumnRenderer", &S::allowMultiColumnRenderer},
    {"isUsedForPackaging", &S::isUsedForPackaging},
    {"setDefaultsToNullForNotNullFieldsInTemplates", &S::setDefaultsToNullForNotNullFieldsInTemplates, WhenTrue},
    {"canUseTopologicalSortForRelationshipOrdering", &S::canUseTopologicalSortForRelationshipOrdering, WhenTrue},
    {c_syncRowsMovedOutsideFilter, &S::syncRowsMovedOutsideFilter},
    {"invalidLayerSyncDirectionPolicy", ReadDirectionPolicy},
    {"allowMultiLayersPerFeatureClassForSync", &S::allowMultiLayersPerFeatureClassForSync, Always},
    {"allowBranchVersionedSync", &S::allowBranchVersionedSync, Always},
    {"allowSyncUploadToServiceOwner", &S::allowSyncUploadToServiceOwner, Always},
    {"ignoreServiceDomainForReferenceReplicaValidation", &S::ignoreServiceDomainForReferenceReplicaValidation, Always},
    {"ensureTableColumnsOrderPreserved", &S::ensureTableColumnsOrderPreserved, Always},
    {"exifInfoEnabled", &S::exifInfoEnabled},
    {"maxCacheAge", ReadMaxCacheAge, Never, MapService},
    {"disableBase64EncodingForAttachments", &S::disableBase64EncodingForAttachments, WhenGiven},
    {"allowOneWayRegisterReplicaForServer", &S::allowOneWayRegisterReplicaForServer, WhenGiven},
    {"allowBidirectionalRegisterReplicaForServer", &S::allowBidirectionalRegisterReplicaForServer, WhenGiven},
    {c_enforceDefinitionQueryDuringEdit, &S::enforceDefinitionQueryDuringEdit, WhenGiven},
    {"dateFieldsTimezoneID", ReadDateFieldsZone},
    {"enableQueryResponseCaching", &S::enableQueryResponseCaching, WhenGiven, MapService},
    {"sharedTemplateEditingEnabled", &S::sharedTemplateEditingEnabled, AsGiven},
    {"includeLastModifiedHeader", ReadLastModified, Never, MapService},
    {"layerCache", ReadCachedLayers, Never, MapService},
    {"filterDifferencesByRelationships", &S::filterDifferencesByRelationships, WhenGiven},
    {"enableDurableUrl", &S::enableDurableUrl, WhenGiven},
    {"applyScaleToFloatingPointFieldsInJSONServiceEdits", &S::applyScaleToFloatingPointFieldsInJSONServiceEdits,
     WhenGiven},
    {"useEstimateForExceedsLimit", &S::useEstimateForExceedsLimit, WhenGiven, MapService},
    {"exposeNetworkDataset", &S::exposeNetworkDataset},
    {"leaveOutRefusedTopologies", &S::leaveOutRefusedTopologies},
};

void ReadFlag(const Reading& reading, Flag member, Report report) {
  bool& value = reading.settings.*member;
  if (reading.text) value = Says(reading.text, "true");
  if (report == Always || (report == WhenGiven && reading.text) || (report == WhenTrue && value)) {
    LogDetail(kMethod, "%s = %s.", reading.key, BoolText(value));
  } else if (reading.text && (report == AsGiven || report == AsGivenOrAbsent)) {
    LogDetail(kMethod, "%s = %s.", reading.key, *reading.text);
  } else if (report == AsGivenOrAbsent) {
    LogDetail(kMethod, "%s is not present.", reading.key);
  }
}

}  // namespace

HRESULT ReadProperties(GraphicOrvane& service, IPropertySet* properties) {
  for (const Setting& setting : kSettings) {
    const Reading reading = {service, service.settings, properties, setting.key,
                             setting.source == Service ? SettingText(properties, setting.key)
                                                       : SettingText(service.map.server, setting.key)};
    if (const Flag* flag = std::get_if<Flag>(&setting.target)) {
      ReadFlag(reading, *flag, setting.report);
    } else {
      RETURN_IF_FAILED(std::get<Reader>(setting.target)(reading));
    }
  }
  return S_OK;
}

HRESULT ReadTimeFields(GraphicOrvane& service, IPropertySet* properties) {
  constexpr char kTimeMethod[] = "GraphicOrvane::ReadTimeFields";
  const auto text = [&](const char* key) {
    return properties ? SettingText(properties, key) : SettingText(service.map.server, key);
  };
  const std::optional<String> zone = text("dateFieldsTimezoneID");
  if (!zone) {
    LogTrace(kTimeMethod, "No time zone is specified for Date Fields. Default timezone for date field is UTC.");
    return S_OK;
  }
  ComPtr<ITimeReference> reference;
  if (Failed(CreateTimeReference(*zone, reference.Out()))) {
    LogMessage(kLogFailure, kTimeMethod, LogCode::TimeZoneNotCreated, Msg::TimeZoneNotCreated, *zone);
    return Refuse(E_FAIL, Message(Msg::TimeZoneNotCreated, *zone));
  }
  const bool respects = Says(text("dateFieldsRespectsDayLightSavingTime"), "true");
  RETURN_IF_FAILED(reference->PutRespectsDaylightSavingTime(respects));
  RETURN_IF_FAILED(reference->PutRespectsDynamicAdjustmentRules(false));
  LogMessage(kLogSummary, kTimeMethod, LogCode::DateFieldsTimeZone, Msg::DateFieldsTimeZone, *zone, BoolText(respects));
  service.time.dateFieldsTimeReference = reference;
  service.time.hasDateFieldsTimeZone = true;
  return S_OK;
}

VersionCreationRule StringToVersionCreationRule(std::string_view text) {
  const int32_t code = CodeOfNoCase(versionCreationRules, text).value_or(-1);
  return code < 0 ? VersionCreationRule::Unknown : VersionCreationRule{code};
}

std::string_view VersionCreationRuleToString(VersionCreationRule rule) {
  return TextOf(versionCreationRules, static_cast<int32_t>(rule));
}

VersionCreationRule GetSyncVersionCreationRule(const GraphicOrvane& service) {
  constexpr char kRuleMethod[] = "SyncVersionCreationRuleHelper::GetSyncVersionCreationRule";
  const bool isBranched = service.data.hasBranchVersionedData;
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
