// Everything that a daemon needs to be used in every way, made of fakes: a cloud, a model, a coding tool, a project.
#pragma once

#include "platform/child_process.h"
#include "testing/cloud.h"
#include "testing/fake_codex/fake_codex.h"
#include "testing/fake_model.h"
#include "testing/temporary_home.h"

namespace zelvik::bench {

class SoakHome {
public:
    SoakHome();

    Path const& path() const { return home_.path(); }
    Path project() const { return path() / "project"; } // a git repository
    Path data() const { return path() / "AppData/Local/Zelvik/data"; }
    Path configFile() const { return path() / "AppData/Roaming/Zelvik/config.json"; }

    Command daemon() const;
    Command stdioBridge() const;
    Result<std::string> git(std::vector<std::string> arguments) const; // in the project; returns the trimmed output

    testing::Cloud cloud;

private:
    std::vector<std::string> environment() const;

    testing::TemporaryHome const home_;
    testing::FakeModel const model_;
    testing::FakeCodex const codex_;
};

} // namespace zelvik::bench
