// What the judge of a build's acceptance criteria is told.
#pragma once

#include <string_view>

namespace zelvik::lifecycle {

// The keys and status words named here must match the fields of JudgeReply and the comparison in
// parseJudgeReply(). The parser is as conservative as the prompt: an ID left out of the reply ends
// up unmet.
inline constexpr std::string_view judgePrompt
    = "You are a strict code reviewer. You get a spec, a list of acceptance criteria, a git diff and the latest test "
      "output. Decide for each criterion whether the diff satisfies it. Be conservative: if the diff does not clearly "
      "satisfy a criterion, it is unmet. Reply ONLY with JSON: "
      R"({"results":[{"id":string,"status":"met"|"unmet","reason":string}]}. )"
      "Include one entry for every criterion id.";

// Stricter than the reader, which also takes an entry without a reason.
inline constexpr std::string_view judgeResponseSchema
    = R"({"type":"object","required":["results"],"properties":{"results":{"type":"array","items":{"type":"object",)"
      R"("required":["id","status","reason"],"properties":{"id":{"type":"string"},"status":{"enum":["met","unmet"]},)"
      R"("reason":{"type":"string"}},"additionalProperties":false}}},"additionalProperties":false})";

} // namespace zelvik::lifecycle
