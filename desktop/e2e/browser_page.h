// A page in the shell's window, seen and used as a person would, through the web engine's debugging port.
#pragma once

#include "base/json.h"
#include "net/websocket.h"

#include <gtest/gtest.h>

namespace zelvik::testing {

class BrowserPage {
public:
    // Waits for a page whose address ends so.
    BrowserPage(int debugging_port, std::string_view address_end);

    // The value of an expression, once its promise has been kept. A failure's text, too.
    json::Value evaluate(std::string const& expression);

    void crash(); // as a fault in the engine would make it

    // These wait until it is so, 20 s at most; a failure tells what the page shows.
    ::testing::AssertionResult becomes(std::string const& expression);
    ::testing::AssertionResult shows(std::string_view text);

    // Links and buttons by their text, fields by their label. Each waits until there is such a thing.
    void click(std::string_view name);
    void type_into(std::string_view label, std::string const& text);

private:
    json::Value call(std::string_view method, json::Object parameters);

    std::unique_ptr<http::WebSocket> connection_;
    int last_call_ = 0;
};

} // namespace zelvik::testing
