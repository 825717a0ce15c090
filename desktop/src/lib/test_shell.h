// The whole application in a home of its own: without windows, without a network, with a script as its bridge.
#pragma once

#include "common/test_window.h"
#include "lib/application.h"
#include "lib/test_desktop.h"
#include "testing/recorded_log.h"
#include "testing/temporary_home.h"

#include <future>

namespace zelvik::testing {

class TestShell {
public:
    TemporaryHome home;
    TestWindow window;
    TestDesktop desktop;
    RecordedLog output;
    RecordedLog errors;
    RecordedLog asked; // addresses that were asked for
    BridgePlaces const places { home / "program", home / "data", home / "config.json" };
    Application application { window, desktop, output, errors, places,
        [this](Context const&, http::ClientRequest const& request) -> Result<http::ClientResponse> {
            asked.write(request.url);
            return fail("no network");
        } };

    // What the page gets: JSON, or the failure's text.
    std::string call(
        std::string_view command, std::string arguments = "{}", Caller caller = { "main", "zelvik-app://localhost/" })
    {
        std::promise<std::string> answered;
        application.dispatch_command(caller, command, std::move(arguments),
            [&](Result<std::string> const& answer) { answered.set_value(answer ? *answer : answer.error().text()); });
        return answered.get_future().get();
    }
};

} // namespace zelvik::testing
