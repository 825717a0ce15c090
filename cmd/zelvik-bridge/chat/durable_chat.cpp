#include "chat/durable_chat.h"

#include "generation/frames.h"

namespace zelvik::chat {

// Records each frame into the generation and queues it for the requesting client. Never waits for that client.
class DurableChat::genWriter {
public:
    explicit genWriter(std::shared_ptr<generation::activeGen> registered)
        : gen(std::move(registered))
    {
    }

    void write(std::string frame) const
    {
        gen->record(frame);
        // Unlike an attached client, this one never misses a frame: if it falls too far behind, its stream ends.
        if (!client->tryPush(std::make_shared<std::string const>(std::move(frame))))
            client->close();
    }

    void finish(Result<> const& outcome) const
    {
        gen->finish(outcome);
        client->close();
    }

    std::shared_ptr<generation::activeGen> const gen;
    std::shared_ptr<generation::FrameQueue> const client = std::make_shared<generation::FrameQueue>(1 << 16);
};

std::shared_ptr<generation::FrameQueue> DurableChat::runDurableGeneration(std::string conversationID, ChatTurn turn)
{
    auto const stop = std::make_shared<Cancellation>(Context::background().withTimeout(timeLimit_));
    auto const cancel = [stop] { stop->cancel(); };
    genWriter const writer(generations_.registry.registerGeneration(conversationID, turn.input.model, cancel));

    auto work = [this, conversationID, turn = std::move(turn), stop, cancel, writer](Context const& untilShutdown) {
        OnCancel const cancelAtShutdown(untilShutdown, cancel);
        auto const outcome = streamAnswer(stop->context(), conversationID, turn, writer);
        if (!outcome && !stop->context().ended())
            writer.write(generation::errorFrame(outcome.error().text()));
        if (!outcome || stop->context().ended())
            writer.write(generation::doneFrame);
        if (!writer.gen->isDiscarded()) {
            generations_.answers.persistAssistantMessage(untilShutdown, conversationID, turn.input.model,
                writer.gen->contentString(), writer.gen->idempotencyKey());
        }
        writer.finish(outcome);
    };
    if (!tasks_.start("chat generation", std::move(work))) {
        writer.write(generation::errorFrame(llmserver::errShuttingDown.message()));
        writer.write(generation::doneFrame);
        writer.finish(fail(llmserver::errShuttingDown));
    }
    return writer.client;
}

// An exception becomes an error, so that the text so far is still saved and the generation finishes.
Result<> DurableChat::streamAnswer(
    Context const& context, std::string const& conversationID, ChatTurn const& turn, genWriter const& writer)
{
    try {
        return chat_.streamAnswer(
            context, turn, std::bind_front(&genWriter::write, &writer), LocalChat::Fallback::Silent);
    } catch (std::exception const& exception) {
        log_("durable generation panic (conv {}): {}", conversationID, exception.what());
    } catch (...) {
        log_("durable generation panic (conv {}): unknown exception", conversationID);
    }
    return fail("internal error");
}

} // namespace zelvik::chat
