#include "net/host_lookup.h"

#include "base/queue.h"
#include "base/text.h"

#include <netdb.h>
#include <sys/socket.h>
#include <thread>

namespace zelvik::http {

namespace {

using Addresses = std::vector<std::string>;

Result<Addresses> find(std::string const& host, int flags)
{
    addrinfo const hints { .ai_flags = flags, .ai_socktype = SOCK_STREAM };
    addrinfo* found = nullptr;
    if (int const error = getaddrinfo(host.c_str(), nullptr, &hints, &found)) {
        auto const reason = fmt::format("cannot resolve hostname {}: {}", text::quote(host), gai_strerror(error));
        return fail(Error(reason, Cause::NotFound));
    }
    Addresses addresses;
    for (auto const* one = found; one; one = one->ai_next)
        addresses.push_back(addressText(one->ai_addr, one->ai_addrlen));
    freeaddrinfo(found);
    return addresses;
}

} // namespace

Result<Addresses> lookUpHost(Context const& context, std::string const& host)
{
    if (auto const literal = find(host, AI_NUMERICHOST))
        return literal;
    // The system's look-up can't be interrupted, so it gets a thread that is left behind when the caller gives up.
    auto const answer = std::make_shared<Queue<Result<Addresses>>>(1);
    std::thread([answer, host] { answer->tryPush(find(host, 0)); }).detach();
    return TRY(answer->pop(context));
}

std::string addressText(sockaddr const* address, std::size_t size)
{
    char text[NI_MAXHOST] = "";
    getnameinfo(address, static_cast<socklen_t>(size), text, sizeof text, nullptr, 0, NI_NUMERICHOST);
    return text;
}

} // namespace zelvik::http
