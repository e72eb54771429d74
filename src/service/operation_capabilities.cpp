#include "service/operation_capabilities.h"

#include <map>
#include <vector>

#include "base/text.h"

namespace orvane {
namespace {

using enum OperationCapabilityCode;

struct Operations {
  OperationCapabilityCode code;
  const char* names;
};

// Names with a capital letter are SOAP methods. A name in several rows has their codes in this order, and the last of
// them names the category of its requests.
constexpr Operations kOperations[] = {
    {Metadata, "GetLayers GetTables GetServerInfo queryDomains queryContingentValues"},
    {Query,
     "GetCount GetServiceObjectCount Query QueryAttachmentData QueryAttachmentInfos QueryFromService QueryHTMLPopups "
     "QueryIDs QueryRelatedObjects GenerateDataClasses GenerateRenderer "
     "query queryRelatedRecords queryFromService generateDataClasses generateRenderer attachment attachments "
     "validateSQL htmlPopup feature hasAssets queryAssets query3D queryDataElements extractChanges getEstimates "
     "queryAnalytic"},
    {Sync,
     "CreateReplica GetReplicas UnregisterReplica ExportReplicaDataChanges ImportReplicaDataChanges AlterReplica "
     "SynchronizeReplica "
     "createReplica synchronizeReplica redefineReplica unregisterReplica replicas replica job extract"},
    {Extract, "job extract"},
    {Editing, "ApplyEdits applyEdits uploadAssets cleanupAssets convert3D"},
    {Create, "Add addFeatures reserveObjectIds returnObjectIds"},
    {Update,
     "Update UpdateAttachments DeleteAttachments updateFeatures updateAttachment deleteAttachments calculate job"},
    {Delete, "Delete DeleteByID deleteFeatures"},
    {AddAttachment, "AddAttachments addAttachment"},
    {Append, "append"},
    {SharedTemplateEditing, "sharedTemplateEditing"},
};

using CodesByName = std::map<String, std::vector<OperationCapabilityCode>, std::less<>>;

CodesByName BuildOperationCapabilityTable() {
  CodesByName table;
  for (const Operations& row : kOperations) {
    for (const String& name : Split(row.names, " ")) table[name].push_back(row.code);
  }
  return table;
}

}  // namespace

std::span<const OperationCapabilityCode> FindOperationCapabilities(std::string_view operation) {
  static const CodesByName table = BuildOperationCapabilityTable();
  const auto found = table.find(operation);
  if (found == table.end()) return {};
  return found->second;
}

bool IsReadOnly(OperationCapabilityCode code) { return code == Query || code == Metadata || code == Extract; }

}  // namespace orvane
