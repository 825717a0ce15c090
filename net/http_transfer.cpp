/*
 * Sends one HTTP request attempt through libcurl and returns its answer or an error. transfer()
 * borrows a Session for the origin from the idle pool, or creates one, and a Transfer sets the
 * options on its easy handle and drives the multi handle until the answer ends, the context is
 * cancelled or a time limit passes. libcurl's callbacks get the Transfer as their data pointer;
 * they supply the request body, and collect the answer in response_ or a failure in error_. Only a
 * session whose attempt gave a response returns to the pool.
 */
#include "net/http_transfer.h"

#include "base/text.h"
#include "net/host_lookup.h"
#include "platform/peer_user.h"

#include <algorithm>
#include <mutex>
#include <sys/socket.h>

namespace zelvik::http {

namespace {

// Counts the sessions of all origins together.
constexpr std::size_t maxIdleSessions = 16;
constexpr curl_off_t maxPreallocation = 16 << 20; // the most that is reserved for a Content-Length
constexpr std::size_t maxResentStream = 2 << 20;  // a longer body stream can't be sent again
constexpr std::size_t maxSkippedBody = 64 << 10;  // a redirect's body is read so that the connection can be reused

bool isLoopback(std::string_view host)
{
    return host == "localhost" || host == "::1" || host.starts_with("127.");
}

// libcurl handles and their open connections. Used by one request at a time.
struct Session {
    Curl const& curl;
    // The open connections belong to the multi handle, so they survive a reset of the easy handle
    // between two requests.
    CURLM* const multi = curl.multi_init();
    CURL* const easy = curl.easy_init();

    explicit Session(Curl const& curl_)
        : curl(curl_)
    {
    }
    Session(Session const&) = delete;
    ~Session()
    {
        curl.easy_cleanup(easy);
        curl.multi_cleanup(multi);
    }

    template <class Value>
    void set(CURLoption option, Value value)
    {
        // curl_easy_setopt is variadic and reads a long for a numeric option, so a plain int or
        // bool must be widened before the call.
        if constexpr (std::is_integral_v<Value>)
            curl.easy_setopt(easy, option, static_cast<long>(value));
        else
            curl.easy_setopt(easy, option, value);
    }
};

// The pool of idle sessions, by origin.
class IdleSessions {
public:
    // Removes the session from the pool, so that no other request can use it until put() brings it
    // back. Without an idle session for the origin it makes a new one.
    std::unique_ptr<Session> take(Curl const& curl, std::string const& origin)
    {
        std::lock_guard lock(mutex_);
        // Searches from the back for the session returned last, whose connection is the least
        // likely to have been closed by the server.
        auto const found
            = std::find_if(idle_.rbegin(), idle_.rend(), [&](auto& entry) { return entry.first == origin; });
        if (found == idle_.rend())
            return std::make_unique<Session>(curl);
        auto session = std::move(found->second);
        // The base of a reverse iterator is one element further on, hence the step. If the last of
        // three entries is found, std::next(found).base() is begin() + 2, that same entry.
        idle_.erase(std::next(found).base());
        return session;
    }

    void put(std::string origin, std::unique_ptr<Session> session)
    {
        // Must be declared before the lock: locals are destroyed in reverse order, so the mutex is
        // released first.
        std::unique_ptr<Session> oldest; // closes its connections outside the lock
        std::lock_guard lock(mutex_);
        idle_.emplace_back(std::move(origin), std::move(session));
        // Each call adds one entry, so removing one is enough: the 17th session pushes out the one
        // that has been idle the longest.
        if (idle_.size() > maxIdleSessions) {
            oldest = std::move(idle_.front().second);
            idle_.erase(idle_.begin());
        }
    }

private:
    std::mutex mutex_;                                                   // guards idle_
    std::vector<std::pair<std::string, std::unique_ptr<Session>>> idle_; // the oldest first
};

// The state of one request, shared with libcurl's callbacks.
class Transfer {
public:
    // An empty list allows any address.
    Transfer(Context const& context, Session& session, ClientRequest const& request,
        std::vector<std::string> const& addresses)
        : context_(context)
        , session_(session)
        , request_(request)
        , addresses_(addresses)
        , headers_(nullptr, session.curl.slist_free_all)
        , resolved_(nullptr, session.curl.slist_free_all)
    {
    }
    // libcurl holds this object's address during the transfer, so it must not be copied or moved.
    Transfer(Transfer const&) = delete;

