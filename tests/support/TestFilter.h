/// An effect for tests: passes its input on with the latency, the number of parameters and the side chain that the test
/// asks for.
#pragma once

#include "vtbackend/layers/lumaudiofilterhost/AudioFilter.h"
#include "vtbackend/layers/lumaudiofilterhost/DelayLine.h"

#include <atomic>
#include <functional>
#include <vector>

namespace test {

/// Parameter 0 is its gain. Everything that comes in by the side chain is added to every channel.
class TestFilter : public lumaudiofilterhost::AudioFilter {
public:
    using Ptr = boost::intrusive_ptr<TestFilter>;
    static constexpr const char16_t* kID = u"Test.Filter";

    explicit TestFilter(std::int64_t inLatency = 0, std::uint32_t inParameters = 1);
    /// While it lives, racks and clones can make the effect by its id.
    class Installation {
    public:
        /// With the layout of its side chain, if it has one from the start.
        explicit Installation(std::int64_t inLatency = 0, std::uint32_t inParameters = 1,
                              const zodedezezuriz::AudioChannelLayout& inSideChain = {});
        ~Installation();
    };

    void SetParameterCount(std::uint32_t inCount);
    void Automate(std::uint32_t inIndex, float inValue) {  // in the effect's own editor
        SetParameter(inIndex, inValue);
        SendAutomatedParameterChange(static_cast<int>(inIndex), inValue);
    }
    int GetProcessedBlocks() const { return mProcessedBlocks; }
    static inline std::atomic<bool> sHasLicence{true};     // without it none starts
    static inline std::atomic<bool> sReadsSettings{true};  // otherwise they are a later version's
    std::function<void()> onResume;  // throws when the effect refuses to start, as without a licence

    vidavad::UTF16String GetID() const override { return kID; }
    vidavad::UTF16String GetDisplayName() const override { return u"Test Filter"; }
    void Resume() override;
    bool ForgetPast() override;
    std::int64_t GetInitialDelay() const override { return mLatency; }
    std::uint32_t GetParameterCount() const override { return static_cast<std::uint32_t>(mParameters.size()); }
    float GetParameter(std::uint32_t inIndex) const override { return mParameters[inIndex]; }
    void SetParameter(std::uint32_t inIndex, float inValue) override { mParameters[inIndex] = inValue; }
    boost::intrusive_ptr<lumaudiofilterhost::AudioFilterParameterInfo> GetParameterInfo(std::uint32_t) const override;
    bool LoadSettings(const lumaudiofilterhost::PresetData& inSettings) override {
        return sReadsSettings && AudioFilter::LoadSettings(inSettings);
    }
    bool CanUseSideChaining() const override { return true; }
    void ProcessWithMapping(const float* const*, float* const*, std::int32_t, SilentChannels&) override;

private:
    const std::int64_t mLatency;
    std::vector<std::atomic<float>> mParameters;
    std::uint32_t mMainChannels = 0, mSideChannels = 0;
    boost::intrusive_ptr<lumaudiofilterhost::DelayLine> mDelay;
    std::atomic<int> mProcessedBlocks{0};
};

/// Looks ahead as far as its second parameter says, from one sample to the next.
class LookAhead : public TestFilter {
public:
    static constexpr const char16_t* kID = u"Test.LookAhead";
    static constexpr std::int64_t kFarthest = 8192;
    /// While it lives, copies of the effect can be made.
    class Installation {
    public:
        Installation();
        ~Installation();
    };

    LookAhead();
    static float GetValueOf(std::int64_t inLatency) { return static_cast<float>(inLatency) / kFarthest; }
    void Turn(std::int64_t inLatency) { SetParameter(1, GetValueOf(inLatency)); }

    vidavad::UTF16String GetID() const override { return kID; }
    std::int64_t GetInitialDelay() const override { return static_cast<std::int64_t>(GetParameter(1) * kFarthest); }
    void SetParameter(std::uint32_t inIndex, float inValue) override;
    void ProcessWithMapping(const float* const*, float* const*, std::int32_t, SilentChannels&) override;

private:
    std::vector<float> mPast[2];
    std::int64_t mPosition = 0;
};

}  // namespace test
