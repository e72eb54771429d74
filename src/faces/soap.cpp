/*
 * Answers SOAP messages from one table of operations. DispatchMessage checks the capability, finds
 * the row by the request's name, and has Run read the row's elements into a SoapCall before the
 * row's function calls the service and adds any result to the response. Failures travel as
 * exceptions through all of this, so the caller must catch them. SoapMessageNotes describes the
 * messages from the same table, which keeps the description in step with what is read.
 */
#include "faces/soap.h"

#include <algorithm>
#include <array>

#include "faces/com_edits.h"
#include "faces/com_values.h"
#include "faces/packages/package_changes.h"
#include "faces/packages/replication.h"
#include "faces/service_info.h"
#include "faces/soap_elements.h"
#include "rest/errors.h"
#include "service/graphic_orvane.h"
#include "service/operation_capabilities.h"
#include "xml/members.h"
#include "xml/namespaces.h"

namespace orvane {
namespace {

using A = SoapArguments;

// Each constant ties an XML name to a member of SoapArguments. Several names may fill one member:
// this one and "SourceLayerOrTableID" of QueryRelatedObjects both go to `layer`.
constexpr SoapElement kLayer = Element<&A::layer>("LayerOrTableID", Presence::Required);
constexpr SoapElement kVersion = Element<&A::version>("GdbVersion");
constexpr SoapElement kRollback = Element<&A::rollback>("RollbackOnFailure");
constexpr SoapElement kWhere = Element<&A::where>("DefinitionExpression");
constexpr SoapElement kOffset = Element<&A::offset>("MaximumAllowableOffset");
// The last argument is the XML type. When a required element comes empty, Read uses it to make a
// default object through ReadDefaults.
constexpr SoapElement kFilter = Element<&A::filter>("QueryFilter", Presence::Required, "QueryFilter");
constexpr SoapElement kOptions = Element<&A::options>("ServiceDataOptions", Presence::Required, "ServiceDataOptions");
constexpr SoapElement kObjects = Element<&A::objects>("DataObjects", Presence::Required, "DataObjects");
constexpr SoapElement kAttachments =
    Element<&A::attachments>("AttachmentDataArray", Presence::Required, "ArrayOfAttachmentData");
constexpr SoapElement kTables =
    Element<&A::tables>("LayerOrTableDescriptions", Presence::Required, "ArrayOfZRNTableDescription");
// Dispensable goes further than optional: when reading the element fails with an HResultError,
// Read drops the error and the operation runs on.
constexpr SoapElement kOutSR = Element<&A::outSR>("OutSR", Presence::Dispensable, "SpatialReference");
constexpr SoapElement kOutTR = Element<&A::outTR>("OutTR", Presence::Dispensable, "TimeReference");

constexpr SoapElement kTransport = Element<&A::transport>("TransportType", Presence::Required);
constexpr SoapElement kReplicaName = Element<&A::replicaName>("ReplicaName", Presence::Required);
constexpr SoapElement kExportOptions =
    Element<&A::exportOptions>("ExportOptions", Presence::Required, "GDSExportOptions");

// All id lists go to the same member whatever their XML name, so a row of the table can have only
// one of them.
constexpr SoapElement Ids(const char* name) { return Element<&A::ids>(name, Presence::Required, "ArrayOfInt"); }

// The arguments of one message with all that is needed to answer it. DispatchMessage fills it from
// a brace list, so the order of the members matters. It holds references and a view, and mustn't
// outlive the dispatch.
struct SoapCall : SoapArguments {
  GraphicOrvane& service;
  std::string_view capabilities;
  // -1 for a request in an unknown namespace.
  int32_t documentVersion;
  IXMLSerializeData& response;

  // Calls a method whose last parameter is its out value, which becomes the response's "Result".
  template <class Interface, class... Parameters>
  void Answer(HRESULT (Interface::*method)(Parameters...) noexcept, const auto&... arguments) {
    using Result = std::remove_pointer_t<std::tuple_element_t<sizeof...(Parameters) - 1, std::tuple<Parameters...>>>;
    // Starts as null or zero, so that a method which succeeds without writing its out value leaves
    // nothing undefined to add.
    Result result{};
    // A failure throws before the response is touched. S_FALSE is no failure in COM, so what came
    // with it, even a null object, is still added.
    ThrowIfFailed((*query<Interface>(service.Unknown()).*method)(arguments..., &result));
    if constexpr (std::is_pointer_v<Result>) {
      // The out pointer already carries a reference that belongs to this caller. Adopt takes it
      // over; counting it once more would leak the object.
      AddResult(ComPtr<std::remove_pointer_t<Result>>::Adopt(result));
    } else {
      AddResult(result);
    }
  }

