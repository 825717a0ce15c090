/*
 * Posts an answer to its conversation in the cloud and, if that fails, stores it as a row of
 * pending_messages together with the account it belongs to. A later flush reads the rows that the
 * current account may send, posts them in order through the same cloudAppendMessage(), and deletes
 * each one that is accepted or permanently refused. A row is deleted only after its request, so an
 * answer can be posted more than once, with the same ClientMsgID each time. Every operation takes
 * a fresh snapshot of the configuration, so a changed sign-in applies to the next one.
 */
#include "generation/answer_store.h"

#include "base/percent.h"
#include "base/text.h"
#include "base/time_text.h"
#include "cloud/cloud_client.h"

#include <algorithm>

namespace zelvik::generation {

using namespace std::chrono_literals;

struct AnswerStore::Message {
    std::int64_t id = 0; // of its row in the queue
    std::string conversationID;
    std::string Role;
    std::string Content;
    std::string Model;
    std::string ClientMsgID;

    // The row id and the conversation id stay out of the request's body: the first matters only to
    // the local queue, and the second is part of the path.
    static constexpr auto fields
        = json::fields(json::field("Role", &Message::Role), json::field("Content", &Message::Content),
            json::field("Model", &Message::Model), json::field("ClientMsgID", &Message::ClientMsgID));
};

namespace {

// Sending the same message again wouldn't help with these statuses. Others, such as 401, 429 or
// 503, leave it in the queue, and so do errors without an HTTP status, such as a missing token.
bool isPermanentRefusal(Error const& error)
{
    static constexpr int statuses[] = { 400, 403, 404, 410, 422 };
    return error.is(Cause::HttpStatus) && std::ranges::count(statuses, error.code()) > 0;
}

} // namespace

void AnswerStore::persistAssistantMessage(
    Context const& context, std::string conversationID, std::string model, std::string content, std::string clientMsgID)
{
    if (content.empty() || conversationID.empty())
        return;
    if (text::isOneOf(conversationID, { ".", ".." })) // even when escaped, these would change the request's path
        return log_("persist assistant message (conv {}): invalid conversation id; dropping", conversationID);
    Message const message { .conversationID = std::move(conversationID),
        .Role = "assistant",
        .Content = std::move(content),
        .Model = std::move(model),
        .ClientMsgID = std::move(clientMsgID) };
    // Every failure leads to the queue, even a 404. Only a flush tells permanent refusals from
    // temporary ones.
    if (auto const sent = cloudAppendMessage(context, message); !sent) {
        log_("persist assistant message (conv {}): {}; queuing for retry", message.conversationID, sent.error().text());
        queuePendingMessage(message);
    }
}

Result<> AnswerStore::cloudAppendMessage(Context const& context, Message const& message) const
{
    cloud::CloudAccount const account(config_.snapshot());
    if (account.token.empty())
        return fail("no access token");
    // Without the encoding, an id such as "7?x" would end the path at the question mark.
    auto request = account.request("POST", fmt::format("/chat/{}/append", text::percentEncode(message.conversationID)));
    request.headers.set("Content-Type", "application/json");
    request.body = json::encode(message);
    request.timeout = 30s;
    request.bodyLimit = 2048;
    request.truncateAtLimit = true;
    auto const response = TRY(http::send(context, request));
    // A redirect is a failure too: 302 isn't among the permanent statuses, so the message is kept
    // for another attempt.
    if (response.status >= 300) {
        auto const text = cloud::refusalText(request, response.body);
        return fail(Error(fmt::format("HTTP {}: {}", response.status, text), Cause::HttpStatus, response.status));
    }
    // This error carries no HTTP status, so a flush keeps the message instead of dropping it.
    if (text::trim(response.body).starts_with('<')) // the page of a proxy
        return fail("a web page was received in place of the cloud's response");
    return {};
}

void AnswerStore::queuePendingMessage(Message const& message)
{
    auto const now = formatRfc3339(std::chrono::floor<std::chrono::seconds>(clock_.now()));
    cloud::CloudAccount const account(config_.snapshot());
    // Without a token the three owner columns become NULL, which readPendingMessages() takes as
    // belonging to whoever signs in next.
    auto const owner = [&](auto const& part) { return account.token.empty() ? std::nullopt : std::optional(part); };
    // Uses the background context because the caller's may have ended already, which can be the
    // very reason for queuing.
    auto const queued = cache_.write(Context::background(), [&](sqlite::Connection& connection) -> Result<> {
        TRY(connection.run("INSERT INTO pending_messages (conversation_id, role, content, model, client_msg_id, "
                           "created_at, tenant_id, owner_user_id, api_base) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)",
            message.conversationID, message.Role, message.Content, message.Model, message.ClientMsgID, now,
            owner(account.tenant), owner(account.user), owner(account.base)));
        return {};
    });
    if (!queued)
        log_("queue pending message (conv {}): {}", message.conversationID, queued.error().text());
}

void AnswerStore::flushPendingMessages(Context const& context)
{
    if (config_.snapshot().access_token.empty())
        return;
    // The rows are all read into memory first, so the query is finished before the slow requests
    // and the deletions start.
    auto const messages = readPendingMessages(context);
    if (!messages)
        return log_("flush pending: {}", messages.error().text());
    for (auto const& message : *messages) {
        // Stopping here keeps the order: a later answer must not overtake one that is still
        // waiting.
        if (auto const flushed = flushMessage(context, message); !flushed)
            return log_.write(flushed.error().text());
    }
}

// Those of another account wait for its next sign-in. What was said while nobody was signed in goes to the next one.
Result<std::vector<AnswerStore::Message>> AnswerStore::readPendingMessages(Context const& context)
{
    cloud::CloudAccount const account(config_.snapshot());
    // With tenant 2 signed in, a row of tenant 1 isn't returned and stays in the table. A row that
    // has an owner but no api_base matches that owner at any base.
    auto rows = TRY(within("query",
        cache_.read(context,
            "SELECT id, conversation_id, role, content, model, COALESCE(client_msg_id, '') FROM pending_messages "
            "WHERE tenant_id IS NULL OR (tenant_id, owner_user_id, COALESCE(api_base, ?3)) = (?1, ?2, ?3) "
            "ORDER BY id ASC",
            account.tenant, account.user, account.base)));
    std::vector<Message> messages;
    while (TRY(within("scan", rows.next()))) {
        auto const column = [&](int index) { return std::string(rows.text(index)); };
        // The braces fill Message in the order of its declaration, so the fields and the columns
        // of the SELECT must change together.
        messages.push_back({ rows.integer(0), column(1), column(2), column(3), column(4), column(5) });
    }
    return messages;
}

// Fails if the message is still in the queue.
Result<> AnswerStore::flushMessage(Context const& context, Message const& message)
{
    auto const sent = cloudAppendMessage(context, message);
    // If the deletion fails, the row remains and the flush stops; the next one posts the message
    // again.
    if (sent)
        return within(fmt::format("flush pending: delete id {}", message.id), deletePendingMessage(message.id));
    if (!isPermanentRefusal(sent.error()))
        return fail("flush pending (conv {}): {}; will retry next sync", message.conversationID, sent.error().text());
    log_("flush pending (conv {}): permanent {}; dropping", message.conversationID, sent.error().text());
    // The refused row must go, or every later flush would stop at it and the answers behind it
    // would never be sent.
    return within(
        fmt::format("flush pending: delete dead-lettered id {}", message.id), deletePendingMessage(message.id));
}

Result<> AnswerStore::deletePendingMessage(std::int64_t id)
{
    // Not tied to the caller's context: if that ended just after the cloud accepted the message,
    // the row would stay and be sent again.
    return cache_.write(Context::background(), [&](sqlite::Connection& connection) -> Result<> {
        TRY(connection.run("DELETE FROM pending_messages WHERE id = ?", id));
        return {};
    });
}

} // namespace zelvik::generation
