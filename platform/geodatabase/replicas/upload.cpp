#include <algorithm>
#include <ranges>
#include <unordered_set>

#include "base/property_set.h"
#include "com/error_info.h"
#include "geodatabase/attachments.h"
#include "geodatabase/each_row.h"
#include "geodatabase/feature_mentions.h"
#include "geodatabase/history/history_state.h"
#include "geodatabase/history/part_links.h"
#include "geodatabase/history/unique_keys.h"
#include "geodatabase/replicas/exchange.h"
#include "geodatabase/replicas/meant_rows.h"
#include "geodatabase/row_mapper.h"
#include "geodatabase/store/observers.h"
#include "geodatabase/store/row_checks.h"
#include "geometry/projection.h"
#include "sql/conversions.h"

namespace kelvo::replicas {
namespace {

using Values = std::vector<SentRow::Value>;

// In older copies a layer that was saved over itself takes a row under the id of another.
constexpr std::string_view kDuplicateRow =
    "Duplicate row. The copy has two with this global id. Delete one of them; or save the layer over itself once more, "
    "which gives it an id of its own.";

// What is wrong with one row; any other failure ends the upload.
struct Refusal {
  EditError error;
  // Once the other rows of the upload are written: one of them has the unique value, or is the row that this one names.
  bool mayPass = false;
};

bool Holds(IRow* row, const SentRow::Value& sent) {
  bool same = false;
  ThrowIfFailed(SameValue(row->GetValue(sent.field), sent.value, &same));
  return same;
}

bool HoldsAll(IRow* row, const Values& values) {
  return std::ranges::all_of(values, [&](const SentRow::Value& value) { return Holds(row, value); });
}

// Some formats have no empty texts.
bool IsEmptyTextAsNone(const Variant& original, const Variant& sent) {
  return sent.IsNothing() && original.IsText() && original.Text().empty();
}

// Applies the rows that an upload has for one table.
class TableUpload {
 public:
  TableUpload(Scope& scope, Participant& participant, const DeltaReader& delta, ISpatialReference* reference,
              const SyncOptions& options, bool serverWins, UploadOutcome& outcome)
      : m_scope(scope),
        m_delta(delta),
        m_reference(reference),
        m_own(participant),
        m_share(*participant.share),
        m_info(m_share.Info()),
        m_options(options),
        m_serverWins(serverWins),
        m_holdsFindings(HoldsFindings(*scope.Version().GetStore().GetCatalogue(), *participant.share->entry)),
        m_outcome(outcome),
        m_table(scope.Open(m_share, 0)),
        m_start(scope.Version().GetMoment()),
        m_store(m_table->GetStore()),
        m_meant(scope, participant, delta) {
    m_findRow = Format("SELECT %s FROM %s WHERE %s = ?", QuoteName(m_info.fields[m_info.objectId].name),
                       m_table->GetSource().name, QuoteName(m_share.GlobalIdName()));
    ThrowIfFailed(CreatePropertySet(m_attributes.Out()));
    for (const Field& field : m_share.fields) {
      if (const int position = m_info.fields.Find(field.name); TakesValues(m_share, position))
        m_writable.push_back(position);
    }
    for (const String& field : delta.Find(m_share.name)->lacked) m_lacked.push_back(m_info.fields.Find(field));
    for (const AttributeRule& rule : m_info.rules) {
      if (rule.enabled && rule.kind == RuleKind::Calculation) m_filled.push_back(rule.field);
    }
    for (const Field& field : m_share.fields) {
      const int position = m_info.fields.Find(field.name);
      const bool isId = position == m_info.objectId || position == m_info.globalId;
      if (m_info.IsMaintained(position) && !isId) m_filled.push_back(position);
    }
    const CataloguePtr catalogue = scope.Version().GetStore().GetCatalogue();
    for (const int32_t id : m_info.relationships) {
      const RelationshipInfo& related = *catalogue->Find(id)->relationship;
      if (related.composite && related.destination == m_info.id)
        m_wholes.push_back(m_info.fields.Find(related.originForeignKey));
    }
    if (m_share.kind != Share::Kind::Attachments) m_ends = history::ReadEnds(m_store.History().State(), m_info.id);
  }

  void Apply(Change kind) {
    m_meant.Prepare(kind);
    const bool hasUnits = history::HasUnits(m_info);
    std::unordered_set<String> seen;
    SentRows rows(m_delta, m_share, kind, m_reference);
    for (SentRow row; rows.Next(&row);) {
      if (!row.flaw && !row.former.empty()) m_meant.Identify(&row);
      const bool isSecond = kind != Change::Delete && !row.globalId.empty() && !seen.insert(row.globalId).second;
      if (isSecond && !row.flaw) row.flaw = RefusalOf(kind, kDuplicateRow);
      // Before it is asked what has become of the insert.
      if (const auto known = m_newIds.find(row.globalId); kind == Change::Update && known != m_newIds.end()) {
        row.former = std::exchange(row.globalId, known->second);
      }
      const ComPtr<IRow> stored = kind == Change::Update && hasUnits ? Find(row.globalId) : nullptr;
      const auto gains = [&](const SentRow::Value& value) { return UnitsGained(stored, value); };
      if (stored && std::ranges::any_of(row.values, [&](int64_t gained) { return gained < 0; }, gains)) {
        // Associations may name what it gets besides.
        TakeAhead(row, [&](const SentRow::Value& value) { return gains(value) > 0 || NamesWhole(value); });
        m_divided.push_back(std::move(row));
      } else {
        TakeOrWait(row, kind);
      }
    }
  }

