#include "platform/peer_user.h"

#include "testing/other_user.h"

#include <gtest/gtest.h>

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

INSTANTIATE_TEST_SUITE_P(, PeerUser, ::testing::Values(AddressFamily::IPv4, AddressFamily::MappedIPv6),
    [](auto const& test) { return test.param == AddressFamily::IPv4 ? "IPv4" : "MappedIPv6"; });

} // namespace
} // namespace zelvik
