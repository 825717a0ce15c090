/*
 * Turns the results of builder tools into events and delivers them to the conversation that they
 * belong to. A result with a known flag becomes a named event. The daemon takes such events at an
 * internal route, where a guard first compares the nonce in the body with those issued for the
 * conversation. The handler then offers the event to a live generation, as a server-sent frame,
 * and to a registered sink. Events can also be wrapped as a completed tool call for the runtime
 * protocol. Nonces and sinks are kept by trimmed conversation ID, each under a mutex, and a nonce
 * must be issued before its event arrives.
 */
#include "builder/builder_events.h"

#include "base/crypto.h"
#include "base/log.h"
#include "base/text.h"

#include <algorithm>

namespace zelvik::builder {

using toolcontext::ToolNonce;

namespace {

constexpr std::size_t sinkCapacity = 16;

// The table is read in both directions: from a result's flag to the event's name, and from the
// name back to the flag. It is also the list of the names that the route accepts.
struct EventKind {
    std::string_view event;
    std::string_view flag;               // in the tool's result
    std::vector<char const*> copiedKeys; // keys copied from the result to the event's data; empty copies all
};

// The first flag that is set decides.
EventKind const eventKinds[] = {
    { "site_change_proposal", "siteChangeProposal", {} },
    { "site_updated", "siteUpdated", { "siteId", "pageId", "draftChanges" } },
    { "design_system_updated", "designSystemUpdated", { "designSystemId" } },
    { "generated_images", "generatedImages", { "images" } },
};

struct BuilderEventPost {
    std::string ConversationID;
    std::string Nonce;
    std::string Event;
    json::Raw Data;

