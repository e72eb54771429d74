/*
 * Checks how the settings of a service turn into its behaviour: which texts are understood, which
 * stop the start, which merely leave a line in the log, and what reaches the layers. A test starts
 * a service over the tables of its fixture, or over data of its own, and then reads the result,
 * the log, the layers or an answer. BareService takes the service's properties and, after them,
 * those of the map; TestService takes a whole set of options, including a map as JSON, and can be
 * asked like a client would.
 */
#include "module/results.h"
#include "service/fixtures.h"

namespace orvane::test {
namespace {

// GoogleTest builds a new fixture for each test, so tables and rows are never shared between
// tests. Without a map of its own, a test finds Roads as layer 0 and Wells as layer 1.
class SettingsTest : public ::testing::Test {
 protected:
  SettingsTest() {
    // The two tables differ on purpose: Roads carries Z values and tracks its editors, Wells does
    // neither. The tests of Z defaults and of ownership depend on this difference.
    town.Create(
        Class("Roads").Shapes(GeometryType::Polyline, kTestReference, true).Text("NAME").Text("NOTE").Tracked());
    town.Create(Class("Wells").Points().Text("NOTE"));
  }

  TestGeodatabase town;
};

TEST_F(SettingsTest, OnlyATextCountsAndOnlyTrueIsTrue) {
  // The first list holds the service's properties, the second those of the map. "TRUE" shows that
  // case does not matter, while "yes" does not count as true.
  const BareService service(town,
                            {{"exifInfoEnabled", "TRUE"},
                             {"allowTrueCurvesUpdates", "yes"},
                             {"allowMultiColumnRenderer", "yes"},
                             {"enableDurableUrl", ""},
                             {"allowGeometryUpdates", "no"},
                             {"useEstimateForExceedsLimit", "false"}},
                            {{"isUsedForPackaging", "true"}, {"enableQueryResponseCaching", "no"}});
  ASSERT_OK(service.result);
  const ServiceSettings& settings = service->settings;
  EXPECT_TRUE(settings.exifInfoEnabled);
  EXPECT_FALSE(settings.allowTrueCurvesUpdates);
  EXPECT_FALSE(settings.allowMultiColumnRenderer);
  EXPECT_TRUE(settings.enableDurableUrl);
  // "no" is not read as false, so the setting keeps its default, which is true.
  EXPECT_TRUE(settings.allowGeometryUpdates);
  // Each key has one source.
  EXPECT_TRUE(settings.useEstimateForExceedsLimit);
  EXPECT_FALSE(settings.isUsedForPackaging);
  EXPECT_FALSE(settings.enableQueryResponseCaching);
  EXPECT_FALSE(settings.includeLastModifiedHeader);
}

TEST_F(SettingsTest, BadValuesStopTheStartWithTheirReasonInTheLog) {
  // `error` is what the caller is told and `logged` is what the log must hold. For the first three
  // cases the caller gets a general sentence and the log alone names the bad value or key; for
  // shared templates both texts are the same.
  const struct {
    Settings properties, ofMap;
    HRESULT result;
    const char *error, *logged;
  } cases[] = {
      {{{"invalidLayerSyncDirectionPolicy", "never"}},
       {},
       E_SYNC_DIRECTION_POLICY,
       "Error while reading service properties.",
       "never is not a supported value for invalidLayerSyncDirectionPolicy."},
      {{{"dateFieldsTimezoneID", "Mars/Olympus"}},
       {},
       E_FAIL,
       "Error while reading service properties.",
       "Failed to create time zone info from time zone id: Mars/Olympus."},
      {{},
       {{"layerCache", "{}"}},
       E_ABORT,
       "Error while reading service properties.",
       "Exception while reading layerCache property."},
      {{{"sharedTemplateEditingEnabled", "true"}},
       {},
       E_ABORT,
       "Shared templates are not supported on the service.",
       "Shared templates are not supported on the service."},
  };
  for (const auto& [properties, ofMap, result, error, logged] : cases) {
    const BareService service(town, properties, ofMap);
    EXPECT_EQ(service.result, result) << logged;
    EXPECT_EQ(service.error, error);
    EXPECT_THAT(service.log.Texts(1), Contains(logged));
  }
  // Capitals are accepted here, whereas the unknown word 'never' above ends the start.
  EXPECT_EQ(BareService(town, {{"invalidLayerSyncDirectionPolicy", "FAILSYNCOPERATION"}})
                ->settings.invalidLayerSyncDirectionPolicy,
            InvalidSyncDirectionPolicy::Fail);
}

TEST_F(SettingsTest, NamesThatNobodyKnowsAndUnclearRightsStopTheStart) {
  // Each expected reason names the place of the mistake as well as the word: the extension's
  // properties, the service's own, the capabilities, or a sibling extension. The first key lacks
  // one 's' in 'Access', so a slip in the name of a right is reported instead of being ignored.
  // Unlike the settings that fall back to a default, a right with the value 'ja' is an error.
  const std::pair<ServiceOptions, const char*> cases[] = {
      {{.properties = {{"enableOwnershipBasedAccesControl", "true"}}},
       "extensions.Orvane.properties has the unknown member 'enableOwnershipBasedAccesControl'."},
      {{.properties = {{"enableOwnershipBasedAccessControl", "ja"}}},
       "The property enableOwnershipBasedAccessControl must be true or false, not 'ja'."},
      {{.mapProperties = {{"layersCache", "[]"}}},
       "the service's own properties has the unknown member 'layersCache'."},
      {{.capabilities = "Query,Updates"}, "extensions.Orvane.capabilities has the unknown word 'Updates'."},
      {{.siblings = {{kValidationServer.type, kValidationServer.classId, "evaluates"}}},
       "extensions.ValidationServer.capabilities has the unknown word 'evaluates'."},
  };
  for (const auto& [options, reason] : cases) {
    EXPECT_THAT(TestService(town, options).log.Texts(1), Contains(HasSubstr(reason))) << reason;
  }
}

TEST_F(SettingsTest, WhatCannotBeReadIsTold) {
  // The second text is what the unreadable 'yes' counts as, so it pins the default of each key.
  const std::pair<const char*, const char*> cases[] = {
      {"allowGeometryUpdates", "true"},
      {"xssInputRule", "rejectInvalid"},
      {"syncVersionCreationRule", "versionPerDownloadedMap"},
  };
  for (const auto& [key, meaning] : cases) {
    EXPECT_THAT(
        BareService(town, {{key, "yes"}}).log.Texts(2),
        Contains(Format("The property %s has the value 'yes', which cannot be read and counts as %s.", key, meaning)));
  }
  // Three flaws in one start: a Z value that is no number, the layer 'Rods' where the table is
  // Roads, and ownership rules although Wells tracks no editors.
  const BareService bare(town, {{"enableZDefaults", "true"},
                                {"zDefaultValue", "high"},
                                {"xssTrustedFields", R"({"Rods": "note"})"},
                                {"enableOwnershipBasedAccessControl", "true"}});
  for (const char* flaw : {"'high', which cannot be read", "names the layer 'Rods'", "track no editors: "})
    EXPECT_THAT(bare.log.Texts(2), Contains(HasSubstr(flaw)));
  // Wells has no column 'depth', its NOTE holds text and no dates, and a shape cannot be hidden,
  // so each of the three entries is flawed in its own way.
  const TestService service(town, {.map = R"({"layers": [{"id": 4, "name": "Wells", "source": "Wells",
      "definition": "depth > 3", "time": {"start": "NOTE"}, "fields": [{"name": "shape", "visible": false}]}]})"});
  for (const char* flaw : {"'definition' cannot be used", "'time' names the field 'NOTE'", "'fields' hides 'shape'"}) {
    EXPECT_THAT(service.log.Texts(2), Contains(HasSubstr(Format("Layer 4 (Wells): its %s", flaw))));
  }
}

