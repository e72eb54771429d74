// What one caller, one request or one job may take before the others suffer.

#include <sys/socket.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <future>
#include <thread>

#include "base/deadline.h"
#include "base/hash.h"
#include "geodatabase/work.h"
#include "host/environment.h"
#include "host/http/body_room.h"
#include "host/http/connection.h"
#include "host/probe.h"
#include "host/service_environment.h"

namespace kelvo::test {
namespace {

using ::testing::HasSubstr;
using ::testing::StartsWith;

using LimitsTest = ProbeHost;

// Each header line brings its own line end, so they can be strung together in front of
// Content-Length. The boundary "b" is the one that Part writes.
constexpr char kForm[] = "Content-Type: application/x-www-form-urlencoded\r\n";
constexpr char kParts[] = "Content-Type: multipart/form-data; boundary=b\r\n";
constexpr char kPacked[] = "Content-Encoding: deflate\r\n";

// Gives zlib's format, which is what HTTP means by "deflate". The buffer has the worst-case size
// at first; compress puts the true length into size, and the rest is cut off.
String Packed(const String& text) {
  uLongf size = compressBound(text.size());
  String packed(size, '\0');
  compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(text.data()), text.size());
  return packed.substr(0, size);
}

// Leaves the form open so that parts can be joined in any order; the caller adds the closing
// "--b--".
String Part(const String& disposition, const String& content) {
  return "--b\r\nContent-Disposition: form-data; " + disposition + "\r\n\r\n" + content + "\r\n";
}

// A nonzero `announced` promises that many bytes in place of the true size, so the server is left
// expecting a body that does not come or stops halfway.
String Post(const String& service, const String& headers, const String& body, size_t announced = 0) {
  return Format("POST /rest/services/%s/Probe/run HTTP/1.1\r\nHost: a\r\n%sContent-Length: %d\r\n\r\n", service,
                headers, announced ? announced : body.size()) +
         body;
}

// The chunk's size is written in hexadecimal, so a body of 26 bytes is announced as 1a. No total
// length is given, and the server learns the size as it reads.
String PostInOneChunk(const String& headers, const String& body) {
  return Format("POST /rest/services/town/Probe/run HTTP/1.1\r\nHost: a\r\n%sTransfer-Encoding: chunked\r\n\r\n%x\r\n",
                headers, body.size()) +
         body + "\r\n0\r\n\r\n";
}

TEST_F(LimitsTest, TheCallerIsCheckedBeforeTheBodyAndOnlyFilesMayBeLarge) {
  configuration.maxRequestSize = 3'000'000;
  configuration.accounts = {{"ann", Sha256Hex("a")}, {"rea", Sha256Hex("r"), false, ""}};
  configuration.services.push_back({.name = "closed", .map = Town().map, .isPublic = false});
  Open();
  handler = [](RestCall&) {};
  const String form = kForm, parts = kParts, bearer = "Authorization: Bearer a\r\n", end = "--b--\r\n";
  // The bomb unpacks to 2000002 bytes, below the limit of 3000000, so its refusal rests on how far
  // it swells and not on its size. `large` is over the limit by itself.
  const String large(4'000'000, 'x'), bomb = Packed("a=" + large.substr(0, 2'000'000));
  const String file = Part(R"(name="f"; filename="f")", large), token = Part(R"(name="token")", "a");
  String numbers = "a=";
  // Digits of successive numbers pack far less tightly than a run of one letter, so this body of
  // about the same unpacked size as the bomb must pass.
  for (int i = 0; numbers.size() < 2'000'000; ++i) numbers += std::to_string(i);
  // A token counts from the moment it is read. Behind a large file it comes too late, and inside a
  // packed body it is not seen, as a stranger's body is not unpacked. The first case announces 99
  // bytes and sends none, so an answer shows that the header was judged alone.
  const struct {
    const char* what;
    String request;
    int status;
  } cases[] = {
      {"a wrong token, and the body is not awaited", Post("town", form + "Authorization: Bearer b\r\n", "", 99), 401},
      {"the token in a plain form", Post("closed", form, "a=1&token=a"), 200},
      {"a packed body of a stranger", Post("closed", form + kPacked, Packed("token=a")), 401},
      {"a packed body of an account", Post("closed", form + kPacked + bearer, Packed("a=1")), 200},
      {"a body that unpacks a thousandfold", Post("town", form + kPacked, bomb), 413},
      {"the same without a length", PostInOneChunk(form + kPacked, bomb), 413},
      {"a large packed body without a length", PostInOneChunk(form + kPacked, Packed(numbers)), 200},
      {"a body that is packed in an unknown way", Post("town", form + "Content-Encoding: zstd\r\n", "a=1"), 415},
      {"a packed multipart form", Post("town", parts + kPacked, Packed(token + end)), 415},
      {"a large form", Post("town", form, "a=" + large), 413},
      {"a large field", Post("town", parts, Part(R"(name="a")", large) + end), 413},
      {"a large file", Post("town", parts, file + end), 200},
      {"a large file behind its token", Post("closed", parts, token + file + end), 200},
      {"a large file of a stranger", Post("closed", parts, file + token + end), 401},
      {"a large file of a known reader", Post("town", parts + "Authorization: Bearer r\r\n", file + end), 403},
  };
  for (const auto& [what, request, status] : cases) {
    RawConnection connection(door->Port());
    connection.Send(request);
    EXPECT_THAT(connection.Finish(), StartsWith(Format("HTTP/1.1 %d", status))) << what;
  }
}

// Two clients send a piece every 300 milliseconds for seven seconds, one of 10000 bytes and one of
// a single byte. Neither is ever silent for long, so it must be the amount that tells them apart.
TEST(HttpConnection, StaysWhileItsClientSendsOnButNotForOneWhoDawdles) {
  using Clock = std::chrono::steady_clock;
  constexpr std::chrono::seconds kSending{7};
  const auto secondsWith = [&](size_t size) {
    int ends[2];
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM, 0, ends), 0);
    const Clock::time_point start = Clock::now();
    std::thread client([&] {
      const String piece(size, 'x');
      // Sending fails once the other end is closed, which ends the loop early for the dawdler.
      // Without MSG_NOSIGNAL that failure would raise SIGPIPE and kill the test program.
      while (Clock::now() < start + kSending && send(ends[1], piece.data(), size, MSG_NOSIGNAL) > 0) {
        std::this_thread::sleep_for(std::chrono::milliseconds(300));
      }
      close(ends[1]);
    });
    std::atomic<Clock::time_point> lagsFrom;
    HttpConnection(ends[0], nullptr, lagsFrom).Linger();
    const Clock::duration stayed = Clock::now() - start;
    // Closed before the join, so that a client still in its loop gets an error and stops instead
    // of sending out its seven seconds.
    close(ends[0]);
    client.join();
    return stayed;
  };
  // Runs beside the other client, so that the test takes about seven seconds and not the sum of
  // both.
  auto dawdling = std::async(std::launch::async, secondsWith, 1);
  EXPECT_GE(secondsWith(10'000), kSending);
  EXPECT_LT(dawdling.get(), kSending);
}

TEST_F(LimitsTest, AnUploadThatWouldFillTheDiskIsRefusedBeforeItIsSent) {
  // Lifts the configured limit out of the way, so that the refusal can come from nothing but the
  // space on the disk.
  configuration.maxUploadSize = std::numeric_limits<int64_t>::max();
  Open();
  RawConnection connection(door->Port());
  const auto size = std::filesystem::space(folder.Path()).available;
  // Announces as many bytes as are free and sends none of them. The answer has to follow from the
  // length alone.
  connection.Send(
      Format("POST /rest/services/town/Probe/uploads/upload HTTP/1.1\r\nHost: a\r\n%sContent-Length: %d\r\n\r\n",
             kParts, size));
  EXPECT_THAT(connection.Finish(), StartsWith("HTTP/1.1 503"));
}

TEST(BodyRoom, WorkThatNeedsMoreThanThereIsWaitsUntilItIsAlone) {
  BodyRoom room(1'000'000);
  // Held in an optional so that its share can be given back midway by destroying it.
  std::optional<BodyRoom::Body> first(std::in_place, room, -1);
  BodyRoom::Body second(room, -1);
  // Five times the whole room is granted while no other work holds any; otherwise a body this
  // large could never be handled.
  EXPECT_TRUE(first->AddForWork(5'000'000));
  auto waiting = std::async(std::launch::async, [&] { return second.AddForWork(5'000'000); });
  EXPECT_EQ(waiting.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout);
  // Gives the room back and wakes the second, which is then alone and gets its turn. Unless this
  // happens the future would wait for ever.
  first.reset();
  EXPECT_TRUE(waiting.get());
}

TEST_F(LimitsTest, ClientsWhoDawdleOverTheirBodiesMakeRoom) {
  configuration.maxConnections = 8;
  Open();
  std::vector<RawConnection> slow;
  // Takes up all eight connections with clients that promise 1000 bytes and send one, so a
  // newcomer gets in only if one of them is dropped.
  for (int i = 0; i < configuration.maxConnections; ++i) {
    slow.emplace_back(door->Port()).Send(Post("town", kForm, "a", 1000));
  }
  // Parts the second byte from the first, so these clients are slow but not silent when the
  // newcomer arrives.
  std::this_thread::sleep_for(std::chrono::milliseconds(200));
  for (RawConnection& client : slow) client.Send("a");

  // Turned away, the client throws. Ten tries are over long before the slow ones would be given up.
  int status = 0;
  for (int tries = 0; tries < 10 && status == 0; ++tries) {
    try {
      status = HttpClient(door->Url()).Get("/rest/services").status;
    } catch (const std::runtime_error&) {
      std::this_thread::sleep_for(std::chrono::milliseconds(100));
    }
  }
  EXPECT_EQ(status, 200);
}

// Two replicas and two edits are asked for at once and held inside the handler. One of each kind
// must be running together, the second of each must wait, and a plain read must still be answered.
TEST_F(LimitsTest, ReadingGoesOnAndEditsDoNotWaitForReplicas) {
  configuration.workers = 2;
  Start();
  std::promise<void> release;
  const std::shared_future<void> released = release.get_future();
  std::atomic<int> borrowing = 0, adding = 0;
  handler = [&](RestCall& call) {
    // The plain read has no operation and must not block, or the request made before the release
    // would never return.
    if (call.request.operation.empty()) return;
    std::atomic<int>& busy = call.request.operation == "add" ? adding : borrowing;
    // Counts the requests of its own kind: a 2 here would mean that two edits, or two replicas,
    // overlap.
    EXPECT_EQ(++busy, 1);
    released.wait();
    --busy;
  };
  std::vector<std::future<HttpResult>> writers;
  for (const char* operation : {"borrow", "borrow", "add", "add"}) {
    // The operation is copied, because the loop variable has moved on by the time the thread reads
    // it.
    writers.push_back(std::async(std::launch::async, [&, operation] { return Ask("things", operation); }));
  }
  EXPECT_TRUE(Eventually([&] { return borrowing > 0 && adding > 0; }));
  EXPECT_EQ(Ask("things").status, 200);
  release.set_value();
  for (std::future<HttpResult>& writer : writers) EXPECT_EQ(writer.get().status, 200);
}

TEST_F(LimitsTest, AClientWhoseWorkFillsAllWorkersLeavesOneToEveryOther) {
  configuration.workers = 2;
  Start();
  std::promise<void> release;
  const std::shared_future<void> released = release.get_future();
  std::atomic<int> busy = 0;
  handler = [&](RestCall& call) {
    if (call.request.resource == "things") {
      // Counts starts and never goes down, so a 2 after the others were served shows that none of
      // the hog's three waiting requests slipped in.
      ++busy;
      released.wait();
    }
  };
  const auto ask = [&](const char* client, const char* resource) {
    // Goes to the container directly, as the client's key is handed over with the caller and each
    // name then counts as a separate client.
    const auto caller = MakePropertySet({{kClientKey, client}});
    return container->Handle("town", "Probe", {"", resource, "", "", "json"}, caller).Status();
  };
  std::vector<std::future<int>> hoggers;
  for (int i = 0; i < 5; ++i) hoggers.push_back(std::async(std::launch::async, ask, "hog", "things"));
  EXPECT_TRUE(Eventually([&] { return busy == 2; }));
  // ann comes twice, so the place left to others must be free again after each use.
  for (const char* other : {"ann", "bob", "ann"}) EXPECT_EQ(ask(other, ""), 200);
  EXPECT_EQ(busy, 2);
  release.set_value();
  for (std::future<int>& hogger : hoggers) EXPECT_EQ(hogger.get(), 200);
}

TEST_F(LimitsTest, AReadingRequestEndsWhenItsClientHasGoneButNotWithItsSending) {
  Open();
  enum class State { Waiting, Working, Ended, Done };
  std::atomic<State> state = State::Waiting;
  handler = [&](RestCall&) {
    state = State::Working;
    // Works for up to two seconds in steps of 20 milliseconds. A client's departure shows itself
    // to the handler as a passed deadline, so it ends in Ended if cut short and in Done if not.
    for (int i = 0; i < 100 && !IsPastDeadline(); ++i) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    // Failures that follow from the departure are not the server's own, so this one must not
    // appear in the log at level 1.
    if (IsPastDeadline()) Ignore(LogFailure(E_ABORT, "Probe"));
    state = IsPastDeadline() ? State::Ended : State::Done;
  };
  std::atomic<bool> isTold = false, isBlamed = false;
  SetLogSink([&](std::string_view line) {
    // Once seen, a line stays noted, since later lines would otherwise reset the flag.
    isTold = isTold || line.find("status=499") != line.npos;
    isBlamed = isBlamed || line.find("\"level\":1,") != line.npos;
  });
  SetLogLevel(kLogNotable);
  const String get = "GET /rest/services/town/Probe HTTP/1.1\r\nHost: a\r\n\r\n";
  {
    // The connection closes at the end of this block. The wait for Working ensures that the client
    // leaves during the work and not before it.
    RawConnection leaving(door->Port());
    leaving.Send(get);
    ASSERT_TRUE(Eventually([&] { return state == State::Working; }));
  }
  EXPECT_TRUE(Eventually([&] { return state == State::Ended; }));
  EXPECT_TRUE(Eventually([&] { return isTold.load(); }));
  EXPECT_FALSE(isBlamed);
  SetLogLevel(0);
  // The sink refers to locals of this test and must be gone before they are.
  SetLogSink({});

  // This client sends nothing more but stays for the answer, so the handler must get through its
  // full two seconds.
  RawConnection listening(door->Port());
  listening.Send(get);
  EXPECT_THAT(listening.Finish(), HasSubstr("HTTP/1.1 200 OK"));
  EXPECT_EQ(state, State::Done);
}

TEST_F(LimitsTest, StalledBodiesMakeRoomForOneThatArrives) {
  configuration.maxRequestSize = 2'000'000;
  Open();
  handler = [](RestCall&) {};
  const String large = "a=" + String(1'900'000, 'x');
  const String half = large.substr(0, 1'400'000);
  std::vector<RawConnection> stalled;
  // Eighty clients leave 1400000 bytes each, 112 million in all, and never send the remaining half
  // million. Each body is within the size limit, so a refusal is for lack of room.
  for (int i = 0; i < 80; ++i) stalled.emplace_back(door->Port()).Send(Post("town", kForm, half, large.size()));
  RawConnection honest(door->Port());
  honest.Send(Post("town", kForm, large));
  EXPECT_THAT(honest.Finish(), StartsWith("HTTP/1.1 200"));
  EXPECT_TRUE(
      std::ranges::any_of(stalled, [](RawConnection& client) { return client.Finish().starts_with("HTTP/1.1 503"); }));
}

TEST_F(LimitsTest, WhatASlowClientDoesNotTakeAtOnceWaitsOnTheDisk) {
  Open();
  String large;
  for (int i = 0; large.size() < 20'000'000; ++i) large += std::to_string(i);
  handler = [&](RestCall& call) { AnswerBytes(call.response, large); };
  // Counts this process's open files named "answer" that have already been unlinked; Linux adds "
  // (deleted)" to the link of such a descriptor.
  const auto unnamedFiles = [] {
    int count = 0;
    for (const path& file : ListFolder("/proc/self/fd")) {
      // A descriptor may be closed between the listing and this look. The error code turns that
      // into an empty path, which does not count, instead of an exception.
      std::error_code gone;
      count += std::filesystem::read_symlink(file, gone).native().ends_with("/answer (deleted)");
    }
    return count;
  };
  RawConnection slow(door->Port());
  slow.Send("GET /rest/services/town/Probe HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n");
  // The client has not read anything yet, so what the socket could not take of the 20 million
  // bytes must have gone to a file.
  EXPECT_TRUE(Eventually([&] { return unnamedFiles() == 1; }));
  const String answer = slow.Finish();
  EXPECT_TRUE(answer.ends_with("\r\n\r\n" + large));
  EXPECT_TRUE(Eventually([&] { return unnamedFiles() == 0; }));

  // Without room there it is sent all the same, until too many wait.
  const char* const usual = getenv("TMPDIR");
  // Copied, since the text behind getenv's pointer may change with the setenv below.
  const String before = usual ? usual : "";
  // /dev/null is not a folder, so no file can be made beneath it and the answers have to wait in
  // memory.
  setenv("TMPDIR", "/dev/null/none", 1);
  std::atomic<int> cutOff = 0;
  SetLogSink([&](std::string_view line) { cutOff += line.find("was cut off") != line.npos; });
  SetLogLevel(kLogDegraded);
  std::vector<RawConnection> slower;
  for (int i = 0; i < 3; ++i) {
    slower.emplace_back(door->Port())
        .Send("GET /rest/services/town/Probe HTTP/1.1\r\nHost: a\r\nConnection: close\r\n\r\n");
  }
  // Must come before any client reads. Reading would drain the waiting answers, and there might
  // then be room for all three.
  EXPECT_TRUE(Eventually([&] { return cutOff == 1; }));
  int whole = 0;
  for (RawConnection& client : slower) whole += client.Finish().ends_with("\r\n\r\n" + large);
  EXPECT_EQ(whole, 2);
  SetLogLevel(0);
  SetLogSink({});
  // An absent variable is removed again, as an empty one would not be the same.
  usual ? setenv("TMPDIR", before.c_str(), 1) : unsetenv("TMPDIR");
}

TEST_F(LimitsTest, ARequestPastItsDeadlineIsUndoneUnlessItHasSaved) {
  TestGeodatabase data;
  const auto wells = data.Create(Class("wells").Integer("depth"));
  for (int depth = 0; depth < 3000; ++depth) Insert(wells, {{"depth", depth}});
  configuration.timeLimits.milliseconds = 1000;
  Start();
  // Time moves only when someone sleeps, so the handler's SleepFor(1000) uses up the limit of 1000
  // milliseconds exactly and without a real wait.
  struct StillClock : Clock {
    int64_t Milliseconds() override { return now; }
    void Sleep(int64_t milliseconds) override { now += milliseconds; }
    std::atomic<int64_t> now = 0;
  };
  // Static, so that it stays valid for any thread that still holds the pointer when the test is
  // over.
  static StillClock clock;
  SetClock(&clock);

  // As a careless handler would, it takes no notice of failures.
  const auto ask = [&](bool savesFirst, HRESULT* searched) {
    handler = [&](RestCall&) {
      const ComPtr<IWorkspace> workspace = data.Connect();
      const ComPtr<ITable> table = workspace->OpenTable("wells");
      EditGuard guard(workspace);
      guard.Start();
      Insert(table, {{"depth", -1}});
      if (savesFirst) guard.Commit();
      SleepFor(1000);
      *searched = Guarded([&] { return Rows(table, "depth", "depth * 2 = 1").empty() ? S_OK : S_FALSE; });
      // This late commit must not take effect, and its failure is dropped. The 504 below therefore
      // comes from the host and not from the handler.
      if (!savesFirst) Ignore(Guarded([&] { guard.Commit(); }));
    };
    return Ask("things", "add");
  };
  HRESULT searched = S_OK;
  const HttpResult late = ask(false, &searched);
  EXPECT_EQ(late.status, 504);
  EXPECT_THAT(late.At("error/message"), HasSubstr("more than 1 seconds"));
  EXPECT_TRUE(Failed(searched));
  EXPECT_EQ(Rows(wells, "depth", "depth < 0").size(), 0U);

  // Once saved, the edit can no longer be undone, so the request may finish: the search completes
  // and the answer is 200. A 504 would invite the client to send the same edit again.
  EXPECT_EQ(ask(true, &searched).status, 200);
  EXPECT_EQ(searched, S_OK);
  // One row, not two: the second request's is kept and the first one's was undone.
  EXPECT_EQ(Rows(wells, "depth", "depth < 0").size(), 1U);
  SetClock(nullptr);
}

}  // namespace
}  // namespace kelvo::test
