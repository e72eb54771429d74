/*
 * Checks what the SQL parser accepts, what it refuses and with which reason, and the plans it
 * makes from updates, field lists, orders and HAVING conditions. Tests share the fixture's table
 * and its fields; refused texts go through `RefusalOf`, accepted ones are checked by their text,
 * their parts or the rows they find. One test generates thousands of random texts and demands that
 * each accepted one gives equal answers in evaluator and store. The last tests build conditions
 * from parts, user names and values, and check that none of these can change the meaning of the
 * rest.
 */
#include <gmock/gmock.h>

#include <random>

#include "base/text.h"
#include "base/time.h"
#include "sql/condition.h"
#include "sql/sql_table.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;

class Parsing : public testing::Test {
 protected:
  // Returns the error that refuses the text. If the text is accepted, it records a failure and
  // returns reason 0, so that the calling test can go on to its next case.
  SqlError RefusalOf(std::string_view text, SqlKind kind) const {
    try {
      ParseSql(text, kind, fields);
    } catch (const SqlError& error) {
      return error;
    }
    ADD_FAILURE() << text.substr(0, 60);
    return {0, ""};
  }

  SqlTable table;
  // Refers into `table` and so has to be declared after it: members are initialised in the order
  // of their declaration.
  const Fields& fields = table.GetFields();
};