  // The client has shared out the associations of these rows itself, or deleted them with a part, so they come first.
  void TakeDividedRows() {
    for (SentRow& row : std::exchange(m_divided, {})) TakeOrWait(row, Change::Update);
  }

  void TakeWaitingRows() {
    for (auto& [row, kind] : std::exchange(m_waiting, {})) {
      m_outcome.waitingAdds.erase(row.globalId);
      TakeOrWait(row, kind);
    }
  }

  // For rows that exchange unique values, so that none of them can be the first.
  void TakeRowsAtOnce() {
    while (!m_waiting.empty()) {
      const Participant own = m_own;
      const UploadOutcome outcome = m_outcome;
      const std::map<size_t, Refusal> refused = TryAtOnce();
      if (refused.empty()) break;
      m_own = own;
      m_outcome = outcome;
      for (const auto& [index, refusal] : refused) Refuse(m_waiting[index].first, m_waiting[index].second, refusal);
      // Nothing stays, so nobody need know who else waits for these.
      if (m_options.rollbackOnFailure) break;
      for (const size_t index : refused | std::views::keys | std::views::reverse)
        m_waiting.erase(m_waiting.begin() + index);
    }
    for (const auto& [row, kind] : m_waiting) m_outcome.waitingAdds.erase(row.globalId);
    m_waiting.clear();
  }

  void MeetOtherRows() {
    TakeBack(Receive(*m_table, m_own.uploaded, m_own.added));
    const auto namesUnits = [&](const history::PartLink& link) { return NamesUnits(link); };
    if (std::ranges::none_of(m_ends, namesUnits)) return;
    // One side may have divided or combined the rows that the other names in an association or a subnetwork's source.
    const int64_t version = VersionOfRows(m_info, m_scope.Version().State());
    const Moment before = m_start - 1;
    const IdSet addedByOthers = GetDifferenceIds(m_table, m_own.heard, before).inserts;
    IdSet mine = m_seekingUnits, theirs;
    for (const history::PartLink& link : m_ends | std::views::filter(namesUnits)) {
      mine.AddAll(PartsOfChanged(link, version, link.part.Present(version, m_own.added), before, m_own.heard));
      theirs.AddAll(
          PartsOfChanged(link, version, link.part.Present(version, addedByOthers), history::kPresent, before));
    }
    const IdSet back = BringBack(addedByOthers, before);
    theirs.AddAll(back);
    Receive(*m_table, theirs, back, m_scope.Open(m_share, before));
    if (mine.IsEmpty()) return;
    ForEachRow(m_table, {.ids = mine},
               [&](IRow* row) { m_own.toCorrect.insert(row->GetValue(m_info.globalId).AsText()); });
    TakeBack(Receive(*m_table, mine, mine, m_scope.Open(m_share, m_own.heard)));
  }

 private:
  void TakeBack(const std::vector<Guid>& gone) {
    for (const Guid& id : gone) {
      m_own.toCorrect.insert(GuidText(id));
      ++m_outcome.summary.dropped;
    }
  }

  // What others have connected to a row went with it, though the client may only have combined that row with another.
  // Gives those that are back, to go again where nobody has their units.
  IdSet BringBack(const IdSet& addedByOthers, Moment before) {
    IdSet back;
    const IdSet gone = GetDifferenceIds(m_table, before, history::kPresent).deletes;
    if (gone.IsEmpty()) return back;
    const ComPtr<IInsertCursor> rows = m_table->OpenInsert(false);
    ForEachRow(m_scope.Open(m_share, before), {.ids = gone}, [&](IRow* row) {
      const String id = row->GetValue(m_info.globalId).AsText();
      if (!addedByOthers.Contains(row->Id()) || m_own.deleted.contains(id)) return;
      rows->InsertWithId(row);
      back.Add(row->Id());
    });
    return back;
  }

  // By that value; below 0 where the row loses some.
  int64_t UnitsGained(IRow* row, const SentRow::Value& sent) const {
    const bool isFirst = sent.field == m_info.fields.Find(kFirstUnitField);
    if (!isFirst && sent.field != m_info.fields.Find(kLastUnitField)) return 0;
    const Variant present = row->GetValue(sent.field);
    if (!sent.value.IsInteger() || !present.IsInteger()) return 0;
    return isFirst ? present.Integer() - sent.value.Integer() : sent.value.Integer() - present.Integer();
  }

