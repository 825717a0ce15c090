// The chat with a wiki, a cloud, a fake llama-server and one scripted group of tools.
#pragma once

#include "chat/chat.h"
#include "generation/frames.h"
#include "testing/environment_variable.h"
#include "testing/fake_model.h"
#include "testing/recorded_log.h"
#include "testing/test_clock.h"
#include "wiki/test_signed_in.h"

namespace zelvik::testing {

// "echo" returns its arguments as text and as _meta, "broken" fails and "throwing" throws.
class EchoTools final : public mcp::ToolGroup {
public:
    std::vector<mcp::toolDefinition> definitions(Context const&) override
    {
        return { mcp::defineTool("echo", "", {}) };
    }

    std::optional<Result<mcp::mcpResult>> call(
        Context const&, std::string const& name, json::Object const& arguments) override
    {
        ++calls;
        if (name == "echo")
            return mcp::structuredResult(json::encode(arguments), arguments);
        if (name == "throwing")
            throw std::runtime_error("thrown by a tool");
        return Result<mcp::mcpResult>(fail("{} is broken", name));
    }

    std::atomic<int> calls = 0;
};

class TestChat : public SignedInWiki {
protected:
    TestChat()
    {
        configure([&](Config& settings) {
            settings.local_models_dir = home / "models";
            settings.local_model_engine = "cpu";
        });
        chat.registerRoutes(routes);
    }
    ~TestChat() override { shutDown(); }

    void shutDown()
    {
        root.cancel();
        EXPECT_THAT(tasks.join(std::chrono::seconds(20)), ::testing::IsEmpty());
        models.Shutdown();
    }

    // Installs the model "small".
    void script(std::vector<ModelResponse> responses)
    {
        model.emplace(home / "models/small.gguf", ModelScript { .responses = std::move(responses) });
    }

    // A question about "kettle". The options are further members of the body, each followed by a comma.
    static http::Request chatRequest(std::string_view options = R"("stream":true,)")
    {
        return { "POST", "/v1/chat/completions",
            fmt::format(R"({{{}"model":"small","messages":[{{"role":"user","content":"kettle"}}]}})", options) };
    }

    http::RecordedReply send(http::Request request)
    {
        http::RecordedReply reply;
        routes.serve(request, reply);
        return reply;
    }

    // One entry per frame: a chunk's text, "[DONE]", or an event's name and data.
    static std::vector<std::string> eventsOf(http::RecordedReply const& reply)
    {
        EXPECT_EQ(reply.status(), 200) << reply.body;
        std::vector<std::string> events;
        for (std::string_view rest = reply.body; !rest.empty();) {
            auto const frame = rest.substr(0, rest.find("\n\n"));
            rest.remove_prefix(std::min(rest.size(), frame.size() + 2));
            auto const data = frame.substr(frame.find("data: ") + 6);
            if (frame.starts_with("event: "))
                events.push_back(fmt::format("{} {}", frame.substr(7, frame.find('\n') - 7), data));
            else
                events.push_back(data == "[DONE]" ? "[DONE]" : generation::parseDeltaContent(frame));
        }
        return events;
    }

    // The messages of one request to the model as JSON texts, from the given one on.
    std::vector<std::string> sentMessages(std::size_t request, std::size_t from) const
    {
        std::vector<std::string> messages;
        auto const list = *model->requests().at(request).body.find("messages")->array();
        for (auto i = from; i < list.size(); ++i)
            messages.push_back(json::encode(list[i]));
        return messages;
    }

    // For each request to the model, whether it offered tools.
    std::vector<bool> toolsOffered() const
    {
        std::vector<bool> offered;
        for (auto const& request : model->requests())
            offered.push_back(request.body.find("tools") != nullptr);
        return offered;
    }

    EnvironmentVariable const engines { "LLAMA_DIR", fakeEnginesFolder().string() };
    std::optional<FakeModel> model;
    RecordedLog log;
    TestClock clock;
    Cancellation root { context };
    Tasks tasks { root.context(), log };
    llmserver::LocalModels models { config, tasks, silentLog(), clock };
    embeddings::EmbeddingModels const embeddingModels { config, models };
    embeddings::SemanticSearch semanticSearch { config, *cache, embeddingModels };
    wiki::Wiki wikiFeature { config, *cache, semanticSearch, log };
    EchoTools echo;
    mcp::ToolCatalogue const tools { { .wiki = &echo } };
    generation::Generation generations { config, *cache, tasks, log };
    chat::Chat chat { config, *cache, wikiFeature, tools, models, generations, tasks, log };
    api::RouteTable routes;
};

} // namespace zelvik::testing
