// GDAL has the served file open and edits it, while a client edits it through the server. Each keeps a list of his own
// rows, and in the end everybody sees just these.

#include <future>
#include <random>

#include "program/outside.h"
#include "support/gdal.h"
#include "support/running_program.h"
#include "support/seed.h"
#include "support/sound_file.h"
#include "support/test_service.h"

namespace kelvo::test {
namespace {

// Prints the rows that it leaves.
constexpr char kGdalEdits[] = R"py(
import random
random.seed(%1)
wells, rows = data.GetLayerByName("wells"), {}

def start():
    while True:
        data.StartTransaction()
        try:
            return data.ExecuteSQL("UPDATE wells SET depth = depth WHERE 0")
        except RuntimeError:
            # GDAL still reads an older state of the file, whoever has written it.
            data.RollbackTransaction()

for edit in range(100):
    start()
    for _ in range(random.randrange(1, 9)):
        fid = random.choice([None, None, *rows])
        if fid is not None and random.random() < 0.3:
            wells.DeleteFeature(fid)
            del rows[fid]
            continue
        row = ogr.Feature(wells.GetLayerDefn()) if fid is None else wells.GetFeature(fid)
        depth, x = random.randrange(100), random.randrange(100)
        row["owner"], row["depth"] = "gdal", depth
        row.SetGeometry(ogr.CreateGeometryFromWkt(f"POINT ({x} 0)"))
        wells.CreateFeature(row) if fid is None else wells.SetFeature(row)
        rows[row.GetFID()] = f"{row.GetFID()}|{depth}|{x}"
    data.CommitTransaction()
print(*rows.values(), sep="\n")
)py";

using Seen = std::set<String>;

// Keeps two accounts of what the server has acknowledged: the rows as they stand now, and a copy
// of that whole set under the moment of each edit. Edit() fills both from the server's answers,
// Own() brings the first into the form that Find() returns, and ExpectItsPast() asks the server
// for each state in the second.
class Client {
 public:
  Client(const RunningProgram& program) : m_http(program.Service("wells")) {}

  // Adds, changes or deletes a row of its own, and remembers the moment.
  void Edit() {
    // Without rows there is nothing to choose, and Below(0) would divide by zero.
    const auto chosen = m_rows.empty() ? m_rows.end() : std::next(m_rows.begin(), Below(m_rows.size()));
    // With no rows it must add one. Otherwise a third of the edits are adds, and a third of the
    // rest, 2 in 9, are deletes.
    const bool isNew = chosen == m_rows.end() || Below(3) == 0, isDeleted = !isNew && Below(3) == 0;
    const int depth = Below(100), x = Below(100);
    const String row = Format(R"([{"attributes": {%s"owner": "client", "depth": %d}, "geometry": {"type": "Point",
                                   "coordinates": [%d, 0]}}])",
                              isNew ? "" : Format(R"("object_id": %s, )", chosen->first), depth, x);
    // Each request holds one edit. A delete sends the bare id, the other two send the row as JSON.
    const HttpResult answer = m_http.Post("/0/applyEdits", {{isNew       ? "adds"
                                                             : isDeleted ? "deletes"
                                                                         : "updates",
                                                             isDeleted ? chosen->first : row},
                                                            {"returnEditMoment", "true"}});
    const String id = answer.At(isNew       ? "addResults/0/objectId"
                                : isDeleted ? "deleteResults/0/objectId"
                                            : "updateResults/0/objectId");
    // This must come before m_rows changes, since erasing the row ends the life of `chosen`. A
    // failure leaves only Edit(); the loop of the test then stops through HasFailure().
    ASSERT_TRUE(isNew || id == chosen->first) << answer.body;
    isDeleted ? void(m_rows.erase(chosen)) : void(m_rows[id] = Format("%s|%d|%d", id, depth, x));
    m_past[answer.At("editMoment")] = Own();
  }

  Seen Own() const {
    Seen rows;
    for (const auto& [id, row] : m_rows) rows.insert(row);
    return rows;
  }

  Seen Find(const String& where, Parameters more = {}) {
    more.insert(more.end(), {{"where", where}, {"outFields", "object_id,depth"}});
    const HttpResult answer = m_http.Post("/0/query", more);
    EXPECT_EQ(answer.status, 200) << answer.body;
    // Gives one value per feature, so the three lists below run in step. None of the values holds
    // a comma that would shift them.
    const auto column = [&](const char* path) {
      return Split(JsonAt(answer.Json(), Format("features/*/%s", path)), ",");
    };
    const std::vector<String> ids = column("attributes/object_id"), depths = column("attributes/depth"),
                              places = column("geometry/coordinates/0");
    Seen rows;
    // The size is checked before ids[0] is read. A single empty id means that no feature was
    // found.
    for (size_t i = 0; i < ids.size() && !ids[0].empty(); ++i) rows.insert(ids[i] + "|" + depths[i] + "|" + places[i]);
    return rows;
  }

  void ExpectItsPast() {
    for (const auto& [moment, rows] : m_past) EXPECT_EQ(Find("owner = 'client'", {{"historicMoment", moment}}), rows);
  }

 private:
  int Below(size_t end) { return static_cast<int>(m_random() % end); }

  HttpClient m_http;
  // The same seed goes into GDAL's script, so Seed(1) settles the choices on both sides, though
  // not how they interleave.
  std::mt19937 m_random{Seed(1)};
  std::map<String, String> m_rows;
  std::map<String, Seen> m_past;
};

TEST(OpenFile, IsEditedByGdalAndAClientAtOnce) {
  TestGeodatabase data;
  data.Create(Class("wells").Points().Text("owner").Integer("depth").History(Registration::BranchVersioned));
  const String file = UnopenedCopy(data, "wells.gpkg");
  const RunningProgram program({file});
  Client client(program);
  // The lambda refers to `file`. The future is destroyed before it and waits for the script, even
  // when the test ends early.
  auto gdal = std::async(std::launch::async, [&] { return GdalScript(file, Format(kGdalEdits, Seed(1))); });
  // In the pauses SQLite lets the other one write.
  do {
    client.Edit();
  } while (gdal.wait_for(std::chrono::milliseconds(20)) != std::future_status::ready && !HasFailure());

  // get() throws again whatever the script threw.
  const std::vector<String> lines = Split(Trim(gdal.get()), "\n");
  const Seen ofGdal(lines.begin(), lines.end());
  EXPECT_EQ(client.Find("owner = 'gdal'"), ofGdal);
  EXPECT_EQ(client.Find("owner = 'client'"), client.Own());
  Seen west;
  // Takes the rows with x from 0 to 49: "12|7|49" counts, "12|7|50" does not. The box below ends
  // at 49.5, so no point lies on its edge.
  for (const String& row : client.Find("1=1"))
    if (LeadingInteger(row.substr(row.rfind('|') + 1)) < 50) west.insert(row);
  EXPECT_EQ(client.Find("1=1", {{"geometry", "-1,-1,49.5,1"}}), west);
  // Asked only now, so that the later edits of both sides have had their chance to disturb the
  // older states.
  client.ExpectItsPast();
  CheckFile(file);
  EXPECT_EQ(GdalComplaints(file), "");
}

}  // namespace
}  // namespace kelvo::test
