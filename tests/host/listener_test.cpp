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
    std::this_thread::sleep_for(600ms);
    activity.working = false;
    const String answer = "saved" + String(1 << 16, '.');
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

}  // namespace
}  // namespace kelvo::test