  // And the server can tell which the client means.
  bool NamesUnits(const history::PartLink& link) const {
    return link.hasUnits && m_own.heard > 0 && m_own.heard >= m_info.historySince;
  }

  std::optional<Refusal> Take(SentRow& row, Change kind) {
    try {
      // A row that was added and then changed stands twice in the upload of a file.
      if (kind == Change::Update && m_outcome.refusedAdds.contains(row.globalId)) return std::nullopt;
      if (m_holdsFindings && !IsKindAllowed(kind)) return LeaveToOwnService(row);
      if (row.flaw) throw Refusal{*row.flaw};
      FollowNewIds(&row);
      kind == Change::Insert ? Insert(row) : kind == Change::Update ? Update(row) : Delete(row);
      if (!row.former.empty()) m_own.toCorrect.insert({row.former, row.globalId});
      return std::nullopt;
    } catch (Refusal& refusal) {
      ClearErrorInfo();
      return std::move(refusal);
    }
  }

  // The copy's own service notes dirty areas and errors, as this one does of what is uploaded.
  std::optional<Refusal> LeaveToOwnService(const SentRow& row) {
    if (!row.globalId.empty()) m_own.toCorrect.insert(row.globalId);
    if (!row.former.empty()) m_own.toCorrect.insert(row.former);
    return std::nullopt;
  }

  void Refuse(const SentRow& row, Change kind, const Refusal& refusal) {
    const String& known = row.former.empty() ? row.globalId : row.former;
    m_own.results.push_back({known, -1, refusal.error.code, refusal.error.text, kind});
    m_outcome.hasRefusals = true;
    m_outcome.refusesWholeRows |= m_own.isWhole && kind == Change::Insert && m_meant.FirstSeen(row.globalId) != 0;
    m_outcome.waitingAdds.erase(row.globalId);
    if (kind == Change::Insert && !row.globalId.empty()) m_outcome.refusedAdds.insert(row.globalId);
  }

  void TakeOrWait(SentRow& row, Change kind) {
    const bool followsOne = kind == Change::Update && m_outcome.waitingAdds.contains(row.globalId);
    const std::optional<Refusal> refusal = followsOne ? Refusal{.mayPass = true} : Take(row, kind);
    if (!refusal) return;
    if (!refusal->mayPass) return Refuse(row, kind, *refusal);
    if (kind != Change::Delete) TakeAhead(row, [&](const SentRow::Value& value) { return NamesWhole(value); });
    if (kind == Change::Insert) m_outcome.waitingAdds.insert(row.globalId);
    m_waiting.emplace_back(std::move(row), kind);
  }

  // The old whole of a part that comes later may be deleted, and would take it along.
  bool NamesWhole(const SentRow::Value& value) const { return std::ranges::count(m_wholes, value.field) > 0; }

  // The other values of the row follow later.
  void TakeAhead(SentRow sent, const std::function<bool(const SentRow::Value&)>& isUrgent) {
    std::erase_if(sent.values, [&](const SentRow::Value& value) { return !isUrgent(value); });
    if (sent.values.empty() || !Find(sent.globalId)) return;
    sent.isMended = true;
    Take(sent, Change::Update);
  }

  // Gives the rows that are refused, and then has changed nothing.
  std::map<size_t, Refusal> TryAtOnce() {
    AtomicChange change(m_store);
    change.Start();
    HistoryState& history = m_store.History().State();
    history.exchanging.clear();
    for (const auto& [row, kind] : m_waiting) {
      m_outcome.waitingAdds.erase(row.globalId);
      const ComPtr<IRow> stored = Find(row.globalId);
      if (!stored) continue;
      if (VersionOfRows(m_info, m_scope.Version().State()) != 0) {
        history.exchanging.emplace(m_info.id, stored->Id());
      } else {
        history::FreeUniqueValues(m_store.Connection(), *history.HistoryOf(m_info.id), {stored->Id()}, &row.written);
      }
    }
    std::map<size_t, Refusal> refused;
    for (size_t i = 0; i < m_waiting.size(); ++i) {
      SentRow row = m_waiting[i].first;
      if (std::optional<Refusal> refusal = Take(row, m_waiting[i].second)) refused.emplace(i, *std::move(refusal));
    }
    if (refused.empty()) change.Commit();
    return refused;
  }

  bool HoldsAttachments() const { return m_share.kind == Share::Kind::Attachments; }

  // The client has one row of that id, so whatever names it there means this one.
  void FollowNewIds(SentRow* sent) const {
    if (m_outcome.newIds.empty()) return;
    for (SentRow::Value& value : sent->values) {
      if (m_info.fields[value.field].type != FieldType::GUID || value.value.IsNothing()) continue;
      const auto known = m_outcome.newIds.find(value.value.AsText());
      if (known == m_outcome.newIds.end()) continue;
      value.value = known->second;
      sent->isMended = true;
    }
  }

