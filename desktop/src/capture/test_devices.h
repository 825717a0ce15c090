// Sound devices that do what a test tells them.
#pragma once

#include "capture/audio_host.h"

#include <gtest/gtest.h>
#include <map>

namespace zelvik::testing {

// One microphone and the system's sound, at 16,000 samples a second, so that what is played arrives as it was.
class TestDevices final : public AudioHost {
public:
    enum Device { Microphone, System };

    // Runs when a device is opened, which may take its time or fail. Set before the capture starts.
    std::map<Device, std::function<Result<>()>> on_open;

    // To all streams of the device, once there is one.
    void play(Device device, std::vector<float> const& samples)
    {
        to_each(device, [&](AudioFeed& feed) { EXPECT_TRUE(feed.tryPush(samples)); });
    }
    void break_off(Device device, std::string const& why)
    {
        to_each(device, [&](AudioFeed& feed) { feed.tryPush(fail("{}", why)); });
    }
    void fall_silent(Device device) // without a word
    {
        to_each(device, [](AudioFeed& feed) { feed.close(); });
    }

    std::size_t streams() const
    {
        std::lock_guard const lock(mutex_);
        return feeds_.size();
    }

    CaptureDeviceList devices() const override { return { { { "Test", "Test", true } }, true }; }
    Opened open_microphone(std::optional<std::string> const&, AudioFeed& feed) const override
    {
        return open(Microphone, feed);
    }
    Opened open_system_sound(AudioFeed& feed) const override { return open(System, feed); }

private:
    struct Stream final : AudioStream {
        Stream(TestDevices const& all, Device device, AudioFeed& own)
            : devices(all)
            , feed(own)
        {
            std::lock_guard const lock(devices.mutex_);
            devices.feeds_.emplace(device, &feed);
            devices.changed_.notify_all();
        }
        ~Stream() override
        {
            std::lock_guard const lock(devices.mutex_);
            std::erase_if(devices.feeds_, [&](auto const& entry) { return entry.second == &feed; });
        }
        unsigned rate() const override { return 16000; }

        TestDevices const& devices;
        AudioFeed& feed;
    };

    Opened open(Device device, AudioFeed& feed) const
    {
        if (auto const task = on_open.find(device); task != on_open.end())
            TRY(task->second());
        return std::make_unique<Stream>(*this, device, feed);
    }

    void to_each(Device device, std::function<void(AudioFeed&)> const& action)
    {
        std::unique_lock lock(mutex_);
        ASSERT_TRUE(changed_.wait_for(lock, std::chrono::seconds(10), [&] { return feeds_.contains(device); }));
        for (auto [feed, end] = feeds_.equal_range(device); feed != end; ++feed)
            action(*feed->second);
    }

    mutable std::mutex mutex_; // guards feeds_; a feed lives for as long as it is in there
    mutable std::condition_variable changed_;
    mutable std::multimap<Device, AudioFeed*> feeds_;
};

} // namespace zelvik::testing
