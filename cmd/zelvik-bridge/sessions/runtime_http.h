// What all /ai-runtime routes share: their guard, error responses, body decoding and event streams.
#pragma once

#include "api/guard.h"
#include "sessions/caller.h"

namespace zelvik::sessions {

// Pages with a listed origin only.
api::Guard runtimeGuard();

// The text depends on the status only, so that nothing of a provider's or the database's errors reaches a page.
void writeLocalAIRuntimeError(http::Reply&, int status);

// The response for the error's kind (caller.h).
void writeLocalAIRuntimeError(http::Reply&, Error const&);

// 200 with the value, or the response for the error.
template <class T>
void writeResult(http::Reply& reply, Result<T> const& result)
{
    if (result)
        http::writeJSON(reply, 200, *result);
    else
        writeLocalAIRuntimeError(reply, result.error());
}

inline constexpr std::size_t maxRuntimeBodySize = 512 << 10;

// The body's first JSON value. A key that the record doesn't have is an error. Fails with errInvalidRequest.
template <class Record>
Result<Record> decodeLocalAIRuntimeJSON(http::Request& request)
{
    auto const body = TRY(failsAs(errInvalidRequest, request.body(maxRuntimeBodySize)));
    json::Reader reader(body);
    reader.refuseUnknownKeys = true;
    reader.applyRequestLimits();
    if (reader.next() == json::Reader::Kind::Null)
        reader.fail("expected an object");
    Record record;
    json::read(reader, record);
    TRY(failsAs(errInvalidRequest, reader.finishFirst()));
    return record;
}

// An event stream. Writing to a client that has left fails silently.
void prepareLocalAIRuntimeSSE(http::Reply&);
void writeLocalAIRuntimeSSE(http::Reply&, airuntimeprotocol::EventEnvelope const&);
void finishLocalAIRuntimeSSE(http::Reply&); // the done frame

} // namespace zelvik::sessions
