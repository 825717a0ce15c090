// libcurl, loaded on the first HTTP call. Linking it would add about 8 ms and 8 MB to every start of the program, for
// its thirty dependencies, even if no request is sent.
#pragma once

#include "base/result.h"

#include <curl/curl.h>

namespace zelvik::http {

// clang-format off
#define ZELVIK_CURL_FUNCTIONS(use) \
    use(easy_cleanup) use(easy_getinfo) use(easy_init) use(easy_reset) use(easy_setopt) use(easy_strerror) \
    use(free) use(global_init) \
    use(multi_add_handle) use(multi_cleanup) use(multi_info_read) use(multi_init) use(multi_perform) \
    use(multi_poll) use(multi_remove_handle) use(multi_wakeup) \
    use(slist_append) use(slist_free_all) \
    use(url) use(url_cleanup) use(url_get) use(url_set)
// clang-format on

// curl.easy_init() is curl_easy_init().
struct Curl {
#define ZELVIK_CURL_MEMBER(name) decltype(&::curl_##name) name = nullptr;
    ZELVIK_CURL_FUNCTIONS(ZELVIK_CURL_MEMBER)
#undef ZELVIK_CURL_MEMBER
};

// Stays loaded until the process ends.
Result<Curl const*> loadCurl();

} // namespace zelvik::http