  // What says the same as the row here is that row.
  bool AddsAnother(const SentRow& sent, Moment first) {
    if (!m_meant.MeansAnother(sent, first)) return false;
    if (m_meant.FirstSeen(m_meant.NewIdFor(sent.globalId)) != 0) return true;
    ComPtr<IRow> row = Find(sent.globalId);
    const bool isInSight = row != nullptr;
    if (!isInSight) row = FindInDefault(sent.globalId);
    if (!row) return first > m_own.heard;
    const ComPtr<IRow> original =
        first > 0 && isInSight ? m_scope.Open(m_share, first)->GetRows({row->Id()})->NextRow() : nullptr;
    if (!SaysTheSame(row, sent.values) && !(original && SaysTheSame(original, sent.values))) return true;
    // From now on the client has it, even if it does not hear of that.
    m_own.strays.insert(sent.globalId);
    m_own.strayedAt = m_scope.Version().GetMoment();
    return false;
  }

  bool SaysTheSame(IRow* row, const Values& values) const {
    return std::ranges::all_of(values, [&](const SentRow::Value& value) { return IsFrom(row, value); });
  }

  // Whether a copy of the row has that value.
  bool IsFrom(IRow* row, const SentRow::Value& sent) const {
    return std::ranges::count(m_filled, sent.field) > 0 || Holds(row, sent) || HoldsSameShape(row, sent) ||
           IsEmptyTextAsNone(row->GetValue(sent.field), sent.value);
  }

  ComPtr<IRow> Find(const String& globalId) const {
    const std::optional<int64_t> id = m_store.QueryInteger(m_findRow, globalId);
    return id ? m_table->GetRow(*id) : nullptr;
  }

  // What was posted since the last reconcile is not in sight of a version.
  ComPtr<IRow> FindInDefault(const String& globalId) const {
    if (VersionOfRows(m_info, m_scope.Version().State()) == 0) return nullptr;
    const ComPtr<ITable> table = m_store.At({})->OpenTable(m_info.id);
    return table->Search({.keyField = m_share.GlobalIdName(), .keys = {globalId}})->NextRow();
  }

  void Drop(const SentRow& sent) {
    m_own.toCorrect.insert(sent.globalId);
    ++m_outcome.summary.dropped;
  }

  void NoteEvent(Change kind) {
    constexpr int kFirstOfAttachments = 3;
    const int bit = kind == Change::Insert ? 0 : kind == Change::Update ? 1 : 2;
    m_outcome.summary.events |= uint64_t{1} << (HoldsAttachments() ? kFirstOfAttachments + bit : bit);
  }

  static void Judge(HRESULT result, Change kind, EditError error = {}, bool mayPass = false) {
    if (Succeeded(result)) return;
    if (!IsFaultOfRow(result)) ThrowIfFailed(result);
    if (error.code == 0) error = RefusalOf(kind, ErrorInfoText(TakeErrorInfo().value_or(ErrorInfo())));
    throw Refusal{std::move(error), mayPass};
  }

  // To attach or detach is to change the row that it is done to, and a delete of that row takes its attachments along.
  bool IsKindAllowed(Change kind) const {
    const SyncLayer& layer = *m_own.owner;
    const bool mayUpdate = m_options.mayUpdate && layer.takesUpdates;
    const bool isAllowed = kind == Change::Insert   ? m_options.mayInsert && layer.takesInserts
                           : kind == Change::Delete ? m_options.mayDelete && layer.takesDeletes
                                                    : mayUpdate;
    return isAllowed || (mayUpdate && HoldsAttachments());
  }

  void CheckKindIsAllowed(Change kind) const {
    if (!IsKindAllowed(kind)) throw Refusal{RefusalOf(kind, "The service does not allow this kind of edit.")};
  }

  const Share& OwnerShare() const { return HoldsAttachments() ? *m_share.links[0].other : m_share; }

  // The row that an attachment goes with; null when it is gone.
  ComPtr<IRow> ParentWith(const Variant& key) const {
    const Share::Link& link = m_share.links[0];
    QueryFilter filter{.keyField = link.other->Info().fields[link.others].name};
    if (!key.IsNothing()) filter.keys = {key.AsText()};
    const IdSet found = m_scope.Ids(*link.other, 0, std::move(filter));
    return found.IsEmpty() ? nullptr : m_scope.Open(*link.other, 0)->GetRow(*found.begin());
  }

  ComPtr<IRow> OwnerOf(IRow* row) const {
    return HoldsAttachments() ? ParentWith(row->GetValue(m_share.links[0].own)) : ComPtr(row);
  }

  // `owner` is a row of the owning share.
  bool Meets(IRow* owner, const Condition& condition) const {
    return condition.IsEmpty() ||
           !m_scope.Ids(OwnerShare(), 0, {.where = condition, .ids = IdSet{owner->Id()}}).IsEmpty();
  }

  // To take an attachment away is to change its row too.
  bool MayTouch(IRow* owner, Change kind) const {
    if (!owner) return false;
    const SyncLayer& layer = *m_own.owner;
    if (kind != Change::Delete) return Meets(owner, layer.updatable);
    return Meets(owner, layer.deletable) && (!HoldsAttachments() || Meets(owner, layer.updatable));
  }

