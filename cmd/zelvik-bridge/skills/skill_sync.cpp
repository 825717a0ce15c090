/*
 * Keeps the skill cache in step with the cloud. The loop does a full refresh, then reads the event
 * stream and refreshes at each event; when the stream drops, it refreshes once more and sleeps
 * before it reconnects. A refresh compares the manifest with the shared file and the cache,
 * downloads only what differs, and publishes the always-on skills first. mutex_ guards owner_ and
 * alwaysOnLoaded_, the flag that awaitAlwaysOn waits for. followSignIn notices a change of account
 * and has to run before cached skills are used.
 */
#include "skills/skill_sync.h"

#include "base/log.h"
#include "cloud/cloud_client.h"
#include "net/event_stream.h"

#include <algorithm>
#include <optional>

namespace zelvik::skills {

using namespace std::chrono_literals;

// The encoded entry becomes Listed of the cached skill, so a change in any field, even UpdatedAt
// alone, makes load fetch the skill again.
struct skillManifestEntry {
    std::uint64_t ID = 0;
    std::string Key;
    std::int64_t Version = 0;
    std::string ContentHash;
    std::string Activation;
    std::string UpdatedAt;
    bool Deleted = false;

    static constexpr auto fields = json::fields(json::field("ID", &skillManifestEntry::ID),
        json::field("Key", &skillManifestEntry::Key), json::field("Version", &skillManifestEntry::Version),
        json::field("ContentHash", &skillManifestEntry::ContentHash),
        json::field("Activation", &skillManifestEntry::Activation),
        json::field("UpdatedAt", &skillManifestEntry::UpdatedAt), json::field("Deleted", &skillManifestEntry::Deleted));
};

namespace {

constexpr auto retryInterval = 60s;
constexpr std::size_t skillsPerLock = 16; // so that another bridge waits for no more than that
constexpr std::size_t lineLimit = 1 << 20;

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
    // Version, hash and Listed come from the manifest, so if the body is already newer than its
    // entry, it is fetched again once the manifest shows the change.
    return std::make_shared<cachedSkill const>(cachedSkill { .ID = entry.ID,
        .Key = entry.Key,
        .Name = std::move(record.Name),
        .Description = std::move(record.Description),
        .Category = std::move(record.Category),
        .Body = std::move(record.Body),
        .Activation = record.Activation.empty() ? entry.Activation : std::move(record.Activation),
        .Version = entry.Version,
        .ContentHash = entry.ContentHash,
        .Listed = json::encode(entry) });
}

// Stands for a deleted skill without a download. get still finds it, while snapshot leaves it out.
Skill tombstone(skillManifestEntry const& entry)
{
    return std::make_shared<cachedSkill const>(cachedSkill { .ID = entry.ID,
        .Key = entry.Key,
        .Activation = entry.Activation,
        .Version = entry.Version,
        .Deleted = true,
        .Listed = json::encode(entry) });
}

// Not so a skill that the cloud refuses to send or that can't be decoded.
bool mayPass(Error const& error)
{
    constexpr int tooManyRequests = 429;
    // A 503, a 429 or a lost connection counts as missing and keeps the loop retrying. A 404
    // doesn't, as it would hold back the event stream for as long as it lasts.
    return error.is(Cause::HttpStatus) ? error.code() >= 500 || error.code() == tooManyRequests
                                       : !error.is(Cause::Syntax);
}

} // namespace

// The state that one refresh carries through its batches. skills collects what will be published;
// known gains each download but may also hold skills that the manifest no longer has.
struct SkillSync::Refresh {
    cloud::CloudAccount account;
    SharedSkills shared;
    skillCache::ByKey known; // what the shared copy has
    skillCache::ByKey skills = {};
    std::size_t missing = 0; // that a retry may bring
    bool canLock = true;     // otherwise fetches what another bridge may be fetching too
};

void SkillSync::onSignedIn()
{
    followSignIn();
    loop_.onSignedIn();
}

