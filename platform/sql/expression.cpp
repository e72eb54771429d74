/*
 * Turns a checked tree of SQL into an immutable Expression and answers questions about it.
 * sql::Compile gathers once the fields and classes that the tree uses and its text for the store,
 * so that later calls just read them; Evaluate and Holds run the tree itself over a row. InZone
 * rewrites the tree for dates stored in a zone and compiles it again.
 */
#include "sql/expression.h"

#include <set>

#include "base/text.h"
#include "sql/tree/compiled.h"
#include "sql/tree/evaluator.h"
#include "sql/tree/standard_text.h"
#include "sql/tree/values.h"
#include "sql/tree/zones.h"

namespace kelvo {

ExpressionPtr sql::Compile(NodePtr root, const DateZone* dates) {
  std::set<int> fields;
  std::set<String, NoCaseLess> classes;
  Walk(*root, [&](const Node& node) {
    if (node.op == Op::Field) fields.insert(node.field);
    if (node.op == Op::ReadClass) classes.insert(node[0].text);
  });
  // Must come before the root is moved into Compiled below.
  StoreText store = MakeStoreText(*root, dates);
  return std::make_shared<Expression>(std::make_unique<Compiled>(
      Compiled{std::move(root), std::move(store), {fields.begin(), fields.end()}, {classes.begin(), classes.end()}}));
}

Expression::Expression(std::unique_ptr<const sql::Compiled> compiled) : m_compiled(std::move(compiled)) {}

Expression::~Expression() = default;

Cell Expression::Evaluate(const Cell* row, SqlEnvironment& env) const {
  sql::Scratch scratch;
  Cell value = sql::Evaluate(*m_compiled->root, row, env, scratch);
  if (!scratch.IsEmpty() && (value.kind == Cell::Text || value.kind == Cell::Blob)) {
    // The scratch dies with this call, so a text that may lie in it is copied to `env`. A
    // forward_list keeps its elements in place as it grows, so earlier results stay valid.
    value.bytes = env.texts.emplace_front(value.View()).data();
  }
  return value;
}

bool Expression::Holds(const Cell* row, SqlEnvironment& env) const {
  const Cell truth = Evaluate(row, env);
  return truth.kind == Cell::Int && truth.i != 0;
}

void Expression::StoreText(String* sql, std::vector<Cell>* values) const {
  const sql::StoreText& store = m_compiled->store;
  *sql += store.sql;
  values->insert(values->end(), store.values.begin(), store.values.end());
}

bool Expression::Fits(const Fields& fields) const {
  bool fits = true;
  Walk(*m_compiled->root, [&](const sql::Node& node) {
    if (node.op == sql::Op::Current && node.type == sql::Type::Text) fits = false;
    if (node.op != sql::Op::Field) return;
    const int found = fields.Find(node.text);
    if (found < 0 || fields[found].name != node.text || fields[found].type != node.fieldType) fits = false;
    // `fits` is tested first because `found` may be negative here. A loose field must have been
    // parsed as Unknown, and any other must not.
    if (fits && fields[found].isLoose != (node.type == sql::Type::Unknown)) fits = false;
  });
  return fits;
}

String Expression::Text() const { return sql::StandardText(*m_compiled->root); }

FieldType Expression::Type() const {
  const sql::Node& root = *m_compiled->root;
  // A plain SmallInteger field stays SmallInteger, where the type of the node alone would widen
  // it.
  return root.op == sql::Op::Field ? root.fieldType : sql::FieldTypeOf(root.type);
}

int Expression::PlainField() const { return m_compiled->root->field; }

const std::vector<int>& Expression::UsedFields() const { return m_compiled->usedFields; }

const std::vector<String>& Expression::UsedClasses() const { return m_compiled->usedClasses; }

ExpressionPtr InZone(const ExpressionPtr& expression, const DateZonePtr& dates, const Field* target) {
  if (!expression || !dates) return expression;
  const sql::Node& root = *expression->m_compiled->root;
  // A date target counts even when the tree itself holds no dates. With neither, the same
  // expression is shared and nothing is compiled anew.
  bool speaksOfDates = target && IsTemporal(sql::TypeOf(target->type));
  Walk(root, [&](const sql::Node& node) { speaksOfDates |= IsTemporal(node.type); });
  return speaksOfDates ? sql::Compile(sql::InZone(root, dates, target), dates.get()) : expression;
}

}  // namespace kelvo
