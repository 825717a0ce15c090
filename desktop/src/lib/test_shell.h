// The whole application in a temporary home, with fake windows and no network.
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
    RecordedLog requested_urls;
    BridgePaths const paths { home / "program", home / "data", home / "config.json" };
    Application application { window, desktop, output, errors, paths,
        [this](Context const&, http::ClientRequest const& request) -> Result<http::ClientResponse> {
            requested_urls.write(request.url);
            return fail("no network");
        } };

    // Runs a command and returns its JSON result or its error text.
    std::string call(
        std::string_view command, std::string arguments = "{}", Caller caller = { "main", "zelvik-app://localhost/" })
    {
        std::promise<std::string> response;
        application.dispatch_command(caller, command, std::move(arguments),
            [&](Result<std::string> const& result) { response.set_value(result ? *result : result.error().text()); });
        return response.get_future().get();
    }
};

} // namespace zelvik::testing