void SkillSync::followSignIn()
{
    cloud::CloudAccount const account(config_.snapshot());
    // Signing out keeps owner and cache, so the same user finds the skills again after signing in.
    if (account.token.empty())
        return;
    {
        std::lock_guard lock(mutex_);
        // The exchange lets just one of several concurrent callers see a change. The first owner
        // after the start doesn't count as one.
        auto const previous = std::exchange(owner_, account.owner());
        if (!previous || previous == owner_)
            return;
        // Makes awaitAlwaysOn wait again, now for the new account's skills.
        alwaysOnLoaded_ = false;
    }
    cache_.replace({});
    loop_.onSignedIn();
}

Result<std::size_t> SkillSync::RefreshSkills(Context const& context)
{
    followSignIn();
    auto const config = config_.snapshot();
    // Account and shared copy come from the same snapshot, so they can't belong to different
    // sign-ins.
    Refresh refresh { .account = cloud::CloudAccount(config), .shared = SharedSkills(config), .known = {} };
    if (refresh.account.token.empty())
        return fail("no access token - sign in via the web app");
    refresh.known = refresh.shared.read();
    if (cache_.isEmpty())
        cache_.replace(refresh.known); // for as long as the cloud can't be reached
    auto manifest = TRY(fetchSkillManifest(context, refresh.account));

    // An assistant asks for the skills that are always on only once, right after its start.
    auto const onDemand = std::ranges::stable_partition(
        manifest, [](auto const& entry) { return !entry.Deleted && entry.Activation == "always_on"; });
    std::span<skillManifestEntry const> rest(manifest);
    // onDemand is the tail of the partition, tombstones included: if it has 5 of 7 entries, the
    // first 2 are always on.
    auto const alwaysOn = rest.first(rest.size() - onDemand.size());
    rest = rest.subspan(alwaysOn.size());
    TRY(load(context, refresh, alwaysOn));
    TRY(checkOwner(refresh));
    // Passes a copy, since the batches below go on adding to refresh.skills. Until they are done,
    // the cache keeps its old on-demand skills.
    cache_.replaceAlwaysOn(refresh.skills);
    announceAlwaysOn();
    // For example, 40 entries are loaded as 16, 16 and 8, with the lock released in between.
    for (; !rest.empty(); rest = rest.subspan(std::min(skillsPerLock, rest.size())))
        TRY(load(context, refresh, rest.first(std::min(skillsPerLock, rest.size()))));

    // Also false if the number of skills differs, so the save removes skills from the file that
    // have left the manifest.
    bool const isSaved = std::ranges::equal(refresh.known, refresh.skills,
        [](auto const& a, auto const& b) { return a.second->Listed == b.second->Listed; });
    if (!isSaved)
        save(refresh.shared, refresh.skills);
    // Another account may have signed in during the downloads, and its cache must not get these
    // skills.
    TRY(checkOwner(refresh));
    cache_.replace(refresh.skills);
    log_("skills refreshed: {} entries", refresh.skills.size());
    return refresh.missing;
}

Result<> SkillSync::checkOwner(Refresh const& refresh) const
{
    // Compares owners and not tokens, so a renewed token doesn't stop the refresh.
    if (cloud::CloudAccount(config_.snapshot()).owner() != refresh.account.owner())
        return fail("another account has signed in");
    return {};
}

