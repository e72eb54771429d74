/*
 * Adds, changes and deletes shared templates, one transaction per request. The three public
 * functions create a TemplateEdit, call Start, run the checks and writes, and call Commit last; a
 * refusal on the way leaves by exception, so Commit is not reached. Step wraps the calls to the
 * store and turns their failures into a message for the client and words for the log.
 * TakeDefinition is the centre of adding and changing: it resolves what a definition refers to,
 * checks it, encodes the definition into the row and returns the references to be stored.
 */
#include "templates/template_edits.h"

#include <algorithm>
#include <set>

#include "base/caller.h"
#include "base/markup.h"
#include "geodatabase/work.h"
#include "request/refusals.h"
#include "service/graphic_orvane.h"

namespace orvane {
namespace {

constexpr HRESULT E_NO_SUCH_RELATIONSHIP = ResultOf(0x80042859);

using StoredTemplates = std::map<Guid, SharedTemplate>;

// One request's unit of work, with the checks that adding and changing share.
class TemplateEdit {
 public:
  // `failure` is the general message of the request, used where a step has none of its own. The
  // manager is held by reference and must outlive the edit.
  TemplateEdit(const SharedTemplateManager& manager, const char* method, Msg failure)
      : m_manager(manager), m_method(method), m_failure(failure), m_guard(manager.service.data.workspace) {}

  void Trace(LogText text, const auto&... arguments) const { LogTrace(m_method, text, arguments...); }
  [[noreturn]] void Fail(HRESULT code, Msg message, const auto&... arguments) const {
    const String text = Message(message, arguments...);
    Trace(text);
    kelvo::Fail(RefuseRequest(code, text));
  }
  // The words of a failure go to the log, the client reads the message.
  auto Step(const auto& work, Msg message) const {
    try {
      return work();
    } catch (const HResultError&) {
      // Must stay inside the handler: ResultOfException takes no argument and reads the exception
      // now being handled.
      Fail(LogFailure(ResultOfException(), m_method), message);
    }
  }
  // With a line of its own in the trace.
  auto Step(const auto& work, Msg message, LogText line, const auto&... arguments) const {
    const auto traced = [&] {
      try {
        return work();
      } catch (const HResultError&) {
        // Logged before the rethrow, so the line with the arguments stands ahead of the failure
        // that the outer Step logs.
        Trace(line, arguments...);
        throw;
      }
    };
    return Step(traced, message);
  }

  void Start() {
    Step([&] { m_guard.Start(); }, m_failure, "Failed to start transaction.");
  }
  void Commit() {
    Step([&] { m_guard.Commit(); }, m_failure, "Failed to commit transaction.");
  }

  StoredTemplates Load(std::span<const Guid> globalIds) const;
  void RequireOwner(const SharedTemplate& stored) const {
    if (!MayChange(stored)) Fail(E_FAIL, Msg::TemplateNotOwned, stored.globalId);
  }
  void RequireLayer(const SharedTemplate& of) const {
    if (!m_manager.LayersOf(of.dataset)) Fail(E_FAIL, Msg::TemplateWithoutLayer, of.globalId);
  }
  // Whoever uses the template would be refused for it.
  void RequireSubtype(const SharedTemplate& of) const {
    // Looks at the first layer of the dataset and dereferences the set directly, so RequireLayer
    // must have passed before; ValidateUntrustedContent sees to that.
    const GraphicFeatureLayer& layer = *m_manager.service.layers.GetLayer(*m_manager.LayersOf(of.dataset)->begin());
    const TableInfoPtr table = layer.source.table->Info();
    const int32_t subtype = of.subtype.value_or(-1);
    // With subtypes 1 and 2 in the table, 2 or no subtype passes and 5 is refused; a table without
    // subtypes accepts any number.
    if (subtype >= 0 && !table->subtypes.empty() && !table->FindSubtype(subtype)) {
      Fail(E_FAIL, Msg::InvalidValue, kSubtype);
    }
  }
  void ValidateUntrustedContent(SharedTemplate& row) const;
  // Checks the definition and puts it into the row. Gives what it refers to.
  std::vector<TemplateReference> TakeDefinition(RequestedTemplate& wanted) const;

