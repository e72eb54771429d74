// Rows that other programs write together with their children, in a copy and in the served file.

#include <algorithm>

#include "exchange/synced_service.h"
#include "support/field_copy.h"
#include "support/well_field.h"

namespace kelvo::test {
namespace {

using ::testing::AllOf;
using ::testing::Each;
using ::testing::IsEmpty;
using ::testing::SizeIs;

// Yields "parent|child" for new visits and photos. The outer joins keep a child whose parent is
// not found, as "nobody|New 11", which an inner join would drop unseen.
constexpr std::string_view kVisitsAndPhotos = R"(
    SELECT coalesce(w.name, 'nobody') || '|' || v.note FROM visits v LEFT JOIN wells w ON w.global_id = v.well
      WHERE v.note LIKE 'New%'
    UNION ALL SELECT coalesce(w.name, 'nobody') || '|' || p.name FROM wells_attachments p
      LEFT JOIN wells w ON w.global_id = p.parent_global_id WHERE p.name LIKE 'New%')";

// A family shares one name, so "New 11|New 11" fits, while "nobody|New 11" or "New 12|New 11" does
// not.
MATCHER(IsOfItsParent, "") {
  const auto [parent, child] = SplitOnce(arg, '|');
  return parent == child;
}

// QGIS saves one table after the other, in an order that nobody chooses, and the same row may be copied again.
void AddFamilies(const std::function<void(const String&)>& run, const String& copied) {
  // A family has three children, two visits and a photo. The first visit's id is the same in every
  // family, the second has none.
  constexpr std::string_view kRows[] = {
      "INSERT INTO wells(name, a, b, shape, global_id) SELECT '$name', 1, 2, shape, '$id' FROM wells "
      "WHERE name = 'Near'",
      "INSERT INTO visits(note, well, global_id) VALUES ('$name', '$id', '{BBBBBBBB-0000-4000-8000-000000000001}_1'), "
      "('$name', '$id', NULL)",
      "INSERT INTO wells_attachments(name, content_type, data, parent_global_id) VALUES ('$name', 'image/png', x'00', "
      "'$id')"};
  // Starting at 10 gives the numbers 11 to 34, so that two digits complete the last group of an
  // id.
  int number = 10;
  // Four forms in six orders make 24 families, hence the 72 children expected below. The copied
  // form has no place for the number, so its families share one id and differ in name alone.
  for (const String& form : {copied + "_1", String("{aaaaaaaa-0000-4000-8000-0000000000%d}"),
                             String("aaaaaaaa-0000-4000-8000-0000000000%d"), copied + "_1"}) {
    int order[] = {0, 1, 2};
    do {
      const String id = Format(form, ++number);
      for (const int row : order) {
        run(Replace(Replace(kRows[row], "$name", Format("New %d", number)), "$id", id));
      }
      // Ages the remembered moment before the next family, which may come with the same id.
      run("UPDATE kelvo_copied_id SET moment = julianday('now', '-1 minute')");
    } while (std::ranges::next_permutation(order).found);
  }
}

TEST(Children, FollowTheirParentWhateverItsIdWasWrittenLike) {
  WellField data;
  SyncedService service(data);
  FieldCopy copy = service.TakeOffline();
  const String near = copy.Value("SELECT global_id FROM wells WHERE name = 'Near'");

  AddFamilies(
      [&](const String& sql) {
        // Without recursive triggers, SQLite fires no delete triggers for rows that REPLACE
        // removes.
        copy.Run("PRAGMA recursive_triggers = ON; " + Replace(sql, "INSERT INTO", "INSERT OR REPLACE INTO"));
      },
      near);
  EXPECT_THAT(copy.Rows(kVisitsAndPhotos), AllOf(SizeIs(72), Each(IsOfItsParent())));
  EXPECT_THAT(service.Synchronize(copy), IsEmpty());
  EXPECT_THAT(data.Sql(kVisitsAndPhotos), AllOf(SizeIs(72), Each(IsOfItsParent())));
  EXPECT_THAT(copy.Rows(kVisitsAndPhotos), AllOf(SizeIs(72), Each(IsOfItsParent())));

  WellField office;
  // As in a file that was prepared by an older program, until its first edit.
  for (const String& trigger : office.Sql("SELECT name FROM sqlite_master WHERE type = 'trigger' AND (name GLOB "
                                          "'kelvo_key_*' OR name GLOB '*_copied')")) {
    office.Sql("DROP TRIGGER " + trigger);
  }
  // AddFamilies updates this table after its first family, so it has to be back by then.
  office.Sql("DROP TABLE kelvo_copied_id");
  Insert(office.trees, {{"name", "Elm"}});
  AddFamilies([&](const String& sql) { office.Sql(sql); }, GlobalIdOf(office.wells, 1));
  EXPECT_THAT(office.Sql(kVisitsAndPhotos), AllOf(SizeIs(72), Each(IsOfItsParent())));
}

}  // namespace
}  // namespace kelvo::test
