// An address as libcurl reads it, so that what is checked is what is asked.
#pragma once

#include "net/curl_library.h"

#include <memory>
#include <string>

namespace zelvik::http {

class CurlAddress {
public:
    explicit CurlAddress(Curl const& curl);

    // Takes a whole address, or one relative to the last. Only http and https.
    Result<> go(std::string const& reference);

    std::string text() const; // without user, password and fragment
    std::string host() const; // an IPv6 address without its brackets
    std::string port() const;
    std::string origin() const; // scheme, host and port

    // What the address held as its user and password, for the header "Authorization"; empty when it held none.
    std::string const& authorization() const { return authorization_; }

private:
    CURLUcode set(CURLUPart part, char const* value, unsigned flags = 0);
    std::string part(CURLUPart part, unsigned flags = 0) const;

    Curl const& curl_;
    std::unique_ptr<CURLU, void (*)(CURLU*)> parts_;
    std::string authorization_;
};

} // namespace zelvik::http