TEST_F(SettingsTest, FieldsComeInTheOrderOfTheMapOrOfTheTable) {
  // The map lists NOTE before object_id, the reverse of the table, so the first field tells which
  // order was followed.
  for (const auto& [followsMap, first] : {std::pair{"true", "NOTE"}, {"false", "object_id"}}) {
    TestService service(town, {.map = R"({"layers": [{"id": 0, "source": "Wells",
                                         "fields": [{"name": "NOTE"}, {"name": "object_id"}]}]})",
                               .properties = {{"ensureTableColumnsOrderPreserved", followsMap}}});
    EXPECT_EQ(service.Ask("layers/0").At("fields/0/name"), first);
  }
}

TEST_F(SettingsTest, DescribeDataWithoutHistoryAsTheOwnerWants) {
  for (const char* isOffered : {"true", "false"}) {
    // Neither table has a history, so the answer has to follow the setting.
    const Settings settings = {{"allowDisconnectedEditingForNVDataWithoutChangeTracking", isOffered}};
    EXPECT_EQ(TestService(town, {.properties = settings}).Ask("").At("supportsDisconnectedEditing"), isOffered);
  }
}

TEST_F(SettingsTest, WithoutEffectAreToldInTheLog) {
  const BareService service(town,
                            {{"realm", "north"},
                             {"filterDifferencesByRelationships", "true"},
                             {"canUseTopologicalSortForRelationshipOrdering", "true"}},
                            {{"maxCacheAge", "60"}});
  // Contains compares whole texts here, so the space after "north." belongs to the expected line.
  for (const char* line : {"Realm is north. ", "filterDifferencesByRelationships = true.",
                           "canUseTopologicalSortForRelationshipOrdering = true.", "maxCacheAge = 60."})
    EXPECT_THAT(service.log.Texts(), Contains(line));
}

