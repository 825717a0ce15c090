#include "platform/linux/context_poll.h"
#include "platform/linux/system_error.h"
#include "platform/program.h"

#include <climits>
#include <fcntl.h>
#include <sched.h>
#include <sys/ioctl.h>

namespace zelvik {

// Spins briefly, yielding the CPU, and returns whether input has arrived. Sleeping and waking up between the messages
// of a busy client takes longer than handling most of them.
static bool isReadableSoon(int descriptor)
{
    auto const end = SteadyClock::now() + std::chrono::microseconds(100);
    pollfd input { descriptor, POLLIN, 0 };
    while (poll(&input, 1, 0) <= 0) {
        if (SteadyClock::now() > end)
            return false;
        sched_yield();
    }
    return true;
}

LineReader::LineReader(int descriptor)
    : descriptor_(descriptor)
{
}

Result<std::string> LineReader::next(Context const& context)
{
    for (;;) {
        TRY(context.check());
        if (auto const lineFeed = buffer_.find('\n', searched_); lineFeed != std::string::npos)
            return takeLine(lineFeed + 1);
        buffer_.erase(0, std::exchange(begin_, 0));
        searched_ = buffer_.size();

        pollfd input { descriptor_, POLLIN, 0 };
        if (!isReadableSoon(descriptor_)
            && ContextPoll(context).wait({ &input, 1 }) == ContextPoll::Outcome::ContextEnded)
            return fail(context.check().error());

        char chunk[64 << 10];
        ssize_t const count = read(descriptor_, chunk, sizeof chunk);
        if (count == 0)
            return fail(Error("end of input", Cause::Closed));
        if (count > 0)
            buffer_.append(chunk, std::size_t(count));
        else if (errno != EINTR && errno != EAGAIN)
            return fail(systemError(errno));
    }
}

std::string LineReader::takeLine(std::size_t end)
{
    if (begin_ == 0 && end == buffer_.size()) { // the usual case of exactly one line needs no copy
        searched_ = 0;
        return std::exchange(buffer_, std::string());
    }
    std::string line = buffer_.substr(begin_, end - begin_);
    begin_ = searched_ = end;
    return line;
}

Result<> waitForHangup(Context const& context, int descriptor)
{
    pollfd input { descriptor, POLLRDHUP, 0 }; // POLLHUP is always reported
    if (ContextPoll(context).wait({ &input, 1 }) == ContextPoll::Outcome::ContextEnded)
        return context.check();
    return {};
}

static Result<> waitUntilWritable(int descriptor, Context const& context)
{
    pollfd output { descriptor, POLLOUT, 0 };
    if (poll(&output, 1, 0) == 0 && ContextPoll(context).wait({ &output, 1 }) == ContextPoll::Outcome::ContextEnded)
        return context.check();
    return {};
}

// How much a writable stream accepts without blocking.
static std::size_t acceptedSize(int descriptor)
{
    int const capacity = fcntl(descriptor, F_GETPIPE_SZ);
    int unread = 0;
    bool const isEmptyPipe = capacity > 0 && ioctl(descriptor, FIONREAD, &unread) == 0 && unread == 0;
    return isEmptyPipe ? std::size_t(capacity) : PIPE_BUF;
}

Result<> writeAll(int descriptor, std::string_view bytes, Context const& context)
{
    bool const mayBlock = !context.deadline() && !context.stopToken().stop_possible();
    while (!bytes.empty()) {
        TRY(waitUntilWritable(descriptor, context));
        // In one piece where there is room for it: a client may forget the first part of a line that comes in several.
        bool const fits = mayBlock || bytes.size() <= PIPE_BUF;
        auto const piece = fits ? bytes : bytes.substr(0, acceptedSize(descriptor));
        ssize_t const count = write(descriptor, piece.data(), piece.size());
        if (count >= 0)
            bytes.remove_prefix(std::size_t(count));
        else if (errno != EINTR && errno != EAGAIN)
            return fail(systemError(errno));
    }
    return {};
}

} // namespace zelvik
