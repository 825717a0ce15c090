#include "net/http_transfer.h"

#include "base/text.h"
#include "net/host_lookup.h"

#include <algorithm>
#include <mutex>
#include <sys/socket.h>

namespace zelvik::http {

namespace {

constexpr std::size_t idleSessions = 16;        // kept with their connections
constexpr curl_off_t believedLength = 16 << 20; // of an announced body: what is set aside before it comes
constexpr std::size_t skippedBody = 64 << 10;   // of a redirect, read so that its connection can be used again

bool isLoopback(std::string_view host)
{
    return host == "localhost" || host == "::1" || host.starts_with("127.");
}

// libcurl's handles with the connections that they keep; in the hands of one request at a time.
struct Session {
    Curl const& curl;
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
        if constexpr (std::is_integral_v<Value>)
            curl.easy_setopt(easy, option, static_cast<long>(value));
        else
            curl.easy_setopt(easy, option, value);
    }
};

// Sessions between two requests, by the origin that they are connected to.
class IdleSessions {
public:
    std::unique_ptr<Session> take(Curl const& curl, std::string const& origin)
    {
        std::lock_guard lock(mutex_);
        auto const found = std::find_if(idle_.rbegin(), idle_.rend(), [&](auto& one) { return one.first == origin; });
        if (found == idle_.rend())
            return std::make_unique<Session>(curl);
        auto session = std::move(found->second);
        idle_.erase(std::next(found).base());
        return session;
    }

    void put(std::string origin, std::unique_ptr<Session> session)
    {
        std::unique_ptr<Session> oldest; // closes its connections outside the lock
        std::lock_guard lock(mutex_);
        idle_.emplace_back(std::move(origin), std::move(session));
        if (idle_.size() > idleSessions) {
            oldest = std::move(idle_.front().second);
            idle_.erase(idle_.begin());
        }
    }

private:
    std::mutex mutex_;                                                   // guards idle_
    std::vector<std::pair<std::string, std::unique_ptr<Session>>> idle_; // the oldest first
};

// One request and its answer, as libcurl's callbacks see them.
class Transfer {
public:
    // Without addresses it may connect to any.
    Transfer(Session& session, ClientRequest const& outgoing, std::vector<std::string> const& addresses)
        : session_(session)
        , outgoing_(outgoing)
        , addresses_(addresses)
        , headers_(nullptr, session.curl.slist_free_all)
        , resolved_(nullptr, session.curl.slist_free_all)
    {
    }
    Transfer(Transfer const&) = delete;

    Result<ClientResponse> run(Context const&, Step const&);

private:
    void describe(Step const&);
    void chooseWay(CurlAddress const&);
    Result<CURLcode> perform(Context const&);
    Error failure(CURLcode) const;

    bool isFollowed() const { return outgoing_.redirects > 0 && leadsOn(answer_); }
    void onHeaderLine(std::string_view);
    bool onBody(std::string_view); // false ends the transfer
    static std::size_t headerLine(char const* data, std::size_t size, std::size_t count, void* self)
    {
        static_cast<Transfer*>(self)->onHeaderLine({ data, size * count });
        return size * count;
    }
    static std::size_t bodyPiece(char const* data, std::size_t size, std::size_t count, void* self)
    {
        bool const goesOn = static_cast<Transfer*>(self)->onBody({ data, size * count });
        return goesOn ? size * count : CURL_WRITEFUNC_ERROR;
    }
    static curl_socket_t openSocket(void* self, curlsocktype, curl_sockaddr* to);

    using List = std::unique_ptr<curl_slist, void (*)(curl_slist*)>;
    void append(List& list, std::string const& line)
    {
        list.reset(session_.curl.slist_append(list.release(), line.c_str()));
    }

