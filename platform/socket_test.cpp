#include "platform/socket.h"

#include <future>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <thread>

namespace zelvik {
namespace {

// A request's context ends when its client has left. Returns how often that lost some of the client's last bytes.
int countLostMessages()
{
    int lost = 0;
    for (int i = 0; i < 200; ++i) {
        int ends[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends), 0);
        Socket client(ends[0]);
        Socket server(ends[1]);
        Cancellation request(Context::background());
        std::jthread const leaving([&] {
            for (char const* piece : { "l", "a", "s", "t" })
                EXPECT_TRUE(client.write({ piece }));
            client.shutdownWrite();
            request.cancel();
        });
        std::string received;
        char byte;
        while (server.read(&byte, 1, request.context()).value_or(0) > 0)
            received += byte;
        lost += received != "last";
    }
    return lost;
}

TEST(Socket, ReadsWhatArrivedBeforeTheContextEnded)
{
    // More threads than processors, so that some readers are interrupted between two steps.
    std::vector<std::future<int>> counts;
    for (int i = 0; i < 32; ++i)
        counts.push_back(std::async(std::launch::async, countLostMessages));
    for (auto& count : counts)
        EXPECT_EQ(count.get(), 0);
}

} // namespace
} // namespace zelvik
