// Runs the rules of classes over their stored rows.

#include <algorithm>

#include "base/caller.h"
#include "base/deadline.h"
#include "base/text.h"
#include "geodatabase/rule_zone.h"
#include "geodatabase/store/row_checks.h"
#include "geodatabase/store/store.h"
#include "geodatabase/table.h"
#include "geodatabase/validation/known_errors.h"
#include "geodatabase/validation/operations.h"
#include "geometry/projection.h"
#include "sql/conversions.h"

namespace kelvo::errorTables {
namespace {

// How many steps pass between two looks at the deadline and reports of progress.
constexpr int64_t kBatchRows = 2000;

// One class in one run.
struct Visit {
  // Refers into the Evaluation, which must outlive the run.
  const PublishedClass& published;
  ComPtr<ITable> table;
  TableInfoPtr info;
  QueryFilter filter;
  // Stays 0 where no enabled rule of the wanted kinds exists, as the rows are then not counted.
  int64_t rows = 0;
};

int64_t CountRules(const TableInfo& info, RuleKind kind) {
  return std::ranges::count_if(info.rules,
                               [&](const AttributeRule& rule) { return rule.enabled && rule.kind == kind; });
}

// Also those whose errors it has written: they may have come and gone since, or been restored.
IdSet ChangedInBranch(IWorkspace& workspace, const ErrorTables& errors, ITable* table) {
  if (!IsVersioned(table->Info()->registration)) return {};
  const Moment now = workspace.GetMoment();
  DifferenceIds ids = GetDifferenceIds(table, 0, now);
  IdSet changed = std::move(ids.inserts);
  changed.AddAll(ids.updates);
  changed.AddAll(ids.deletes);
  for (const ErrorType type : kErrorTypes) {
    if (!IsVersioned(errors[type]->Info()->registration)) continue;
    ids = GetDifferenceIds(errors[type], 0, now);
    // Deletes are left out here, because the error rows are read next and a deleted one cannot be.
    ids.inserts.AddAll(ids.updates);
    const String ofClass = Format("%s = %d", NameOf(kFeatureClassId), table->Id());
    if (ids.inserts.IsEmpty()) continue;
    ForEachRow(errors[type], {.where = ofClass, .ids = std::move(ids.inserts)}, [&](const Cell* row) {
      // An error about a place has no row to visit.
      if (!row[kFeatureObjectId].IsNull()) changed.Add(row[kFeatureObjectId].i);
    });
  }
  return changed;
}

// The conditions narrow each other; an id set that is present but empty means no rows, whereas an
// absent one means no limit by id.
QueryFilter VisitedRows(IWorkspace& workspace, const ErrorTables& errors, const Evaluation& what,
                        const PublishedClass& published, ITable* table) {
  QueryFilter filter{.where = published.where};
  filter.dates = RuleZoneScope::Dates(table);
  if (table->Info()->shape >= 0) filter.geometry = what.area;
  // The set must exist even if no selection names this class. With a selection for class 7 only,
  // class 9 gets an empty set and is left out by Plan.
  if (!what.selections.empty()) filter.ids.emplace();
  for (const Selection& selection : what.selections) {
    if (selection.table->Id() == table->Id()) filter.ids->AddAll(selection.ids);
  }
  if (!what.changesOnly) return filter;
  // With selected rows 1, 2, 3 and changed rows 2, 5, only 2 remains.
  IdSet changed;
  for (const int64_t id : ChangedInBranch(workspace, errors, table)) {
    if (!filter.ids || filter.ids->Contains(id)) changed.Add(id);
  }
  filter.ids = std::move(changed);
  return filter;
}

std::vector<WritePlan::Rule> ValidationRules(const TableInfo& info) {
  std::vector<WritePlan::Rule> rules;
  for (const AttributeRule& rule : info.rules) {
    if (!rule.enabled || rule.kind != RuleKind::Validation) continue;
    WritePlan::Rule read = ReadRule(info, rule);
    if (read.expression) rules.push_back(std::move(read));
  }
  return rules;
}

// Lets the database pass over the sound rows, which are nearly all. It cannot where a rule reads another class,
// and its clock is not that of the rules.
Condition SuspectRows(std::span<const WritePlan::Rule> rules) {
  std::vector<String> broken;
  for (const WritePlan::Rule& rule : rules) {
    if (!rule.expression->UsedClasses().empty() || rule.readsClock) return {};
    broken.push_back(Format("NOT (%s)", rule.expression->Text()));
  }
  return BindUser(Join(broken, " OR "), CurrentCaller().user);
}

class Run {
 public:
  Run(IWorkspace& workspace, const Evaluation& what) : m_workspace(workspace), m_what(what), m_errors(&workspace) {}