    Session& session_;
    ClientRequest const& outgoing_;
    std::vector<std::string> const& addresses_;
    List headers_;
    List resolved_;
    char message_[CURL_ERROR_SIZE] = "";
    ClientResponse answer_;
    bool unpacks_ = false;
    bool headersEnded_ = false;
    std::size_t skipped_ = 0;
    bool enough_ = false; // the rest of the body isn't wanted
    std::optional<Error> refused_;
};

void Transfer::describe(Step const& step)
{
    auto& session = session_;
    session.set(CURLOPT_URL, step.address.text().c_str());
    session.set(CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_1);
    session.set(CURLOPT_CUSTOMREQUEST, step.method.c_str());
    if (step.method == "HEAD") {
        session.set(CURLOPT_NOBODY, 1);
    } else if (!step.body.empty() || step.method == "POST" || step.method == "PUT" || step.method == "PATCH") {
        session.set(CURLOPT_POSTFIELDSIZE_LARGE, step.body.size());
        session.set(CURLOPT_POSTFIELDS, step.body.empty() ? "" : step.body.data());
    }

    for (auto const& [name, value] : step.headers)
        append(headers_, value.empty() ? name + ";" : name + ": " + value);
    append(headers_, "Expect:"); // libcurl would add these two by itself
    if (!step.headers.has("Content-Type"))
        append(headers_, "Content-Type:");
    session.set(CURLOPT_HTTPHEADER, headers_.get());
    // A part of a file must come as it is stored.
    unpacks_ = !step.headers.has("Accept-Encoding") && !step.headers.has("Range");
    if (unpacks_)
        session.set(CURLOPT_ACCEPT_ENCODING, "gzip");
}

void Transfer::chooseWay(CurlAddress const& address)
{
    auto& session = session_;
    auto const host = address.host();
    session.set(CURLOPT_SSLVERSION, CURL_SSLVERSION_TLSv1_2);
    session.set(CURLOPT_TCP_KEEPALIVE, 1); // or a quiet stream would outlive its server unnoticed
    session.set(CURLOPT_QUICK_EXIT, 1);    // a look-up that is under way is left behind, not waited for
    session.set(CURLOPT_OPENSOCKETDATA, this);
    session.set(CURLOPT_OPENSOCKETFUNCTION, openSocket);
    // A proxy would look names up by itself, and couldn't reach this computer.
    if (!outgoing_.useProxy || !addresses_.empty() || isLoopback(host))
        session.set(CURLOPT_PROXY, "");
    if (!addresses_.empty() && host.find(':') == std::string::npos) { // an IPv6 address needs no look-up
        append(resolved_, host + ":" + address.port() + ":" + text::join(addresses_, ","));
        session.set(CURLOPT_RESOLVE, resolved_.get());
    }
}

curl_socket_t Transfer::openSocket(void* self, curlsocktype, curl_sockaddr* to)
{
    auto const& allowed = static_cast<Transfer*>(self)->addresses_;
    if (!allowed.empty() && std::ranges::count(allowed, addressText(&to->addr, to->addrlen)) == 0)
        return CURL_SOCKET_BAD;
    return socket(to->family, to->socktype | SOCK_CLOEXEC, to->protocol);
}

Result<ClientResponse> Transfer::run(Context const& context, Step const& step)
{
    auto& session = session_;
    session.curl.easy_reset(session.easy);
    session.set(CURLOPT_NOSIGNAL, 1);
    session.set(CURLOPT_BUFFERSIZE, 64 << 10);
    session.set(CURLOPT_ERRORBUFFER, message_);
    session.set(CURLOPT_HEADERDATA, this);
    session.set(CURLOPT_HEADERFUNCTION, headerLine);
    session.set(CURLOPT_SUPPRESS_CONNECT_HEADERS, 1); // a proxy's own answer isn't the one
    session.set(CURLOPT_WRITEDATA, this);
    session.set(CURLOPT_WRITEFUNCTION, bodyPiece);
    describe(step);
    chooseWay(step.address);

    session.curl.multi_add_handle(session.multi, session.easy);
    auto const code = perform(context);
    session.curl.multi_remove_handle(session.multi, session.easy);
    if (refused_)
        return fail(*refused_);
    if (TRY(code) != CURLE_OK && !enough_)
        return fail(failure(*code));
    if (answer_.status < 200) // libcurl is content with a connection that ends between two headers
        return fail("the connection ended before the answer's headers were complete");
    if (unpacks_ && answer_.headers.has("Content-Encoding")) {
        answer_.headers.remove("Content-Encoding"); // both told of the bytes as they came
        answer_.headers.remove("Content-Length");
    }
    return std::move(answer_);
}

Result<CURLcode> Transfer::perform(Context const& context)
{
    auto const& curl = session_.curl;
    auto* const multi = session_.multi;
    OnCancel const wake(context, [&] { curl.multi_wakeup(multi); });
    for (int running = 1;;) {
        TRY(context.check());
        if (auto const code = curl.multi_perform(multi, &running); code != CURLM_OK)
            return fail("libcurl reports {}", static_cast<int>(code));
        if (!running)
            break;
        auto wait = std::chrono::milliseconds(std::chrono::hours(1));
        if (auto const deadline = context.deadline())
            wait = std::min(wait, std::chrono::ceil<std::chrono::milliseconds>(*deadline - SteadyClock::now()));
        curl.multi_poll(multi, nullptr, 0, static_cast<int>(std::max<std::int64_t>(wait.count(), 0)), nullptr);
    }
    int left = 0;
    auto const* const message = curl.multi_info_read(multi, &left);
    return message ? message->data.result : CURLE_FAILED_INIT;
}

Error Transfer::failure(CURLcode code) const
{
    auto const& curl = session_.curl;
    std::string const text = *message_ ? message_ : curl.easy_strerror(code);
    long systemError = 0;
    curl.easy_getinfo(session_.easy, CURLINFO_OS_ERRNO, &systemError);
    if (code == CURLE_COULDNT_RESOLVE_HOST)
        return Error(text, Cause::NotFound);
    if (code == CURLE_COULDNT_CONNECT && systemError)
        return Error(text, Cause::System, static_cast<int>(systemError));
    return Error(text);
}

void Transfer::onHeaderLine(std::string_view line)
{
    line = text::trimRight(line, "\r\n");
    if (line.starts_with("HTTP/")) { // also after an interim answer
        answer_.headers = {};
        headersEnded_ = false;
    } else if (line.empty()) {
        long status = 0;
        session_.curl.easy_getinfo(session_.easy, CURLINFO_RESPONSE_CODE, &status);
        answer_.status = static_cast<int>(status);
        headersEnded_ = true;
        bool const interim = status < 200;
        if (outgoing_.onHeaders && !interim && !isFollowed())
            outgoing_.onHeaders(answer_);
    } else if (auto const colon = line.find(':'); colon != std::string_view::npos && !headersEnded_) {
        answer_.headers.add(text::trim(line.substr(0, colon)), std::string(text::trim(line.substr(colon + 1))));
    }
}

bool Transfer::onBody(std::string_view piece)
{
    if (isFollowed()) {
        skipped_ += piece.size();
        enough_ = skipped_ > skippedBody;
        return !enough_;
    }
    if (outgoing_.onBody && answer_.status >= 200 && answer_.status < 300) {
        if (auto const taken = outgoing_.onBody(piece); !taken)
            refused_ = taken.error();
        return !refused_;
    }
    if (answer_.body.empty()) {
        curl_off_t announced = 0;
        session_.curl.easy_getinfo(session_.easy, CURLINFO_CONTENT_LENGTH_DOWNLOAD_T, &announced);
        answer_.body.reserve(std::clamp<curl_off_t>(announced, 0, believedLength));
    }
    auto const room = outgoing_.bodyLimit - answer_.body.size();
    answer_.body += piece.substr(0, room);
    if (piece.size() <= room)
        return true;
    if (outgoing_.truncateAtLimit)
        answer_.truncated = enough_ = true;
    else
        refused_ = Error(fmt::format("the answer is longer than {} bytes", outgoing_.bodyLimit));
    return false;
}

} // namespace

bool leadsOn(ClientResponse const& answer)
{
    static constexpr int redirects[] = { 301, 302, 303, 307, 308 };
    return std::ranges::count(redirects, answer.status) > 0 && answer.headers.has("Location");
}

Result<ClientResponse> transfer(Context const& context, Curl const& curl, ClientRequest const& outgoing,
    Step const& step, std::vector<std::string> const& onlyAddresses)
{
    if (!onlyAddresses.empty()) {
        Session session(curl);
        return Transfer(session, outgoing, onlyAddresses).run(context, step);
    }
    // Never destroyed: other threads may still use it while the process ends.
    static auto& idle = *new IdleSessions;
    auto const origin = step.address.origin();
    auto session = idle.take(curl, origin);
    auto answer = Transfer(*session, outgoing, onlyAddresses).run(context, step);
    if (answer)
        idle.put(origin, std::move(session));
    return answer;
}

} // namespace zelvik::http
