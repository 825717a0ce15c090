#include "skills/skill_sync.h"

#include "base/log.h"
#include "cloud/cloud_client.h"
#include "net/event_stream.h"

namespace zelvik::skills {

using namespace std::chrono_literals;

namespace {

constexpr auto retryInterval = 60s;
constexpr std::size_t lineLimit = 1 << 20;

struct skillManifestEntry {
    std::uint64_t ID = 0;
    std::string Key;
    std::int64_t Version = 0;
    std::string ContentHash;
    std::string Activation;
    bool Deleted = false;

    static constexpr auto fields = json::fields(json::field("ID", &skillManifestEntry::ID),
        json::field("Key", &skillManifestEntry::Key), json::field("Version", &skillManifestEntry::Version),
        json::field("ContentHash", &skillManifestEntry::ContentHash),
        json::field("Activation", &skillManifestEntry::Activation),
        json::field("Deleted", &skillManifestEntry::Deleted));
};

struct SkillRecord {
    std::string Name;
    std::string Description;
    std::string Category;
    std::string Body;
    std::string Activation;

    static constexpr auto fields = json::fields(json::field("Name", &SkillRecord::Name),
        json::field("Description", &SkillRecord::Description), json::field("Category", &SkillRecord::Category),
        json::field("Body", &SkillRecord::Body), json::field("Activation", &SkillRecord::Activation));
};

struct DeliveryReport {
    std::uint64_t SkillID = 0;
    std::int64_t Version = 0;
    std::string Harness = "bridge-mcp";
    std::string Action;

    static constexpr auto fields = json::fields(json::field("SkillID", &DeliveryReport::SkillID),
        json::field("Version", &DeliveryReport::Version), json::field("Harness", &DeliveryReport::Harness),
        json::field("Action", &DeliveryReport::Action));
};

Result<std::vector<skillManifestEntry>> fetchSkillManifest(Context const& context, cloud::CloudAccount const& account)
{
    return cloud::fetchRecord<std::vector<skillManifestEntry>>(context, account, "/ai-skill/cli/manifest", "manifest");
}

Result<Skill> fetchSkillBody(
    Context const& context, cloud::CloudAccount const& account, skillManifestEntry const& entry)
{
    auto record = TRY(cloud::fetchRecord<SkillRecord>(
        context, account, fmt::format("/ai-skill/cli/skill/{}", entry.ID), fmt::format("skill {}", entry.ID)));
    return std::make_shared<cachedSkill const>(cachedSkill { .ID = entry.ID,
        .Key = entry.Key,
        .Name = std::move(record.Name),
        .Description = std::move(record.Description),
        .Category = std::move(record.Category),
        .Body = std::move(record.Body),
        .Activation = record.Activation.empty() ? entry.Activation : std::move(record.Activation),
        .Version = entry.Version,
        .ContentHash = entry.ContentHash });
}

// Not so a skill that the cloud refuses to send or that can't be decoded.
bool mayPass(Error const& error)
{
    return error.is(Cause::HttpStatus) ? error.code() >= 500 : !error.is(Cause::Syntax);
}

} // namespace

Result<std::size_t> SkillSync::RefreshSkills(Context const& context)
{
    cloud::CloudAccount const account(config_.snapshot());
    if (account.token.empty())
        return fail("no access token - sign in via the web app");
    auto const manifest = TRY(fetchSkillManifest(context, account));

    skillCache::ByKey skills;
    std::size_t missing = 0;
    for (auto const& entry : manifest) {
        if (entry.Deleted) {
            skills[entry.Key] = std::make_shared<cachedSkill const>(cachedSkill { .ID = entry.ID,
                .Key = entry.Key,
                .Activation = entry.Activation,
                .Version = entry.Version,
                .Deleted = true });
            continue;
        }
        auto skill = fetchSkillBody(context, account, entry);
        TRY(context.check()); // a cancelled refresh must not empty the cache
        if (skill) {
            skills[entry.Key] = *std::move(skill);
            continue;
        }
        missing += mayPass(skill.error());
        log_("skill refresh: {}", skill.error().text());
    }
    auto const count = skills.size();
    cache_.replace(std::move(skills));
    log_("skills refreshed: {} entries", count);
    return missing;
}

void SkillSync::runSkillSyncLoop(Context const& context)
{
    loop_.run(context, std::bind_front(&SkillSync::syncAccount, this));
}

void SkillSync::syncAccount(Context const& context)
{
    // Events only announce changes, so the stream waits until everything is loaded.
    bool loaded = false;
    do {
        if (config_.snapshot().access_token.empty())
            continue;
        if (!loaded) {
            loaded = refresh(context, "initial skill refresh");
            std::lock_guard lock(mutex_);
            firstRefreshDone_ = true;
            refreshed_.notify_all();
        }
        if (!loaded)
            continue;
        if (auto const streamed = streamSkillEvents(context); !streamed && !context.ended())
            log_("skill SSE dropped ({}) - falling back to poll", streamed.error().text());
        if (!context.ended())
            loaded = refresh(context, "poll refresh");
    } while (clock_.sleep(context, retryInterval));
}

bool SkillSync::refresh(Context const& context, std::string_view trigger)
{
    auto const refreshed = RefreshSkills(context);
    if (!refreshed && !context.ended())
        log_("{}: {}", trigger, refreshed.error().text());
    return refreshed == 0u;
}

void SkillSync::awaitFirstRefresh(Context const& context, Duration timeout)
{
    if (config_.snapshot().access_token.empty())
        return;
    std::unique_lock lock(mutex_);
    refreshed_.wait_until(lock, context.stopToken(), SteadyClock::now() + timeout, [&] { return firstRefreshDone_; });
}

// Reads the cloud's event stream. The stream should never end, so this always returns an error.
Result<> SkillSync::streamSkillEvents(Context const& context)
{
    cloud::CloudAccount const account(config_.snapshot());
    auto request = account.request("GET", "/ai-skill/sse");
    request.headers.set("Accept", "text/event-stream");
    request.onHeaders = [&](http::ClientResponse const& response) {
        if (response.status == 200)
            log_("skill SSE connected");
    };
    auto const onEventEnd = [&]() -> Result<> {
        if (!refresh(context, "sse-triggered refresh"))
            return fail("not all skills could be loaded");
        return {};
    };
    http::EventStreamReader reader(lineLimit, { .onEventEnd = onEventEnd });
    request.onBody = [&](std::string_view piece) -> Result<> {
        // The bridge of an assistant learns of a new sign-in only from the settings.
        if (cloud::CloudAccount(config_.snapshot()) != account)
            return fail("the sign-in was changed");
        return reader.feed(piece);
    };
    auto const response = TRY(http::send(context, request));
    if (response.status != 200)
        return fail("sse HTTP {}: {}", response.status, response.body);
    return fail("EOF");
}

void SkillSync::reportSkillDelivery(Context const& context, cachedSkill const& skill, std::string_view action)
{
    cloud::CloudAccount const account(config_.snapshot());
    if (account.token.empty())
        return;
    auto request = account.request("POST", "/ai-skill/cli/sync-event");
    request.headers.set("Content-Type", "application/json");
    request.body
        = json::encode(DeliveryReport { .SkillID = skill.ID, .Version = skill.Version, .Action = std::string(action) });
    request.timeout = 10s;
    if (auto const response = http::send(context, request); !response)
        log_("sync-event: {}", response.error().text());
}

} // namespace zelvik::skills
