#include "e2e/browser_page.h"

#include "net/http_client.h"

#include <algorithm>
#include <thread>

namespace zelvik::testing {

using namespace std::chrono_literals;

constexpr auto patience = 20s;

static Context soon()
{
    return Context::background().withTimeout(patience);
}

static std::optional<std::string> find_page(int port, std::string_view address_end)
{
    auto const answer = http::send(soon(), { .url = fmt::format("http://127.0.0.1:{}/json/list", port) });
    auto const pages = answer ? json::decode(answer->body).value_or(nullptr) : json::Value();
    for (auto const& page : pages.array() ? *pages.array() : json::Array()) {
        if (page.textAt("url").ends_with(address_end))
            return std::string(page.textAt("webSocketDebuggerUrl"));
    }
    return {};
}

BrowserPage::BrowserPage(int debugging_port, std::string_view address_end)
{
    auto const context = soon();
    std::optional<std::string> address;
    while (!(address = find_page(debugging_port, address_end)) && context.sleep(20ms)) { }
    connection_ = http::connectWebSocket(context, address.value(), { .messageLimit = 64 << 20 }).value();
    EXPECT_TRUE(becomes(fmt::format(
        "document.URL.endsWith({}) && document.readyState === 'complete'", json::encode(std::string(address_end)))));
}

json::Value BrowserPage::call(std::string_view method, json::Object parameters)
{
    auto const id = ++last_call_;
    auto const context = soon();
    (void)connection_->sendText(
        json::encode(json::Value(json::Object { { "id", id }, { "method", method }, { "params", parameters } })));
    for (;;) {
        auto const message = connection_->receive(context);
        if (!message)
            return nullptr; // the page or the whole shell has gone
        auto const answer = json::decode(message->data).value();
        if (auto const* const answered = answer.find("id"); answered && answered->integer() == id)
            return answer.find("result") ? *answer.find("result") : json::Value(); // none while the page has crashed
    }
}

json::Value BrowserPage::evaluate(std::string const& expression)
{
    auto const answer = call("Runtime.evaluate",
        { { "expression", "(async () => (" + expression + "))().catch(String)" }, { "awaitPromise", true },
            { "returnByValue", true } });
    auto const* const result = answer.find("result");
    auto const* const value = result ? result->find("value") : nullptr;
    return value ? *value : json::Value();
}

void BrowserPage::crash()
{
    (void)connection_->sendText(R"({"id":0,"method":"Page.crash"})"); // which nobody is left to answer
}

::testing::AssertionResult BrowserPage::becomes(std::string const& expression)
{
    for (auto const context = soon(); context.sleep(10ms);) {
        if (evaluate("Boolean(" + expression + ")") == true)
            return ::testing::AssertionSuccess();
    }
    return ::testing::AssertionFailure() << expression << " did not come true. The page shows:\n"
                                         << json::encode(evaluate("document.body.innerText"));
}

::testing::AssertionResult BrowserPage::shows(std::string_view text)
{
    return becomes(fmt::format("document.body.innerText.includes({})", json::encode(std::string(text))));
}

void BrowserPage::click(std::string_view name)
{
    auto const element = fmt::format(
        "[...document.querySelectorAll('a, button')].find((each) => each.innerText.trim().startsWith({}))",
        json::encode(std::string(name)));
    EXPECT_TRUE(becomes(element));
    evaluate(element + "?.click()");
}

void BrowserPage::type_into(std::string_view label, std::string const& text)
{
    auto const element = fmt::format(
        "[...document.querySelectorAll('input, textarea')].find((each) => [each.ariaLabel, ...[...each.labels].map("
        "(label) => label.innerText)].some((text) => text?.startsWith({})))",
        json::encode(std::string(label)));
    EXPECT_TRUE(becomes(element));
    evaluate(element + "?.focus()");
    call("Input.insertText", { { "text", text } });
}

} // namespace zelvik::testing