// Adds the skills of these entries.
Result<> SkillSync::load(Context const& context, Refresh& refresh, std::span<skillManifestEntry const> entries) const
{
    // Finds an unchanged skill in the shared copy or else in the cache. Null means that it must be
    // downloaded, which a deleted entry never needs.
    auto const current = [&](skillManifestEntry const& entry) -> Skill {
        auto const listed = json::encode(entry);
        auto const shared = refresh.known.find(entry.Key);
        for (auto const& skill : { shared == refresh.known.end() ? nullptr : shared->second, cache_.get(entry.Key) }) {
            if (skill && skill->Listed == listed)
                return skill;
        }
        return entry.Deleted ? tombstone(entry) : nullptr;
    };
    // Waits while another bridge fetches them, but not for one that was suspended together with its assistant.
    auto const end = clock_.steadyNow() + 5s;
    std::optional<FileLock> lock;
    while (
        !lock && refresh.canLock && std::ranges::any_of(entries, [&](auto const& entry) { return !current(entry); })) {
        // Tries again every 200 ms while another bridge holds the lock. After 5 seconds, or at
        // once after another failure such as a missing data folder, this and the later batches
        // download without it.
        if (auto taken = refresh.shared.tryLock())
            lock = *std::move(taken);
        else
            refresh.canLock
                = taken.error().is(Cause::AlreadyExists) && clock_.steadyNow() < end && clock_.sleep(context, 200ms);
        // Needed even when the lock was just taken, because its last holder may have saved the
        // wanted skills.
        refresh.known = refresh.shared.read();
    }

    bool hasNew = false;
    for (auto const& entry : entries) {
        auto skill = current(entry);
        if (!skill) {
            auto fetched = fetchSkillBody(context, refresh.account, entry);
            TRY(context.check()); // a cancelled refresh must not empty the cache
            if (!fetched) {
                refresh.missing += mayPass(fetched.error());
                log_("skill refresh: {}", fetched.error().text());
                // The skill stays out of refresh.skills and so out of the cache until a later
                // refresh gets it; the others still load.
                continue;
            }
            // Also goes into known, so that the save below shares it before the whole refresh is
            // done.
            skill = refresh.known[entry.Key] = *std::move(fetched);
            hasNew = true;
        }
        refresh.skills[entry.Key] = std::move(skill);
    }
    // Happens before the lock is released on return, so a bridge that waits for it finds these
    // skills in the file.
    if (hasNew)
        save(refresh.shared, refresh.known);
    return {};
}

void SkillSync::save(SharedSkills const& shared, skillCache::ByKey const& skills) const
{
    if (auto const saved = shared.save(skills); !saved)
        log_("skills can't be shared with other bridges: {}", saved.error().text());
}

void SkillSync::announceAlwaysOn()
{
    std::lock_guard lock(mutex_);
    alwaysOnLoaded_ = true;
    loaded_.notify_all();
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
        // In a do-while loop, continue goes to the condition, so skipped passes also sleep for the
        // retry interval.
        if (config_.snapshot().access_token.empty())
            continue;
        if (!loaded) {
            loaded = refresh(context, "initial skill refresh");
            announceAlwaysOn(); // also after a failure
        }
        if (!loaded)
            continue;
        if (auto const streamed = streamSkillEvents(context); !streamed && !context.ended())
            log_("skill SSE dropped ({}) - falling back to poll", streamed.error().text());
        // If this leaves something missing, the next pass starts with a full refresh instead of
        // the stream.
        if (!context.ended())
            loaded = refresh(context, "poll refresh");
    } while (clock_.sleep(context, retryInterval));
}

bool SkillSync::refresh(Context const& context, std::string_view trigger)
{
    auto const refreshed = RefreshSkills(context);
    if (!refreshed && !context.ended())
        log_("{}: {}", trigger, refreshed.error().text());
    // True only for a success with nothing missing; an error and a count of 2 both give false.
    return refreshed == 0u;
}

void SkillSync::awaitAlwaysOn(Context const& context, Duration timeout)
{
    if (config_.snapshot().access_token.empty())
        return;
    std::unique_lock lock(mutex_);
    // Returns at once if the flag is already set. A timeout isn't reported, so the caller goes by
    // what the cache has.
    loaded_.wait_until(lock, context.stopToken(), SteadyClock::now() + timeout, [&] { return alwaysOnLoaded_; });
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
        // Ending the stream hands over to the retries of syncAccount; a quiet stream would give no
        // occasion to fetch the missing skills.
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
        return fail("sse HTTP {}: {}", response.status, cloud::refusalText(request, response.body));
    return fail("EOF");
}

void SkillSync::reportSkillDelivery(Context const& context, cachedSkill const& skill, std::string_view action)
{
    cloud::CloudAccount const account(config_.snapshot());
    // If the user has signed out since the delivery, the report is dropped and not kept for later.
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
