#include "templates/template_edits.h"

#include "base/caller.h"
#include "base/markup.h"
#include "geodatabase/work.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr HRESULT E_NO_SUCH_RELATIONSHIP = ResultOf(0x80042859);

using StoredTemplates = std::map<Guid, SharedTemplate>;

// One request's unit of work, with the checks that adding and changing share.
class TemplateEdit {
 public:
  TemplateEdit(const SharedTemplateManager& manager, const char* method, Msg failure)
      : m_manager(manager), m_method(method), m_failure(failure), m_guard(manager.service.data.workspace) {}

  HRESULT Start() { return Noted(m_guard.Start(), "Failed to start transaction."); }
  HRESULT Commit() { return Noted(m_guard.Commit(), "Failed to commit transaction."); }

  void Trace(LogText text, const auto&... arguments) const { LogTrace(m_method, text, arguments...); }
  HRESULT Fail(HRESULT code, Msg message, const auto&... arguments) const {
    const String text = Message(message, arguments...);
    Trace(text);
    return RefuseRequest(code, text);
  }
  // A failure of the store: its words go to the log, the client reads the message.
  HRESULT Step(HRESULT result, Msg message) const {
    return Failed(result) ? Fail(LogFailure(result, m_method), message) : S_OK;
  }
  HRESULT Noted(HRESULT result, LogText line, const auto&... arguments) const {
    if (Failed(result)) Trace(line, arguments...);
    return Step(result, m_failure);
  }

  HRESULT Load(std::span<const Guid> globalIds, StoredTemplates* stored) const;
  HRESULT RequireOwner(const SharedTemplate& stored) const {
    return MayChange(stored) ? S_OK : Fail(E_FAIL, Msg::TemplateNotOwned, stored.globalId);
  }
  HRESULT RequireLayer(const SharedTemplate& of) const {
    return m_manager.LayersOf(of.dataset) ? S_OK : Fail(E_FAIL, Msg::TemplateWithoutLayer, of.globalId);
  }
  HRESULT ValidateUntrustedContent(SharedTemplate* row) const;
  // Checks the definition and puts it into the row.
  HRESULT TakeDefinition(RequestedTemplate* wanted, std::vector<TemplateReference>* references) const;

 private:
  HRESULT CheckReferencedTemplates(const SharedTemplate& of, const TemplateReferences& named,
                                   StoredTemplates* used) const;
  HRESULT CheckRelationshipReference(const RequestedTemplate& of, const Guid& relationshipClass,
                                     const SharedTemplate& related) const;
  HRESULT Encode(DefinitionContext context, RequestedTemplate* wanted) const;

  const SharedTemplateManager& m_manager;
  const char* m_method;
  const Msg m_failure;
  EditGuard m_guard;
};

HRESULT TemplateEdit::Load(std::span<const Guid> globalIds, StoredTemplates* stored) const {
  std::vector<SharedTemplate> found;
  RETURN_IF_FAILED(Noted(m_manager.store.Find(globalIds, &found),
                         "Failed to initialize EditingTemplateStorageHelper(...) using globalIds: '%s'.",
                         GuidSetToText(globalIds)));
  for (SharedTemplate& row : found) stored->emplace(row.globalId, std::move(row));
  return S_OK;
}

HRESULT TemplateEdit::ValidateUntrustedContent(SharedTemplate* row) const {
  RETURN_IF_FAILED(RequireLayer(*row));
  const std::pair<const char*, std::optional<String>*> texts[] = {
      {c_name, &row->name}, {c_description, &row->description}, {kTags, &row->tags}};
  for (const auto& [key, text] : texts) {
    if (*text && !m_manager.ScreenInput(&**text)) return Fail(E_FAIL, Msg::UntrustedHtml, key);
  }
  return S_OK;
}

HRESULT TemplateEdit::CheckReferencedTemplates(const SharedTemplate& of, const TemplateReferences& named,
                                               StoredTemplates* used) const {
  if (named.templates.empty()) return S_OK;
  Trace("Perform get template Ids using referenced template globalIds: '%s'.", GuidSetToText(named.templates));
  RETURN_IF_FAILED(Load(named.templates, used));
  for (const Guid& globalId : named.templates) {
    // Else a stranger could learn of a private template, and keep its owner from deleting it.
    const auto found = used->find(globalId);
    if (found == used->end() || !MaySee(found->second)) return Fail(E_FAIL, Msg::ReferencedTemplateMissing, globalId);
    RETURN_IF_FAILED(RequireLayer(found->second));
  }
  if (of.type != TemplateType::Group) return S_OK;
  if (!named.basePart) return Fail(E_FAIL, Msg::BasePartMissing);
  return used->at(*named.basePart).dataset == of.dataset ? S_OK : Fail(E_FAIL, Msg::InvalidBasePart, *named.basePart);
}

