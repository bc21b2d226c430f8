/// What the scripted format plug-in does, and what it was asked. The plug-in has one script, which tests change.
#pragma once

#include "vtbackend/plugin/ferro.h"

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <vector>

namespace test {

struct FerroScript {
    using Answer = std::function<std::int32_t(void* inSessionData, void* inInterface)>;
    struct Call {
        std::int32_t command;
        void* sessionData;
    };

    // What it says of itself.
    std::string id = "11111111-2222-3333-4444-555555555555";
    std::u16string name = u"Scripted";
    std::uint32_t version = ferro::kFerroInterfaceVersion_First;
    bool hasFileTypes = true;
    std::string extension = "scr";

    // The file that it finds at every path. Sample n of channel c is 1000 * c + n, cut to the sample's size.
    std::uint32_t formatFlags = 0;
    std::int32_t sampleRate = 48000;
    ferro::AudioSampleType sampleType = ferro::kAudioSampleType_Int16;
    std::uint64_t channelCount = 2;
    std::int64_t sampleCount = 10000;
    std::string metadata;  // one item with these bytes, unless empty

    /// Commands that are answered by the test instead.
    std::map<std::int32_t, Answer> answers;

    std::vector<std::int32_t> GetCommands() const {
        std::vector<std::int32_t> commands;
        for (const Call& call : GetCalls()) commands.push_back(call.command);
        return commands;
    }
    std::vector<Call> GetCalls() const {
        std::lock_guard lock(mMutex);
        return mCalls;
    }
    void Record(const Call& inCall) {
        std::lock_guard lock(mMutex);
        mCalls.push_back(inCall);
    }
    void Forget() {
        std::lock_guard lock(mMutex);
        mCalls.clear();
    }

private:
    mutable std::mutex mMutex;
    std::vector<Call> mCalls;
};

inline constexpr const char* kGetFerroScriptName = "GetFerroScript";
using GetFerroScriptFunction = FerroScript* (*)();

}  // namespace test
