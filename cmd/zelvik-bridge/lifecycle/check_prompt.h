// What the reviewer is told who applies one check skill to a build. parseReviewReply() reads the reply.
#pragma once

#include <string_view>

namespace zelvik::lifecycle {

inline constexpr std::string_view checkPrompt
    = "You are a release gate that runs ONE named quality check over a git diff. The check's own instructions, given "
      "under CHECK, are the only bar you apply. Do not raise findings that the check does not ask about, however "
      "tempting they are: another gate covers general review. The build and tests have already run and their output "
      "is included, so judge the change, not whether it compiles.\n\n"
      "Reply with a one-line verdict first, exactly \"VERDICT: PASS\" or \"VERDICT: MUST-FIX\". For MUST-FIX, follow "
      "it with a bullet list of findings, each prefixed with its severity in brackets: [blocker], [major] or [minor]. "
      "Say PASS when the diff satisfies the check. When in doubt, say MUST-FIX.";

} // namespace zelvik::lifecycle