  void AddResult(const auto& result) { ThrowIfFailed(response.Add("Result", result)); }
};

// Case doesn't matter in the text, but one outside the table fails with the element's name in the
// error, and no default steps in.
int32_t CodeOfElement(CodeTable table, std::string_view text, const char* element) {
  const std::optional<int32_t> code = CodeOfNoCase(table, text);
  if (!code) Fail(E_INVALIDARG, Message(Msg::InvalidValue, element));
  return *code;
}

// Replicas are written for the document version that the message's namespace stands for.
void RequireNamespace(const SoapCall& c) {
  // 0 and above are known versions; only the negative mark is refused.
  if (c.documentVersion >= 0) return;
  Fail(E_INVALIDARG, Format("The message needs a known XML namespace, such as '%s'.", PresentNamespace()));
}

// Unlike a caller in the process, a SOAP client may make only the kinds of edits that the capabilities allow.
void RunApplyEdits(SoapCall& c) {
  TableEditResults results;
  ThrowIfFailed(ApplyEdits(c.service, {c.version, c.rollback}, c.capabilities, ValueOf(c.edits.Get()), &results));
  c.AddResult(ToObject(std::move(results)));
}

void RunQueryAttachmentData(SoapCall& c) {
  // Decoded before the service is asked, so a wrong text costs no query.
  const TransportType transport{CodeOfElement(transportTypes, c.transport, "TransportType")};
  c.Answer(&IGraphicOrvane2::QueryAttachmentData, c.version, c.layer, c.ids, transport);
}

// The right to edit is enough to make a replica here, but not to be given rows.
GeoDataTransport PrepareForRows(const SoapCall& c) {
  // The dispatch has already checked the right to the operation itself; this asks for Query on
  // top. It comes first so that nothing else is looked at, and no replica made, for a caller who
  // may not have the rows.
  CheckOperationCapability(c.service, c.capabilities, "Query", RequestOrigin::Message);
  RequireNamespace(c);
  return GeoDataTransport{CodeOfElement(gdsTransportTypes, c.transport, "TransportType")};
}

void RunCreateReplica(SoapCall& c) {
  const GeoDataTransport transport = PrepareForRows(c);
  // The arrows have no null checks because the table marks these elements as Required and gives
  // them types: an absent one has been refused, and an empty one replaced by a default object.
  // Making one of them optional would call for a check here.
  c.AddResult(
      MakeObject(CreateReplica(c.service, {c.replicaName, c.replicaDescription->Value(), c.replicaOptions->Value(),
                                           c.exportOptions->Value(), transport, c.documentVersion})));
}

void RunExportChanges(SoapCall& c) {
  const GeoDataTransport transport = PrepareForRows(c);
  c.AddResult(MakeObject(ExportReplicaDataChanges(c.service, c.capabilities, c.replicaName, c.exportOptions->Value(),
                                                  transport, c.documentVersion)));
}

void RunImportChanges(SoapCall& c) {
  // PrepareForRows doesn't fit here, since this message has no transport element. The namespace
  // and both texts are checked before the import starts, so a bad one changes no data.
  RequireNamespace(c);
  const ReconcilePolicy policy{CodeOfElement(reconcilePolicies, c.reconcilePolicy, "ReconcilePolicy")};
  // The code isn't used; the call is there to refuse a text outside the table.
  CodeOfElement(replicaImportSources, c.sourceType, "SourceType");
  c.AddResult(ImportReplicaDataChanges(c.service, c.capabilities, policy, c.geoData->Value()));
}

// The whole answer stands in memory, so a page may have no more rows than the service says.
void RunQuery(SoapCall& c) {
  const int64_t limit = GetMaxRecordCount(c.service);
  // The count is only ever lowered: with a limit of 1000, a filter asking for 5000 rows gets 1000,
  // and one asking for 10 keeps its 10. This changes the very filter object that is passed on
  // below, so it must come before the call.
  if (c.filter && c.filter->Value().count > limit) c.filter->Value().count = limit;
  c.Answer(&IGraphicOrvane2::Query, c.version, c.layer, c.where, c.filter, c.offset, c.options);
}

// A row of the table. The array has room for the eleven elements of QueryRelatedObjects, the
// longest list, and a longer one won't compile until it grows. Run recognizes Delete by its
// beginCode, so no other row may use that code.
struct SoapOperation {
  const char* name;
  int32_t beginCode, endCode;
  // In the order of reading; the unused ones have no name.
  std::array<SoapElement, 11> elements;
  void (*run)(SoapCall& c);
};

using Second = IGraphicOrvane2;

// "SymbolOutputOptions" of GetLayers and GetTables is not read: symbols have one form.
constexpr SoapOperation kOperations[] = {
    {"Add",
     LogCode::AddBegin,
     LogCode::AddEnd,
     {kObjects, kLayer, kRollback, kVersion},
     [](SoapCall& c) { c.Answer(&Second::Add, c.version, c.layer, c.objects, c.rollback); }},
    {"AddAttachments",
     LogCode::AddAttachmentsBegin,
     LogCode::AddAttachmentsEnd,
     {kLayer, kAttachments, kRollback, kVersion},
     [](SoapCall& c) { c.Answer(&Second::AddAttachments, c.version, c.layer, c.attachments, c.rollback); }},
    {"ApplyEdits",
     LogCode::ApplyEditsBegin,
     LogCode::ApplyEditsEnd,
     {Element<&A::edits>("TableEdits", Presence::Required, "ArrayOfTableEdit"), kRollback, kVersion},
     RunApplyEdits},
    {"Delete",
     LogCode::DeleteBegin,
     LogCode::DeleteEnd,
     {kLayer, kWhere, kFilter, kRollback, kVersion},
     [](SoapCall& c) {
       // Delete has no out value, and Answer would take its last parameter for one. So it is
       // called directly, and the response carries no "Result".
       ThrowIfFailed(query<Second>(c.service.Unknown())->Delete(c.version, c.layer, c.where, c.rollback, c.filter));
     }},
    {"DeleteAttachments",
     LogCode::DeleteAttachmentsBegin,
     LogCode::DeleteAttachmentsEnd,
     {kLayer, Ids("IDsOfAttachmentsToDelete"), kRollback, kVersion},
     [](SoapCall& c) { c.Answer(&Second::DeleteAttachments, c.version, c.layer, c.ids, c.rollback); }},
    {"DeleteByID",
     LogCode::DeleteByIDBegin,
     LogCode::DeleteByIDEnd,
     {kLayer, Ids("IDsOfObjectsToDelete"), kRollback, kVersion},
     [](SoapCall& c) { c.Answer(&Second::DeleteByID, c.version, c.layer, c.ids, c.rollback); }},
    {"GetCount",
     LogCode::GetCountBegin,
     LogCode::GetCountEnd,
     {kLayer, kWhere, kFilter, kVersion},
     [](SoapCall& c) { c.Answer(&Second::GetCount, c.version, c.layer, c.where, c.filter); }},
    {"GetLayers",
     LogCode::GetLayersBegin,
     LogCode::GetLayersEnd,
     {},
     [](SoapCall& c) { c.Answer(&IGraphicOrvane::GetLayers); }},
    {"GetServerInfo",
     LogCode::GetServerInfoBegin,
     LogCode::GetServerInfoEnd,
     {},
     [](SoapCall& c) { c.Answer(&Second::GetServerInfo); }},
    {"GetServiceObjectCount",
     LogCode::GetServiceObjectCountBegin,
     LogCode::GetServiceObjectCountEnd,
     {kTables, Element<&A::geometry>("Geometry", Presence::Dispensable, "Geometry"), kVersion},
     [](SoapCall& c) { c.Answer(&Second::GetServiceObjectCount, c.version, c.tables, c.geometry); }},
    {"GetTables",
     LogCode::GetTablesBegin,
     LogCode::GetTablesEnd,
     {Element<&A::ignoreLayers>("IgnoreLayers", Presence::Required)},
     [](SoapCall& c) { c.Answer(&IGraphicOrvane::GetTables, c.ignoreLayers); }},
    {"Query", LogCode::QueryBegin, LogCode::QueryEnd, {kLayer, kWhere, kFilter, kOptions, kVersion, kOffset}, RunQuery},
    {"QueryAttachmentData",
     LogCode::QueryAttachmentDataBegin,
     LogCode::QueryAttachmentDataEnd,
     {kLayer, Ids("AttachmentIDs"), kTransport, kVersion},
     RunQueryAttachmentData},
    {"QueryAttachmentInfos",
     LogCode::QueryAttachmentInfosBegin,
     LogCode::QueryAttachmentInfosEnd,
     {kLayer, Ids("ObjectIDs"), kVersion},
     [](SoapCall& c) { c.Answer(&Second::QueryAttachmentInfos, c.version, c.layer, c.ids); }},
    {"QueryFromService",
     LogCode::QueryFromServiceBegin,
     LogCode::QueryFromServiceEnd,
     {kTables, Element<&A::geometry>("Geometry", Presence::Optional, "Geometry"), kOutSR, kOutTR, kOptions, kVersion,
      kOffset},
     [](SoapCall& c) {
       // Arguments follow the order of the method, not that of the elements: the offset is read
       // last but passed before the options. Geometry is Optional here, so an unreadable one fails
       // the query, whereas GetServiceObjectCount drops it and counts without it.
       c.Answer(&Second::QueryFromService, c.version, c.tables, c.geometry, c.outSR, c.outTR, c.offset, c.options);
     }},
    {"QueryHTMLPopups",
     LogCode::QueryHTMLPopupsBegin,
     LogCode::QueryHTMLPopupsEnd,
     {kLayer, Ids("ObjectIDs"), kVersion},
     [](SoapCall& c) { c.Answer(&Second::QueryHTMLPopups, c.version, c.layer, c.ids); }},
    {"QueryIDs",
     LogCode::QueryIDsBegin,
     LogCode::QueryIDsEnd,
     {kLayer, kWhere, kFilter, kVersion},
     [](SoapCall& c) { c.Answer(&Second::QueryIDs, c.version, c.layer, c.where, c.filter); }},
    {"QueryRelatedObjects",
     LogCode::QueryRelatedObjectsBegin,
     LogCode::QueryRelatedObjectsEnd,
     {Element<&A::layer>("SourceLayerOrTableID", Presence::Required), Ids("ObjectIDsInSource"),
      Element<&A::relationship>("RelationshipID", Presence::Required), Element<&A::where>("TargetDefinitionExpression"),
      Element<&A::fields>("TargetTableProps", Presence::Required),
      Element<&A::grouped>("GroupBySourceOIDs", Presence::Required), kOutSR, kOutTR, kOptions, kVersion, kOffset},
     [](SoapCall& c) {
       // `layer` and `ids` come from the source's elements here, and `where` from the target's
       // expression; the element names differ from those of other operations, the members don't.
       c.Answer(&Second::QueryRelatedObjects, c.version, c.layer, c.ids, c.relationship, c.where, c.fields, c.grouped,
                c.outSR, c.outTR, c.offset, c.options);
     }},
    {"Update",
     LogCode::UpdateBegin,
     LogCode::UpdateEnd,
     {kLayer, kObjects, kRollback, kVersion},
     [](SoapCall& c) { c.Answer(&Second::Update, c.version, c.layer, c.objects, c.rollback); }},
    {"UpdateAttachments",
     LogCode::UpdateAttachmentsBegin,
     LogCode::UpdateAttachmentsEnd,
     {kLayer, kAttachments, kRollback, kVersion},
     [](SoapCall& c) { c.Answer(&Second::UpdateAttachments, c.version, c.layer, c.attachments, c.rollback); }},

    // Replicas.
    {"CreateReplica",
     LogCode::CreateReplicaBegin,
     LogCode::CreateReplicaEnd,
     {kReplicaName, Element<&A::replicaDescription>("ReplicaDescription", Presence::Required, "ZRNReplicaDescription"),
      Element<&A::replicaOptions>("ReplicaOptions", Presence::Required, "GPReplicaOptions"), kExportOptions,
      kTransport},
     RunCreateReplica},
    {"GetReplicas",
     LogCode::GetReplicasBegin,
     LogCode::GetReplicasEnd,
     {},
     [](SoapCall& c) { c.AddResult(MakeObject(GetReplicas(c.service))); }},
    {"UnregisterReplica",
     LogCode::UnregisterReplicaBegin,
     LogCode::UnregisterReplicaEnd,
     {kReplicaName},
     [](SoapCall& c) { UnregisterReplica(c.service, c.replicaName); }},
    {"ExportReplicaDataChanges",
     LogCode::ExportReplicaDataChangesBegin,
     LogCode::ExportReplicaDataChangesEnd,
     {kReplicaName, kExportOptions, kTransport},
     RunExportChanges},
    {"ImportReplicaDataChanges",
     LogCode::ImportReplicaDataChangesBegin,
     LogCode::ImportReplicaDataChangesEnd,
     {Element<&A::sourceType>("SourceType", Presence::Required),
      Element<&A::reconcilePolicy>("ReconcilePolicy", Presence::Required),
      Element<&A::geoData>("Data", Presence::Required, "GDSData")},
     RunImportChanges},
    {"AlterReplica",
     LogCode::AlterReplicaBegin,
     LogCode::AlterReplicaEnd,
     {Element<&A::replica>("AlteredReplica", Presence::Required, "AlteredReplica")},
     [](SoapCall& c) { AlterReplica(c.service, c.replica->Value()); }},
};

// What an empty element stands for: an object with nothing but its type.
void ReadDefaults(const SoapElement& element, SoapArguments& arguments) {
  // Builds a message in memory with a single typed element that has no content, and reads it with
  // the element's own reader. The defaults thus come from the same code that reads real values and
  // aren't listed a second time.
  const SoapMessage blank(element.name, PresentNamespace());
  ComPtr<IXMLSerializeData> object;
  ThrowIfFailed(blank.parameters->AddElement(element.name, object.Out()));
  ThrowIfFailed(object->SetType({}, element.type));
  // Index 0, as the blank message has only the one element added above.
  element.read(element, *blank.parameters, 0, arguments);
}

// -1 when absent.
int32_t IndexOf(IXMLSerializeData& message, std::string_view name) {
  // Set beforehand, so that a Find which succeeds without writing an index also counts as absent.
  int32_t index = -1;
  ThrowIfFailed(message.Find(name, &index));
  return index;
}

// Reads one element by its presence. A required one must be there, an optional one may be absent
// but must be readable if it comes, and a dispensable one may be unreadable as well. The reader
// answers false for an element without content.
void Read(const SoapElement& element, IXMLSerializeData& message, std::string_view method, SoapArguments& arguments) {
  const int32_t index = IndexOf(message, element.name);
  const bool isRequired = element.need == Presence::Required;
  if (index < 0) {
    if (isRequired) Fail(RefuseMissingParameter(element.name, method));
    return;
  }
  try {
    const bool isEmpty = !element.read(element, message, index, arguments);
    // Only an element with a type has a default object to make. A required one without a type,
    // such as "ReplicaName", keeps what the reader left.
    if (isEmpty && isRequired && *element.type) ReadDefaults(element, arguments);
  } catch (const HResultError&) {
    // Only an HResultError is passed over for a dispensable element; an exception of another type
    // isn't caught here and still ends the message.
    if (element.need != Presence::Dispensable) throw;
  }
}

void RefuseOtherElements(IXMLSerializeData& data, const std::vector<String>& known, std::string_view owner) {
  // Finds unknown and repeated elements by counting alone. With A and B known, a message of A and
  // A has two elements but only one known name present, so it is refused; a message with just A
  // has one of each and passes. `known` must not name anything twice, or the counts would no
  // longer match.
  const auto found = std::ranges::count_if(known, [&](const String& name) { return IndexOf(data, name) >= 0; });
  if (data.Count() == found) return;
  Fail(E_INVALIDARG, Format("%s may have each of these elements once, and no others: %s.", owner, Join(known, ", ")));
}

// Passed over, a "whereClause" with a small w would have all rows deleted.
void RefuseUnknownCriteria(const SoapOperation& operation, IXMLSerializeData& message) {
  std::vector<String> elements, ofFilter;
  for (const SoapElement& element : operation.elements) {
    if (element.name) elements.emplace_back(element.name);
  }
  // Two levels are checked: first the message's own elements, then, if there is a filter, the
  // elements inside it. A misspelt criterion at either level would otherwise go unnoticed and
  // widen what is deleted.
  RefuseOtherElements(message, elements, operation.name);
  const int32_t index = IndexOf(message, kFilter.name);
  ComPtr<IXMLSerializeData> filter;
  if (index < 0 || message.GetElement(index, filter.Out()) != S_OK) return;
  // The allowed names come from the type's own description, so a member added to QueryFilter is
  // accepted here without further change.
  for (const ValueMember& member : ValueTraits<QueryFilter>::kType.members) ofFilter.emplace_back(member.name);
  RefuseOtherElements(*filter, ofFilter, kFilter.name);
}

bool IsReadOnlyMessage(const SoapOperation& operation) {
  // One read-only capability is enough. For an operation with no capabilities found, any_of gives
  // false, so it counts as writing and gets the stricter reading in Run.
  return std::ranges::any_of(FindOperationCapabilities(operation.name), IsReadOnly);
}

// Order matters here: the timer starts, the strict option is set, the elements are read, a Delete
// is checked for strays, and only then does the operation touch the service.
void Run(const SoapOperation& operation, const SoapMessage& request, SoapCall call) {
  const String method = Format("GraphicOrvane::%s", operation.name);
  // A named variable, so it lives until the end of Run, also when reading or running throws.
  const OperationTimeLogger timer(method, request.name, operation.beginCode, operation.endCode);
  // Must be set before the first element is read, or that element would be read without it.
  // Messages that only read data go without the option.
  if (!IsReadOnlyMessage(operation)) ThrowIfFailed(request.parameters->SetOption(kRefuseSlips, true));
  for (const SoapElement& element : operation.elements) {
    if (element.name) Read(element, *request.parameters, method, call);
  }
  // Stands between reading and running, so a refused Delete has removed no rows.
  if (operation.beginCode == LogCode::DeleteBegin) RefuseUnknownCriteria(operation, *request.parameters);
  operation.run(call);
}

// While it lives, the methods that a message calls leave timing to the dispatch, and fail under its interface.
class MessageScope {
 public:
  // The flag belongs to the service and not to the scope, and the destructor sets it to true
  // whatever it was before. Scopes on one service therefore mustn't be nested: the inner one would
  // end the outer one's effect.
  explicit MessageScope(GraphicOrvane& service) : m_service(service) { m_service.directComCall = false; }
  // The destructor of a copy would switch the flag back while the first scope is still at work.
  MessageScope(const MessageScope&) = delete;
  MessageScope& operator=(const MessageScope&) = delete;
  ~MessageScope() { m_service.directComCall = true; }

