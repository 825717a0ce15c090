// The in-memory cache of the organisation's skills: instructions for assistants that are maintained in the cloud.
#pragma once

#include "base/json.h"

#include <cstdint>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <string_view>
#include <vector>

namespace zelvik::skills {

struct cachedSkill {
    std::uint64_t ID = 0;
    std::string Key;
    std::string Name;
    std::string Description;
    std::string Category;
    std::string Body;
    std::string Activation; // "always_on"; any other value means loaded on demand
    std::int64_t Version = 0;
    std::string ContentHash;
    bool Deleted = false; // a tombstone; never offered
    std::string Listed;   // its manifest entry at that time; as long as that is the same, so is the skill

    bool alwaysOn() const { return Activation == "always_on"; }
    std::string const& title() const { return Name.empty() ? Key : Name; }
    std::string const& summary() const { return Description.empty() ? title() : Description; }

    static constexpr auto fields = json::fields(json::field("ID", &cachedSkill::ID),
        json::field("Key", &cachedSkill::Key), json::field("Name", &cachedSkill::Name),
        json::field("Description", &cachedSkill::Description), json::field("Category", &cachedSkill::Category),
        json::field("Body", &cachedSkill::Body), json::field("Activation", &cachedSkill::Activation),
        json::field("Version", &cachedSkill::Version), json::field("ContentHash", &cachedSkill::ContentHash),
        json::field("Deleted", &cachedSkill::Deleted), json::field("Listed", &cachedSkill::Listed));
};

using Skill = std::shared_ptr<cachedSkill const>; // immutable once cached

class skillCache {
public:
    using ByKey = std::map<std::string, Skill, std::less<>>;

    // The skills that are not deleted, sorted by key.
    struct Snapshot {
        std::vector<Skill> alwaysOn;
        std::vector<Skill> triggered;
    };
    Snapshot snapshot() const;

    bool isEmpty() const;

    // Tombstones included; null when the key is unknown.
    Skill get(std::string_view key) const;

    void replace(ByKey skills);
    void replaceAlwaysOn(ByKey skills); // keeps those that are loaded on demand

private:
    mutable std::mutex mutex_; // guards byKey_
    std::shared_ptr<ByKey const> byKey_ = std::make_shared<ByKey>();
};

} // namespace zelvik::skills
