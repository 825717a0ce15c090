#include "platform/peer_user.h"

#include "testing/other_user.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/netlink.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <thread>

namespace zelvik {
namespace {

using testing::AddressFamily;
using testing::connectAs;
using testing::otherUser;

class PeerUser : public ::testing::TestWithParam<AddressFamily> {
protected:
    void SetUp() override
    {
        if (GetParam() == AddressFamily::MappedIPv6 && Socket(socket(AF_INET6, SOCK_STREAM, 0)).descriptor() < 0)
            GTEST_SKIP() << "no IPv6";
    }

    Socket connect(uid_t user) { return connectAs(user, listener.port(), GetParam()).value(); }

    Listener listener = Listener::open(0).value();
};

TEST_P(PeerUser, AcceptsTheSameUser)
{
    Socket client = connect(geteuid());
    Socket const accepted = listener.accept().value();
    EXPECT_TRUE(checkPeerUser(accepted));
    client.shutdownWrite();
    EXPECT_TRUE(checkPeerUser(accepted)) << "a client that has only finished sending";
}

TEST_P(PeerUser, RefusesAClosedSocket)
{
    connect(geteuid());
    EXPECT_FALSE(checkPeerUser(listener.accept().value()));
}

TEST_P(PeerUser, RefusesAnotherUser)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    std::optional client = connect(otherUser);
    Socket const accepted = listener.accept().value();
    EXPECT_EQ(checkPeerUser(accepted).error().text(), "the peer is user 54321");
    client.reset();
    EXPECT_TRUE(checkPeerUser(accepted).error().is(Cause::Closed)) << "a closed socket must not pass as root's";
}

TEST_P(PeerUser, AcceptsRootAndItselfWhenItIsNotRoot)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    for (uid_t const user : { uid_t(0), otherUser, otherUser + 1 }) {
        Socket const client = connect(user);
        Socket const accepted = listener.accept().value();
        ASSERT_EQ(seteuid(otherUser), 0);
        bool const allowed = checkPeerUser(accepted).has_value();
        ASSERT_EQ(seteuid(0), 0);
        EXPECT_EQ(allowed, user != otherUser + 1) << user;
    }
}

// A connection is checked while the server has not accepted it yet, and afterwards.
TEST(ServerUser, OnlyTheOwnServerIsTrusted)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    auto const listenAsOther = [] {
        testing::AsOtherUser const other;
        return Listener::open(0).value();
    };
    auto const connect = [](Listener const& listener) {
        return Socket::connect(Context::background(), "127.0.0.1", listener.port()).value();
    };

    auto own = Listener::open(0).value();
    auto const client = connect(own);
    EXPECT_TRUE(checkListenerUser(own.port()));
    EXPECT_TRUE(checkServerUser(client.descriptor())) << "not yet accepted";
    auto const accepted = own.accept().value();
    EXPECT_TRUE(checkServerUser(client.descriptor()));

    auto foreign = listenAsOther();
    auto const deceived = connect(foreign);
    EXPECT_EQ(checkListenerUser(foreign.port()).error().text(), "the server is user 54321");
    EXPECT_EQ(checkServerUser(deceived.descriptor()).error().text(), "the server is user 54321") << "not yet accepted";
    {
        testing::AsOtherUser const other;
        auto const taken = foreign.accept().value();
        EXPECT_EQ(checkServerUser(deceived.descriptor()).error().text(), "the server is user 54321");
    }
    EXPECT_TRUE(checkServerUser(deceived.descriptor()).error().is(Cause::Closed));
}

// The other user accepts the connection, closes the port and leaves it to the real server.
TEST(ServerUser, WhoAcceptedTheConnectionCounts)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "requires root";
    std::optional<Socket> accepted;
    std::optional<Socket> client;
    int port = 0;
    {
        testing::AsOtherUser const other;
        auto foreign = Listener::open(0).value();
        port = foreign.port();
        client.emplace(Socket::connect(Context::background(), "127.0.0.1", port).value());
        accepted.emplace(foreign.accept().value());
    }
    auto const own = Listener::open(port).value();
    EXPECT_TRUE(checkListenerUser(port));
    EXPECT_EQ(checkServerUser(client->descriptor()).error().text(), "the server is user 54321");
}

// As in some containers. Only for the calling thread.
void forbidSocketDiagnosis()
{
    auto const argument = [](int number) { return std::uint32_t(offsetof(seccomp_data, args) + 8 * number); };
    sock_filter rules[] = {
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_socket, 0, 5),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, argument(0)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, AF_NETLINK, 0, 3),
        BPF_STMT(BPF_LD | BPF_W | BPF_ABS, argument(2)),
        BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, NETLINK_SOCK_DIAG, 0, 1),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | EPROTONOSUPPORT),
        BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
    };
    sock_fprog const program { std::size(rules), rules };
    ASSERT_EQ(prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0), 0);
    ASSERT_EQ(prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &program), 0);
    ASSERT_LT(socket(AF_NETLINK, SOCK_DGRAM, NETLINK_SOCK_DIAG), 0);
}

TEST_P(PeerUser, IsKnownWithoutSocketDiagnosis)
{
    auto const check = [this] {
        forbidSocketDiagnosis();
        std::optional own = connect(geteuid());
        auto const accepted = listener.accept().value();
        EXPECT_TRUE(checkPeerUser(accepted));
        own.reset();
        EXPECT_FALSE(checkPeerUser(accepted));
        EXPECT_TRUE(checkListenerUser(listener.port()));
        EXPECT_TRUE(checkServerUser(testing::connectAs(geteuid(), listener.port())->descriptor()));
        (void)listener.accept();
        if (geteuid() != 0)
            return;

        auto const stranger = connect(otherUser);
        EXPECT_EQ(checkPeerUser(listener.accept().value()).error().text(), "the peer is user 54321");
        auto const foreign = [] {
            testing::AsOtherUser const other;
            return Listener::open(0).value();
        }();
        auto const deceived = testing::connectAs(geteuid(), foreign.port()).value();
        EXPECT_EQ(checkListenerUser(foreign.port()).error().text(), "the server is user 54321");
        EXPECT_EQ(checkServerUser(deceived.descriptor()).error().text(), "the server is user 54321");
    };
    std::jthread { check };
}

INSTANTIATE_TEST_SUITE_P(, PeerUser, ::testing::Values(AddressFamily::IPv4, AddressFamily::MappedIPv6),
    [](auto const& test) { return test.param == AddressFamily::IPv4 ? "IPv4" : "MappedIPv6"; });

} // namespace
} // namespace zelvik
