#include "net/curl_library.h"

#include "base/crypto.h"
#include "platform/program.h"

#include <dlfcn.h>

namespace zelvik::http {

namespace {

Result<Curl> load()
{
    void* const library = dlopen("libcurl.so.4", RTLD_LAZY | RTLD_LOCAL);
    if (!library)
        return fail("load libcurl: {}", dlerror());
    Curl curl;
#define ZELVIK_CURL_LOOK_UP(name)                                                                                      \
    curl.name = reinterpret_cast<decltype(curl.name)>(dlsym(library, "curl_" #name));                                  \
    if (!curl.name)                                                                                                    \
        return fail("load libcurl: {}", dlerror());
    ZELVIK_CURL_FUNCTIONS(ZELVIK_CURL_LOOK_UP)
#undef ZELVIK_CURL_LOOK_UP
    ignoreBrokenPipes(); // TLS writes to a closed connection would raise the signal
    if (!crypto::openSslReady())
        return fail("start libcurl: OpenSSL is unavailable");
    if (auto const code = curl.global_init(CURL_GLOBAL_DEFAULT); code != CURLE_OK)
        return fail("start libcurl: {}", curl.easy_strerror(code));
    return curl;
}

} // namespace

Result<Curl const*> loadCurl()
{
    static auto const curl = load();
    if (!curl)
        return fail(curl.error());
    return &*curl;
}

} // namespace zelvik::http
