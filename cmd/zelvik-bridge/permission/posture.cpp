#include "permission/posture.h"

#include "base/text.h"

namespace zelvik::permission {

bool isKnownPosture(std::string_view name)
{
    return text::isOneOf(name, { Posture::ask, Posture::acceptEdits, Posture::automatic, Posture::outward });
}

std::string normalizePosture(std::string_view name)
{
    auto normalized = text::toLower(text::trim(name));
    return isKnownPosture(normalized) ? normalized : Posture::automatic;
}

} // namespace zelvik::permission
