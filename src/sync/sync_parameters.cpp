/*
 * Turns the JSON of a createReplica, synchronizeReplica or extractChanges request into one
 * ZRNSyncRESTParameters. ReadParameters finds the request document, runs the operation's table of
 * keys and readers over it, and then settles the values that depend on several keys at once. The
 * readers share that struct, and some look at what another has stored, so the order of keys in the
 * tables matters. A refusal with words of its own goes through Fault, which leaves the text in the
 * struct and throws.
 */
#include "sync/sync_parameters.h"

#include <algorithm>
#include <utility>

#include "base/markup.h"
#include "com/stream.h"
#include "geometry/encoding.h"
#include "json/in_place.h"
#include "module/messages.h"
#include "sync/keys.h"

namespace orvane {
namespace {

using namespace replica_keys;
using P = ZRNSyncRESTParameters;

constexpr char kRequestUploadId[] = "requestUploadId", kEditsUploadFormat[] = "editsUploadFormat";
constexpr char kRefReplicaId[] = "refReplicaId";
constexpr char kRefReplicaServerGen[] = "refReplicaServerGen";

// The text is stored before the throw, so a caller that catches the error can still read it from
// the parameters.
[[noreturn]] void Fault(P& p, String text) {
  p.errorText = std::move(text);
  Fail(RefuseRequest(E_FAIL, p.errorText));
}

// One reader for several generation members; the template argument says which is filled. An absent
// key is no fault and leaves the member at its default of -1.
template <auto member>
bool Generation(P& p, std::string_view key) {
  String fault = ReadGenerationNumber(p.input, key, &(p.*member));
  if (!fault.empty()) Fault(p, std::move(fault));
  return true;
}

bool ReadReplicaName(P& p, std::string_view key) {
  String name;
  const bool isRead = Take(p.input, key, &name);
  // An empty name counts as not given, so the default prefix stays in replicaName.
  p.replicaNameGiven = !name.empty();
  if (p.replicaNameGiven) p.replicaName = std::move(name);
  return isRead;
}

bool ReadReplicaId(P& p, std::string_view key) {
  const bool isRead = Take(p.input, key, &p.replicaID);
  // Text that was read but is no GUID is refused here, before SettleDirection looks the replica up
  // by it.
  if (isRead && !GuidOf(p.replicaID)) Fault(p, Message(Msg::InvalidGuid, p.replicaID));
  return isRead;
}

bool ReadSyncModel(P& p, std::string_view key) {
  const bool isRead = Code<&P::syncModel, syncModels, Case::Ignored>(p, key);
  // An absent key keeps PerReplica, while a value that is given but not recognised selects
  // PerLayer. The result is still false then, which is why the table marks this key as Lenient.
  if (!isRead && IsGiven(p.input, key)) p.syncModel = SyncModel::PerLayer;
  return isRead;
}

bool ReadDataFormat(P& p, std::string_view key) {
  Code<&P::dataFormat, syncDataFormats, Case::Ignored>(p, key);
  // SqLite and JSON go with every sync model; the other formats pass with SyncModel::None alone.
  // FileGdb with PerReplica is refused, for example. This needs syncModel to have been read
  // already.
  const bool synchronises = p.dataFormat == SyncDataFormat::SqLite || p.dataFormat == SyncDataFormat::JSON;
  if (synchronises || p.syncModel == SyncModel::None) return true;
  // The message quotes the words of the request and not the settled values, so a syncModel that
  // was left out shows as empty text.
  const auto sent = [&](std::string_view name) { return Member<String>(p.input, name).value_or(""); };
  Fault(p, Format(" dataFormat: %s is not valid for syncModel: %s.", sent(key), sent(kSyncModel)));
}

bool ReadSyncDirection(P& p, std::string_view key) {
  const bool isRead = Code<&P::syncDirection, syncDirections, Case::Ignored>(p, key);
  // Snapshot is a word that the vocabulary knows but these operations refuse. The default is
  // Bidirectional, so the value here has come from the request.
  if (p.syncDirection == SyncDirection::Snapshot)
    Fault(p, Format("Direction %s is not supported", *Member<String>(p.input, key)));
  return isRead;
}

bool ReadEditsUploadId(P& p, std::string_view key) {
  String format;
  // The format is read here because it has a meaning only together with an upload id. Without an
  // id, editsUploadIsGeodatabase stays false whatever the format says.
  Take(p.input, kEditsUploadFormat, &format);
  const bool isRead = Take(p.input, key, &p.editsUploadId);
  // An empty edits array may stand beside an upload id; one with elements may not. The check
  // relies on edits having been read before this key.
  if (!p.editsUploadId.empty() && p.edits && p.edits->Count() > 0)
    Fault(p, "edits and editsUploadId cannot be given together");
  p.editsUploadIsGeodatabase = !p.editsUploadId.empty() && EqualNoCase(format, c_SqLite);
  return isRead;
}

[[noreturn]] void OptionsFault(P& p, std::string_view detail = {}) {
  Fault(p, Format("replicaOptions are unreadable.%s", detail));
}

// An absent option leaves the value at its default. Only one that is given and cannot be read ends
// the request.
void TakeOption(P& p, IJSONObject* options, std::string_view key, auto* value) {
  if (!TakeIfGiven(options, key, value)) OptionsFault(p, Format("%s is unreadable.", key));
}

// Null for none, which false says too.
ComPtr<IJSONObject> TakeRegistration(P& p, IJSONObject* options, std::string_view key) {
  ComPtr<IJSONObject> registration;
  // Only a literal false skips the read. For an absent member or an object the bool is empty,
  // which also differs from false, so TakeOption decides: absent gives null, and an object is
  // taken.
  if (Member<bool>(options, key) != false) TakeOption(p, options, key, &registration);
  return registration;
}

void ReadReferenceGenerations(P& p, IJSONObject* options) {
  constexpr char kRefLayerServerGens[] = "refLayerServerGens";
  ComPtr<IJSONArray> list;
  TakeOption(p, options, kRefLayerServerGens, &list);
  if (!list) return;
  // Set as soon as there is a list, so an empty array gives an empty vector and differs from a
  // list that was not sent.
  p.refLayerServerGens.emplace();
  for (int32_t i = 0; i < list->Count(); ++i) {
    ComPtr<IJSONObject> entry;
    LayerGenerations& layer = p.refLayerServerGens->emplace_back();
    // The id is required and must not be negative; the two generations may be missing. An entry
    // with id 2 and a serverGen of 15 alone keeps serverSibGen at -1.
    const bool isRead = list->Get(i, &entry) && Take(entry, c_id, &layer.id) && layer.id >= 0 &&
                        TakeIfGiven(entry, kServerGen, &layer.serverGen) &&
                        TakeIfGiven(entry, kServerSibGen, &layer.serverSibGen);
    if (!isRead) OptionsFault(p, Format("%s is unreadable.", kRefLayerServerGens));
  }
}

// Tells whether the id was there as text, even if empty. ReadRegisterExistingData uses this to
// tell a missing id from an empty one, and ReadRegisterForServer ignores it because the id is
// optional there.
bool ReadReferenceId(P& p, IJSONObject* options) {
  const std::optional<String> id = Member<String>(options, kRefReplicaId);
  if (id && !IsSafeText(*id)) OptionsFault(p);
  p.refReplicaId = id.value_or("");
  return id.has_value();
}

void ReadRegisterExistingData(P& p, IJSONObject* options) {
  if (!ReadReferenceId(p, options)) OptionsFault(p, "refReplicaId is missing in registerExistingData.");
  if (p.refReplicaId.empty()) OptionsFault(p, "refReplicaId is empty in registerExistingData.");
  p.registerExistingData = true;
  // One generation for the whole replica takes precedence over those of the layers. When both are
  // sent, the list of layers is not read and refLayerServerGens stays unset.
  if (!IsGiven(options, kRefReplicaServerGen)) ReadReferenceGenerations(p, options);
  const String fault = ReadGenerationNumber(options, kRefReplicaServerGen, &p.refReplicaServerGen);
  if (!fault.empty()) OptionsFault(p, fault);
}

// Unlike registerExistingData, this takes the generations of the replica and of its layers side by
// side, and none of them is required.
void ReadRegisterForServer(P& p, IJSONObject* options) {
  p.registerReplicaForServer = true;
  ReadReferenceId(p, options);
  TakeOption(p, options, kRefReplicaServerGen, &p.refReplicaServerGen);
  TakeOption(p, options, "refReplicaServerSibGen", &p.refReplicaServerSibGen);
  ReadReferenceGenerations(p, options);
}

// Compares options with each other, so it has to run after all of them have been read.
void CheckRegistration(P& p) {
  if (p.registerExistingData && p.registerReplicaForServer)
    OptionsFault(p, "Both registerExistingData and registerReplicaForServer cannot be done together.");
  if (p.registerExistingData && p.syncDataOptions > 0)
    OptionsFault(p, "Cannot set syncDataOptions with registerExistingData.");
  // These bits cannot go with registerReplicaForServer. One of them is enough for a refusal:
  // UtilityNetwork alone fails, and so does UtilityNetwork combined with bits outside this mask.
  constexpr uint64_t kOfControllers = SyncDataOptions::UtilityNetworkSubset | SyncDataOptions::UtilityNetwork |
                                      SyncDataOptions::UtilityNetworkSystemTables |
                                      SyncDataOptions::ParcelFabricAndTopology;
  const SyncDataOptions asked(static_cast<uint64_t>(p.syncDataOptions));
  if (p.registerReplicaForServer && (asked.Bits() & kOfControllers) != 0)
    OptionsFault(p, Format("Cannot use registerReplicaForServer with %s", asked.ToText()));
}

// A parameter of its own, or one of the options.
constexpr char kExportFieldDomainDescription[] = "exportFieldDomainDescription";

bool ReadReplicaOptions(P& p, std::string_view key) {
  const auto options = ObjectIn(p.input, key);
  // Something given that is no object is refused, while an absent key just returns false and
  // leaves the defaults.
  if (!options && IsGiven(p.input, key)) OptionsFault(p);
  if (!options) return false;
  if (const auto existing = TakeRegistration(p, options, "registerExistingData")) ReadRegisterExistingData(p, existing);
  if (const auto forServer = TakeRegistration(p, options, "registerReplicaForServer"))
    ReadRegisterForServer(p, forServer);
  TakeOption(p, options, "syncDataOptions", &p.syncDataOptions);
  // A negative number becomes 0. Otherwise -1, turned into an unsigned value in CheckRegistration,
  // would have every bit set and match the mask there.
  p.syncDataOptions = std::max<int64_t>(p.syncDataOptions, 0);
  TakeOption(p, options, "returnDurableUrl", &p.returnDurableUrl);
  TakeOption(p, options, kExportFieldDomainDescription, &p.exportFieldDomainDescription);
  // Only "s", in either case, asks for seconds; an absent or different format leaves this false.
  p.exportDatesInSeconds = EqualNoCase(Member<String>(options, "exportDateTimeFormat").value_or(""), "s");
  CheckRegistration(p);
  return true;
}

// Fills layerQueries and layerQueryFields under the same layer names. It stops at the first query
// that it cannot accept, and the entries of the layers before it remain.
bool ReadLayerQueries(P& p, std::string_view key) {
  const auto queries = ObjectIn(p.input, key);
  if (!queries) return false;
  for (const auto& [layer, node] : queries->Members()) {
    // A layer that is named without a value has no query and is passed over.
    if (!IsGiven(queries, layer)) continue;
    // A layer's query is found by the id as we would write it.
    if (std::to_string(ParseInteger(layer).value_or(-1)) != layer) return false;
    const auto query = Member<ComPtr<IJSONObject>>(queries, layer);
    // Passed over, it would let in the rows that the client wants left out.
    String text;
    bool flag = false;
    // The values read into text and flag are thrown away. The reads only prove that the members
    // have the right form, since the query is kept below as JSON.
    if (!query || !TakeSqlIfGiven(*query, "where", &text) || !TakeIfGiven(*query, "queryOption", &text) ||
        !TakeIfGiven(*query, "useGeometry", &flag) || !TakeIfGiven(*query, "includeRelated", &flag)) {
      return false;
    }
    p.layerQueries.emplace(layer, *query);
    std::vector<String> fields;
    // Passed over, it would have all fields handed out.
    if (!TakeIfGiven(*query, c_fields, &fields)) return false;
    // No list, an empty one, or one with "*" anywhere in it means all fields, and the layer then
    // has no entry in layerQueryFields. A list of "NAME" and "*" thus restricts nothing.
    const bool areAll = fields.empty() || std::ranges::count(fields, "*") > 0;
    if (!areAll) p.layerQueryFields[layer].insert(fields.begin(), fields.end());
  }
  return true;
}

// Those that are read apart from the others: before them, along with another, or where the operation needs them.
bool ReadElsewhere(P&, std::string_view) { return true; }

// These lists nest as the JSON does: generations stand within a registration, and a registration
// within the options.
constexpr ParameterName kGenerationNames[] = {{c_id}, {kServerGen}, {kServerSibGen}};
constexpr ParameterName kRegistrationNames[] = {
    {kRefReplicaId}, {kRefReplicaServerGen}, {"refReplicaServerSibGen"}, {"refLayerServerGens", kGenerationNames}};
constexpr ParameterName kOptionNames[] = {{"registerExistingData", kRegistrationNames},
                                          {"registerReplicaForServer", kRegistrationNames},
                                          {"syncDataOptions"},
                                          {"returnDurableUrl"},
                                          {kExportFieldDomainDescription},
                                          {"exportDateTimeFormat"}};
constexpr ParameterName kLayerQueryNames[] = {
    {"where"}, {"queryOption"}, {"useGeometry"}, {"includeRelated"}, {c_fields}};
// The members are named by layer id, which differs from request to request, so kAnyName takes the
// place of a fixed name.
constexpr ParameterName kLayerQueriesNames[] = {{kAnyName, kLayerQueryNames}};
constexpr ParameterName kSyncLayerNames[] = {{c_id}, {kSyncDirection}, {kServerGen}, {kServerSibGen}};

// Joined in front of the keys of each operation. Keep syncModel ahead of dataFormat, because
// ReadDataFormat judges the format by the model.
constexpr ParameterKey<P> kCommonKeys[] = {
    {kRequestUploadId, ReadElsewhere},
    {c_transportType, Code<&P::transportType, transportTypes, Case::Ignored, E_INVALIDARG>},
    {c_async, Plain<&P::async>},
    {"timeReferenceUnknownClient", Plain<&P::timeReferenceUnknownClient>},
    {"returnAttachmentsDataByUrl", Plain<&P::returnAttachmentsDataByUrl>},
    // Any other word has a meaning too.
    {kSyncModel, ReadSyncModel, Need::Lenient},
    {"dataFormat", ReadDataFormat, Need::Lenient},
};

constexpr ParameterKey<P> kReplicaKeys[] = {
    {kReplicaName, ReadReplicaName},
    {c_layers, Plain<&P::layers>},
    {"layerQueries", ReadLayerQueries, Need::Exact, kLayerQueriesNames},
    {c_geometryType, Plain<&P::geometryType>},
    {c_geometry, ReadElsewhere, Need::Exact, kShapeNames},
    {"inSR", ReadElsewhere, Need::Exact, kReferenceNames},
    {"replicaSR", ReadElsewhere, Need::Exact, kReferenceNames},
    {"datumTransformations", Plain<&P::datumTransformations>, Need::Exact, kTransformationNames},
    {c_gdbVersion, Plain<&P::gdbVersion>},
    {kTargetType, Code<&P::targetType, replicaTargetTypes, Case::Ignored>},
    {kSyncDirection, ReadSyncDirection},
    {kReturnAttachments, Plain<&P::returnAttachments>},
    {kAttachmentsSyncDirection, Code<&P::attachmentsSyncDirection, attachmentsSyncDirections, Case::Ignored>},
    {"replicaOptions", ReadReplicaOptions, Need::Exact, kOptionNames},
    {kExportFieldDomainDescription, Plain<&P::exportFieldDomainDescription>},
};
constexpr auto kAllReplicaKeys = Joined(kCommonKeys, kReplicaKeys);

// Keep edits ahead of editsUploadId, whose reader checks that the two are not both in use. That
// reader also takes editsUploadFormat, so the format's own entry does nothing.
constexpr ParameterKey<P> kSyncKeys[] = {
    {kReplicaId, ReadReplicaId},
    {kReplicaServerGen, Generation<&P::replicaServerGen>},
    {kReplicaServerSibGen, Generation<&P::replicaServerSibGen>},
    {c_gdbVersion, Plain<&P::gdbVersion>},
    {"syncLayers", Plain<&P::syncLayers>, Need::Exact, kSyncLayerNames},
    {kTargetType, Code<&P::targetType, replicaTargetTypes, Case::Ignored>},
    {kSyncDirection, ReadSyncDirection},
    {kEdits, Plain<&P::edits>},
    {"editsUploadId", ReadEditsUploadId},
    {kEditsUploadFormat, ReadElsewhere, Need::Lenient},
    {"returnIdsForAdds", Plain<&P::returnIdsForAdds>},
    {"rollbackOnFailure", Plain<&P::rollbackOnFailure>},
    {"reconcileBranchVersion", Plain<&P::reconcileBranchVersion>},
};
constexpr auto kAllSyncKeys = Joined(kCommonKeys, kSyncKeys);

// There is no targetType among these keys or the common ones, so it keeps its default of Client.
constexpr ParameterKey<P> kChangesKeys[] = {
    {c_layers, Plain<&P::layers>},
    {"layerQueries", ReadLayerQueries},
    {kLayerServerGens, Plain<&P::layerServerGens>},
    {"serverGens", Numbers<&P::serverGens>},
    {c_gdbVersion, Plain<&P::gdbVersion>},
    {c_outSR, Plain<&P::outSR>},
    {"returnIdsOnly", Plain<&P::returnIdsOnly>},
    {"returnExtentOnly", Plain<&P::returnExtentOnly>},
    {"returnInserts", Plain<&P::returnInserts>},
    {"returnUpdates", Plain<&P::returnUpdates>},
    {"returnDeletes", Plain<&P::returnDeletes>},
    {"returnDeletedFeatures", Plain<&P::returnDeletedFeatures>},
    {"returnHasGeometryUpdates", Plain<&P::returnHasGeometryUpdates>},
    {"fieldsToCompare", Plain<&P::fieldsToCompare>},
    {kReturnAttachments, Plain<&P::returnAttachments>},
    kOtherKey<P>,
};
constexpr auto kAllChangesKeys = Joined(kCommonKeys, kChangesKeys);

// Answers with the sent document, or with the uploaded one if an upload id is given. The upload
// then replaces the request as a whole: other members sent beside the id are not merged in, and an
// upload id inside the uploaded document is not followed.
ComPtr<IJSONObject> ReadRequest(std::string_view operationInput) {
  const ComPtr<IJSONObject> request = ParseJSONInPlace(operationInput);
  String uploadId;
  TakeOrRefuse(request, kRequestUploadId, &uploadId);
  return uploadId.empty() ? request : OpenUploadedJson(uploadId);
}

// A direction in the request wins. Otherwise the target gives a default, Download for a server and
// Bidirectional for a client, and a replica that is found by its id replaces this with its own
// direction unless it is traditional. It needs targetType and replicaID, so it runs after the
// table.
void SettleDirection(P& p, IWorkspace* workspace) {
  if (IsGiven(p.input, kSyncDirection)) return;
  p.syncDirection = p.targetType == SyncTarget::Server ? SyncDirection::Download : SyncDirection::Bidirectional;
  if (!workspace || p.replicaID.empty()) return;
  Replica replica;
  ThrowIfFailed(FindReplica(workspace, p.replicaID, &replica));
  if (!replica.isTraditional) p.syncDirection = replica.direction;
}

void SettleAttachments(P& p) {
  using enum AttachmentsSyncDirection;
  if (IsGeodatabase(p.dataFormat) || p.editsUploadIsGeodatabase) p.returnAttachmentsDataByUrl = false;
  // Only the table of createReplica reads attachmentsSyncDirection. Where it is unset it follows
  // returnAttachments, and a value derived in this way passes the check below.
  if (p.attachmentsSyncDirection == Unset) p.attachmentsSyncDirection = p.returnAttachments ? Bidirectional : None;
  // Refuses None when attachments are returned and Bidirectional when they are not. Any other
  // direction passes with either value of returnAttachments.
  if (p.attachmentsSyncDirection == (p.returnAttachments ? None : Bidirectional)) {
    Fault(p, "Unsupported combination of returnAttachments and attachmentsSyncDirection values");
  }
}

}  // namespace

// With constinit the tables are built at compile time, so code that runs during static
// initialisation elsewhere can already use them.
constinit const ParameterTable<ZRNSyncRESTParameters> kCreateReplicaParameters = TableOf<kAllReplicaKeys>,
                                                      kSynchronizeParameters = TableOf<kAllSyncKeys>,
                                                      kExtractChangesParameters = TableOf<kAllChangesKeys>;

String ReadGenerationNumber(IJSONObject* input, std::string_view key, Moment* generation) {
  if (!IsGiven(input, key)) return {};
  if (!Take(input, key, generation)) return Format("%s is unreadable.", key);
  // Zero is valid and -1 is not. A negative number has already been stored by now, so the value
  // counts only when the returned text is empty.
  return *generation < 0 ? Format("%s is invalid.", key) : String();
}

// The enumerator's number is the code that is looked up, so the numbers in SyncDataFormat must
// stay those of syncDataFormats. The RestText functions depend on their enums in the same way.
std::string_view DataFormatToString(SyncDataFormat format) {
  return TextOf(syncDataFormats, static_cast<int32_t>(format));
}

bool IsGeodatabase(SyncDataFormat format) {
  return format == SyncDataFormat::FileGdb || format == SyncDataFormat::SqLite;
}

// KML belongs neither here nor to IsGeodatabase, so the one being false does not make the other
// true.
bool IsJSON(SyncDataFormat format) {
  return format == SyncDataFormat::JSON || format == SyncDataFormat::FeatureCollection;
}

std::string_view RestText(SyncDirection direction) { return TextOf(syncDirections, static_cast<int32_t>(direction)); }
std::string_view RestText(SyncTarget target) { return TextOf(replicaTargetTypes, static_cast<int32_t>(target)); }
std::string_view RestText(SyncModel model) { return TextOf(syncModels, static_cast<int32_t>(model)); }
std::string_view RestText(TransportType transport) { return TextOf(transportTypes, static_cast<int32_t>(transport)); }

void ZRNSyncRESTParameters::ReadParameters(const ParameterTable<ZRNSyncRESTParameters>& keys,
                                           std::string_view operationInput, IWorkspace* workspace) {
  // The table has to run first: both steps after it work on the members that it fills.
  keys.Read(ReadRequest(operationInput), this);
  SettleDirection(*this, workspace);
  SettleAttachments(*this);
}

void ZRNSyncRESTParameters::FetchUploadedEdits() {
  if (editsUploadId.empty()) return;
  editsUpload = FetchUploadOrUrl(editsUploadId, editsUploadIsGeodatabase ? "geodatabase" : "json");
  // A geodatabase stays a file in editsUpload and edits is left as it was. JSON must hold an
  // array, which replaces edits; ReadEditsUploadId has made sure that no elements sent in the
  // request are lost by this.
  if (editsUploadIsGeodatabase) return;
  const ComPtr<IStream> file = OpenFile(editsUpload.localPath);
  edits = ReadJSON<IJSONArray>(file);
}

}  // namespace orvane
