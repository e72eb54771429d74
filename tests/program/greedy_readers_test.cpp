// What one reader may take, while another one is answered and an edit is saved.

#include <gmock/gmock.h>

#include <algorithm>
#include <chrono>
#include <future>

#include "geodatabase/attachments.h"
#include "program/outside.h"
#include "program/small_disk.h"
#include "support/gdal.h"
#include "support/running_program.h"

namespace kelvo::test {
namespace {

// A small picture that says it is larger, and repeats its last pass.
String Jpeg(const path& folder, bool isProgressive, uint16_t side, int passes) {
  const path file = folder / "picture.jpg";
  Gdal({"gdal_create", "-q", "-of", "JPEG", "-outsize", "64", "64", "-bands", "3", "-ot", "Byte", "-co",
        isProgressive ? "PROGRESSIVE=ON" : "PROGRESSIVE=OFF", file});
  String bytes = ReadWholeFile(file);
  const size_t size = bytes.find(isProgressive ? "\xFF\xC2" : "\xFF\xC0") + 5;
  for (const size_t at : {size, size + 2}) {
    bytes[at] = static_cast<char>(side >> 8);
    bytes[at + 1] = static_cast<char>(side & 0xFF);
  }
  const size_t end = bytes.size() - 2, last = bytes.rfind("\xFF\xDA");
  const String pass = bytes.substr(last, end - last);
  for (int i = 0; i < passes; ++i) bytes.insert(end, pass);
  return bytes;
}

constexpr int64_t kUsualMegabytes = 100;

// Each connection maps the database anew, which takes nothing.
int64_t MegabytesOf(int process) {
  constexpr std::string_view kKey = "RssAnon:";
  const String status = ReadWholeFile(Format("/proc/%d/status", process));
  return std::stoll(status.substr(status.find(kKey) + kKey.size())) / 1024;
}

// A client whose answer has found no room hears nothing more.
String Ask(HttpClient client, const String& asked) {
  try {
    return client.Get(asked).body;
  } catch (const std::runtime_error&) {
    return {};
  }
}

TEST(GreedyReaders, LeaveTimeMemoryAndDiskToTheOthers) {
#ifdef __has_feature
#if __has_feature(address_sanitizer)
  GTEST_SKIP() << "The sanitizer takes time and memory of its own.";
#endif
#endif
  TestGeodatabase data;
  const auto notes = data.Create(Class("notes").Text("text"));
  data.EnableAttachments(notes);
  const path disk = data.Folder() / "disk";
  if (!MayMountDisk(disk)) GTEST_SKIP() << "This user may not mount a small disk.";
  const String file = UnopenedCopy(data, "diary.gpkg");
  Spatialite(file,
             "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < 12000) INSERT INTO "
             "notes(text, global_id) SELECT hex(randomblob(1000)), printf('{%036d}', i) FROM n");
  const RunningProgram program({disk / "diary.gpkg"},
                               OnSmallDisk(disk, Format("export TMPDIR=\"$0\" && cp '%s' \"$0\"", file)));
  HttpClient other = program.Service("diary");
  other.headers = {"X-Forwarded-For: 10.0.0.2"};
  for (const String& picture : {Jpeg(data.Folder(), false, 20000, 0), Jpeg(data.Folder(), true, 8000, 4000)}) {
    other.PostFile("/0/1/addAttachment", {"attachment", "a.jpg", "image/jpeg", picture});
  }

  const String all = "/query?layerDefs={%220%22:%221=1%22}&resultRecordCount=2000000";
  const struct {
    const char* what;
    int readers, addresses;
    String asked;
    const char* told;  // to one of them at least; null: they take nothing of their answers
  } cases[] = {
      {"thumbnails of a huge picture", 24, 8, "/0/1/attachments/1?w=200", "JFIF"},
      {"a picture of thousands of passes", 6, 2, "/0/1/attachments/2?w=200", "JFIF"},
      {"all rows", 8, 4, all, "\"exceededTransferLimit\":true"},
      {"all rows on a bad line", 16, 1, all, nullptr},
      {"sorting", 8, 4,
       "/0/query?where=1=1&groupByFieldsForStatistics=text&outStatistics=[{%22statisticType%22:%22count%22,"
       "%22name%22:%22rows%22}]",
       "last tenth is kept free for edits"},
  };
  using Clock = std::chrono::steady_clock;
  for (const auto& [what, readers, addresses, asked, told] : cases) {
    SCOPED_TRACE(what);
    std::vector<std::future<String>> answers;
    std::vector<RawConnection> slow;
    for (int i = 0; i < readers; ++i) {
      const String from = Format("X-Forwarded-For: 10.0.1.%d", i % addresses);
      if (told) {
        HttpClient client = program.Service("diary");
        client.headers = {from};
        answers.push_back(std::async(std::launch::async, Ask, std::move(client), asked));
      } else {
        slow.emplace_back(program.Port())
            .Send(Format("GET /rest/services/diary/Orvane%s HTTP/1.1\r\nHost: a\r\n%s\r\n\r\n", asked, from));
      }
    }
    std::vector<Clock::duration> waits;
    const auto isBusy = [](const std::future<String>& answer) {
      return answer.wait_for(std::chrono::seconds(0)) != std::future_status::ready;
    };
    for (const auto start = Clock::now();
         std::ranges::any_of(answers, isBusy) || Clock::now() - start < std::chrono::seconds(2);) {
      const auto asks = Clock::now();
      EXPECT_EQ(other.Get("/0/query", {{"objectIds", "1"}, {"returnCountOnly", "true"}}).At("count"), "1");
      waits.push_back(Clock::now() - asks);
      if (waits.size() == 5) {
        const HttpResult added = other.Post("/0/addFeatures", {{"features", R"([{"attributes": {"text": "x"}}])"}});
        EXPECT_EQ(added.At("addResults/0/success"), "true") << added.body;
      }
      std::this_thread::sleep_for(std::chrono::milliseconds(50));
    }
    // A busy machine may hold up a single one.
    std::ranges::sort(waits);
    EXPECT_LT(waits[waits.size() * 9 / 10], std::chrono::seconds(1));
    for (int i = 0; i < 300 && MegabytesOf(program.ProcessId()) > kUsualMegabytes; ++i) {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
    EXPECT_LE(MegabytesOf(program.ProcessId()), kUsualMegabytes);
    if (!told) continue;
    std::vector<String> bodies;
    for (std::future<String>& answer : answers) bodies.push_back(answer.get());
    EXPECT_TRUE(std::ranges::any_of(bodies, [&](const String& body) { return body.find(told) != body.npos; }))
        << bodies[0].substr(0, 500);
  }
}

}  // namespace
}  // namespace kelvo::test
