#include "capture/pulse_connection.h"

#include <mutex>

namespace zelvik {

PulseConnection::PulseConnection(std::string const& server)
    : connected_(connect(server.empty() ? nullptr : server.c_str()))
{
}

Result<> PulseConnection::connect(char const* server)
{
    loop_ = pa_threaded_mainloop_new();
    if (!loop_ || pa_threaded_mainloop_start(loop_) != 0)
        return fail("no resources left to reach the sound server");

    std::lock_guard const lock(*this);
    context_ = pa_context_new(pa_threaded_mainloop_get_api(loop_), "Zelvik");
    if (!context_)
        return fail("no resources left to reach the sound server");
    pa_context_set_state_callback(
        context_, [](pa_context*, void* self) { static_cast<PulseConnection*>(self)->wake(); }, this);
    if (pa_context_connect(context_, server, PA_CONTEXT_NOAUTOSPAWN, nullptr) < 0)
        return fail(error());
    while (pa_context_get_state(context_) != PA_CONTEXT_READY) {
        if (!PA_CONTEXT_IS_GOOD(pa_context_get_state(context_)))
            return fail(error());
        wait();
    }
    return {};
}

PulseConnection::~PulseConnection()
{
    if (!loop_)
        return;
    if (context_) {
        std::lock_guard const lock(*this);
        pa_context_disconnect(context_);
        pa_context_unref(context_);
    }
    pa_threaded_mainloop_free(loop_); // stops its thread
}

Error PulseConnection::error() const
{
    return Error(pa_strerror(pa_context_errno(context_)));
}

Result<> PulseConnection::finish(pa_operation* operation)
{
    if (!operation)
        return fail(error());
    while (pa_operation_get_state(operation) == PA_OPERATION_RUNNING)
        wait();
    bool const done = pa_operation_get_state(operation) == PA_OPERATION_DONE;
    pa_operation_unref(operation);
    return done ? Result<>() : fail(error());
}

Result<PulseConnection::Source> PulseConnection::source(char const* name)
{
    auto const sources = TRY(query_sources(name));
    return sources.empty() ? fail("the device has no name") : Result<Source>(sources.front());
}

// Returns all sources if `name` is null.
Result<std::vector<PulseConnection::Source>> PulseConnection::query_sources(char const* name)
{
    struct Query {
        PulseConnection& connection;
        std::vector<Source> sources;
        bool failed = false;
    };
    auto const on_source = [](pa_context*, pa_source_info const* source, int end, void* to) {
        auto& [connection, sources, failed] = *static_cast<Query*>(to);
        if (end == 0) {
            if (!source->name || !source->description)
                return;
            sources.push_back({ source->name, source->description, source->sample_spec, source->channel_map,
                source->monitor_of_sink != PA_INVALID_INDEX });
            return;
        }
        failed = end < 0;
        connection.wake();
    };

    TRY(connected_);
    Query query { *this };
    std::lock_guard const lock(*this);
    TRY(finish(name ? pa_context_get_source_info_by_name(context_, name, on_source, &query)
                    : pa_context_get_source_info_list(context_, on_source, &query)));
    if (query.failed)
        return fail(error());
    return std::move(query.sources);
}

} // namespace zelvik
