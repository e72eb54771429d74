#include "sql/expression.h"

#include <set>

#include "base/text.h"
#include "sql/date_zone.h"
#include "sql/tree/checker.h"
#include "sql/tree/compiled.h"
#include "sql/tree/evaluator.h"
#include "sql/tree/standard_text.h"

namespace kelvo {

namespace {

using sql::Node;
using sql::Op;

void PutClock(sql::NodePtr& node, Moment now) {
  for (sql::NodePtr& operand : node->operands) PutClock(operand, now);
  if (node->op != Op::Current || !IsTemporal(node->type)) return;
  sql::Scratch scratch;
  node = MakeLiteral(Convert(Cell::OfDate(now), sql::Type::Date, node->type, scratch), node->type);
}

// The time of now as the stored dates would show it, except beside values that are in UTC.
void PutLocalClock(sql::NodePtr& term) {
  if (term->op == Op::And || term->op == Op::Or || term->op == Op::Not) {
    for (sql::NodePtr& operand : term->operands) PutLocalClock(operand);
    return;
  }
  bool readsClock = false, isUtc = false;
  Walk(*term, [&](const Node& node) {
    readsClock |= node.op == Op::Current;
    isUtc |= node.type == sql::Type::Stamp || (node.op == Op::Field && DateZoneScope::IsUtcField(node.text));
  });
  if (readsClock && !isUtc) PutClock(term, DateZoneScope::FromUtc(NowMoment()));
}

}  // namespace

ExpressionPtr sql::Compile(NodePtr root) {
  if (DateZoneScope::Zone()) PutLocalClock(root);
  std::set<int> fields;
  std::set<String, NoCaseLess> classes;
  Walk(*root, [&](const Node& node) {
    if (node.op == Op::Field) fields.insert(node.field);
    if (node.op == Op::ReadClass) classes.insert(node[0].text);
  });
  StoreText store = MakeStoreText(*root);
  return std::make_shared<Expression>(std::make_unique<Compiled>(
      Compiled{std::move(root), std::move(store), {fields.begin(), fields.end()}, {classes.begin(), classes.end()}}));
}

Expression::Expression(std::unique_ptr<const sql::Compiled> compiled) : m_compiled(std::move(compiled)) {}

Expression::~Expression() = default;

HRESULT Expression::Evaluate(const Cell* row, SqlEnvironment& env, Cell* result) const {
  if (!result || (!row && m_compiled->root->readsRow)) return E_POINTER;
  return Guarded([&] {
    sql::Scratch scratch;
    Cell value = sql::Evaluate(*m_compiled->root, row, env, scratch);
    if (!scratch.IsEmpty() && (value.kind == Cell::Text || value.kind == Cell::Blob)) {
      value.bytes = env.texts.emplace_front(value.View()).data();
    }
    *result = value;
    return S_OK;
  });
}

HRESULT Expression::Holds(const Cell* row, SqlEnvironment& env) const {
  Cell truth;
  RETURN_IF_FAILED(Evaluate(row, env, &truth));
  return truth.kind == Cell::Int && truth.i != 0 ? S_OK : S_FALSE;
}

void Expression::StoreText(String* sql, std::vector<Cell>* values) const {
  const sql::StoreText& store = m_compiled->store;
  *sql += store.sql;
  values->insert(values->end(), store.values.begin(), store.values.end());
}

bool Expression::Fits(const Fields& fields) const {
  const bool isInZone = m_compiled->wasReadInZone || DateZoneScope::Zone();
  bool fits = true;
  Walk(*m_compiled->root, [&](const Node& node) {
    if (isInZone && IsTemporal(node.type)) fits = false;
    if (node.op != Op::Field) return;
    const int found = fields.Find(node.text);
    if (found < 0 || fields[found].name != node.text || fields[found].type != node.fieldType) fits = false;
  });
  return fits;
}

String Expression::Text() const { return sql::StandardText(*m_compiled->root); }

FieldType Expression::Type() const {
  const sql::Node& root = *m_compiled->root;
  return root.op == sql::Op::Field ? root.fieldType : sql::FieldTypeOf(root.type);
}

int Expression::PlainField() const { return m_compiled->root->field; }

const std::vector<int>& Expression::UsedFields() const { return m_compiled->usedFields; }

const std::vector<String>& Expression::UsedClasses() const { return m_compiled->usedClasses; }

}  // namespace kelvo