 private:
  void RefuseCircle(const Guid& globalId, std::vector<Guid> used) const;
  StoredTemplates LoadReferencedTemplates(const SharedTemplate& of, const TemplateReferences& named) const;
  void CheckRelationshipReference(const RequestedTemplate& of, const Guid& relationshipClass,
                                  const SharedTemplate& related) const;
  void Encode(DefinitionContext context, RequestedTemplate& wanted) const;

  const SharedTemplateManager& m_manager;
  const char* m_method;
  const Msg m_failure;
  EditGuard m_guard;
};

StoredTemplates TemplateEdit::Load(std::span<const Guid> globalIds) const {
  std::vector<SharedTemplate> found =
      Step([&] { return m_manager.store.Find(globalIds); }, m_failure,
           "Failed to initialize EditingTemplateStorageHelper(...) using globalIds: '%s'.", GuidSetToText(globalIds));
  StoredTemplates stored;
  for (SharedTemplate& row : found) stored.emplace(row.globalId, std::move(row));
  return stored;
}

void TemplateEdit::ValidateUntrustedContent(SharedTemplate& row) const {
  // Comes first because RequireSubtype and later steps rely on the dataset having a layer.
  RequireLayer(row);
  const std::pair<const char*, std::optional<String>*> texts[] = {
      {c_name, &row.name}, {c_description, &row.description}, {kTags, &row.tags}};
  for (const auto& [key, text] : texts) {
    if (*text && !m_manager.ScreenInput(&**text)) Fail(E_FAIL, Msg::UntrustedHtml, key);
  }
}

// A client that lays out such a template would never come to an end.
void TemplateEdit::RefuseCircle(const Guid& globalId, std::vector<Guid> used) const {
  // Follows stored references level by level. If A is to use B, B uses C and C uses A, the levels
  // are {B}, {C}, {A}, and the last one is refused. `seen` keeps a template from being queued
  // twice on shared paths, so the walk ends.
  for (std::set<Guid> seen; !used.empty();) {
    if (std::ranges::count(used, globalId) > 0) {
      FailWithDetail(RefuseRequest(E_FAIL, Message(Msg::InvalidValue, kDefinition)),
                     "The template would contain itself.");
    }
    const std::vector<TemplateReference> references =
        Step([&] { return m_manager.store.FindReferences(TemplateStore::Side::Origin, used); }, m_failure);
    used.clear();
    for (const auto& [kind, origin, destination] : references) {
      if (kind == TemplateReference::Kind::Template && seen.insert(destination).second) used.push_back(destination);
    }
  }
}

StoredTemplates TemplateEdit::LoadReferencedTemplates(const SharedTemplate& of, const TemplateReferences& named) const {
  if (named.templates.empty()) return {};
  Trace("Perform get template Ids using referenced template globalIds: '%s'.", GuidSetToText(named.templates));
  StoredTemplates used = Load(named.templates);
  for (const Guid& globalId : named.templates) {
    // Else a stranger could learn of a private template, and keep its owner from deleting it.
    const auto found = used.find(globalId);
    if (found == used.end() || !MaySee(found->second)) Fail(E_FAIL, Msg::ReferencedTemplateMissing, globalId);
    RequireLayer(found->second);
  }
  // The remaining rules concern groups: one used template is the base part, and it must lie on the
  // same dataset as the group. at() relies on the base part being among the named templates.
  if (of.type != TemplateType::Group) return used;
  if (!named.basePart) Fail(E_FAIL, Msg::BasePartMissing);
  if (used.at(*named.basePart).dataset != of.dataset) Fail(E_FAIL, Msg::InvalidBasePart, *named.basePart);
  return used;
}

void TemplateEdit::CheckRelationshipReference(const RequestedTemplate& of, const Guid& relationshipClass,
                                              const SharedTemplate& related) const {
  const RelationshipRegistry& relationships = m_manager.service.relationships;
  const int32_t id = relationships.FindByCatalogId(relationshipClass);
  const RelationshipEntry* entry = relationships.Find(id);
  if (!entry) Fail(E_NO_SUCH_RELATIONSHIP, Msg::RelationshipClassNotFound, relationshipClass);
  const ComPtr<ITable> origin = Step([&] { return entry->relationship->GetOriginClass(); }, m_failure);
  const ComPtr<ITable> destination = Step([&] { return entry->relationship->GetDestinationClass(); }, m_failure);
  // The relationship has to run from this template's dataset to that of the related template; the
  // reverse direction is refused.
  if (origin->CatalogId() != of.row.dataset) {
    Fail(E_FAIL, Msg::NotRelationshipOrigin, of.layerId.value_or(-1), id, relationshipClass);
  }
  if (destination->CatalogId() != related.dataset) {
    Fail(E_FAIL, Msg::NotRelationshipDestination, related.globalId, id, relationshipClass);
  }
  if (destination->Type() != DatasetType::Table) Fail(E_FAIL, Msg::RelatedTemplateSpatial, related.globalId);
}

void TemplateEdit::Encode(DefinitionContext context, RequestedTemplate& wanted) const {
  const ComPtr<ISpatialReference> reference =
      Step([&] { return m_manager.WithTransformation(context.reference, wanted.row); }, m_failure);
  context.reference = reference;
  String refused;
  const HRESULT encoded = EncodeDefinition(context, wanted.definition, &wanted.row, &refused);
  if (Succeeded(encoded)) return;
  Trace("Failed to convert json definition into pbf for template: '%s'.", wanted.row.globalId);
  // An empty `refused` means that no particular value was reported: the code goes to the log and
  // the client gets the general message. Otherwise the text tells what was refused, and is encoded
  // since it returns to the client.
  if (refused.empty()) Fail(LogFailure(encoded, m_method), m_failure);
  Fail(E_FAIL, encoded == E_FIELD_VALUE ? Msg::UntrustedHtml : Msg::InvalidValue, EncodeMarkup(refused));
}

std::vector<TemplateReference> TemplateEdit::TakeDefinition(RequestedTemplate& wanted) const {
  using enum TemplateReference::Kind;
  const SharedTemplate& row = wanted.row;
  const DefinitionContext context = m_manager.ForInput();
  // Requires row.type to be set; adding checks it beforehand and changing copies it from the
  // stored row.
  const TemplateReferences named = ReadReferences(context, *row.type, wanted.definition);
  const StoredTemplates used = LoadReferencedTemplates(row, named);
  // Runs before the old references of a changed template are deleted. They do not affect the
  // outcome, as the walk refuses as soon as it reaches the template itself.
  RefuseCircle(row.globalId, named.templates);
  std::vector<TemplateReference> references;
  for (const Guid& globalId : named.templates) references.push_back({Template, row.globalId, globalId});
  for (const auto& [relationshipClass, related] : named.related) {
    CheckRelationshipReference(wanted, relationshipClass, used.at(related));
    references.push_back({RelationshipClass, row.globalId, relationshipClass});
  }
  for (const Guid& dataset : named.datasets) references.push_back({Dataset, row.globalId, dataset});
  Encode(context, wanted);
  return references;
}

// A template can use others from the same request if those are stored first. With a group G sent
// before its feature F, F is created first, and G then finds it in LoadReferencedTemplates.
constexpr std::pair<TemplateType, const char*> kOrderOfCreation[] = {
    {TemplateType::Feature, "feature"}, {TemplateType::Preset, "preset"}, {TemplateType::Group, "group"}};

void CreateOne(const SharedTemplateManager& manager, const TemplateEdit& edit, RequestedTemplate& wanted) {
  edit.RequireSubtype(wanted.row);
  const std::vector<TemplateReference> references = edit.TakeDefinition(wanted);
  wanted.row.user = CurrentCaller().user;
  edit.Trace("Create editing templates.");
  edit.Step([&] { manager.store.Insert(&wanted.row); }, Msg::TemplatesNotCreated);
  if (!references.empty()) edit.Trace("Create related rows for editing templates.");
  edit.Step([&] { manager.store.AddReferences(references); }, Msg::TemplateReferencesNotCreated);
}

void UpdateOne(const SharedTemplateManager& manager, const TemplateEdit& edit, RequestedTemplate& wanted) {
  SharedTemplate& row = wanted.row;
  const StoredTemplates found = edit.Load({&row.globalId, 1});
  if (found.empty()) edit.Fail(E_FAIL, Msg::TemplateMissing, row.globalId);
  const SharedTemplate& stored = found.begin()->second;
  edit.RequireOwner(stored);
  // Identity, type and hash come from the store and overwrite what was sent; the checks below
  // depend on the type.
  row.id = stored.id;
  row.type = stored.type.value_or(TemplateType::Feature);
  row.hash = stored.hash;
  // While its dataset still has a layer, a template stays there and a layer sent by the client is
  // ignored. Otherwise the client's dataset remains in the row, and RequireLayer decides whether
  // it will do.
  if (const std::set<int32_t>* layers = manager.LayersOf(stored.dataset)) {
    row.dataset = stored.dataset;
    wanted.layerId = *layers->begin();
  }
  ValidateDefinitionNotEmpty(wanted);
  edit.ValidateUntrustedContent(row);
  // Precedes the line that fills in the stored subtype, so just a subtype that was sent is
  // checked; an old one that no longer fits does not block other changes.
  edit.RequireSubtype(row);
  if (!row.subtype) row.subtype = stored.subtype;

  if (wanted.definition) {
    std::vector<SharedTemplate> whole =
        edit.Step([&] { return manager.store.Search({}, {stored.id}, TemplateStore::Definitions::Read); },
                  Msg::TemplatesNotUpdated);
    // EncodeDefinition receives this row and so finds the stored definition in it. After a move to
    // another dataset the old definition is not carried over.
    if (!whole.empty() && stored.dataset == row.dataset) row.definition = std::move(whole.front().definition);
    // Checks come before the deletion; the new references then replace the old ones. Without a
    // definition in the request the references stay untouched.
    const std::vector<TemplateReference> references = edit.TakeDefinition(wanted);
    edit.Trace("Perform deletion of all related entries for templates being updated.");
    edit.Step([&] { manager.store.DeleteReferences({&row.globalId, 1}); }, Msg::RelatedEntriesNotDeleted);
    if (!references.empty()) edit.Trace("Perform creation of related entries for the updated templates.");
    edit.Step([&] { manager.store.AddReferences(references); }, Msg::TemplateReferencesNotCreated);
  }
  edit.Trace("Perform update templates.");
  edit.Step([&] { manager.store.Update(row); }, Msg::TemplatesNotUpdated);
}

void CheckDeletable(const TemplateEdit& edit, const SharedTemplate& stored,
                    std::span<const TemplateReference> references) {
  edit.RequireOwner(stored);
  std::vector<Guid> users;
  for (const auto& [kind, origin, destination] : references) {
    if (kind == TemplateReference::Kind::Template && destination == stored.globalId) users.push_back(origin);
  }
  if (users.empty()) return edit.RequireLayer(stored);
  // The users are named in the log alone; the client learns just that the template is in use.
  edit.Trace("Failed to delete template: '%s'. Template is being used by: '%s'", stored.globalId, GuidSetToText(users));
  edit.Fail(E_FAIL, Msg::TemplateInUse, stored.globalId);
}

}  // namespace

void ValidateDefinitionNotEmpty(const RequestedTemplate& wanted) {
  // A missing definition passes here: adding refuses it in RequireMembersOfAdd, and for a change
  // it means that none was sent. An empty one is accepted for features.
  const bool isEmpty = wanted.definition && wanted.definition->Count() == 0;
  if (isEmpty && wanted.row.type != TemplateType::Feature) {
    Fail(RefuseRequest(E_FAIL, Message(Msg::TemplateDefinitionEmpty)));
  }
}

std::vector<SharedTemplate> CreateEditingTemplates(const SharedTemplateManager& manager,
                                                   std::vector<RequestedTemplate> wanted) {
  std::vector<SharedTemplate> stored;
  if (wanted.empty()) return stored;
  TemplateEdit edit(manager, "SharedTemplateManager::CreateEditingTemplates", Msg::TemplatesNotCreated);
  edit.Trace("Sort templates to be created in specific order i.e., feature, preset and group.");
  for (RequestedTemplate& one : wanted) edit.ValidateUntrustedContent(one.row);
  edit.Start();
  for (const auto& [type, word] : kOrderOfCreation) {
    edit.Trace("Creating %s templates (if any).", word);
    for (RequestedTemplate& one : wanted) {
      if (one.row.type != type) continue;
      CreateOne(manager, edit, one);
      // Copied after CreateOne, which hands this row to the store by address, so the result
      // carries what was written into it.
      stored.push_back(one.row);
    }
  }
  edit.Commit();
  return stored;
}

std::vector<SharedTemplate> UpdateEditingTemplates(const SharedTemplateManager& manager,
                                                   std::vector<RequestedTemplate> wanted) {
  std::vector<SharedTemplate> stored;
  if (wanted.empty()) return stored;
  TemplateEdit edit(manager, "SharedTemplateManager::UpdateEditingTemplates", Msg::TemplatesNotUpdated);
  edit.Start();
  for (RequestedTemplate& one : wanted) {
    // Templates are stored one by one, so a later one is checked against the earlier changes: if A
    // now uses B, letting B use A in the same request is refused.
    UpdateOne(manager, edit, one);
    stored.push_back(std::move(one.row));
  }
  edit.Commit();
  return stored;
}

void DeleteEditingTemplates(const SharedTemplateManager& manager, std::span<const Guid> globalIds) {
  if (globalIds.empty()) return;
  TemplateEdit edit(manager, "SharedTemplateManager::DeleteEditingTemplates", Msg::TemplatesNotDeleted);
  edit.Start();
  // First, so that what they need of each other does not count.
  edit.Trace("Perform deletion of all related entries for templates being deleted.");
  edit.Step([&] { manager.store.DeleteReferences(globalIds); }, Msg::TemplateReferencesNotDeleted,
            "Failed to delete related entries for templates using globalIds: '%s'.", GuidSetToText(globalIds));
  StoredTemplates stored = edit.Load(globalIds);
  // What is left are uses by templates outside of the request. If A uses B and both go, nothing
  // remains; if C still uses B, the request is refused.
  const std::vector<TemplateReference> references =
      edit.Step([&] { return manager.store.FindReferences(TemplateStore::Side::Destination, globalIds); },
                Msg::TemplatesNotDeleted);
  edit.Trace("Ensure that the templates being deleted are not in use.");
  for (const Guid& globalId : globalIds) {
    // An id without a stored row gets a bare one and goes through the same checks; a repeated id
    // finds the row from before.
    const auto [found, isUnknown] = stored.try_emplace(globalId, SharedTemplate{.globalId = globalId});
    CheckDeletable(edit, found->second, references);
  }
  edit.Trace("Perform deletion of templates using globalIds.");
  edit.Step([&] { manager.store.Delete(globalIds); }, Msg::TemplatesNotDeleted,
            "Failed to delete templates using globalIds: '%s'.", GuidSetToText(globalIds));
  edit.Commit();
}

}  // namespace orvane
