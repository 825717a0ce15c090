#include "builds/build.h"

#include "generation/frames.h"
#include "net/http.h"

namespace zelvik::builds {

void Build::emitText(std::string_view text) const
{
    generation->record(generation::contentChunkFrame(text));
    if (run.onOutput)
        run.onOutput(text);
}

void Build::emitFrame(json::Object frame) const
{
    generation->record(http::sseFrame("", json::encode(json::Value(std::move(frame)))));
}

void Build::warn(std::string message) const
{
    emitFrame({ { "type", "warning" }, { "message", std::move(message) } });
}

} // namespace zelvik::builds