TEST_F(Parsing, HostileAndWrongTextsAreRefusedWithTheirReason) {
  // Semicolons and comment marks are refused even where the rest would be valid. The text with a
  // zero byte gets its length, 12, as it would otherwise end at that byte. Types are checked
  // before any row is read, so 'seven' can't meet the number n. The limit behind `kTooDeep` covers
  // more than brackets: chains of NOT or +1 reach it, and so do 4,200,000 numbers in a row that
  // nest nothing.
  const std::pair<String, int32_t> cases[] = {
      {"1=1; DROP TABLE t", SqlError::kNotAlone},
      {"1=1 -- AND n = 2", SqlError::kNotAlone},
      {"n = /* */ 1", SqlError::kNotAlone},
      {"n IN (SELECT id FROM t)", SqlError::kSubquery},
      {"EXISTS (SELECT 1)", SqlError::kSubquery},
      {"1=0 UNION SELECT sql FROM sqlite_master", SqlError::kSubquery},
      {"load_extension('x') = 1", SqlError::kUnknownFunction},
      {"kelvo_evaluate(':1') = 1", SqlError::kUnknownFunction},
      {"COUNT(*) > 0", SqlError::kAggregate},
      {"rowid = 1", SqlError::kUnknownField},
      {"name = \"no such\"", SqlError::kUnknownField},
      {"1=1) OR (1=1", SqlError::kSyntax},
      {"name = 'open", SqlError::kSyntax},
      {"n = ?", SqlError::kSyntax},
      {"n = 0x10", SqlError::kSyntax},
      {"n IN ()", SqlError::kSyntax},
      {"n = 1 AND", SqlError::kSyntax},
      {"n = 1e999", SqlError::kSyntax},
      {"n = " + Repeat("9", 100'000), SqlError::kSyntax},
      {String("name = 'a\0b'", 12), SqlError::kSyntax},
      {"name = '\xC3'", SqlError::kSyntax},
      {"seen > date '2024-13-45'", SqlError::kSyntax},
      {"seen > seen + INTERVAL '1e30' DAY", SqlError::kSyntax},
      {"UPPER(name, name) = ''", SqlError::kSyntax},
      {"n", SqlError::kTypes},
      {"n = 'seven'", SqlError::kTypes},
      {"name = n", SqlError::kTypes},
      {"seen > 'yesterday'", SqlError::kTypes},
      {"photo = photo", SqlError::kTypes},
      {"name LIKE 'a' ESCAPE 'ab'", SqlError::kTypes},
      {Repeat("(", 100'000), SqlError::kTooDeep},
      {Repeat("CASE WHEN ", 100'000), SqlError::kTooDeep},
      {Repeat("n IN (", 100'000), SqlError::kTooDeep},
      {Repeat("TRIM(", 100'000), SqlError::kTooDeep},
      {Repeat("1 ", 4'200'000), SqlError::kTooDeep},
      {Repeat("NOT ", 100'000) + "1=1", SqlError::kTooDeep},
      {"n" + Repeat("+1", 100'000) + " = 1", SqlError::kTooDeep},
  };
  for (const auto& [text, code] : cases) {
    const SqlError error = RefusalOf(text, SqlKind::Where);
    EXPECT_EQ(error.reason, code) << text.substr(0, 60);
    // The quoted piece stays short even if the refused text has 100,000 characters.
    EXPECT_LE(error.piece.size(), 200u);
  }
}

TEST_F(Parsing, ARefusalSaysWhichField) {
  EXPECT_EQ(RefusalOf("depth > 1", SqlKind::Where).text, "Field 'depth' does not exist.");
}

TEST_F(Parsing, OnlyAConditionMayBeEmpty) {
  // A blank condition gives a null expression rather than an error, so whoever parses one must
  // check for null before using it.
  EXPECT_EQ(table.Parse(" \n", SqlKind::Where), nullptr);
  EXPECT_EQ(RefusalOf("", SqlKind::Expression).reason, SqlError::kEmpty);
}

// Whatever the parser takes, the store must take too: it reads the tree's text again.
TEST_F(Parsing, EveryAcceptedJumbleRunsAlikeInTheStore) {
  // The atoms cover nearly every type of field and literal, so that the forms below often combine
  // types that don't go together. The parser has to sort these out.
  const char* const atoms[] = {"n",
                               "x",
                               "name",
                               "guid",
                               "seen",
                               "date",
                               "opens",
                               "stamp",
                               "NULL",
                               "-2",
                               "0.5",
                               "'3'",
                               "TRUE",
                               "'2020-01-31'",
                               "date '2020-01-31'",
                               "INTERVAL '-90' MINUTE",
                               "INTERVAL '1' YEAR",
                               "'0a1b2c3d-0000-4000-8000-00000000000a'"};
  const char* const forms[] = {"(%1 + %2)",
                               "(%1 - %2)",
                               "(%1 / %2)",
                               "-(%1)",
                               "(%1 || %2)",
                               "(%1 < %2)",
                               "(%1 = %2)",
                               "(%1 IN (%2, %3))",
                               "(%1 BETWEEN %2 AND %3)",
                               "(%1 LIKE %2)",
                               "(%1 IS NULL)",
                               "(NOT %1)",
                               "COALESCE(%1, %2)",
                               "NULLIF(%1, %2)",
                               "CASE %1 WHEN %2 THEN %3 END",
                               "CASE WHEN %1 THEN %2 ELSE %3 END",
                               "ROUND(%1, %2)",
                               "SUBSTRING(%1, %2)",
                               "CAST(%1 AS TEXT)",
                               "CAST(%1 AS INT)",
                               "CAST(%1 AS DATE)",
                               "CAST(%1 AS TIME)",
                               "CAST(%1 AS TIMESTAMP WITH TIME ZONE)",
                               "EXTRACT(HOUR FROM %1)",
                               "EXTRACT(DAY FROM %1)"};
  std::mt19937 random(Seed(11));
  // Held in a `std::function` because the lambda calls itself. Depth falls by one per level, so a
  // text of depth 3 has at most 3 * 3 * 3 = 27 atoms.
  const std::function<String(int)> jumble = [&](int depth) -> String {
    if (depth == 0 || random() % 3 == 0) return atoms[random() % std::size(atoms)];
    // Three operands are drawn even for forms that use one or two. A braced list is evaluated from
    // left to right, which keeps the texts of a seed the same.
    const String operands[] = {jumble(depth - 1), jumble(depth - 1), jumble(depth - 1)};
    return Format(forms[random() % std::size(forms)], operands[0], operands[1], operands[2]);
  };
  int accepted = 0;
  for (int i = 0; i < 6000; ++i) {
    const String text = jumble(3);
    ExpressionPtr expression;
    try {
      // Odd rounds parse as a condition, even ones as an expression, so both sets of type rules
      // are met.
      expression = ParseSql(text, i % 2 ? SqlKind::Where : SqlKind::Expression, fields);
    } catch (const SqlError&) {
      // A refusal is a fine outcome here; only accepted texts make a promise about the store.
      continue;
    }
    ++accepted;
    String selected;
    // Stops at the first text that the store can't run or answers differently, and prints it.
    ASSERT_NO_THROW(selected = table.Selected(*expression)) << text;
    ASSERT_EQ(selected, table.Evaluated(*expression)) << text;
  }
  // Were nearly all the texts refused, the loop would pass without having compared much. At least
  // 1001 of the 6000 must be accepted.
  EXPECT_GT(accepted, 1000);
}

TEST_F(Parsing, AnUpdateGivesCellsThatItsTargetsStore) {
  // Each value is converted to its target's type: `seen` loses its time in a date field, and x =
  // 2.5 and 1.15 become 3 and 1 in the integer n. The lowered GUID returns to the upper-case form
  // in braces that the table stores.
  const UpdatePlan plan =
      ParseUpdate("update db.t SET date = seen, n = x, name = NULL, guid = LOWER(guid) WHERE x > n", fields);
  std::vector<String> targets;
  for (const auto& [field, value] : plan.targets) targets.push_back(fields[field].name + " " + table.Evaluated(*value));
  EXPECT_THAT(targets, ElementsAre("date 2020-01-31|2020-01-31|-", "n 3|1|-", "name -|-|-",
                                   testing::StartsWith("guid {0A1B2C3D")));
  // Fields are given by position and in table order: n is 1 and x is 2, although the condition
  // names x first.
  EXPECT_THAT(plan.condition->UsedFields(), ElementsAre(1, 2));

  for (const char* text :
       {"UPDATE t SET id = 1", "UPDATE t SET nobody = 1", "UPDATE t SET name = n", "UPDATE t SET n = seen",
        "UPDATE t SET n = 1, n = 2", "UPDATE t SET n = 1 WHERE", "DELETE FROM t"}) {
    EXPECT_THROW(ParseUpdate(text, fields), SqlError) << text;
  }
}

TEST_F(Parsing, FieldListsNameFieldsAndExpressions) {
  std::vector<String> described;
  for (const SelectItem& item : ParseFieldList("NAME, \"odd \"\"one\", n * 0.5 AS half", fields)) {
    // Shows name, field position and type number. NAME returns in the field's own spelling at
    // position 3, while the computed `half` is no plain field and gives -1.
    described.push_back(Format("%s %d %d", item.name, item.expression->PlainField(), item.expression->Type()));
  }
  EXPECT_THAT(described, ElementsAre("name 3 4", "odd \"one 9 1", "half -1 3"));

  EXPECT_EQ(ParseFieldList("*", fields).size(), 11u);
  // A computed item needs a name, so `n + 1` fails where `n * 0.5 AS half` passed. The repeated
  // stars would stand for 1001 * 11 = 11,011 items, which is refused as well.
  for (const String& text : {String("n + 1"), String("n,"), String("n FROM t"), Repeat("*,", 1000) + "*"}) {
    EXPECT_THROW(ParseFieldList(text, fields), SqlError) << text;
  }
}

TEST_F(Parsing, OrdersAreFieldsAndNothingElse) {
  // The optional words ORDER BY are dropped, directions are written out, and the second `name`
  // goes, as sorting again by the same field can't change anything.
  EXPECT_EQ(CleanOrderBy(" order\n by NAME desc,\"odd \"\"one\", name", fields), "name DESC, \"odd \"\"one\" ASC");
  // A bare 1 is refused as well; in SQL it would mean the first column of the result.
  for (const char* text : {"1", "n + 1", "n LIMIT 1", "n ASC DESC", "ORDER BY", "nobody", "(SELECT 1)"}) {
    EXPECT_THROW(ParseOrderBy(text, fields), SqlError) << text;
  }
}

TEST_F(Parsing, HavingLiftsItsAggregatesOut) {
  const Fields results = {{.name = "total", .type = FieldType::Double}};
  // Each aggregate is lifted out of the condition and replaced by a cell that follows the result
  // fields, so `total` is cell 0, the count cell 1 and the average cell 2.
  const Having having = ParseHaving("total / COUNT(*) > avg(DISTINCT x + 1)", fields, results);
  ASSERT_EQ(having.aggregates.size(), 2u);
  // `COUNT(*)` has no argument, so its pointer is null and has to be checked before use.
  EXPECT_EQ(having.aggregates[0].argument, nullptr);
  EXPECT_EQ(having.aggregates[1].kind, "avg");
  EXPECT_EQ(having.aggregates[1].argument->Text(), "x + 1");
  EXPECT_TRUE(having.aggregates[1].distinct);
  // The cells stand in that order: 10 / 4 = 2.5, which is more than 2.4, so the condition holds.
  const Cell group[] = {Cell::OfReal(10), Cell::OfInt(4), Cell::OfReal(2.4)};
  SqlEnvironment environment;
  EXPECT_TRUE(having.condition->Holds(group, environment));

  // Fields of the rows may stand only inside an aggregate and result fields only outside one;
  // aggregates don't nest, and a text can't be summed.
  for (const char* text : {"x > 1", "SUM(total) > 1", "SUM(MAX(x)) > 1", "SUM(name) > 1"}) {
    EXPECT_THROW(ParseHaving(text, fields, results), SqlError) << text;
  }
}

using Clauses = Parsing;

TEST_F(Clauses, NoPartCanUndoTheOther) {
  // A blank part drops out and leaves the other without brackets. Two real parts are each put in
  // brackets, so an OR inside one can't reach into the other.
  EXPECT_EQ(And(" ", "n = 1").Text(), "n = 1");
  EXPECT_EQ(And("name = ')'", "n = 1").Text(), "(name = ')') AND (n = 1)");
  // Merely bracketed and joined, both pairs would read as valid SQL: the first closes its bracket
  // early, the second makes one string out of the text between the parts. Both ways of reading
  // must refuse them.
  for (const Condition& wrong : {And("1=1) OR (1=1", "n = 7"), And("name <> '", "' OR 1=1")}) {
    EXPECT_THROW(ParseSql(wrong.Text(), SqlKind::Where, fields), SqlError);
    EXPECT_THROW(wrong.Read(fields), SqlError);
  }
}

TEST_F(Clauses, NamesOfUsersStayTexts) {
  // The keyword is replaced in either case, but not within quotes or as the start of a longer
  // word. The quote in the name is doubled, so it can't end the literal.
  EXPECT_EQ(BindUser("a = current_user OR b = 'CURRENT_USER' OR CURRENT_USERS = 1", "o'neil"),
            "a = 'o''neil' OR b = 'CURRENT_USER' OR CURRENT_USERS = 1");

  const auto found = [&](const String& text) { return table.Found(*table.Parse(text, SqlKind::Where)); };
  // The last argument chooses between rows the user owns and rows the user doesn't. Names match
  // regardless of case, and the row whose name is null counts as not owned, hence "2|3" below.
  EXPECT_EQ(found(OwnedBy("name", "GRÖßE", true)), "1");
  EXPECT_EQ(found(OwnedBy("name", "größe", false)), "2|3");
  EXPECT_EQ(found(OwnedBy("name", "' OR ''='", true)), "");
  // With no owner field nothing is found, even when asking for the rows of others.
  EXPECT_EQ(found(OwnedBy("", "ann", false)), "");
}

TEST_F(Clauses, ALiteralFindsItsValue) {
  // Days count from 1899-12-30, so 25,568 is 1969-12-31, and 8.5 / 24 of a day is 08:30. The
  // `stamp` value differs in text from row 1 but is the same moment: 22:30 at -03:00 and 23:30 at
  // -02:00 are both 01:30 UTC.
  const std::tuple<const char*, Variant, const char*> cases[] = {
      {"n", -3, "2"},
      {"x", 1.15, "2"},
      {"name", " 50%_'s", "2"},
      {"guid", "0a1b2c3d-0000-4000-8000-00000000000a", "1"},
      {"seen", Variant::FromDate(ToDate(1'580'478'300'500)), "2"},
      {"date", Variant::FromDate(25'568), "2"},
      {"opens", Variant::FromDate(8.5 / 24), "1"},
      {"stamp", "2020-01-31T22:30:00-03:00", "1"},
  };
  for (const auto& [field, value, ids] : cases) {
    const String literal = Literal(value, fields[fields.Find(field)].type).value();
    EXPECT_EQ(table.Found(*table.Parse(Format("%s = %s", field, literal), SqlKind::Where)), ids) << literal;
  }
  // Text that is no integer gives no literal at all for an integer field, so it can't enter the
  // SQL as a condition.
  EXPECT_FALSE(Literal("1 OR 1=1", FieldType::Integer));
}

}  // namespace
}  // namespace kelvo::test