  // All classes are planned before any work, so the total is known at the first report, and the
  // ids of changed rows are gathered before calculations add changes of their own. Validation
  // starts only when every class is calculated.
  EvaluationResult Go() {
    for (const PublishedClass& published : m_what.classes) Plan(published);
    // A rule may read what is calculated in another class.
    if (Asks(RuleKind::Calculation)) ForEachVisit(RuleKind::Calculation, &Run::Calculate);
    if (Asks(RuleKind::Validation)) ForEachVisit(RuleKind::Validation, &Run::Validate);
    return m_result;
  }

 private:
  bool Asks(RuleKind kind) const { return std::ranges::count(m_what.kinds, kind) > 0; }

  // Also a class without rules that run: it may have errors of one that is switched off.
  void Plan(const PublishedClass& published) {
    Visit visit{published};
    visit.table = m_workspace.OpenTable(published.name);
    visit.info = visit.table->Info();
    if (visit.info->rules.empty() || visit.info->objectId < 0) return;
    visit.filter = VisitedRows(m_workspace, m_errors, m_what, published, visit.table);
    if (visit.filter.ids && visit.filter.ids->IsEmpty()) return;
    // Counts the kinds that have something to run. A class of 100 rows with rules of both kinds
    // adds 100 to the rows of the result, but 200 to the steps.
    int64_t passes = 0;
    for (const RuleKind kind : {RuleKind::Calculation, RuleKind::Validation}) {
      const int64_t rules = Asks(kind) ? CountRules(*visit.info, kind) : 0;
      m_result.rules += rules;
      passes += rules > 0;
    }
    if (passes > 0) visit.rows = visit.table->Count(visit.filter);
    m_result.rows += visit.rows;
    m_steps += passes * visit.rows;
    // Kept even with no passes, so that Validate can clear away its old errors.
    m_visits.push_back(std::move(visit));
  }

  void ForEachVisit(RuleKind kind, void (Run::*work)(const Visit&)) {
    for (const Visit& visit : m_visits) {
      // The end is fixed beforehand because a pass may step less often than it has rows. If the
      // database lets through 12 suspects of 5000 rows, the count still moves on by 5000.
      const int64_t end = m_done + (CountRules(*visit.info, kind) > 0 ? visit.rows : 0);
      (this->*work)(visit);
      m_done = end;
      Tell();
    }
  }

  void Step() {
    if (++m_done % kBatchRows == 0) Tell();
  }

  void Tell() const {
    // Comes first and without condition, so the deadline holds even when nobody wants reports.
    CheckDeadline();
    // The cap matters because calculations can change how many rows meet a filter after they were
    // counted.
    if (m_what.afterBatch && m_steps > 0) m_what.afterBatch(std::min(m_done, m_steps), m_steps);
  }

