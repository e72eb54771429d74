#include "layer/attachment_access.h"

#include "layer/versioned_table.h"

namespace orvane {
namespace {

HRESULT AttachmentsOf(ITable* parents, IAttachments** attachments) {
  RETURN_IF_FAILED(parents->GetAttachments(attachments));
  return *attachments ? S_OK : E_POINTER;
}

HRESULT CheckFileCriteria(IAttachments* attachments, std::string_view userName, AttachmentQuery* wanted) {
  ComPtr<ITable> files;
  RETURN_IF_FAILED(attachments->GetTable(files.Out(), nullptr));
  const TableInfoPtr info = files->Info();
  RETURN_IF_FAILED(CheckCondition(wanted->where, info->fields, userName, &wanted->where));
  return CheckOrder(wanted->orderBy, info->fields, &wanted->orderBy);
}

}  // namespace

HRESULT OpenAttachments(const GraphicFeatureLayer& layer, std::string_view method, const LayerRequest& request,
                        IAttachments** attachments) {
  ComPtr<ITable> parents;
  RETURN_IF_FAILED(
      GetTableInVersionAndMoment(layer, method, request.gdbVersion, request.historicMoment, parents.Out()));
  return AttachmentsOf(parents, attachments);
}

HRESULT FindAccessibleAttachments(const GraphicFeatureLayer& layer, const LayerRequest& request,
                                  const QueryRules& rules, AttachmentQuery wanted,
                                  const std::function<HRESULT(Attachment&)>& visit) {
  LayerQuery query{request};
  query.filter.where = wanted.parentWhere;
  QueryRules ofParents = rules;
  ofParents.needsCriteria = false;
  PreparedQuery parents;
  ComPtr<IAttachments> attachments;
  RETURN_IF_FAILED(PrepareQuery(layer, query, ofParents, &parents));
  RETURN_IF_FAILED(AttachmentsOf(parents.table, attachments.Out()));
  RETURN_IF_FAILED(CheckFileCriteria(attachments, request.userName, &wanted));
  wanted.parentWhere = parents.filter->Value().where;
  return attachments->Find(wanted, visit);
}

}  // namespace orvane