HRESULT TemplateEdit::CheckRelationshipReference(const RequestedTemplate& of, const Guid& relationshipClass,
                                                 const SharedTemplate& related) const {
  const RelationshipRegistry& relationships = m_manager.service.relationships;
  const int32_t id = relationships.FindByCatalogId(relationshipClass);
  const RelationshipEntry* entry = relationships.Find(id);
  if (!entry) return Fail(E_NO_SUCH_RELATIONSHIP, Msg::RelationshipClassNotFound, relationshipClass);
  ComPtr<ITable> origin, destination;
  RETURN_IF_FAILED(Step(entry->relationship->GetOriginClass(origin.Out()), m_failure));
  RETURN_IF_FAILED(Step(entry->relationship->GetDestinationClass(destination.Out()), m_failure));
  if (origin->CatalogId() != of.row.dataset) {
    return Fail(E_FAIL, Msg::NotRelationshipOrigin, of.layerId.value_or(-1), id, relationshipClass);
  }
  if (destination->CatalogId() != related.dataset) {
    return Fail(E_FAIL, Msg::NotRelationshipDestination, related.globalId, id, relationshipClass);
  }
  return destination->Type() == DatasetType::Table ? S_OK : Fail(E_FAIL, Msg::RelatedTemplateSpatial, related.globalId);
}

HRESULT TemplateEdit::Encode(DefinitionContext context, RequestedTemplate* wanted) const {
  ComPtr<ISpatialReference> reference = context.reference;
  RETURN_IF_FAILED(Step(m_manager.AddTransformation(wanted->row, &reference), m_failure));
  context.reference = reference;
  String refused;
  const HRESULT encoded = EncodeDefinition(context, wanted->definition, &wanted->row, &refused);
  if (Succeeded(encoded)) return S_OK;
  Trace("Failed to convert json definition into pbf for template: '%s'.", wanted->row.globalId);
  if (refused.empty()) return Step(encoded, m_failure);
  return Fail(E_FAIL, encoded == E_FIELD_VALUE ? Msg::UntrustedHtml : Msg::InvalidValue, EncodeMarkup(refused));
}

HRESULT TemplateEdit::TakeDefinition(RequestedTemplate* wanted, std::vector<TemplateReference>* references) const {
  using enum TemplateReference::Kind;
  const SharedTemplate& row = wanted->row;
  const DefinitionContext context = m_manager.ForInput();
  const TemplateReferences named = ReadReferences(context, *row.type, wanted->definition);
  StoredTemplates used;
  RETURN_IF_FAILED(CheckReferencedTemplates(row, named, &used));
  for (const Guid& globalId : named.templates) references->push_back({Template, row.globalId, globalId});
  for (const auto& [relationshipClass, related] : named.related) {
    RETURN_IF_FAILED(CheckRelationshipReference(*wanted, relationshipClass, used.at(related)));
    references->push_back({RelationshipClass, row.globalId, relationshipClass});
  }
  for (const Guid& dataset : named.datasets) references->push_back({Dataset, row.globalId, dataset});
  return Encode(context, wanted);
}

constexpr std::pair<TemplateType, const char*> kOrderOfCreation[] = {
    {TemplateType::Feature, "feature"}, {TemplateType::Preset, "preset"}, {TemplateType::Group, "group"}};

HRESULT CreateOne(const SharedTemplateManager& manager, const TemplateEdit& edit, RequestedTemplate* wanted) {
  std::vector<TemplateReference> references;
  RETURN_IF_FAILED(edit.TakeDefinition(wanted, &references));
  wanted->row.user = CurrentCaller().user;
  edit.Trace("Create editing templates.");
  RETURN_IF_FAILED(edit.Step(manager.store.Insert(&wanted->row), Msg::TemplatesNotCreated));
  if (!references.empty()) edit.Trace("Create related rows for editing templates.");
  return edit.Step(manager.store.AddReferences(references), Msg::TemplateReferencesNotCreated);
}

HRESULT UpdateOne(const SharedTemplateManager& manager, const TemplateEdit& edit, RequestedTemplate* wanted) {
  SharedTemplate& row = wanted->row;
  StoredTemplates found;
  RETURN_IF_FAILED(edit.Load({&row.globalId, 1}, &found));
  if (found.empty()) return edit.Fail(E_FAIL, Msg::TemplateMissing, row.globalId);
  const SharedTemplate& stored = found.begin()->second;
  RETURN_IF_FAILED(edit.RequireOwner(stored));
  row.id = stored.id;
  row.type = stored.type.value_or(TemplateType::Feature);
  row.hash = stored.hash;
  if (const std::set<int32_t>* layers = manager.LayersOf(stored.dataset)) {
    row.dataset = stored.dataset;
    wanted->layerId = *layers->begin();
  }
  RETURN_IF_FAILED(ValidateDefinitionNotEmpty(*wanted));
  RETURN_IF_FAILED(edit.ValidateUntrustedContent(&row));

  if (wanted->definition) {
    std::vector<SharedTemplate> whole;
    std::vector<TemplateReference> references;
    RETURN_IF_FAILED(edit.Step(manager.store.Search({}, {stored.id}, TemplateStore::Definitions::Read, &whole),
                               Msg::TemplatesNotUpdated));
    if (!whole.empty() && stored.dataset == row.dataset) row.definition = std::move(whole.front().definition);
    RETURN_IF_FAILED(edit.TakeDefinition(wanted, &references));
    edit.Trace("Perform deletion of all related entries for templates being updated.");
    RETURN_IF_FAILED(edit.Step(manager.store.DeleteReferences({&row.globalId, 1}), Msg::RelatedEntriesNotDeleted));
    if (!references.empty()) edit.Trace("Perform creation of related entries for the updated templates.");
    RETURN_IF_FAILED(edit.Step(manager.store.AddReferences(references), Msg::TemplateReferencesNotCreated));
  }
  edit.Trace("Perform update templates.");
  return edit.Step(manager.store.Update(row), Msg::TemplatesNotUpdated);
}