    Result<ClientResponse> run(RequestAttempt const&);

private:
    void setRequestOptions(RequestAttempt const&);
    void setConnectionOptions(CurlAddress const&);
    Result<CURLcode> perform();
    curl_off_t transferred() const; // the bytes sent and received so far
    Error failure(CURLcode) const;

    bool willFollowRedirect() const { return request_.redirects > 0 && isRedirect(response_); }
    void onHeaderLine(std::string_view);
    bool onBody(std::string_view); // false aborts the transfer
    static std::size_t headerLine(char const* data, std::size_t size, std::size_t count, void* self)
    {
        // The data has no terminating null, so its length must go with it.
        static_cast<Transfer*>(self)->onHeaderLine({ data, size * count });
        return size * count;
    }
    static std::size_t bodyPiece(char const* data, std::size_t size, std::size_t count, void* self)
    {
        bool const proceed = static_cast<Transfer*>(self)->onBody({ data, size * count });
        // The error value makes libcurl end the transfer with a write error; run() then looks at
        // error_ and stoppedEarly_ to see what that means.
        return proceed ? size * count : CURL_WRITEFUNC_ERROR;
    }
    static std::size_t readSource(char* buffer, std::size_t size, std::size_t count, void* self);
    static std::size_t readStream(char* buffer, std::size_t size, std::size_t count, void* self);
    static int rewindStream(void* self, curl_off_t offset, int);
    static int seekSource(void* self, curl_off_t offset, int) // libcurl always seeks from the start
    {
        static_cast<Transfer*>(self)->sourceOffset_ = offset;
        return CURL_SEEKFUNC_OK;
    }
    static curl_socket_t openSocket(void* self, curlsocktype, curl_sockaddr* to);
    static int checkServer(void* self, char*, char*, int, int);

    using List = std::unique_ptr<curl_slist, void (*)(curl_slist*)>;
    void append(List& list, std::string const& line)
    {
        // slist_append copies the line, so a temporary string will do, and it returns the head of
        // the list, which is a new one if the list was empty.
        list.reset(session_.curl.slist_append(list.release(), line.c_str()));
    }

