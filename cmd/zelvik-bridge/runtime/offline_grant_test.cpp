#include "base/crypto.h"
#include "runtime/test_runtime.h"
#include "testing/cloud.h"

namespace zelvik::runtime {
namespace {

using namespace std::chrono_literals;
using remotehost::OfflineRuntimeGrant;

constexpr auto grantRoute = "/ai-runtime/offline-grant";

class OfflineGrant : public testing::TestRuntime {
protected:
    std::string ensure(std::string_view posture = "ask")
    {
        return testing::errorText(runtime.grants.ensureOfflineRuntimeGrant(Context::background(), config, posture));
    }

    std::size_t fetches() const { return cloud.requests(grantRoute).size(); }

    cachedOfflineRuntimeGrant signedGrant(std::function<void(OfflineRuntimeGrant&)> const& change) const
    {
        OfflineRuntimeGrant grant { 1, 1, 1, "install-1", clock.now(), clock.now() + 24h };
        change(grant);
        auto const key = crypto::newSigningKey().value();
        grant.Signature = crypto::base64(crypto::sign(key, OfflineRuntimeGrantPayload(grant)).value());
        return { crypto::base64(key.substr(32)), grant };
    }

    testing::Cloud cloud;
    Config config { .api_base = cloud.base(),
        .access_token = cloud.token,
        .tenant_id = 1,
        .user_id = 1,
        .local_data_dir = home / "data" };
};

TEST_F(OfflineGrant, IsValidOnlyForThisAccountDesktopAndTime)
{
    struct {
        void (*change)(OfflineRuntimeGrant&);
        bool valid;
    } const cases[] = {
        { [](auto& grant) { grant.IssuedAt += 5min; }, true },
        { [](auto& grant) { grant.IssuedAt += 5min + 1s; }, false },
        { [](auto& grant) { grant.ExpiresAt += 5min; }, true },
        { [](auto& grant) { grant.ExpiresAt += 5min + 1s; }, false },
        { [](auto& grant) { grant.ExpiresAt -= 24h; }, false },
        { [](auto& grant) { grant.IssuedAt = Time::min() + 1h; }, false },
        { [](auto& grant) { grant.Version = 2; }, false },
        { [](auto& grant) { grant.TenantID = 2; }, false },
        { [](auto& grant) { grant.OwnerUserID = 2; }, false },
        { [](auto& grant) { grant.InstallID = "install-2"; }, false },
    };
    for (auto const& [change, valid] : cases) {
        auto const record = signedGrant(change);
        EXPECT_EQ(validOfflineRuntimeGrant(1, 1, "install-1", clock.now(), record), valid) << json::encode(record);
    }
    auto forged = signedGrant([](auto&) {});
    forged.Grant.AllowOutward = true;
    EXPECT_FALSE(validOfflineRuntimeGrant(1, 1, "install-1", clock.now(), forged));
}

TEST_F(OfflineGrant, IsReusedUntilTwoHoursBeforeItExpiresAndCoversAnOutage)
{
    EXPECT_EQ(ensure(), "");
    EXPECT_EQ(cloud.requests(grantRoute).at(0).body, R"({"InstallID":"install-1"})");
    clock.advance(21h);
    EXPECT_EQ(ensure("auto"), "");
    EXPECT_EQ(fetches(), 1u);

    cloud.script(grantRoute, { .status = 401 });
    clock.advance(90min);
    EXPECT_EQ(ensure(), "");
    EXPECT_EQ(fetches(), 2u);
    clock.advance(2h);
    EXPECT_EQ(ensure(), "reconnect to Zelvik to authorize desktop AI execution");

    config.access_token = " ";
    EXPECT_EQ(ensure(), "") << "no grant is needed without a sign-in";
}

TEST_F(OfflineGrant, ACloudThatNeverAnswersHoldsUpNothingThatTheCachedGrantAllows)
{
    OfflineGrants const impatient("install-1", clock, 250ms);
    auto const ensureSoon = [&](std::string_view posture) {
        return testing::errorText(impatient.ensureOfflineRuntimeGrant(Context::background(), config, posture));
    };
    EXPECT_EQ(ensure("ask"), "");
    cloud.script(grantRoute, { .sent = testing::Cloud::Script::Nothing });
    clock.advance(23h);
    EXPECT_EQ(ensureSoon("ask"), "");
    EXPECT_EQ(ensureSoon("ask"), "");
    EXPECT_EQ(fetches(), 2u) << "the next message doesn't wait again";
    EXPECT_EQ(ensureSoon("auto-outward"), "offline AI authorization does not allow outward effects");
    clock.advance(1min);
    EXPECT_EQ(ensureSoon("ask"), "");
    EXPECT_EQ(fetches(), 4u);

    clock.advance(1h);
    EXPECT_EQ(ensureSoon("ask"), "Zelvik could not authorize desktop AI execution: context deadline exceeded");
}

TEST_F(OfflineGrant, OutwardEffectsNeedTheCloudOrAGrantThatAllowsThem)
{
    EXPECT_EQ(ensure("auto-outward"), "");
    cloud.script(grantRoute, { .status = 503 });
    EXPECT_EQ(ensure("auto-outward"), "offline AI authorization does not allow outward effects");

    cloud.script(grantRoute, { .body = json::encode(signedGrant([](auto& grant) { grant.AllowOutward = true; })) });
    EXPECT_EQ(ensure("auto-outward"), "");
    cloud.script(grantRoute, { .status = 503 });
    EXPECT_EQ(ensure("auto-outward"), "");
    EXPECT_EQ(fetches(), 4u);
}

TEST_F(OfflineGrant, SaysWhyThereIsNone)
{
    ASSERT_TRUE(replaceFile(home / "data", "a file in place of the folder", Access::Private));
    EXPECT_EQ(ensure(), "desktop authorization grant could not be saved");

    std::string const prefix = "Zelvik could not authorize desktop AI execution: ";
    std::pair<testing::Cloud::Script, std::string> const cases[] = {
        { { .status = 403 }, "reconnect to Zelvik to authorize desktop AI execution" },
        { { .status = 500, .body = R"({"detail": " ", "error": " out of\n order "})" },
            prefix + "HTTP 500: out of order" },
        { { .status = 500, .body = R"({"message": ")" + std::string(300, 'x') + "\"}" },
            prefix + "HTTP 500: " + std::string(240, 'x') },
        { { .status = 502, .body = "<html>" }, prefix + "HTTP 502" },
        { { .body = "{}" }, "Zelvik returned an invalid desktop AI authorization grant" },
    };
    for (auto const& [script, error] : cases) {
        cloud.script(grantRoute, script);
        EXPECT_EQ(ensure(), error);
    }
    cloud.script(grantRoute, { .body = "<html>" });
    EXPECT_THAT(ensure(), ::testing::StartsWith(prefix + "decode response: "));
}

} // namespace
} // namespace zelvik::runtime
