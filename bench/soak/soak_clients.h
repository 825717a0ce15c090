// The clients of the daemon. Each repeats one kind of work on a thread of its own.
#pragma once

#include "soak/soak_home.h"
#include "soak/soak_record.h"
#include "soak/soak_requests.h"

#include <random>
#include <thread>

namespace zelvik::bench {

class SoakClients {
public:
    SoakClients(SoakHome&, SoakDaemon const&, SoakRecord&, std::uint64_t seed);
    ~SoakClients(); // waits until each has finished what it is doing

private:
    using Random = std::mt19937_64;
    using Work = Result<> (SoakClients::*)(SoakDaemon::Life const&, Random&);
    void start(Activity&, Work);
    void repeat(Activity&, Work, Random);

    Result<> useModel(SoakDaemon::Life const&, Random&);
    Result<> useTool(SoakDaemon::Life const&, Random&);
    Result<> run(SoakDaemon::Life const&, Random&);
    Result<> build(SoakDaemon::Life const&, Random&);
    Result<> searchOverHttp(SoakDaemon::Life const&, Random&);
    Result<> searchOverStdio(SoakDaemon::Life const&, Random&);
    Result<> sync(SoakDaemon::Life const&, Random&);
    Result<> changeSetting(SoakDaemon::Life const&, Random&);

    Result<> runTurns(SoakDaemon::Life const&, std::string_view provider);
    Result<> runTurn(SoakDaemon::Life const&, std::string const& session, std::string const& segment);
    Result<ToldCommit> followRun(SoakDaemon::Life const&, json::Value const& started);
    void decide(); // the time that the user takes to answer a permission request

    SoakHome& home_;
    SoakDaemon const& daemon_;
    SoakRecord& record_;
    Random random_; // only for the other generators
    Cancellation stopping_ { Context::background() };
    std::vector<std::jthread> threads_;
};

} // namespace zelvik::bench