  bool EnforcesDefinition() const { return m_options.enforceWhere && !m_own.owner->definition.IsEmpty(); }

  void CheckDefinition(IRow* owner) const {
    if (EnforcesDefinition() && !Meets(owner, m_own.owner->definition)) {
      throw Refusal{ErrorOf(EditErrorKind::NotAccessible)};
    }
  }

  bool LosesConflict(IRow* row) {
    if (!m_own.contested.Contains(row->Id())) return false;
    m_outcome.hasConflicts = true;
    return m_serverWins;
  }

  HRESULT WritePlainly(IRow* stored, IGeometry* shape, IRow* row, EditError* error) {
    std::optional<RowMapper>& mapper = stored ? m_updates : m_inserts;
    if (!mapper) RETURN_IF_FAILED(mapper.emplace().Init(m_table, {.insert = !stored}));
    RETURN_IF_FAILED(mapper->Check(m_attributes, shape, stored, error));
    return mapper->Write(m_attributes, shape, row, error);
  }

  // False when the layer drops the edit.
  bool Write(const Values& values, IRow* row, Change kind) {
    ComPtr<IGeometry> shape;
    m_attributes->RemoveAll();
    for (const auto& [field, value] : values) {
      if (field == m_info.shape && !value.IsNothing()) {
        shape = query<IGeometry>(value.Object());
      } else {
        ThrowIfFailed(m_attributes->SetProperty(m_info.fields[field].name, value));
      }
    }
    IRow* const stored = kind == Change::Update ? row : nullptr;
    EditError error;
    const HRESULT written = m_own.layer->write ? m_own.layer->write(stored, m_attributes, shape, row, &error)
                                               : WritePlainly(stored, shape, row, &error);
    Judge(written, kind, std::move(error));
    return written == S_OK;
  }

  void CompleteAttachment(IRow* row, IRow* parent) const {
    String memory;
    const Variant value = row->GetValue(RoleOf(m_info.fields, AttachmentRole::Data));
    const std::optional<Cell> data = VariantToCell(value, FieldType::Blob, &memory);
    if (!data) Fail(E_FIELD_VALUE);
    row->PutRaw(RoleOf(m_info.fields, AttachmentRole::Size), static_cast<int64_t>(data->View().size()));
    row->PutRaw(RoleOf(m_info.fields, AttachmentRole::ParentObjectId), parent->Id());
  }

  void StoreRow(IRow* row, IRow* owner, Change kind) {
    if (HoldsAttachments()) CompleteAttachment(row, owner);
    std::optional<AtomicChange> undo;
    if (!HoldsAttachments() && EnforcesDefinition()) undo.emplace(m_store).Start();
    bool isTaken = false;
    const HRESULT stored = Guarded([&] {
      try {
        row->Store();
      } catch (const ValueIsTaken&) {
        isTaken = true;
        throw;
      }
    });
    Judge(stored, kind, {}, isTaken);
    if (undo) {
      CheckDefinition(row);
      undo->Commit();
    }
    m_own.uploaded.Add(row->Id());
    NoteEvent(kind);
  }

  // A field that the client has left out is null in its copy.
  bool HoldsNothingElse(IRow* row, const Values& values) const {
    const auto isSentOrNull = [&](int field) {
      return std::ranges::count(values, field, &SentRow::Value::field) > 0 || row->GetValue(field).IsNothing();
    };
    return std::ranges::all_of(m_filled, isSentOrNull) &&
           (values.size() == m_writable.size() || std::ranges::all_of(m_writable, isSentOrNull));
  }

  void Add(const SentRow& sent) {
    ComPtr<IRow> parent;
    if (HoldsAttachments()) {
      const auto key = std::ranges::find(sent.values, m_share.links[0].own, &SentRow::Value::field);
      if (key == sent.values.end() || key->value.IsNothing())
        throw Refusal{ErrorOf(EditErrorKind::ParentGlobalIdMissing)};
      parent = ParentWith(key->value);
      if (!MayTouch(parent, Change::Update)) return DropOrRefuse(sent, parent, key->value);
      CheckDefinition(parent);
    }
    if (const std::optional<Variant> missing = MissingEnd(sent)) return DropOrRefuse(sent, nullptr, *missing);
    CheckKindIsAllowed(Change::Insert);
    ComPtr<IRow> row = m_table->CreateRow();
    Values values = sent.values;
    const Values takenUnits = TakeOutTakenUnits(&values);
    if (!Write(values, row, Change::Insert)) return Drop(sent);
    for (const SentRow::Value& unit : takenUnits) row->PutRaw(unit.field, unit.value);
    row->PutRaw(m_info.globalId, sent.globalId);
    StoreRow(row, parent, Change::Insert);
    m_own.added.Add(row->Id());
    if (!takenUnits.empty()) m_seekingUnits.Add(row->Id());
    m_own.withdrawn.erase(sent.globalId);
    if (!sent.isMended && HoldsAll(row, sent.values) && HoldsNothingElse(row, sent.values)) m_own.asSent.Add(row->Id());
    NoteAdded(sent, row);
  }

