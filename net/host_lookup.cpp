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
    for (auto const* entry = found; entry; entry = entry->ai_next)
        addresses.push_back(addressText(entry->ai_addr, entry->ai_addrlen));
    freeaddrinfo(found);
    return addresses;
}

} // namespace

Result<Addresses> lookUpHost(Context const& context, std::string const& host)
{
    if (auto const literal = find(host, AI_NUMERICHOST))
        return literal;
    // getaddrinfo() can't be interrupted, so it runs on a detached thread that may outlive this call.
    auto const result = std::make_shared<Queue<Result<Addresses>>>(1);
    std::thread([result, host] { result->tryPush(find(host, 0)); }).detach();
    return TRY(result->pop(context));
}

std::string addressText(sockaddr const* address, std::size_t size)
{
    char text[NI_MAXHOST] = "";
    getnameinfo(address, static_cast<socklen_t>(size), text, sizeof text, nullptr, 0, NI_NUMERICHOST);
    return text;
}

} // namespace zelvik::http
