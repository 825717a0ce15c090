/*
 * Links a build to its sandbox and to the generation that records its text and frames.
 */
#include "builds/build.h"

#include "generation/frames.h"
#include "net/http.h"

namespace zelvik::builds {

// The returned function keeps a reference, so the engine has to outlive it.
StartSandbox startContainersOf(sandbox::Engine& engine)
{
    return [&engine](
               Context const& context, runs::codeAgentRun const& run, EmitText const& emitText) -> Result<SandboxTool> {
        std::shared_ptr<sandbox::sandboxSession> const session
            = TRY(engine.startSandboxSession(context, run, emitText));
        // The tool shares ownership of the session, which thus lives as long as the tool.
        return std::bind_front(&sandbox::sandboxSession::RunTask, session);
    };
}

void Build::emitText(std::string_view text) const
{
    generation->record(generation::contentChunkFrame(text));
    if (run.onOutput)
        run.onOutput(text);
}

void Build::emitFrame(json::Object frame) const
{
    generation->recordStep(http::sseFrame("", json::encode(json::Value(std::move(frame)))));
}

} // namespace zelvik::builds
