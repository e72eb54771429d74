/*
 * Ties attachments to the table of their parents, opened for the request's version and moment. A
 * search first prepares a query on the parents, then passes its condition on to the attachments.
 */
#include "layer/attachment_access.h"

#include "layer/versioned_table.h"

namespace orvane {
namespace {

ComPtr<IAttachments> AttachmentsOf(ITable* parents) {
  ComPtr<IAttachments> attachments = parents->GetAttachments();
  if (!attachments) Fail(E_POINTER);
  return attachments;
}

void CheckFileCriteria(IAttachments* attachments, std::string_view userName, AttachmentQuery& wanted) {
  // Conditions on files are checked against the fields of the attachment table, not those of the
  // parents.
  const TableInfoPtr info = attachments->GetTable()->Info();
  wanted.where = CheckCondition(wanted.where, info->fields, userName);
  wanted.orderBy = CheckOrder(wanted.orderBy, info->fields);
}

}  // namespace

ComPtr<IAttachments> OpenAttachments(const GraphicFeatureLayer& layer, std::string_view method,
                                     const LayerRequest& request) {
  return AttachmentsOf(GetTableInVersionAndMoment(layer, method, request.gdbVersion, request.historicMoment));
}

void FindAccessibleAttachments(const GraphicFeatureLayer& layer, const LayerRequest& request, const QueryRules& rules,
                               AttachmentQuery wanted, const Work<void(Attachment&)>& visit) {
  LayerQuery query{request};
  query.filter.where = wanted.parentWhere;
  QueryRules ofParents = rules;
  // The criteria may concern the files alone, so the parents' condition may be empty.
  ofParents.needsCriteria = false;
  const PreparedQuery parents = PrepareQuery(layer, query, ofParents);
  const ComPtr<IAttachments> attachments = AttachmentsOf(parents.table);
  CheckFileCriteria(attachments, request.userName, wanted);
  // The prepared condition replaces the client's own, which must not reach Find unprepared.
  wanted.parentWhere = parents.filter->Value().where;
  attachments->Find(wanted, visit);
}

}  // namespace orvane
