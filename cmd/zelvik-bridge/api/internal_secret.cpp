#include "api/internal_secret.h"

#include "base/crypto.h"
#include "base/text.h"
#include "platform/system.h"

namespace zelvik::api {

std::string internalLoopbackSecret()
{
    auto const inherited = environment("ZELVIK_INTERNAL_SECRET");
    if (auto const trimmed = text::trim(inherited); !trimmed.empty())
        return std::string(trimmed);
    static std::string const own = crypto::randomHex(32).value_or("");
    return own;
}

bool isInternalSecret(std::string_view header)
{
    auto const secret = internalLoopbackSecret();
    return !secret.empty() && crypto::equalInConstantTime(text::trim(header), secret);
}

} // namespace zelvik::api
