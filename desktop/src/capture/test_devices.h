// Scriptable fake audio devices.
#pragma once

#include "capture/audio_host.h"

#include <gtest/gtest.h>
#include <map>

namespace zelvik::testing {

// One microphone and system audio, at 16 kHz so that samples pass through the resampler unchanged.
class TestDevices final : public AudioHost {
public:
    enum Device { Microphone, System };

    // Called when a device is opened; may block or fail. Set it before the capture starts.
    std::map<Device, std::function<Result<>()>> on_open;

    // Waits for the device to be opened, then sends the samples to all its streams.
    void play(Device device, std::vector<float> const& samples)
    {
        for_each_feed(device, [&](AudioFeed& feed) { EXPECT_TRUE(feed.tryPush(samples)); });
    }
    void fail_stream(Device device, std::string const& why)
    {
        for_each_feed(device, [&](AudioFeed& feed) { feed.tryPush(fail("{}", why)); });
    }
    void end_stream(Device device) // without an error
    {
        for_each_feed(device, [](AudioFeed& feed) { feed.close(); });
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
    Opened open_system_audio(AudioFeed& feed) const override { return open(System, feed); }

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

    void for_each_feed(Device device, std::function<void(AudioFeed&)> const& action)
    {
        std::unique_lock lock(mutex_);
        ASSERT_TRUE(changed_.wait_for(lock, std::chrono::seconds(60), [&] { return feeds_.contains(device); }));
        for (auto [feed, end] = feeds_.equal_range(device); feed != end; ++feed)
            action(*feed->second);
    }

    mutable std::mutex mutex_; // guards feeds_; a feed stays alive while it is in the map
    mutable std::condition_variable changed_;
    mutable std::multimap<Device, AudioFeed*> feeds_;
};

} // namespace zelvik::testing
