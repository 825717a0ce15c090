// The steps of a build, on the real coding tool, commands and models.
#pragma once

#include "builds/build.h"
#include "lifecycle/base_conventions.h"

namespace zelvik::builds {

class BuildSteps {
public:
    // The run has its worktree by now.
    BuildSteps(Context const&, Build const&);

    autoBuildDeps deps(); // these refer to this object

private:
    Result<> runAgent(Context const&, std::string const& task, EmitText const&);
    Result<std::string> snapshot(Context const&);
    runs::DependencyInstall prepare(Context const&);
    lifecycle::reviewResult review(Context const&, std::string const& diff);
    std::vector<runs::checkSkillOutcome> runChecks(
        Context const&, std::string const& diff, std::string const& verification);

    Build const& build_;
    lifecycle::BaseConventions const conventions_;
    completions::orgSkillFetcher const reviewSkills_;
    bool hasInstalled_ = false;
};

// Commits what has changed in the build's worktree. Git is not interrupted, so that it leaves nothing half done.
Result<> commitIteration(Build const&);

} // namespace zelvik::builds