HRESULT CheckDeletable(const TemplateEdit& edit, const SharedTemplate& stored,
                       std::span<const TemplateReference> references) {
  RETURN_IF_FAILED(edit.RequireOwner(stored));
  std::vector<Guid> users;
  for (const auto& [kind, origin, destination] : references) {
    if (kind == TemplateReference::Kind::Template && destination == stored.globalId) users.push_back(origin);
  }
  if (users.empty()) return edit.RequireLayer(stored);
  edit.Trace("Failed to delete template: '%s'. Template is being used by: '%s'", stored.globalId, GuidSetToText(users));
  return edit.Fail(E_FAIL, Msg::TemplateInUse, stored.globalId);
}

}  // namespace

HRESULT ValidateDefinitionNotEmpty(const RequestedTemplate& wanted) {
  const bool isEmpty = wanted.definition && wanted.definition->Count() == 0;
  if (!isEmpty || wanted.row.type == TemplateType::Feature) return S_OK;
  return RefuseRequest(E_FAIL, Message(Msg::TemplateDefinitionEmpty));
}

HRESULT CreateEditingTemplates(const SharedTemplateManager& manager, std::vector<RequestedTemplate> wanted,
                               std::vector<SharedTemplate>* stored) {
  if (wanted.empty()) return S_OK;
  TemplateEdit edit(manager, "SharedTemplateManager::CreateEditingTemplates", Msg::TemplatesNotCreated);
  edit.Trace("Sort templates to be created in specific order i.e., feature, preset and group.");
  for (RequestedTemplate& one : wanted) RETURN_IF_FAILED(edit.ValidateUntrustedContent(&one.row));
  RETURN_IF_FAILED(edit.Start());
  for (const auto& [type, word] : kOrderOfCreation) {
    edit.Trace("Creating %s templates (if any).", word);
    for (RequestedTemplate& one : wanted) {
      if (one.row.type != type) continue;
      RETURN_IF_FAILED(CreateOne(manager, edit, &one));
      stored->push_back(one.row);
    }
  }
  return edit.Commit();
}

HRESULT UpdateEditingTemplates(const SharedTemplateManager& manager, std::vector<RequestedTemplate> wanted,
                               std::vector<SharedTemplate>* stored) {
  if (wanted.empty()) return S_OK;
  TemplateEdit edit(manager, "SharedTemplateManager::UpdateEditingTemplates", Msg::TemplatesNotUpdated);
  RETURN_IF_FAILED(edit.Start());
  for (RequestedTemplate& one : wanted) {
    RETURN_IF_FAILED(UpdateOne(manager, edit, &one));
    stored->push_back(std::move(one.row));
  }
  return edit.Commit();
}

HRESULT DeleteEditingTemplates(const SharedTemplateManager& manager, std::span<const Guid> globalIds) {
  if (globalIds.empty()) return S_OK;
  TemplateEdit edit(manager, "SharedTemplateManager::DeleteEditingTemplates", Msg::TemplatesNotDeleted);
  RETURN_IF_FAILED(edit.Start());
  // First, so that what they need of each other does not count.
  edit.Trace("Perform deletion of all related entries for templates being deleted.");
  if (const HRESULT deleted = manager.store.DeleteReferences(globalIds); Failed(deleted)) {
    edit.Trace("Failed to delete related entries for templates using globalIds: '%s'.", GuidSetToText(globalIds));
    return edit.Step(deleted, Msg::TemplateReferencesNotDeleted);
  }
  StoredTemplates stored;
  std::vector<TemplateReference> references;
  RETURN_IF_FAILED(edit.Load(globalIds, &stored));
  RETURN_IF_FAILED(edit.Step(manager.store.FindReferences(TemplateStore::Side::Destination, globalIds, &references),
                             Msg::TemplatesNotDeleted));
  edit.Trace("Ensure that the templates being deleted are not in use.");
  for (const Guid& globalId : globalIds) {
    const auto [found, isUnknown] = stored.try_emplace(globalId, SharedTemplate{.globalId = globalId});
    RETURN_IF_FAILED(CheckDeletable(edit, found->second, references));
  }
  edit.Trace("Perform deletion of templates using globalIds.");
  RETURN_IF_FAILED(edit.Noted(manager.store.Delete(globalIds), "Failed to delete templates using globalIds: '%s'.",
                              GuidSetToText(globalIds)));
  return edit.Commit();
}

}  // namespace orvane