    static constexpr auto fields = json::fields(json::field("ConversationID", &BuilderEventPost::ConversationID),
        json::field("Nonce", &BuilderEventPost::Nonce), json::field("Event", &BuilderEventPost::Event),
        json::field("Data", &BuilderEventPost::Data));
};

} // namespace

std::optional<runtimeBuilderEvent> builderEvent(json::Value const& result)
{
    for (auto const& [event, flag, copiedKeys] : eventKinds) {
        auto const* flagValue = result.find(flag);
        // Only the JSON value true sets a flag. A string "true" or the number 1 is passed over
        // like a missing key.
        if (!flagValue || flagValue->boolean() != true)
            continue;
        if (copiedKeys.empty())
            return runtimeBuilderEvent { std::string(event), { json::encode(result) } };
        json::Object data;
        // A key that the result lacks is sent as null, so the data has the same keys each time.
        // For example, siteUpdated with siteId "s1" alone gives siteId "s1", pageId null and
        // draftChanges null. The flag itself is not copied.
        for (auto const* key : copiedKeys) {
            auto const* value = result.find(key);
            data.emplace(key, value ? *value : json::Value());
        }
        return runtimeBuilderEvent { std::string(event), { json::encode(data) } };
    }
    return std::nullopt;
}

Result<airuntimeprotocol::EventEnvelope> runtimeBuilderToolEvent(runtimeBuilderEvent const& event, Time now)
{
    // Data that is not a JSON object is replaced by an empty one, so the event is still reported,
    // with little more than its flag.
    auto data = json::decode<json::Object>(event.Data.text).value_or(json::Object());
    auto const kind = std::ranges::find(eventKinds, event.Event, &EventKind::event);
    // Puts back the flag that builderEvent left out when it copied single keys, so that the result
    // can be recognized by its flag again.
    if (kind != std::end(eventKinds))
        data.insert_or_assign(std::string(kind->flag), true);
    return airuntimeprotocol::EventEnvelope {
        .EventID = TRY(crypto::newUuid()),
        .OccurredAt = now,
        .Kind = "tool.completed",
        .Data = { .Tool = airuntimeprotocol::ToolEvent { .CallID = TRY(crypto::newUuid()),
                      .Name = "zelvik." + event.Event,
                      .Summary = "Zelvik resource updated",
                      .Result = json::encode(data) } },
    };
}

void ToolNonces::issue(std::string_view conversationId, ToolNonce nonce)
{
    std::lock_guard lock(mutex_);
    // A conversation has one local nonce at a time: issuing another makes the previous one
    // invalid.
    localToolNonces_.insert_or_assign(std::string(text::trim(conversationId)), std::move(nonce.text));
}

void ToolNonces::releaseLocalToolNonce(std::string_view conversationId, ToolNonce const& nonce)
{
    std::lock_guard lock(mutex_);
    auto const current = localToolNonces_.find(text::trim(conversationId));
    // Erases the entry only if it still holds the caller's nonce. If A was issued, then B for the
    // same conversation, a late release of A must not take B away.
    if (current != localToolNonces_.end() && current->second == nonce.text)
        localToolNonces_.erase(current);
}

ToolNonce ToolNonces::managedBuilderToolNonce(std::string_view conversationId)
{
    std::lock_guard lock(mutex_);
    // The entry is created empty on the first call and filled below. Later calls for the
    // conversation return the same nonce, so tools that already have it keep working.
    auto& nonce = managedToolNonces_[std::string(text::trim(conversationId))];
    if (nonce.empty())
        nonce = toolcontext::newLocalToolNonce().text;
    return { nonce };
}

bool ToolNonces::validLocalToolNonce(std::string_view conversationId, std::string_view nonce) const
{
    std::lock_guard lock(mutex_);
    // A nonce from either map will do, as a local and a managed one may exist side by side. An
    // empty nonce is refused before any lookup. The comparison takes constant time, so its
    // duration does not tell how much of a guess was right.
    return !nonce.empty()
        && std::ranges::any_of(std::array { &localToolNonces_, &managedToolNonces_ }, [&](auto const* issued) {
               auto const current = issued->find(text::trim(conversationId));
               return current != issued->end() && crypto::equalInConstantTime(current->second, nonce);
           });
}

std::shared_ptr<BuilderEvents::Sink> BuilderEvents::registerRuntimeBuilderEventSink(std::string_view conversationId)
{
    conversationId = text::trim(conversationId);
    if (conversationId.empty())
        return nullptr;
    auto sink = std::make_shared<Sink>(sinkCapacity);
    std::lock_guard lock(mutex_);
    // The map does not own the sinks. One whose holder has let go of it stays as an expired entry
    // until the next registration clears it out.
    std::erase_if(runtimeBuilderEvents_, [](auto const& entry) { return entry.second.expired(); });
    // A second registration for a conversation replaces the first, whose holder gets no further
    // events.
    runtimeBuilderEvents_.insert_or_assign(std::string(conversationId), sink);
    return sink;
}

// Expects an ID that is already trimmed, as it is looked up unchanged. Returns false if there is
// no sink or if the sink does not take the event.
bool BuilderEvents::offer(std::string const& conversationId, runtimeBuilderEvent const& event)
{
    std::unique_lock lock(mutex_);
    auto const entry = runtimeBuilderEvents_.find(conversationId);
    auto const sink = entry == runtimeBuilderEvents_.end() ? nullptr : entry->second.lock();
    // The shared pointer taken under the lock keeps the sink alive, so the push can happen without
    // holding up other registrations and offers.
    lock.unlock();
    return sink && sink->tryPush(event);
}

void BuilderEvents::registerRoutes(api::RouteTable& routes)
{
    // The guard and the handler are bound to this object, which must therefore outlive the route
    // table.
    auto const toolNonce = api::Guard::credential(std::bind_front(&BuilderEvents::checkToolNonce, this));
    routes.add({ "/internal/builder-event", toolNonce, api::Profile::All,
        std::bind_front(&BuilderEvents::handleInternalBuilderEvent, this) });
}

// The nonce is part of the body, so the guard reads the body and leaves it for the handler.
bool BuilderEvents::checkToolNonce(http::Request& request, http::Reply& reply) const
{
    if (request.method != "POST") {
        http::writePlainError(reply, 405, "method not allowed");
        return false;
    }
    // A body that cannot be read becomes an empty text, which then fails to decode and is answered
    // with 400.
    auto body = request.body().value_or("");
    auto const post = json::decodeRequest<BuilderEventPost>(body);
    if (!post)
        http::writeError(reply, 400, "bad JSON");
    else if (!nonces_.validLocalToolNonce(post->ConversationID, post->Nonce))
        http::writeError(reply, 403, "invalid tool event nonce");
    request.setBody(std::move(body));
    // Every refusal above has started a reply, so an untouched reply means that the request may go
    // on to the handler.
    return !reply.started();
}

void BuilderEvents::handleInternalBuilderEvent(http::Request& request, http::Reply& reply)
{
    auto const post = http::readJSON<BuilderEventPost>(request);
    if (!post)
        return http::writeError(reply, 400, "bad JSON");
    // The name becomes part of the frame, so only names from the table get that far.
    if (std::ranges::find(eventKinds, post->Event, &EventKind::event) == std::end(eventKinds))
        return http::writeError(reply, 400, "unsupported event");

    std::string const conversationId(text::trim(post->ConversationID));
    runtimeBuilderEvent const event { post->Event, { json::encode(post->Data) } }; // a frame's data is one line
    auto const live = generations_.get(conversationId);
    if (live)
        live->record(http::sseFrame(event.Event, event.Data.text));
    bool const queued = offer(conversationId, event);
    diagnostics_("builder_event_receive event={} conversation={} legacy_delivered={} runtime_delivered={}",
        text::quote(event.Event), text::quote(conversationId), live != nullptr, queued);
    // One receiver is enough for success. With neither a live generation nor a sink that took the
    // event, the sender gets 204 and can tell that nobody received it.
    if (live || queued)
        http::writeJSON(reply, 200, json::Object { { "ok", true } });
    else
        reply.send(204, "");
}

} // namespace zelvik::builder
