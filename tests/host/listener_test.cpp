/*
 * Both tests hand a Listener a serve function of their own, which reports through Activity whether
 * its connection is idle or working. The first looks at what Stop waits for, the second at who
 * gives way when no thread can be made.
 */
#include "host/http/listener.h"

#include <sys/socket.h>

#include "host/probe.h"

namespace kelvo::test {
namespace {

using namespace std::chrono_literals;

TEST(Listener, WaitsForWorkThatOutlastsTheGraceButNotForClientsWhoDoNotRead) {
  std::atomic<bool> entered = false;
  const auto serve = [&](int socket, Listener::Activity& activity) {
    activity.idle = false;
    activity.working = true;
    entered = true;
    // The work takes 600 ms and Stop is given 300, so "saved" arrives only if Stop waits until
    // `working` is cleared.
    std::this_thread::sleep_for(600ms);
    activity.working = false;
    const String answer = "saved" + String(1 << 16, '.');
    // Runs until send fails, so Stop must break it off.
    while (send(socket, answer.data(), answer.size(), MSG_NOSIGNAL) > 0) {
    }
  };
  Listener listener("127.0.0.1", 0, 1);
  listener.Start(serve);
  RawConnection client(listener.Port());
  ASSERT_TRUE(Eventually([&] { return entered.load(); }));
  listener.Stop(300ms);
  EXPECT_EQ(client.Finish().substr(0, 5), "saved");
}

TEST(Listener, WhereTheSystemGivesNoMoreThreadsANewClientTakesThatOfAnIdleOne) {
  std::atomic<bool> isIdle = false;
  const auto serve = [&](int socket, Listener::Activity& activity) {
    char question = 0;
    while (recv(socket, &question, 1, 0) > 0) {
      activity.idle = true;
      activity.lagsFrom = std::chrono::steady_clock::now();
      isIdle = true;
      send(socket, "!", 1, MSG_NOSIGNAL);
    }
  };
  Listener listener("127.0.0.1", 0, 10);
  listener.Start(serve);
  RawConnection idle(listener.Port());
  idle.Send("?");
  ASSERT_TRUE(Eventually([&] { return isIdle.load(); }));

  pthread_attr_t usual, greedy;
  pthread_getattr_default_np(&usual);
  pthread_attr_init(&greedy);
  // A default stack of 2^46 bytes, 64 TiB, is meant to make the next thread creation fail.
  pthread_attr_setstacksize(&greedy, size_t{1} << 46);
  pthread_setattr_default_np(&greedy);
  RawConnection next(listener.Port());
  next.Send("?");
  EXPECT_EQ(next.Finish(), "!");
  // The default holds for the whole process, later tests included.
  pthread_setattr_default_np(&usual);
}

}  // namespace
}  // namespace kelvo::test