  // An attachment of a row that was refused stays with the client, as that row does.
  void CheckIsNotToCome(const Variant& parent) const {
    if (m_outcome.waitingAdds.contains(parent.AsText())) throw Refusal{.mayPass = true};
    if (m_outcome.refusedAdds.contains(parent.AsText())) throw Refusal{ErrorOf(EditErrorKind::ParentGlobalIdMissing)};
  }

  void DropOrRefuse(const SentRow& sent, IRow* parent, const Variant& key) {
    if (!parent) CheckIsNotToCome(key);
    Drop(sent);
  }

  Variant ValueIn(const Values& values, std::string_view name) const {
    const auto value = std::ranges::find(values, m_info.fields.Find(name), &SentRow::Value::field);
    return value == values.end() ? Variant() : value->value;
  }

  // Whether others have taken some of these units from their row since the client had them there or brought them.
  bool AreTaken(int32_t source, const QueryFilter& havingThem) const {
    const auto hadThem = [&](Moment moment) {
      const RowState state{m_scope.Version().State().branch, moment};
      return m_store.At(state)->OpenTable(source)->Count(havingThem) > 0;
    };
    if (hadThem(0) || hadThem(m_start - 1)) return false;
    const auto broughtThem = [&](Moment upload) { return upload > m_own.heard && hadThem(upload); };
    return hadThem(m_own.heard) || std::ranges::any_of(m_own.answers, broughtThem);
  }

  // Takes the units that others have taken out of the values of an association: who has them now is found at the end
  // (MeetOtherRows), so the network must not ask for them before.
  Values TakeOutTakenUnits(Values* values) const {
    Values taken;
    for (const history::PartLink& link : m_ends) {
      const auto valueOf = [&](std::string_view name) { return ValueIn(*values, name); };
      const Variant first = valueOf(link.firstUnit), last = valueOf(link.lastUnit);
      const bool namesSome = first.IsInteger() && last.IsInteger() && first.Integer() <= last.Integer();
      if (!namesSome || !NamesUnits(link) || !link.part.Includes(valueOf)) continue;
      const String having =
          Format("%s <= %d AND %s >= %d", kFirstUnitField, first.Integer(), kLastUnitField, last.Integer());
      const String key = valueOf(link.part.Field()).AsText();
      if (!AreTaken(link.whole.Class().id, {.where = having, .keyField = link.whole.Field(), .keys = {key}})) continue;
      for (const std::string_view name : {link.firstUnit, link.lastUnit}) {
        const auto unit = std::ranges::find(*values, m_info.fields.Find(name), &SentRow::Value::field);
        taken.push_back(std::move(*unit));
        values->erase(unit);
      }
    }
    return taken;
  }

  // What an association, or a pair of a relationship table, names and the server has not got (any more).
  std::optional<Variant> MissingEnd(const SentRow& sent) const {
    const auto valueOf = [&](std::string_view name) { return ValueIn(sent.values, name); };
    for (const history::PartLink& link : m_ends) {
      const Variant key = valueOf(link.part.Field());
      if (key.IsNothing() || !link.part.Includes(valueOf)) continue;
      if (link.whole.Has(VersionOfRows(m_info, m_scope.Version().State()), key)) continue;
      // The network refuses one that names a feature that never was.
      if (!link.isMention || (link.whole.Knew(key) && !NamesUnits(link))) return key;
    }
    return std::nullopt;
  }

  void NoteAdded(const SentRow& sent, IRow* row) {
    if (m_options.returnIdsForAdds) m_own.results.push_back({sent.globalId, row->Id()});
  }

  // A row that is newer than what the client has heard came from that client, who does not know that it has arrived.
  // What it repeats is no edit: the row may have been changed or deleted since. But what it has deleted itself it may
  // add anew.
  void Insert(SentRow& sent) {
    Moment first = m_meant.FirstSeen(sent.globalId);
    if (AddsAnother(sent, first)) {
      sent.former = std::exchange(sent.globalId, m_meant.NewIdFor(sent.globalId));
      m_newIds[sent.former] = m_outcome.newIds[sent.former] = sent.globalId;
      first = m_meant.FirstSeen(sent.globalId);
    }
    // Of a stray it may not have heard in a later download either.
    const bool isStray = m_own.strays.contains(sent.globalId);
    const bool isRepeated = first > (isStray ? 0 : std::max<Moment>(m_own.heard, 0));
    const ComPtr<IRow> row = first == 0 ? nullptr : Find(sent.globalId);
    const bool isGone = m_own.isWhole ? first != 0 : isRepeated && m_own.hearsBack;
    if (!row) return isGone && !m_own.withdrawn.contains(sent.globalId) ? Drop(sent) : Add(sent);
    if (isRepeated) {
      m_own.resent.Add(row->Id());
      LeaveOutKnownValues(&sent, row->Id(), first);
    }
    if (m_own.isWhole) {
      LeaveOutKnownValues(&sent, row->Id(), std::max<Moment>(m_own.heard, 0));
      if (isStray) LeaveOutFormerValues(&sent, row->Id());
      if (sent.values.empty()) return;
    }
    if (Revise(sent, row)) NoteAdded(sent, row);
  }