  // A row whose values come out as they are is not written: it keeps its editor, and is no change of its version.
  void Calculate(const Visit& visit) {
    if (CountRules(*visit.info, RuleKind::Calculation) == 0) return;
    ITable& table = *visit.table;
    const std::shared_ptr<const WritePlan> plan = table.GetWritePlan();
    std::vector<int64_t> stale;
    QueryFilter updatable = visit.filter;
    updatable.where = And(updatable.where, visit.published.updatable);
    ForEachRow(visit.table, std::move(updatable), [&](const Cell* stored, int64_t id) {
      RowEdit trial = Recalculation(table);
      std::copy_n(stored, trial.cells.size(), trial.cells.begin());
      Blaming(visit, id, [&] { RunRules(table, *plan, kOnNoEvent, &trial); });
      const auto same = [](const Cell& a, const Cell& b) { return CompareCells(a, b) == 0; };
      // A stale row takes its step only after it is written, so that each row counts once.
      std::equal(trial.cells.begin(), trial.cells.end(), stored, same) ? Step() : stale.push_back(id);
    });
    for (const int64_t id : stale) {
      // The trial's values are not reused. A fresh edit is marked for recalculation, so nothing
      // worked out before the earlier writes is stored.
      RowEdit row = Recalculation(table);
      Blaming(visit, id, [&] { UpdateRow(table, id, &row); });
      Step();
    }
  }

  static RowEdit Recalculation(ITable& table) {
    RowEdit row(table.Entry());
    row.recalculates = true;
    return row;
  }

  template <class F>
  static void Blaming(const Visit& visit, int64_t id, F&& work) {
    try {
      work();
    } catch (const HResultError& failure) {
      if (failure.code != E_FIELD_VALUE && failure.code != DISP_E_OVERFLOW) throw;
      Fail(E_EVALUATION_REFUSED, Format("Row %d of %s: %s", id, visit.info->name,
                                        failure.text.empty() ? "A number is too large." : failure.text));
    }
  }

  // Found must have been called for every broken rule before DeleteMended, which takes the rest as
  // mended. Without rules to run nothing is found, and so the errors of rules that were switched
  // off go.
  void Validate(const Visit& visit) {
    KnownErrors known(m_errors, visit.table, visit.filter);
    if (const auto rules = ValidationRules(*visit.info); !rules.empty()) FindErrors(visit, rules, &known);
    known.DeleteMended();
  }

  void FindErrors(const Visit& visit, std::span<const WritePlan::Rule> rules, KnownErrors* known) {
    const auto reference = WithTransformationsOf(visit.published.errorReference, visit.table->GetSpatialReference());
    RuleEnvironment environment(*visit.table);
    QueryFilter suspects = visit.filter;
    suspects.where = And(std::move(suspects.where), SuspectRows(rules));
    // Set after the joining, so that the added rule conditions are covered too.
    suspects.where.SetDates(suspects.dates);
    ForEachRow(visit.table, std::move(suspects), [&](const Cell* row, int64_t id) {
      // Described at the first broken rule and then reused, as fitting the shape is costly. The
      // later rules replace only id, severity and message.
      std::optional<Finding> finding;
      for (const WritePlan::Rule& step : rules) {
        const AttributeRule* const rule = step.rule;
        if (!AppliesTo(*rule, *visit.info, row)) continue;
        Cell result;
        Blaming(visit, id, [&] { result = environment.Evaluate(step, row); });
        if (!IsFalse(result)) continue;
        if (!finding) m_errors.Describe(*visit.info, visit.published, reference, row, &finding.emplace());
        finding->ruleId = rule->id;
        finding->severity = rule->severity;
        // The finding only views this text, which belongs to the rule.
        finding->message = rule->message.empty() ? rule->name : rule->message;
        known->Found(*finding);
        // Counts broken rules, not rows: a row that breaks two adds 2.
        ++m_result.errorsIdentified;
      }
      // Emptied after each row, or the texts would pile up over the whole class.
      environment.texts.clear();
      Step();
    });
  }

  static constexpr int32_t kOnNoEvent = 0;

  IWorkspace& m_workspace;
  const Evaluation& m_what;
  ErrorTables m_errors;
  std::vector<Visit> m_visits;
  // Both are in steps, one row in one pass, and not in rows.
  int64_t m_done = 0, m_steps = 0;
  EvaluationResult m_result;
};

}  // namespace

// Each call needs a Run of its own, since the plan and the counts build up in it.
EvaluationResult Evaluate(IWorkspace& workspace, const Evaluation& what) { return Run(workspace, what).Go(); }

}  // namespace kelvo::errorTables