TEST_F(SettingsTest, ZDefaultReachesOnlyLayersWithZAndIsNeverNaN) {
  // "NaN" and "high" both end as 0. A NaN that got through would fail the comparison, as it equals
  // nothing.
  for (const auto& [text, value] : {std::pair{"12.5", 12.5}, {"NaN", 0}, {"high", 0}}) {
    const BareService service(town, {{"enableZDefaults", "true"}, {"zDefaultValue", text}});
    ASSERT_OK(service.result);
    EXPECT_EQ(service->layers.GetLayer(0)->settings.zDefault, value) << text;
    // Wells has no Z, hence no default at all, which differs from a default of 0.
    EXPECT_EQ(service->layers.GetLayer(1)->settings.zDefault, std::nullopt);
  }
  // The value alone does nothing without enableZDefaults.
  EXPECT_EQ(BareService(town, {{"zDefaultValue", "12.5"}})->layers.GetLayer(0)->settings.zDefault, std::nullopt);
}

TEST_F(SettingsTest, OwnershipForbidsEditsByOthersAndTellsTheMapServiceAboutQueries) {
  // The key starts with a capital here and is still found. With only deletion allowed by a
  // setting, others may also query but not update, which shows the defaults of the two rights left
  // out.
  const BareService readable(town, {{"EnableOwnershipBasedAccessControl", "true"}, {"allowOthersToDelete", "true"}});
  const OwnershipAccess& access = readable->layers.GetLayer(0)->tracking.ownershipBasedAccessControl;
  EXPECT_TRUE(access.enabled && access.othersMayQuery && access.othersMayDelete && !access.othersMayUpdate);
  EXPECT_TRUE(readable.mapServer->Ownership().othersMayQuery);

  const BareService hidden(town, {{"enableOwnershipBasedAccessControl", "true"}, {"allowOthersToQuery", "false"}});
  EXPECT_FALSE(hidden->layers.GetLayer(0)->tracking.ownershipBasedAccessControl.othersMayQuery);
  EXPECT_FALSE(hidden.mapServer->Ownership().othersMayQuery);

  // A single right does not switch ownership control on.
  EXPECT_FALSE(BareService(town, {{"allowOthersToQuery", "false"}}).mapServer->Ownership().enabled);
}

TEST_F(SettingsTest, MarkupIsTrustedOnlyWhereTheSettingsSaySo) {
  // The setting says "note" and the layer reports NOTE, so names match regardless of case and the
  // table's spelling is kept.
  const BareService service(town, {{"xssTrustedFields", R"({"Roads": "note"})"}, {"xssInputRule", "sanitizeInvalid"}});
  EXPECT_THAT(service->layers.GetLayer(0)->protection.trustedFields, ElementsAre("NOTE"));
  EXPECT_THAT(service->layers.GetLayer(1)->protection.trustedFields, IsEmpty());
  EXPECT_FALSE(service->layers.GetLayer(1)->protection.xssRejectInvalidInput);

  // Neither value can be read, and the outcome is the strict one: no field is exempt and bad input
  // is rejected. "False" below is understood and exempts all fields.
  const BareService malformed(town, {{"xssTrustedFields", "*"}, {"xssPreventionEnabled", "no"}});
  const LayerProtection& protection = malformed->layers.GetLayer(0)->protection;
  EXPECT_TRUE(protection.trustedFields.empty() && !protection.allFieldsTrusted && protection.xssRejectInvalidInput);

  EXPECT_TRUE(BareService(town, {{"xssPreventionEnabled", "False"}})->layers.GetLayer(1)->protection.allFieldsTrusted);
}

TEST(VersionRuleTest, FollowsTheDataAndFallsBackToItsDefault) {
  using enum VersionCreationRule;
  const struct {
    Registration registration;
    const char* text;
    VersionCreationRule rule;
  } cases[] = {
      {Registration::BranchVersioned, "versionPerDownloadedMap", PerDownloadedMap},
      {Registration::BranchVersioned, "versionPerUser", None},
      {Registration::Versioned, "versionPerUser", PerUser},
      {Registration::Versioned, "none", PerDownloadedMap},
      {Registration::ArchivingOnly, "none", Undefined},
  };
  for (const auto& [registration, text, rule] : cases) {
    TestGeodatabase data;
    data.Create(Class("wells").Points().History(registration));
    const BareService service(data, {{"syncVersionCreationRule", text}, {"syncBranchVersionCreationRule", text}});
    EXPECT_EQ(GetSyncVersionCreationRule(*service.service), rule) << text;
  }
}

}  // namespace
}  // namespace orvane::test
