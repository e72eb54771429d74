/*
 * Checks that one expression gives one answer whether the evaluator computes it over cells or
 * SQLite runs it over stored rows. Most tests pass a text to `ExpectEverywhere`, which parses it,
 * runs it both ways on the three rows of `SqlTable`, and compares each answer with one expected
 * string. The rest ask for what such a string can't show: the index SQLite picks, failure on
 * overflow or on too costly work, the order of stored dates, and the environment that an
 * evaluation reads from. Random conditions take the evaluator's own answer as the expected one.
 */
#include <gmock/gmock.h>

#include <random>

#include "base/caller.h"
#include "base/text.h"
#include "sql/sql_table.h"
#include "sql/store_functions.h"
#include "support/seed.h"

namespace kelvo::test {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// `expected` holds one piece per table row in order of id, joined by "|", with "-" for null. So
// "9|-1|-" means 9 for row 1, -1 for row 2 and null for row 3.
struct Case {
  const char* text;
  const char* expected;
};

// Turns a condition's row answers into the ids that a WHERE should find. Pieces are numbered from
// 1, which works because the table's ids are 1, 2, 3 and the answers come ordered by id: "0|1|-"
// gives "2".
String IdsOfTrue(std::string_view truths) {
  std::vector<String> ids;
  int id = 0;
  for (const String& truth : Split(truths, "|")) {
    // The count goes up for false and null pieces too, or later ids would shift.
    if (++id; truth == "1") ids.push_back(std::to_string(id));
  }
  return Join(ids, "|");
}

// By the evaluator, by SQLite, and once more from the expression's own text.
void ExpectEverywhere(SqlTable& table, const String& text, SqlKind kind, const String& expected) {
  // Some texts run to many thousands of characters, so only the start goes into the failure trace.
  SCOPED_TRACE(text.substr(0, 300));
  ExpressionPtr expression;
  // A failed parse ends this helper here, before the null expression is dereferenced; the caller's
  // loop still goes on to its next case.
  ASSERT_NO_THROW(expression = table.Parse(text, kind));
  EXPECT_EQ(table.Evaluated(*expression), expected);
  EXPECT_EQ(table.Selected(*expression), expected);
  // `Text()` has to be readable by the parser again under the same kind, and mean the same.
  EXPECT_EQ(table.Evaluated(*table.Parse(expression->Text(), kind)), expected);
  if (kind == SqlKind::Where) {
    // In a WHERE, null finds a row no more than false does, so "1|-|-" must find row 1 alone.
    EXPECT_EQ(table.Found(*expression), IdsOfTrue(expected));
  }
}

TEST(Evaluation, ValuesAreTheSameInEvaluatorAndStore) {
  // Row 1 has n = 7 and x = 2.5, row 2 has n = -3 and x = 1.15, row 3 is null but for its id.
  // Integer division cuts toward zero (-3 / 2 is -1), dividing by zero gives null, and halves
  // round away from zero (35 to 40, -15 to -20). Integers above 2^53 stay exact. A CASE with
  // branches 1 and 0.5 is real as a whole, so 1 / 2 gives 0.5 in row 1. A month after January 31
  // is February 29, and a date pushed 9000 years on is null.
  const Case cases[] = {
      {"1 + n * 2 - (n - 1)", "9|-1|-"},
      {"n / 2", "3|-1|-"},
      {"n / 2.0", "3.5|-1.5|-"},
      {"n / \"odd \"\"one\"", "7|-|-"},
      {"-(-n) - -1", "8|-2|-"},
      {"9007199254740993 + n", "9007199254741000|9007199254740990|-"},
      {"-9223372036854775808 + id", "-9223372036854775807|-9223372036854775806|-9223372036854775805"},
      {"ROUND(x) + ROUND(x, 1)", "5.5|2.2|-"},
      {"TRUNCATE(x, 2)", "2.5|1.15|-"},
      {"ROUND(n * 5, -1)", "40|-20|-"},
      {"CEILING(x) * 10 + FLOOR(-x)", "27|18|-"},
      {"MOD(n, 2) + ABS(n) * SIGN(n)", "8|-4|-"},
      {"POWER(n, 2) + LOG10(100) + COS(0)", "52|12|-"},
      {"SQRT(n + 2)", "3|-|-"},
      {"UPPER(name) || LOWER('Ä')", "GRÖßEä| 50%_'Sä|-"},
      {"CHAR_LENGTH(name) * 10 + POSITION('ß' IN name)", "54|70|-"},
      {"SUBSTRING(name FROM 3 FOR 2) || SUBSTRING(name, 0, 2) || SUBSTRING(name, 5)", "ößGe|0% _'s|-"},
      {"TRIM(name) || TRIM(LEADING 'ä' FROM 'ääbä')", "Größebä|50%_'sbä|-"},
      {"REPLACE(name, 'ö', 'oe')", "Groeße| 50%_'s|-"},
      {"CONCAT(n, ' at ', date)", "7 at 2020-01-31|-3 at 1969-12-31|-"},
      {"CASE WHEN n > 0 THEN 1 WHEN n < 0 THEN 0.5 END / 2", "0.5|0.25|-"},
      {"CASE n WHEN 7 THEN 'seven' WHEN NULL THEN 'null' ELSE 'other' END", "seven|other|other"},
      {"COALESCE(NULLIF(n, 7), id * 100)", "100|-3|300"},
      {"CAST(x AS INTEGER) + CAST(' 12 ' AS INT)", "14|13|-"},
      {"CAST(name AS INTEGER)", "-|-|-"},
      {"CAST(x AS VARCHAR(3)) || CAST(x AS DECIMAL(5, 1))", "2.52.5|1.11.2|-"},
      {"seen", "2020-01-31 13:45:00|2020-01-31 13:45:00.500|-"},
      {"seen + INTERVAL '1' MONTH", "2020-02-29 13:45:00|2020-02-29 13:45:00.500|-"},
      {"seen - INTERVAL '1 12:00:00.5' DAY TO SECOND", "2020-01-30 01:44:59.500|2020-01-30 01:45:00|-"},
      {"date + 1", "2020-02-01|1970-01-01|-"},
      {"date + INTERVAL '9000' YEAR", "-|-|-"},
      {"date - DATE '1970-01-01'", "18292|-1|-"},
      {"opens + INTERVAL '1' HOUR", "09:30:00|00:15:00.250|-"},
      {"EXTRACT(YEAR FROM date) * 100 + EXTRACT(MINUTE FROM seen)", "202045|196945|-"},
      {"EXTRACT(DAY FROM stamp) * 100 + EXTRACT(HOUR FROM stamp)", "3123|101|-"},
      {"CAST(stamp AS TIMESTAMP)", "2020-02-01 01:30:00|2020-01-31 23:30:00|-"},
      {"COALESCE(date, '2000-01-02')", "2020-01-31|1969-12-31|2000-01-02"},
  };
  SqlTable table;
  for (const Case& one : cases) ExpectEverywhere(table, one.text, SqlKind::Expression, one.expected);
}

TEST(Evaluation, ConditionsAreTheSameInEvaluatorAndStore) {
  // Answers are three-valued. `n IN (7, NULL)` is true for 7 but null for -3, since the null might
  // have matched. `id NOT BETWEEN 2 AND n` is true in row 2, where 2 <= -3 already fails, and null
  // in row 3, where n is null. In row 1, n + 9007199254740986 is 9007199254740993, one above 2^53;
  // comparing it as a double would round it down to equality and lose the 1. Row 2's empty photo
  // is not null.
  const Case cases[] = {
      {"1=1", "1|1|1"},
      {"T.N = '7'", "1|0|-"},
      {"n <> 7 OR id = 3", "0|1|1"},
      {"NOT (n > 0 AND id < 3)", "0|1|1"},
      {"id = 1 OR id = 2 AND n = 0", "1|0|0"},
      {"n = NULL", "-|-|-"},
      {"n + 9007199254740986 > 9007199254740992.0", "1|0|-"},
      {"\"odd \"\"one\" = TRUE", "1|0|-"},
      {"n IN (7, NULL)", "1|-|-"},
      {"n NOT IN (id, 7)", "0|1|-"},
      {"id NOT BETWEEN 2 AND n", "1|1|-"},
      {"photo IS NOT NULL AND n + 1 IS NOT NULL", "1|1|0"},
      {"name LIKE 'Gr_ß%'", "1|0|-"},
      {"name LIKE 'gr%'", "0|0|-"},
      {"name NOT LIKE 'G%e'", "0|1|-"},
      {"name LIKE ' 50!%!_%' ESCAPE '!'", "0|1|-"},
      {"n LIKE '-%'", "0|1|-"},
      {"name = N' 50%_''s'", "0|1|-"},
      {"guid = '0a1b2c3d-0000-4000-8000-00000000000a'", "1|0|-"},
      {"guid IN (LOWER('{0A1B2C3D-0000-4000-8000-00000000000B}'), 'none')", "0|1|-"},
      {"seen = timestamp '2020-01-31 13:45:00.000'", "1|0|-"},
      {"seen > '2020-01-31 13:45:00'", "0|1|-"},
      {"timestamp '2020-01-31 13:45:00.2' >= seen", "1|0|-"},
      {"NOT seen < date '2020-01-31'", "1|1|-"},
      {"seen BETWEEN date '2020-01-31' AND date '2020-01-31' + 1", "1|1|-"},
      {"date < timestamp '2020-01-31 00:00:01' AND date > date '1969-12-31'", "1|0|-"},
      {"seen < CURRENT_TIMESTAMP - INTERVAL '1' DAY AND date < CURRENT_DATE", "1|1|-"},
      {"opens >= time '23:15:00.25'", "0|1|-"},
      {"stamp > timestamp '2020-02-01 02:00:00 +01:00'", "1|0|-"},
  };
  SqlTable table;
  for (const Case& one : cases) ExpectEverywhere(table, one.text, SqlKind::Where, one.expected);
}

// Builds a condition with one long spine and short side branches, so that it nests deeply without
// its text doubling at each level.
String RandomCondition(std::mt19937& random, int depth) {
  const char* const leaves[] = {"n > 0",
                                "x <= 1.15",
                                "n IN (7, NULL)",
                                "name LIKE 'G%'",
                                "id = 3",
                                "n IS NULL",
                                "seen > '2020-01-31 13:45:00'",
                                "date < date '2000-01-01'",
                                "n BETWEEN x AND 9"};
  // Depth 0 must give a leaf, which ends the recursion; above that, one draw in eight stops early.
  if (depth == 0 || random() % 8 == 0) return leaves[random() % std::size(leaves)];
  // From depth 14 the deep part gets 13 and the flat one 3, whose own flat part gets 0 and is a
  // leaf. The two declarators run in this order, so a given seed draws the same text.
  const String deep = RandomCondition(random, depth - 1), flat = RandomCondition(random, depth / 4);
  // The last form has no parentheses, so the parts regroup by precedence: an AND inside `%1` binds
  // tighter than the added OR. `NOT (%1)` drops the flat part, though it has been drawn.
  const char* const forms[] = {"NOT (%1)", "(%1) AND (%2)", "(%2) OR (%1)", "%1 OR NOT %2"};
  return Format(forms[random() % std::size(forms)], deep, flat);
}

TEST(Evaluation, RandomLogicAgreesAcrossTheBorderBetweenSqliteAndEvaluator) {
  SqlTable table;
  std::mt19937 random(Seed(7));
  for (int i = 0; i < 150; ++i) {
    const String text = RandomCondition(random, 14);
    // As the expected value comes from the evaluator, what this really tests is SQLite's answer,
    // the found ids and the text parsed a second time.
    ExpectEverywhere(table, text, SqlKind::Where, table.Evaluated(*table.Parse(text, SqlKind::Where)));
  }
}

// Counts from 0 up to count - 1: "%d" with "," and 3 gives "0,1,2". A format that says `%1` twice
// gets the same number in both places.
String Numbered(std::string_view format, std::string_view separator, int count) {
  std::vector<String> pieces;
  for (int i = 0; i < count; ++i) pieces.push_back(Format(format, i));
  return Join(pieces, separator);
}

TEST(Evaluation, LongAndDeepTextsMeetNoLimitOfSqlite) {
  // A stock SQLite refuses expression trees deeper than 1000, which a plain chain of 5000 ORs
  // would exceed. The numbers start at 0, so n = 7 is in every run of integers here and n = -3 in
  // none: the IN list gives "1|0|-". The x list runs 0.15, 1.15 and so on, and meets row 2. The
  // last pattern ends in b while its text has only a's, so it must come out false without trying
  // every way to place a hundred wildcards.
  const std::pair<String, const char*> cases[] = {
      {"n IN (" + Numbered("%d", ",", 40'000) + ")", "1|0|-"},
      {"n NOT IN (NULL," + Numbered("%d", ",", 50) + ")", "0|-|-"},
      {"x IN (" + Numbered("%d.15", ",", 50) + ")", "0|1|-"},
      {"name IN (' 50%_''s', 'a\"\\\n'," + Numbered("'%d'", ",", 50) + ")", "0|1|-"},
      {Numbered("n = %d", " OR ", 5000) + " OR id > 2", "1|0|1"},
      {Numbered("n <> %d", " AND ", 5000), "0|1|-"},
      {Numbered("(n = %1 AND id < %1)", " OR ", 390), "1|0|-"},
      {Repeat("ABS(", 190) + "n" + Repeat(")", 190) + " = 3", "0|1|-"},
      {Repeat("(id > 0 AND (n > 9 OR ", 95) + "n = 7" + Repeat("))", 95), "1|0|-"},
      {"name" + Repeat(" || ''", 3000) + " = 'Größe'", "1|0|-"},
      {"'" + Repeat("a", 2000) + "' LIKE '" + Repeat("%a", 100) + "b'", "0|0|0"},
  };
  SqlTable table;
  for (const auto& [text, expected] : cases) ExpectEverywhere(table, text, SqlKind::Where, expected);
}

TEST(Evaluation, UsualConditionsUseAnIndex) {
  // Each text is paired with words that the query plan must contain. `PRIMARY KEY` stands for a
  // search by id, which needs no index of its own. In the last case x has no index, and its
  // thousand ORs must not keep `n = 4` from using `by_n`.
  const std::pair<String, const char*> cases[] = {
      {"n = 1 + 2 AND UPPER(name) = 'A'", "by_n"},
      {"id IN (" + Numbered("%d", ",", 1000) + ")", "PRIMARY KEY"},
      {Numbered("name = '%d'", " OR ", 1000), "by_name"},
      {"guid = '0a1b2c3d-0000-4000-8000-00000000000a'", "by_guid"},
      {"name LIKE 'Gr%'", "by_name"},
      {"seen >= CURRENT_TIMESTAMP - INTERVAL '7' DAY", "by_seen"},
      {"date BETWEEN '2020-01-01' AND timestamp '2020-02-01 12:00:00'", "by_date"},
      {"n = 4 AND (" + Numbered("x > %d", " OR ", 1000) + ")", "by_n"},
  };
  SqlTable table;
  for (const auto& [text, index] : cases) {
    EXPECT_THAT(table.Plan(*table.Parse(text, SqlKind::Where)), HasSubstr(index)) << text.substr(0, 100);
  }
}

TEST(Evaluation, OverflowAndEndlessTextsFailInBoth) {
  SqlTable table;
  // Each of the nine calls turns every G into a hundred, so the single G of row 1 would grow to
  // 100^9, or 10^18, letters.
  const String growing = Repeat("REPLACE(", 9) + "name" + Repeat(", 'G', '" + Repeat("G", 100) + "')", 9);
  // Both integer cases overflow in row 1: 7 times the largest 64-bit integer, and the smallest one
  // divided by 1 - 2 = -1, whose result of 2^63 does not fit.
  for (const String& text : {String("n * 9223372036854775807"), String("-9223372036854775808 / (id - 2)"), growing}) {
    // Parsing stays outside the checks for exceptions, because these texts are valid and only
    // running them may fail.
    const ExpressionPtr expression = table.Parse(text, SqlKind::Expression);
    EXPECT_ANY_THROW(table.Evaluated(*expression)) << text;
    EXPECT_ANY_THROW(table.Selected(*expression)) << text;
  }
}

// Of 10 to that power times the letter, from a few bytes.
String ManyLetters(int power) { return Repeat("REPLACE(", power) + "'a'" + Repeat(", 'a', 'aaaaaaaaaa')", power); }

TEST(Evaluation, SearchesInLongTextsEnd) {
  SqlTable table;
  // In these texts `%1` becomes a million letters and `%2` a hundred thousand, both built while
  // the expression runs, so the parsed text stays short.
  const auto evaluated = [&](const String& text) {
    return table.Evaluated(*table.Parse(Format(text, ManyLetters(6), ManyLetters(5)), SqlKind::Expression));
  };
  // Tried at each start, this search would compare about 900,001 times 100,000 letters, as the
  // missing b shows only at the end. It has to give up with an error.
  EXPECT_ANY_THROW(evaluated("CASE WHEN %1 LIKE '%%' || %2 || 'b' THEN 1 END"));
  EXPECT_ANY_THROW(evaluated("TRIM(REPLACE(%2, 'a', 'b') || 'a' FROM %1)"));
  // This search is just as large but must succeed: 100,000 a's and a b end the text of 1,000,000
  // a's and a b, so the match starts at 1,000,000 - 100,000 + 1 = 900,001. No field is read, so
  // the three rows agree.
  EXPECT_EQ(evaluated("POSITION(%2 || 'b' IN %1 || 'b')"), "900001|900001|900001");
}

TEST(Evaluation, ASearchEndsWhenItsRowsCostFarMoreThanTheyHold) {
  SqlTable table;
  // Adds rows 4 to 1000, each with a name of one letter. `Query` steps the statement to its end,
  // which carries out the insert though it returns no rows.
  table.Query(
      "WITH RECURSIVE c(i) AS (SELECT 4 UNION ALL SELECT i + 1 FROM c WHERE i < 1000) "
      "INSERT INTO t(id, name) SELECT i, 'x' FROM c");
  // Two nested replacements square the length: 10 letters make 100 per added row, 2000 make 4
  // million. Over 997 rows that is about 4 billion letters from rows that hold one each. The text
  // is never equal to 'y', so only `id = 1` can match.
  const auto found = [&](int letters) {
    const String text = Format("REPLACE(REPLACE(name, 'x', '%1'), 'x', '%1') = 'y' OR id = 1", Repeat("x", letters));
    return table.Found(*table.Parse(text, SqlKind::Where));
  };
  EXPECT_EQ(found(10), "1");
  EXPECT_ANY_THROW(found(2000));
}

TEST(Evaluation, DatesOfSeveralFormsSortByTheirMoments) {
  SqlTable table;
  // Sorting the stored texts would give other orders. In `seen`, ".500Z" sorts before "Z" although
  // it is half a second later. In `stamp`, row 1 has the earlier local day, but 23:30 at -02:00 is
  // 01:30 UTC on February 1, after row 2's 23:30 UTC on January 31. The null row comes first, as
  // SQLite sorts nulls lowest.
  const auto order = [&](const char* field) {
    return table.Query("SELECT id FROM t ORDER BY " + StoreKey(table.GetFields()[table.GetFields().Find(field)]));
  };
  EXPECT_EQ(order("seen"), "3|1|2");
  EXPECT_EQ(order("stamp"), "3|2|1");
}

TEST(Evaluation, TheStoreKnowsWhoAsksAndTheEvaluatorIsTold) {
  SqlTable table;
  const ExpressionPtr greeting =
      table.Parse("CURRENT_USER || '@' || EXTRACT(YEAR FROM CURRENT_DATE)", SqlKind::Expression);
  SqlEnvironment environment{.user = "ann", .now = 1};
  // No field is read, so the row may be null. User and time come from the environment alone, and a
  // `now` of 1 falls in 1970.
  EXPECT_EQ(greeting->Evaluate(nullptr, environment).View(), "ann@1970");

  // A statement run by the store is handed no environment here; it learns the user from the caller
  // set beforehand.
  SetCaller({.user = "Größe"});
  EXPECT_EQ(table.Found(*table.Parse("name = CURRENT_USER", SqlKind::Where)), "1");
  // Clears the caller again, so that later tests don't run as this user.
  SetCaller({});
}

TEST(Evaluation, RulesReadOtherClasses) {
  const Fields fields = {{.name = "kind", .type = FieldType::Integer}};
  // The same text is refused by `ParseSql` and accepted by `ParseRule`: only rules may read other
  // classes.
  const char* const text =
      "CLASS_VALUE('prices', 'price', 'kind', kind) * CLASS_COUNT('Orders', 'kind', kind + 1) > 12";
  EXPECT_THROW(ParseSql(text, SqlKind::Where, fields), SqlError);
  const ExpressionPtr rule = ParseRule(text, SqlKind::Where, fields);
  EXPECT_THAT(rule->UsedClasses(), ElementsAre("Orders", "prices"));

  const Cell row[] = {Cell::OfInt(4)};
  // Stands in for the lookup and tells the two calls apart by their argument counts. `CLASS_VALUE`
  // passes four and gets 2.5; `CLASS_COUNT` passes three and gets its last one back, kind + 1 = 5.
  // So 2.5 * 5 = 12.5, just above 12.
  SqlEnvironment environment{.readClass = [](std::span<const Cell> arguments) {
    return arguments.size() == 4 ? Cell::OfReal(2.5) : arguments.back();
  }};
  EXPECT_TRUE(rule->Holds(row, environment));
  // An error from the lookup must reach the caller with its own code, and not turn into a rule
  // that merely doesn't hold.
  environment.readClass = [](std::span<const Cell>) -> Cell { Fail(E_NOT_FOUND); };
  EXPECT_EQ(Guarded([&] { rule->Holds(row, environment); }), E_NOT_FOUND);
}

}  // namespace
}  // namespace kelvo::test
