// What the cloud service answers, for one workspace that is kept in memory.
#pragma once

#include "base/queue.h"
#include "net/http.h"
#include "testing/workspace.h"

#include <list>

namespace zelvik::testing {

class CloudService {
public:
    static constexpr char token[] = "willow-lane"; // who sends another one isn't signed in

    explicit CloudService(Workspace workspace);

    // Below the given path.
    void registerRoutes(http::routeMux&, std::string const& base);

    // Reads or changes the workspace, while requests wait.
    void change(std::function<void(Workspace&)> const&);

    // Writes to every open stream of skill events; while there is none, waits for the first, 10 s at most.
    void sendToSkillStreams(std::string const& bytes);
    void endSkillStreams();

private:
    // Answers with JSON, or fails with Cause::HttpStatus. Called with the lock held.
    using Answer = Result<std::string>;
    using Action = Answer (CloudService::*)(http::Request const&, std::string const& body);

    Answer listDocuments(http::Request const&, std::string const&);
    Answer listSpaces(http::Request const&, std::string const&);
    Answer readDocument(http::Request const&, std::string const&);
    Answer writeDocument(http::Request const&, std::string const& body);
    Answer createDocument(http::Request const&, std::string const& body);
    Answer listSkills(http::Request const&, std::string const&);
    Answer readSkill(http::Request const&, std::string const&);
    Answer readSystemPrompt(http::Request const&, std::string const&);
    Answer readPermissionRuleset(http::Request const&, std::string const&);
    Answer readToolCatalog(http::Request const&, std::string const&);
    Answer runTool(http::Request const&, std::string const& body);
    Answer listBuilderTools(http::Request const&, std::string const&);
    Answer runBuilderTool(http::Request const&, std::string const& body);
    Answer takeNote(http::Request const&, std::string const& body); // of a device, or of a skill's delivery

    void serve(Action onGet, Action onPost, http::Request&, http::Reply&);
    void streamSkillEvents(http::Request&, http::Reply&);

    std::mutex mutex_; // guards what follows
    Workspace workspace_;
    std::map<std::string, std::uint64_t, std::less<>> created_; // documents by the idempotency keys they came with
    std::condition_variable streamOpened_;
    std::list<Queue<std::string>> skillStreams_;
};

} // namespace zelvik::testing