    Context const& context_;
    Session& session_;
    ClientRequest const& request_;
    std::vector<std::string> const& addresses_;
    // libcurl does not copy its lists, so both must live until the transfer is over.
    List headers_;
    List resolved_;
    char message_[CURL_ERROR_SIZE] = "";
    // Stays CURL_SOCKET_BAD when libcurl reuses a connection, which is how checkServer()
    // recognizes one.
    curl_socket_t opened_ = CURL_SOCKET_BAD; // for this request
    std::uint64_t sourceOffset_ = 0;
    std::string streamed_; // a part of the body stream that libcurl has not taken yet
    std::string taken_;    // what it has taken, for sending it again; empty over the limit
    bool canRewind_ = true;
    ClientResponse response_;
    bool decompresses_ = false;
    bool headersEnded_ = false;
    std::size_t skipped_ = 0;
    bool stoppedEarly_ = false; // the rest of the body isn't wanted
    // What went wrong inside a callback; run() prefers it to libcurl's own code.
    std::optional<Error> error_;
};

// Chooses how the body is sent: a HEAD request has none, then a body source comes before a stream,
// and a stream before a body in memory.
void Transfer::setRequestOptions(RequestAttempt const& attempt)
{
    auto& session = session_;
    session.set(CURLOPT_URL, attempt.address.text().c_str());
    session.set(CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
    // Changes only the word in the request line. How libcurl treats the bodies depends on the
    // options below; without CURLOPT_NOBODY it would wait for the body of a HEAD answer, which
    // never comes.
    session.set(CURLOPT_CUSTOMREQUEST, attempt.method.c_str());
    if (attempt.method == "HEAD") {
        session.set(CURLOPT_NOBODY, 1);
    } else if (attempt.bodySource) {
        session.set(CURLOPT_POST, 1);
        session.set(CURLOPT_POSTFIELDSIZE_LARGE, attempt.bodySource->size);
        session.set(CURLOPT_READDATA, this);
        session.set(CURLOPT_READFUNCTION, readSource);
        session.set(CURLOPT_SEEKDATA, this);
        session.set(CURLOPT_SEEKFUNCTION, seekSource);
    } else if (request_.bodyStream) {
        session.set(CURLOPT_POST, 1);
        session.set(CURLOPT_READDATA, this);
        session.set(CURLOPT_READFUNCTION, readStream);
        session.set(CURLOPT_SEEKDATA, this);
        session.set(CURLOPT_SEEKFUNCTION, rewindStream);
        // With a known size libcurl sends a Content-Length; otherwise the chunks mark where the
        // body ends.
        if (auto const size = request_.bodyStream->size)
            session.set(CURLOPT_POSTFIELDSIZE_LARGE, *size);
        else
            append(headers_, "Transfer-Encoding: chunked");
    } else if (!attempt.body.empty() || attempt.method == "POST" || attempt.method == "PUT"
        || attempt.method == "PATCH") {
        // The body is a view that may hold null bytes and need not end in one, so libcurl must be
        // told the size. An empty POST, PUT or PATCH comes here too and announces a length of 0.
        session.set(CURLOPT_POSTFIELDSIZE_LARGE, attempt.body.size());
        // The data isn't copied and must outlive the transfer. An empty view may have a null
        // pointer, which would make libcurl ask a read callback for the body, hence the "".
        session.set(CURLOPT_POSTFIELDS, attempt.body.empty() ? "" : attempt.body.data());
    }

    // In libcurl's syntax "Name:" removes a header and "Name;" sends it with an empty value, so an
    // empty X-A must be written as "X-A;".
    for (auto const& [name, value] : attempt.headers)
        append(headers_, value.empty() ? name + ";" : name + ": " + value);
    append(headers_, "Expect:"); // libcurl would add these two by itself
    if (!attempt.headers.has("Content-Type"))
        append(headers_, "Content-Type:");
    session.set(CURLOPT_HTTPHEADER, headers_.get());
    // A byte range must not be compressed.
    decompresses_ = request_.decompress && !attempt.headers.has("Accept-Encoding") && !attempt.headers.has("Range");
    // This also makes libcurl unpack the answer, so onBody() sees plain bytes. A caller that sets
    // Accept-Encoding itself gets the body as it was sent.
    if (decompresses_)
        session.set(CURLOPT_ACCEPT_ENCODING, "gzip");
}

// Decides where the request may connect to. An empty proxy string, unlike an unset option, also
// overrides the proxy variables of the environment.
void Transfer::setConnectionOptions(CurlAddress const& address)
{
    auto& session = session_;
    auto const host = address.host();
    // This is the lowest version allowed; newer ones are still negotiated.
    session.set(CURLOPT_SSLVERSION, CURL_SSLVERSION_TLSv1_2);
    session.set(CURLOPT_TCP_KEEPALIVE, 1); // detects a dead server on an idle stream
    session.set(CURLOPT_QUICK_EXIT, 1);    // don't wait for a running DNS lookup
    session.set(CURLOPT_OPENSOCKETDATA, this);
    session.set(CURLOPT_OPENSOCKETFUNCTION, openSocket);
    if (request_.onlyOwnServer) {
        session.set(CURLOPT_PREREQDATA, this);
        session.set(CURLOPT_PREREQFUNCTION, checkServer);
    }
    // A proxy would resolve the name itself, and can't reach our loopback interface.
    if (!request_.useProxy || !addresses_.empty() || isLoopback(host))
        session.set(CURLOPT_PROXY, "");
    if (!addresses_.empty() && host.find(':') == std::string::npos) { // an IPv6 address needs no look-up
        // Gives libcurl the result of the look-up in advance, as "host:443:first,second", so that
        // it doesn't ask DNS again and get other addresses.
        append(resolved_, host + ":" + address.port() + ":" + text::join(addresses_, ","));
        session.set(CURLOPT_RESOLVE, resolved_.get());
    }
}

// Reads the next part at sourceOffset_, which seekSource() moves when libcurl has to send the body
// again. A source of 100000 bytes and a buffer of 65536 give 65536, then 34464, then 0, which ends
// the body. A successful read must have filled the whole buffer, because the offset moves on by
// its full length.
std::size_t Transfer::readSource(char* buffer, std::size_t size, std::size_t count, void* self)
{
    auto& transfer = *static_cast<Transfer*>(self);
    auto const& source = *transfer.request_.bodySource;
    auto const length = std::min<std::uint64_t>(size * count, source.size - transfer.sourceOffset_);
    if (auto const read = source.read(transfer.sourceOffset_, { buffer, length }); !read) {
        transfer.error_ = read.error();
        return CURL_READFUNC_ABORT;
    }
    transfer.sourceOffset_ += length;
    return length;
}

// Hands out the stream piece by piece and asks for another only when the last is used up. An empty
// piece ends the body, since a return value of 0 means that to libcurl.
std::size_t Transfer::readStream(char* buffer, std::size_t size, std::size_t count, void* self)
{
    auto& transfer = *static_cast<Transfer*>(self);
    auto& available = transfer.streamed_;
    if (available.empty()) {
        auto next = transfer.request_.bodyStream->next();
        if (!next) {
            transfer.error_ = next.error();
            return CURL_READFUNC_ABORT;
        }
        available = *std::move(next);
    }
    auto const length = available.copy(buffer, size * count);
    available.erase(0, length);
    // Once the copy would pass the limit it is dropped, and canRewind_ never becomes true again.
    // With 2000000 bytes taken, 65536 more still fit into 2097152, but the next 65536 don't.
    transfer.canRewind_ = transfer.canRewind_ && transfer.taken_.size() + length <= maxResentStream;
    transfer.canRewind_ ? transfer.taken_.append(buffer, length) : transfer.taken_ = {};
    return length;
}

// Called when libcurl must send the body again, for example because a reused connection turned out
// to be closed.
int Transfer::rewindStream(void* self, curl_off_t offset, int)
{
    auto& transfer = *static_cast<Transfer*>(self);
    if (!transfer.canRewind_ || offset != 0)
        return CURL_SEEKFUNC_FAIL;
    // Puts the taken bytes back before the rest: "abcd" taken and "ef" waiting become "abcdef".
    // taken_ is emptied because readStream() will record the same bytes again.
    transfer.streamed_ = std::exchange(transfer.taken_, {}) + transfer.streamed_;
    return CURL_SEEKFUNC_OK;
}

// libcurl calls this for each address that it tries, so the check covers the address really used,
// wherever it came from. The comparison is by text, so the list must be written the way
// addressText() writes addresses.
curl_socket_t Transfer::openSocket(void* self, curlsocktype, curl_sockaddr* to)
{
    auto& transfer = *static_cast<Transfer*>(self);
    auto const& allowed = transfer.addresses_;
    if (!allowed.empty() && std::ranges::count(allowed, addressText(&to->addr, to->addrlen)) == 0)
        return CURL_SOCKET_BAD;
    // SOCK_CLOEXEC keeps the socket from being inherited by programs that this process starts.
    return transfer.opened_ = socket(to->family, to->socktype | SOCK_CLOEXEC, to->protocol);
}

// Called when there is a connection, before the request is sent on it.
int Transfer::checkServer(void* self, char*, char*, int, int)
{
    auto& transfer = *static_cast<Transfer*>(self);
    if (transfer.opened_ == CURL_SOCKET_BAD) // a pooled connection, which was checked when it was new
        return CURL_PREREQFUNC_OK;
    auto const checked = checkServerUser(transfer.opened_);
    // libcurl would only report that a callback aborted, so the reason is kept for run().
    if (!checked)
        transfer.error_ = checked.error();
    return checked ? CURL_PREREQFUNC_OK : CURL_PREREQFUNC_ABORT;
}

Result<ClientResponse> Transfer::run(RequestAttempt const& attempt)
{
    auto& session = session_;
    // A pooled handle still has the options of its previous request, with pointers into a Transfer
    // that is gone. The reset clears them but keeps the connections.
    session.curl.easy_reset(session.easy);
    // Keeps libcurl from using signals for its timeouts, which would affect the other threads.
    session.set(CURLOPT_NOSIGNAL, 1);
    session.set(CURLOPT_BUFFERSIZE, 64 << 10);
    session.set(CURLOPT_ERRORBUFFER, message_);
    session.set(CURLOPT_HEADERDATA, this);
    session.set(CURLOPT_HEADERFUNCTION, headerLine);
    session.set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1); // hide the proxy's response to CONNECT
    session.set(CURLOPT_WRITEDATA, this);
    session.set(CURLOPT_WRITEFUNCTION, bodyPiece);
    setRequestOptions(attempt);
    setConnectionOptions(attempt.address);

    session.curl.multi_add_handle(session.multi, session.easy);
    // The result is examined only after the next line, so that the easy handle leaves the multi
    // handle even when the transfer was cancelled or failed.
    auto const code = perform();
    session.curl.multi_remove_handle(session.multi, session.easy);
    // Comes first, because for a failed callback libcurl's code says only that the transfer was
    // aborted.
    if (error_)
        return fail(*error_);
    // Stopping early also ends in a write error, but the answer collected so far is wanted.
    if (TRY(code) != CURLE_OK && !stoppedEarly_)
        return fail(failure(*code));
    // The status is stored at the blank line after the headers. If the connection ends after
    // "HTTP/1.1 200 OK" it is therefore still 0, or that of an earlier 1xx response.
    if (response_.status < 200) // libcurl reports success if the connection ends between two headers
        return fail("the connection ended before the answer's headers were complete");
    if (decompresses_ && response_.headers.has("Content-Encoding")) {
        response_.headers.remove("Content-Encoding"); // both describe the compressed body
        response_.headers.remove("Content-Length");
    }
    return std::move(response_);
}

// Alternates between letting libcurl work and sleeping until a socket is ready, the context is
// cancelled or the nearest time limit is reached.
Result<CURLcode> Transfer::perform()
{
    auto const& curl = session_.curl;
    auto* const multi = session_.multi;
    // multi_wakeup may be called from another thread and ends the wait in multi_poll, after which
    // the loop sees the cancellation in check(). A wake-up that comes before the wait isn't lost:
    // the next multi_poll returns at once.
    OnCancel const wake(context_, [&] { curl.multi_wakeup(multi); });
    curl_off_t known = 0;
    auto lastProgress = SteadyClock::now();
    for (int running = 1;;) {
        TRY(context_.check());
        if (auto const code = curl.multi_perform(multi, &running); code != CURLM_OK)
            return fail("libcurl reports {}", static_cast<int>(code));
        if (!running)
            break;
        auto const now = SteadyClock::now();
        auto until = now + std::chrono::hours(1);
        if (auto const deadline = context_.deadline())
            until = std::min(until, *deadline);
        // Limits the time without any traffic, not the whole duration; zero turns it off. With a
        // limit of 30 s and the last new byte noticed at second 100, the wait ends at second 130
        // at the latest, and any byte before that moves the limit on.
        if (request_.maxSilence > Duration::zero()) {
            if (auto const count = transferred(); count != known) {
                known = count;
                lastProgress = now;
            }
            auto const limit = lastProgress + request_.maxSilence;
            if (limit <= now)
                return fail(Error("timed out, because nothing more came", Cause::DeadlineExceeded));
            until = std::min(until, limit);
        }
        // Rounded up, because 0.4 ms cut to 0 would make the loop spin until the limit is reached.
        // A deadline that has already passed gives a negative time, which becomes 0.
        auto const wait = std::chrono::ceil<std::chrono::milliseconds>(until - now);
        curl.multi_poll(multi, nullptr, 0, static_cast<int>(std::max<std::int64_t>(wait.count(), 0)), nullptr);
    }
    int left = 0;
    auto const* const message = curl.multi_info_read(multi, &left);
    // Without a message there is no result to report, so this must not look like success.
    return message ? message->data.result : CURLE_FAILED_INIT;
}

// The header bytes are counted separately, because the download size covers only the body;
// otherwise an answer still sending its headers would seem silent.
curl_off_t Transfer::transferred() const
{
    auto const& curl = session_.curl;
    curl_off_t sent = 0, received = 0;
    long headers = 0;
    curl.easy_getinfo(session_.easy, CURLINFO_SIZE_UPLOAD_T, &sent);
    curl.easy_getinfo(session_.easy, CURLINFO_SIZE_DOWNLOAD_T, &received);
    curl.easy_getinfo(session_.easy, CURLINFO_HEADER_SIZE, &headers);
    return sent + received + headers;
}

Error Transfer::failure(CURLcode code) const
{
    auto const& curl = session_.curl;
    // The buffer has the more detailed text, but stays empty if libcurl wrote nothing there.
    std::string const text = *message_ ? message_ : curl.easy_strerror(code);
    long systemError = 0;
    curl.easy_getinfo(session_.easy, CURLINFO_OS_ERRNO, &systemError);
    if (code == CURLE_COULDNT_RESOLVE_HOST)
        return Error(text, Cause::NotFound);
    // Keeps the system's error number, so that a caller can tell a refused connection from other
    // failures.
    if (code == CURLE_COULDNT_CONNECT && systemError)
        return Error(text, Cause::System, static_cast<int>(systemError));
    return Error(text);
}

// Receives the status line, each header and the blank line that ends them, one per call.
void Transfer::onHeaderLine(std::string_view line)
{
    line = text::trimRight(line, "\r\n");
    if (line.starts_with("HTTP/")) { // also after a 1xx response
        response_.headers = {};
        headersEnded_ = false;
    } else if (line.empty()) {
        long status = 0;
        session_.curl.easy_getinfo(session_.easy, CURLINFO_RESPONSE_CODE, &status);
        // Must be stored before willFollowRedirect() is asked below, which looks at it. The caller
        // hears of the headers once they are complete and before any of the body, but not of a 1xx
        // response or a redirect that will be followed.
        response_.status = static_cast<int>(status);
        headersEnded_ = true;
        bool const interim = status < 200;
        if (request_.onHeaders && !interim && !willFollowRedirect())
            request_.onHeaders(response_);
    } else if (auto const colon = line.find(':'); colon != std::string_view::npos && !headersEnded_) {
        // Fields that follow a chunked body arrive here as well; headersEnded_ keeps them out of
        // the headers.
        response_.headers.add(text::trim(line.substr(0, colon)), std::string(text::trim(line.substr(colon + 1))));
    }
}

// Sends each piece of the body to one of three places: a redirect's is dropped, a wanted one goes
// to the caller's onBody, and the rest is collected in response_.body up to bodyLimit.
bool Transfer::onBody(std::string_view piece)
{
    // A few compressed kilobytes can become gigabytes before libcurl returns to perform().
    if (auto const checked = context_.check(); !checked) {
        error_ = checked.error();
        return false;
    }
    if (willFollowRedirect()) {
        skipped_ += piece.size();
        // Beyond the limit a new connection is cheaper than reading on. After 60000 bytes a piece
        // of 10000 makes 70000, more than 65536, and ends the transfer; the redirect itself is
        // still returned.
        stoppedEarly_ = skipped_ > maxSkippedBody;
        return !stoppedEarly_;
    }
    // Unless the caller asks for them, bodies of other statuses are collected below, so an error
    // page doesn't end up in the data that onBody receives.
    bool const succeeded = response_.status >= 200 && response_.status < 300;
    if (request_.onBody && (succeeded || request_.onBodyOfErrors)) {
        if (auto const taken = request_.onBody(piece); !taken)
            error_ = taken.error();
        return !error_;
    }
    if (response_.body.empty()) {
        curl_off_t contentLength = 0;
        session_.curl.easy_getinfo(session_.easy, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &contentLength);
        // The length is only the server's claim: 100 MiB reserves 16 MiB, and an unknown length,
        // reported as -1, reserves nothing.
        response_.body.reserve(std::clamp<curl_off_t>(contentLength, 0, maxPreallocation));
    }
    // Can't wrap around, because the body never grows past the limit. With a limit of 10 and 8
    // bytes held, a piece of 5 adds 2 and then stops the transfer, while a piece of 2 fits exactly
    // and passes.
    auto const available = request_.bodyLimit - response_.body.size();
    response_.body += piece.substr(0, available);
    if (piece.size() <= available)
        return true;
    if (request_.truncateAtLimit)
        response_.truncated = stoppedEarly_ = true;
    else
        error_ = Error(fmt::format("the answer is longer than {} bytes", request_.bodyLimit));
    return false;
}

} // namespace

// Without a Location there is nowhere to go, so such an answer is treated as an ordinary one. A
// 304 is not in the list, as it refers to the caller's stored copy.
bool isRedirect(ClientResponse const& response)
{
    static constexpr int redirects[] = { 301, 302, 303, 307, 308 };
    return std::ranges::count(redirects, response.status) > 0 && response.headers.has("Location");
}

Result<ClientResponse> transfer(Context const& context, Curl const& curl, ClientRequest const& request,
    RequestAttempt const& attempt, std::vector<std::string> const& onlyAddresses)
{
    if (!onlyAddresses.empty()) {
        // A pooled connection may have been opened without this list, so a new session is used,
        // and its connections close on return.
        Session session(curl);
        return Transfer(context, session, request, onlyAddresses).run(attempt);
    }
    // Never destroyed: other threads may still use it while the process ends.
    static auto& idle = *new IdleSessions;
    // checkServer() skips reused connections, so those of onlyOwnServer requests need a key of
    // their own; otherwise one opened by an ordinary request, and never checked, could be picked
    // up.
    auto const origin = attempt.address.origin() + (request.onlyOwnServer ? " (own)" : "");
    auto session = idle.take(curl, origin);
    auto response = Transfer(context, *session, request, onlyAddresses).run(attempt);
    // An HTTP error status is a response too and keeps its session. After a failed transfer the
    // session is destroyed here together with its connections.
    if (response)
        idle.put(origin, std::move(session));
    return response;
}

} // namespace zelvik::http
