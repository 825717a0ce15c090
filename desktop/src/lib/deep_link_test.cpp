#include "lib/deep_link.h"

#include "common/test_window.h"
#include "testing/recorded_log.h"

#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::ElementsAre;

class DeepLinkTest : public ::testing::Test {
protected:
    testing::TestWindow window_;
    testing::RecordedLog log_;
    PendingDeepLink links_ { window_, log_ };
};

TEST_F(DeepLinkTest, ALinkIsEmittedAndKeptPending)
{
    links_.on_deep_link_urls({ "ZELVIK://magic-login?access_token=one", "zelvik://kim:secret@open/a doc@home?q=two" });
    EXPECT_THAT(window_.take(),
        ElementsAre(R"(deep-link "zelvik://magic-login?access_token=one")", "show main window",
            R"(deep-link "zelvik://kim:secret@open/a%20doc@home?q=two")", "show main window"));
    EXPECT_THAT(log_.take(), ElementsAre("[deep-link] zelvik://magic-login", "[deep-link] zelvik://open/a%20doc@home"))
        << "the log must not contain credentials";

    EXPECT_EQ(links_.take_pending_deep_link(), "zelvik://kim:secret@open/a%20doc@home?q=two");
    EXPECT_EQ(links_.take_pending_deep_link(), std::nullopt);

    links_.on_deep_link_urls({ "zelvik://open", "no address" });
    EXPECT_THAT(window_.take(), ElementsAre());
}

TEST_F(DeepLinkTest, ASecondInstanceForwardsItsLinkOrRaisesTheWindow)
{
    struct {
        std::vector<std::string> arguments;
        std::vector<std::string> links; // as emitted to the pages
    } const cases[] = {
        { { "Zelvik" }, {} },
        { { "Zelvik", "zelvik://magic-login?a=1" }, { "zelvik://magic-login?a=1", "zelvik://magic-login?a=1" } },
        { { "Zelvik", "--quiet", "zelvik://magic-login?a=1", "zelvik://magic-login?a=2" },
            { "zelvik://magic-login?a=1" } },
        { { "Zelvik", "zelvik://open?doc=1" }, { "zelvik://open?doc=1" } },
        { { "Zelvik", "--quiet", "zelvik://open?doc=1" }, {} },
        { { "Zelvik", "https://zelvik.example/" }, {} },
    };
    for (auto const& [arguments, links] : cases) {
        links_.on_second_instance(arguments);
        std::vector<std::string> emitted;
        bool forward = false;
        for (auto const& call : window_.take())
            call.starts_with("deep-link") ? emitted.push_back(call) : void(forward = call == "show main window");
        EXPECT_TRUE(forward);
        std::vector<std::string> expected;
        for (auto const& link : links)
            expected.push_back("deep-link " + json::encode(link));
        EXPECT_EQ(emitted, expected) << arguments.back();
    }
}

} // namespace
} // namespace zelvik
