#include "capture/mono_samples.h"
#include "capture/resampler.h"

#include <cmath>
#include <gmock/gmock.h>

namespace zelvik {
namespace {

using ::testing::ElementsAre;

std::vector<std::int16_t> resampled(unsigned rate, std::vector<float> const& input, std::size_t block = 1 << 20)
{
    ResamplerState state(rate);
    std::vector<std::int16_t> output;
    for (std::size_t at = 0; at < input.size(); at += block)
        resample_to_16k(state, std::span(input).subspan(at, std::min(block, input.size() - at)), output);
    return output;
}

template <class Sample>
std::vector<float> mono(std::vector<Sample> const& samples, std::size_t channels = 1)
{
    return to_mono(std::span<Sample const>(samples), channels);
}

TEST(Samples, AreReadInEveryFormat)
{
    EXPECT_THAT(mono<std::int8_t>({ -128, 0, 64 }), ElementsAre(-1, 0, 0.5));
    EXPECT_THAT(mono<std::int16_t>({ -32768, 0, 16384 }), ElementsAre(-1, 0, 0.5));
    EXPECT_THAT(mono<std::int32_t>({ INT32_MIN, 0, 1 << 30, INT32_MAX }), ElementsAre(-1, 0, 0.5, 1));
    EXPECT_THAT(mono<std::uint8_t>({ 0, 128, 192 }), ElementsAre(-1, 0, 0.5));
    EXPECT_THAT(mono<std::uint16_t>({ 0, 32768, 49152 }), ElementsAre(-1, 0, 0.5));
    EXPECT_THAT(mono<float>({ -1, 0, 1.5 }), ElementsAre(-1, 0, 1.5));
    EXPECT_THAT(mono<double>({ -1, 0, 0.1 }), ElementsAre(-1, 0, 0.1f));
}

TEST(Samples, AreAveragedAcrossChannels)
{
    EXPECT_THAT(mono<float>({ 1, 0, 0.5, -0.5, 0.25 }, 2), ElementsAre(0.5, 0, 0.25)) << "the last frame is half";
    EXPECT_THAT(mono<float>({ 0.5, 0.25 }, 0), ElementsAre(0.5, 0.25));
    EXPECT_THAT(mono<float>({ 0.75, 0.75, 0 }, 3), ElementsAre(0.5));
}

TEST(Resampler, RoundsAwayFromZeroAndStaysInRange)
{
    struct Case {
        float sample;
        std::int16_t written;
    };
    for (auto const& [sample, written] : std::initializer_list<Case> {
             { 0.5f, 16384 },
             { -0.5f, -16384 },
             { 1.5f, 32767 },
             { -1.5f, -32767 },
             { sample_value(std::int16_t(-32768)), -32767 },
             { sample_value(std::uint8_t(0)), -32767 },
             { sample_value(std::uint8_t(128)), 0 },
             { NAN, 0 },
             { INFINITY, 32767 },
         })
        EXPECT_THAT(resampled(16000, { sample }), ElementsAre(written)) << sample;
}

TEST(Resampler, InterpolatesLinearly)
{
    EXPECT_THAT(resampled(8000, { 0, 1 }), ElementsAre(0, 16384, 32767));
    EXPECT_THAT(resampled(16000, { 0, 1, 0.5 }), ElementsAre(0, 32767, 16384));
    EXPECT_THAT(resampled(24000, { 0, 1, 0, -1 }), ElementsAre(0, 16384, -32767));
}

TEST(Resampler, IsContinuousAcrossBlocks)
{
    for (unsigned const rate : { 8000u, 44100u, 48000u, 96000u }) {
        std::vector<float> tone(rate / 10);
        for (std::size_t i = 0; i < tone.size(); ++i)
            tone[i] = 0.8f * std::sin(2 * M_PI * 200 * i / rate);

        auto const whole = resampled(rate, tone);
        EXPECT_NEAR(whole.size(), 1600, 1) << rate;
        for (std::size_t i = 0; i < whole.size(); ++i)
            ASSERT_NEAR(whole[i], 32767 * 0.8 * std::sin(2 * M_PI * 200 * i / 16000), 100) << rate << " at " << i;
        for (std::size_t const block : { 1, 7, 480 })
            EXPECT_EQ(resampled(rate, tone, block), whole) << rate << " in blocks of " << block;
    }
}

} // namespace
} // namespace zelvik