  // What the client has from that moment, and no value of a column that it had lost.
  void LeaveOutKnownValues(SentRow* sent, int64_t id, Moment moment) const {
    std::erase_if(sent->values, [&](const SentRow::Value& value) {
      return value.value.IsNothing() && std::ranges::count(m_lacked, value.field) > 0;
    });
    const ComPtr<IRow> original = m_scope.Open(m_share, moment)->GetRows({id})->NextRow();
    if (!original) return;
    std::erase_if(sent->values, [&](const SentRow::Value& value) { return IsFrom(original, value); });
  }

  // Of a row that has left the replica the client has what it was then, whatever it has heard since.
  void LeaveOutFormerValues(SentRow* sent, int64_t id) const {
    if (m_info.registration == Registration::NotVersioned) return;
    const history::ClassHistoryPtr images = m_store.History().State().HistoryOf(m_info.id);
    SqliteStatement moments(m_store.Connection(), images->Sql("SELECT DISTINCT max(h_from, ?) FROM $H WHERE fid = ?"),
                            m_info.historySince, id);
    while (moments.Next()) LeaveOutKnownValues(sent, id, moments.Integer(0));
  }

  // From another reference, that of the copy or of a program there, a shape comes back a little beside its place.
  bool HoldsSameShape(IRow* original, const SentRow::Value& sent) const {
    if (sent.field != m_info.shape || sent.value.IsNothing()) return false;
    const Variant value = original->GetValue(sent.field);
    if (value.IsNothing()) return false;
    Shape shape = query<IGeometry>(value.Object())->Get();
    if (m_reference && !(Project(&shape, m_reference) && Project(&shape, m_share.entry->reference))) return false;
    const Tolerances& within = TolerancesOf(m_share.entry->reference);
    return SameCoordinates(query<IGeometry>(sent.value.Object())->Get(), std::move(shape), within.xy, within.z,
                           within.m);
  }

  void Update(SentRow& sent) {
    const ComPtr<IRow> row = Find(sent.globalId);
    if (!row) Drop(sent);
    if (row && !m_own.added.Contains(row->Id())) Revise(sent, row);
  }

  // False when the edit is dropped.
  bool Revise(SentRow& sent, IRow* row) {
    ComPtr<IRow> owner = OwnerOf(row);
    std::erase_if(sent.values, [&](const SentRow::Value& value) { return Holds(row, value); });
    const bool mayTouch = MayTouch(owner, Change::Update);
    if (!mayTouch || (!sent.values.empty() && LosesConflict(row))) {
      Drop(sent);
      return false;
    }
    m_own.uploaded.Add(row->Id());
    if (HoldsAttachments()) owner = Move(&sent, row, owner);
    if (!sent.values.empty()) WriteChanges(sent, row, owner);
    return true;
  }

  // Gives the row that an attachment hangs on from now on. Where that is gone, or not for the caller to change, it
  // stays.
  ComPtr<IRow> Move(SentRow* sent, IRow* row, IRow* owner) {
    const auto key = std::ranges::find(sent->values, m_share.links[0].own, &SentRow::Value::field);
    if (key == sent->values.end()) return owner;
    CheckDefinition(owner);
    const ComPtr<IRow> next = ParentWith(key->value);
    m_outcome.held[sent->globalId] = row->GetValue(key->field).AsText();
    if (!next) CheckIsNotToCome(key->value);
    m_outcome.held.erase(sent->globalId);
    // The copy still has the object id of the other row.
    m_own.toCorrect.insert(sent->globalId);
    if (MayTouch(next, Change::Update)) return next;
    sent->values.erase(key);
    return owner;
  }

  void WriteChanges(SentRow& sent, IRow* row, IRow* owner) {
    CheckDefinition(owner);
    Values before, filled;
    for (const SentRow::Value& value : sent.values) before.push_back({value.field, row->GetValue(value.field)});
    for (int field : m_filled) filled.push_back({field, row->GetValue(field)});
    const bool isTaken = Write(sent.values, row, Change::Update);
    sent.written.clear();
    for (const SentRow::Value& value : before) {
      if (!Holds(row, value)) sent.written.push_back(m_info.fields[value.field].name);
    }
    if (!isTaken || sent.written.empty()) return Drop(sent);
    CheckKindIsAllowed(Change::Update);
    StoreRow(row, owner, Change::Update);
    if (!sent.isMended && HoldsAll(row, sent.values) && HoldsAll(row, filled)) m_own.asSent.Add(row->Id());
  }

