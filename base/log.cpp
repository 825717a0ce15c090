/*
 * Supplies one shared log that drops whatever is written to it.
 */
#include "base/log.h"

namespace zelvik {

Log& silentLog()
{
    struct SilentLog final : Log {
        void write(std::string_view) override { }
    };
    static SilentLog log;
    return log;
}

} // namespace zelvik
