// Requests, replies and routes for HTTP handlers.
#pragma once

#include "base/context.h"
#include "base/json.h"

#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace zelvik::http {

// Keeps insertion order; names are case-insensitive.
class Headers {
public:
    std::string_view get(std::string_view name) const; // the first of that name; empty when there is none
    bool has(std::string_view name) const;
    void set(std::string_view name, std::string value); // replaces all of that name
    void add(std::string_view name, std::string value);
    void remove(std::string_view name);

    auto begin() const { return list_.begin(); }
    auto end() const { return list_.end(); }

private:
    std::vector<std::pair<std::string, std::string>> list_;
};

constexpr std::size_t maximumBody = 70u << 20;

struct Request {
    Request() = default;
    // For calling a handler directly. The target is the path with its query.
    Request(std::string method, std::string_view target, std::string body = {});

    std::string method;
    std::string path;  // percent-escapes decoded
    std::string query; // as sent, without the question mark
    Headers headers;
    // Ends when the client disconnects, the server stops, or the handler returns. Work that continues after the reply
    // needs another context.
    Context context = Context::background();

    // The first value of a query key, decoded; empty when there is none.
    std::string queryValue(std::string_view key) const;

    // Reads the whole body; a second call returns nothing. A body over the limit is an error (Cause::HttpStatus, 413).
    Result<std::string> body(std::size_t limit = maximumBody);
    void setBody(std::string); // what the next body() returns

    // Streams the body, without a limit: returns the next bytes, or an empty string at the end.
    std::function<Result<std::string>()> readBody;
};

// The first JSON value of the body; anything after it is ignored. Every route reads its JSON with this function (or
// json::decodeRequest), which limits the number of values.
template <class T = json::Value>
Result<T> readJSON(Request& request, std::size_t limit = maximumBody)
{
    return json::decodeRequest<T>(TRY(request.body(limit)));
}

// A raw connection that a handler has taken over from HTTP. One thread may read while another writes.
class Connection {
public:
    virtual ~Connection() = default;
    virtual Result<std::size_t> read(char* buffer, std::size_t size, Context const&) = 0; // 0 at the end
    virtual Result<> write(std::string_view) = 0;
    virtual void setWriteTimeout(Duration) = 0; // a write fails when it makes no progress for that long
    virtual void finish() = 0;                  // ends writing; the peer still reads what was sent
    virtual void close() = 0;                   // immediately; wakes blocked readers and writers
};

// The response to one request: sent whole with send(), or streamed with begin() and write(). If a handler throws or
// returns without a response, the client gets 500. The server sets Content-Length and Transfer-Encoding itself and
// ignores them in the headers.
class Reply {
public:
    virtual ~Reply() = default;

    Headers headers; // set them before send() or begin()

    virtual void send(int status, std::string_view body) = 0; // with Content-Length
    virtual Result<> begin(int status) = 0;                   // sends the headers immediately
    virtual Result<> write(std::string_view piece) = 0;       // unbuffered; fails when the client has disconnected
    virtual void abort() = 0; // ends a streamed response in such a way that the client sees that it is incomplete

    // Takes over the connection, as for an upgrade. It is closed when the handler returns. Fails for a RecordedReply.
    virtual Result<std::unique_ptr<Connection>> takeOver() = 0;

    bool started() const { return status_ != 0; }
    int status() const { return status_; }

protected:
    int status_ = 0;
};

// Records the response, for tests and for calling a handler directly.
class RecordedReply final : public Reply {
public:
    void send(int status, std::string_view text) override;
    Result<> begin(int status) override;
    Result<> write(std::string_view piece) override;
    void abort() override { aborted = true; }
    Result<std::unique_ptr<Connection>> takeOver() override;

    std::string body;
    bool aborted = false;
};

using Handler = std::function<void(Request&, Reply&)>;

// A JSON reply: <, > and & escaped, a line break at the end.
void writeJSONText(Reply&, int status, std::string json);

template <class T>
void writeJSON(Reply& reply, int status, T const& value)
{
    writeJSONText(reply, status, json::encode(value));
}

// {"error": message}
void writeError(Reply&, int status, std::string_view message);

// Answers 405 and returns false for any other method.
bool requireMethod(Request const&, Reply&, std::string_view method);

// A plain-text error.
void writePlainError(Reply&, int status, std::string_view message);

// One server-sent event: an "event:" line unless the name is empty, one "data:" line, a blank line. The data must be a
// single line, as JSON is.
std::string sseFrame(std::string_view event, std::string_view data);
Result<> writeSSE(Reply&, std::string_view event, std::string_view data);

// Sends status 200 with the headers of an event stream.
Result<> beginEventStream(Reply&);

// The interface through which handlers are registered.
class routeMux {
public:
    virtual ~routeMux() = default;
    virtual void handle(std::string pattern, Handler) = 0;
};

// Maps paths to handlers. A pattern matches exactly one path, or the whole subtree if it ends with a slash; the longest
// match wins. A subtree's path without its slash, and a path with ".", ".." or doubled slashes, are redirected (301).
// Handlers check the method themselves.
class Routes final : public routeMux {
public:
    void handle(std::string pattern, Handler) override;
    void serve(Request&, Reply&) const;

private:
    Handler const* find(std::string_view path) const;
    std::map<std::string, Handler, std::less<>> handlers_;
};

} // namespace zelvik::http