  void Delete(SentRow& sent) {
    // One that came and went in the copy is no row here, unless an upload has brought it whose answer was lost.
    if (m_meant.MeansAnother(sent, m_meant.FirstSeen(sent.globalId))) {
      const String own = m_meant.NewIdFor(sent.globalId);
      if (m_meant.FirstSeen(own) == 0) return Drop(sent);
      sent.former = std::exchange(sent.globalId, own);
    }
    if (const ComPtr<IRow> row = Find(sent.globalId)) {
      const ComPtr<IRow> owner = OwnerOf(row);
      if (!MayTouch(owner, Change::Delete) || LosesConflict(row)) return Drop(sent);
      CheckKindIsAllowed(Change::Delete);
      CheckDefinition(owner);
      if (std::ranges::count(std::views::values(m_outcome.held), sent.globalId) > 0)
        throw Refusal{RefusalOf(Change::Delete, "Its attachment cannot move to another row yet."), true};
      Judge(Guarded([&] { row->Delete(); }), Change::Delete);
      NoteEvent(Change::Delete);
    }
    m_own.deleted.insert(sent.globalId);
    // What the client has deleted itself it may add anew.
    m_own.strays.erase(sent.globalId);
    const Moment added = m_own.hearsBack ? m_meant.FirstSeen(sent.globalId) : 0;
    if (added > std::max<Moment>(m_own.heard, 0)) m_own.withdrawn[sent.globalId] = added;
  }

  Scope& m_scope;
  const DeltaReader& m_delta;
  ISpatialReference* const m_reference;
  Participant& m_own;
  const Share& m_share;
  const TableInfo& m_info;
  const SyncOptions& m_options;
  const bool m_serverWins, m_holdsFindings;
  UploadOutcome& m_outcome;
  const ComPtr<ITable> m_table;
  const Moment m_start;
  Store& m_store;
  MeantRows m_meant;
  String m_findRow;
  std::vector<int> m_writable;
  std::vector<int> m_filled;  // by the server itself: by its rules, with lengths and areas, and to track who edits
  ComPtr<IPropertySet> m_attributes;
  std::optional<RowMapper> m_inserts, m_updates;
  std::vector<history::PartLink> m_ends;
  std::vector<std::pair<SentRow, Change>> m_waiting;
  std::vector<SentRow> m_divided;     // updates that take units from their rows
  IdSet m_seekingUnits;               // new associations of units that others have taken from their rows
  std::vector<int> m_wholes;          // the fields that name those of which these rows are parts
  std::vector<int> m_lacked;          // see DeltaTable
  std::map<String, String> m_newIds;  // of this table's rows; see UploadOutcome
};

// How many origins stand above a class at most; circles end the count.
int Depth(const Catalogue& catalogue, const TableInfo& info, std::vector<int32_t> below = {}) {
  int depth = 0;
  below.push_back(info.id);
  for (int32_t id : info.relationships) {
    const RelationshipInfo& related = *catalogue.Find(id)->relationship;
    if (related.destination != info.id || std::ranges::count(below, related.origin) > 0) continue;
    depth = std::max(depth, 1 + Depth(catalogue, *catalogue.Find(related.origin)->table, below));
  }
  return depth;
}

// Origins before their destinations; attachments and pairs last.
std::vector<Participant*> ParentsFirst(const Catalogue& catalogue, std::span<Participant> participants) {
  std::vector<Participant*> order;
  for (Participant& participant : participants) order.push_back(&participant);
  std::ranges::stable_sort(order, {}, [&](const Participant* participant) {
    return std::tuple(participant->share->kind, participant->layer->namesOtherRows,
                      Depth(catalogue, participant->share->Info()));
  });
  return order;
}

}  // namespace

UploadOutcome Upload(Scope& scope, std::span<Participant> participants, const DeltaReader& delta,
                     ISpatialReference* reference, const SyncOptions& options, bool serverWins) {
  UploadOutcome outcome;
  std::deque<TableUpload> tables;
  for (Participant* participant : ParentsFirst(*scope.Version().GetStore().GetCatalogue(), participants)) {
    const DeltaTable* record = delta.Find(participant->share->name);
    if (!record || !participant->uploads) continue;
    participant->lastChange = record->lastChange;
    participant->isWhole = record->isWhole;
    participant->results = delta.GetResults(record->name);
    std::erase_if(participant->results, [](const DeltaResult& result) { return !result.IsRefusal(); });
    tables.emplace_back(scope, *participant, delta, reference, options, serverWins, outcome);
  }
  for (TableUpload& table : tables) {
    table.Apply(Change::Insert);
    table.Apply(Change::Update);
  }
  // Last, so that a child that has moved outlives its old parent.
  for (auto table = tables.rbegin(); table != tables.rend(); ++table) table->Apply(Change::Delete);
  for (TableUpload& table : tables) table.TakeDividedRows();
  for (TableUpload& table : tables) table.TakeWaitingRows();
  for (TableUpload& table : tables) table.TakeRowsAtOnce();
  // Nothing stays, so no connection is lost that the log would tell of.
  if (outcome.hasRefusals && options.rollbackOnFailure) return outcome;
  for (TableUpload& table : tables) table.MeetOtherRows();
  return outcome;
}

}  // namespace kelvo::replicas