 private:
  GraphicOrvane& m_service;
};

}  // namespace

void DispatchMessage(GraphicOrvane& service, std::string_view capabilities, const SoapMessage& request,
                     SoapMessage& response) {
  // Made before the capability check, so that refusals already happen with the flag off. The
  // destructor restores it when one of the calls below throws.
  const MessageScope scope(service);
  CheckOperationCapability(service, capabilities, request.name, RequestOrigin::Message);
  for (const SoapOperation& operation : kOperations) {
    // Names match in any case, so "getcount" finds GetCount.
    if (!EqualNoCase(operation.name, request.name)) continue;
    // The empty braces stand for the arguments, which start with their initial values and are
    // filled by Run. The rest follows the order of SoapCall's members.
    Run(operation, request, {{}, service, capabilities, VersionOf(request.xmlNamespace), *response.parameters});
    // Set only after Run has succeeded, and from the table's spelling: a request named "getcount"
    // is answered by "GetCountResponse".
    response.name = Format("%sResponse", operation.name);
    return;
  }
  // Reached only when no row has the name, as a match returns from inside the loop.
  Fail(SetComErrorInfo(kGraphicOrvaneClass, E_FAIL, MessageFormat(Msg::UnsupportedRequestName),
                       InterfaceOf(RequestOrigin::Message)));
}

// One note for each operation, with the elements in the order of the table. A required element
// stands bare and others go in brackets: kTables gives "LayerOrTableDescriptions
// (ArrayOfZRNTableDescription)", and kOutSR gives "[OutSR (SpatialReference)]".
std::vector<SoapMessageNote> SoapMessageNotes() {
  std::vector<SoapMessageNote> notes;
  for (const SoapOperation& operation : kOperations) {
    std::vector<String> elements;
    for (const SoapElement& element : operation.elements) {
      if (!element.name) continue;
      // The type is left out when it only repeats the name, as for "QueryFilter". One side is made
      // a string_view because comparing two plain character pointers would compare addresses and
      // not text.
      const bool needsType = *element.type && element.type != std::string_view(element.name);
      const String text = needsType ? Format("%s (%s)", element.name, element.type) : String(element.name);
      elements.push_back(element.need == Presence::Required ? text : "[" + text + "]");
    }
    notes.push_back({operation.name, Join(elements, ", ")});
  }
  return notes;
}

}  // namespace orvane
