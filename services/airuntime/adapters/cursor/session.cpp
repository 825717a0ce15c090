/*
 * Keeps what a turn gathers, the tool names, the answer text and the answers to grouped questions,
 * under locks, and ends the turn through close. The finders match an agent's message to its
 * session in the table.
 */
#include "services/airuntime/adapters/cursor/session.h"

#include <algorithm>

namespace zelvik::airuntime::cursor {

using namespace airuntimeprotocol;

std::optional<json::Object> QuestionGroup::addAnswer(std::string const& questionId, std::string_view answer)
{
    std::lock_guard lock(mutex_);
    answers_[questionId] = json::Object { { "answers", json::Array { answer } } };
    // Storing and checking happen under one lock, so of two last answers given at once just the
    // later one finds the set complete.
    bool const complete = std::ranges::all_of(questionIds_, [&](auto const& id) { return answers_.contains(id); });
    return complete ? std::optional(answers_) : std::nullopt;
}

// The emitter is built from the member request, not from the moved parameter, so request has to
// stay declared before events.
Session::Session(Context const& context, ExecutionRequest turn, std::string eventIdPrefix, Clock const& clock,
    std::function<void()> cleanup)
    : request(std::move(turn))
    , events(request, std::move(eventIdPrefix), clock)
    , cancellation_(context)
    , cleanup_(std::move(cleanup))
{
}

void Session::setToolName(std::string const& callId, std::string name)
{
    std::lock_guard lock(mutex_);
    toolNames_.insert_or_assign(callId, std::move(name));
}

std::optional<std::string> Session::toolName(std::string const& callId) const
{
    std::lock_guard lock(mutex_);
    auto const entry = toolNames_.find(callId);
    return entry == toolNames_.end() ? std::nullopt : std::optional(entry->second);
}

void Session::appendMessage(std::string_view text)
{
    std::lock_guard lock(mutex_);
    message_ += text;
}

std::string Session::takeMessage()
{
    std::lock_guard lock(mutex_);
    return std::exchange(message_, {});
}

void Session::close()
{
    cancel();
    // runPrompt closes the session and the destructor does so again; the flag keeps the clean-up
    // to one run.
    std::call_once(cleanedUp_, [&] {
        if (cleanup_)
            cleanup_();
    });
    events.close();
    closed_.close();
}

Result<> Session::waitUntilClosed(Context const& context)
{
    // The queue never holds a value, so pop can only fail: with Closed after close, otherwise
    // because the caller's context ended first.
    auto const end = closed_.pop(context).error();
    return end.is(Cause::Closed) ? Result<>() : fail(end);
}

std::shared_ptr<Session> findByNativeId(Sessions const& sessions, std::string_view nativeId)
{
    return sessions.findIf([&](Session const& session) { return session.nativeId == nativeId; });
}

std::shared_ptr<Session> findByToolOrOnly(Sessions const& sessions, std::string const& callId)
{
    if (auto session = sessions.findIf([&](Session const& each) { return each.toolName(callId).has_value(); }))
        return session;
    auto const all = sessions.all();
    // With several sessions running, an unknown call could belong to any of them, so none is
    // chosen.
    return all.size() == 1 ? all.front() : nullptr;
}

} // namespace zelvik::airuntime::cursor
