// Reads a reviewer's reply: a verdict and a list of findings such as "- [major] The migration is missing."
#pragma once

#include "runs/build_report.h"

namespace zelvik::lifecycle {

namespace gateVerdict {
inline constexpr char pass[] = "pass";
inline constexpr char mustFix[] = "must-fix";
}

struct ReviewReply {
    std::string verdict = gateVerdict::mustFix;
    std::vector<runs::reviewFinding> findings;
};

// A reply passes only if it says so, nowhere says that something must be fixed, and has at most minor findings.
ReviewReply parseReviewReply(std::string_view reply);

// One line for each finding, the most severe ones first.
std::string summarizeFindings(std::vector<runs::reviewFinding>);

} // namespace zelvik::lifecycle
