// A URL parsed by libcurl, so that the URL we check is the one that is requested.
#pragma once

#include "net/curl_library.h"

#include <memory>
#include <string>

namespace zelvik::http {

class CurlAddress {
public:
    explicit CurlAddress(Curl const& curl);

    // Sets an absolute URL, or one relative to the current one. Only http and https.
    Result<> resolve(std::string const& reference);

    std::string text() const; // without user, password and fragment
    std::string host() const; // an IPv6 address without its brackets
    std::string port() const;
    std::string origin() const; // scheme, host and port

    // The Authorization header for the URL's user and password; empty if it had none.
    std::string const& authorization() const { return authorization_; }

private:
    CURLUcode set(CURLUPart part, char const* value, unsigned flags = 0);
    std::string part(CURLUPart part, unsigned flags = 0) const;

    Curl const& curl_;
    std::unique_ptr<CURLU, void (*)(CURLU*)> parts_;
    std::string authorization_;
};

} // namespace zelvik::http
