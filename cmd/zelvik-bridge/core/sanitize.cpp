#include "core/sanitize.h"

#include "base/text.h"
#include "lib/airuntimeprotocol/redaction.h"

namespace zelvik {

std::string sanitizeManagedDiagnostic(std::string_view text)
{
    using namespace airuntimeprotocol;
    auto safe = replaceAbsolutePaths(sanitizeRuntimeSecrets(text), [](auto) { return "local path"; });
    std::erase(safe, '\0');
    return text::abbreviate(text::trim(safe), 1000);
}

} // namespace zelvik
