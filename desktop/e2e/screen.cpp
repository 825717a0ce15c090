#include "e2e/screen.h"

#include "base/queue.h"
#include "base/text.h"

#include <memory>
#include <xcb/xcb.h>

namespace zelvik::testing {

using namespace std::chrono_literals;

Screen::Screen()
{
    Queue<std::string> numbers(1);
    // With -displayfd, Xvfb picks a free display number and prints it when it is ready.
    server_ = ChildProcess::start(
        { .program = "Xvfb",
            .arguments = { "-displayfd", "1", "-screen", "0", "1400x1000x24", "-nolisten", "tcp", "-noreset" } },
        { .onOutputLine = [&](std::string_view line) {
            (void)numbers.tryPush(std::string(line));
        } }).value();
    display_ = ":" + numbers.pop(Context::background().withTimeout(60s)).value();
}

static auto xdotool(std::string const& display, std::vector<std::string> arguments)
{
    return run(Context::background().withTimeout(60s),
        { .program = "xdotool", .arguments = std::move(arguments), .environment = { "DISPLAY=" + display } })
        .value();
}

std::string Screen::run_xdotool(std::vector<std::string> arguments) const
{
    auto const output = xdotool(display_, std::move(arguments));
    EXPECT_TRUE(output.exit.succeeded()) << output.err;
    return std::string(text::trim(output.out));
}

std::string Screen::wait_for_window(std::string const& title) const
{
    std::vector<std::string> const search { "search", "--sync", "--onlyvisible", "--name", "^" + title + "$" };
    // It fails if another window closes while it looks at them all.
    for (int attempt = 1; attempt < 5; ++attempt) {
        if (auto const output = xdotool(display_, search); output.exit.succeeded())
            return std::string(text::trim(output.out));
    }
    return run_xdotool(search);
}

void Screen::type_at_once(std::string const& title, std::string const& text) const
{
    wait_for_window(title);
    run_xdotool({ "type", "--delay", "10", text });
}

void Screen::press(std::string const& keys) const
{
    run_xdotool({ "key", keys });
}

void Screen::choose_file(std::string const& title, std::string const& path) const
{
    run_xdotool({ "search", "--sync", "--onlyvisible", "--name", "^" + title + "$", "windowfocus" });
    press("ctrl+a");
    run_xdotool({ "type", path });
    press("Return");
}

void Screen::close_window(std::string const& title) const
{
    auto const window = static_cast<xcb_window_t>(std::stoul(wait_for_window(title)));
    std::unique_ptr<xcb_connection_t, void (*)(xcb_connection_t*)> const connection(
        xcb_connect(display_.c_str(), nullptr), xcb_disconnect);
    auto const atom = [&](std::string_view name) {
        auto const request = xcb_intern_atom(connection.get(), false, std::uint16_t(name.size()), name.data());
        std::unique_ptr<xcb_intern_atom_reply_t, void (*)(void*)> const reply(
            xcb_intern_atom_reply(connection.get(), request, nullptr), std::free);
        return reply->atom;
    };
    xcb_client_message_event_t event {};
    event.response_type = XCB_CLIENT_MESSAGE;
    event.format = 32;
    event.window = window;
    event.type = atom("WM_PROTOCOLS");
    event.data.data32[0] = atom("WM_DELETE_WINDOW");
    // Wait for the result: the X server drops pending requests of a client that disconnects.
    auto const sent = xcb_send_event_checked(
        connection.get(), false, window, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<char const*>(&event));
    EXPECT_EQ(xcb_request_check(connection.get(), sent), nullptr);
}

} // namespace zelvik::testing
