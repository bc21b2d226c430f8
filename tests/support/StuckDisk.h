/// A file whose disk answers at once up to some byte, and from there on only after the test has said so. Each of its
/// floats holds its index.
#pragma once

#include "vtbackend/AudioFileSubSystem/FileReader.h"
#include "vtbackend/layers/vidavad/Locks.h"

#include <cstring>

namespace test {

class StuckDisk final : public vtb::FileReader {
public:
    explicit StuckDisk(std::int64_t inFrom) : mFrom(inFrom) {}

    bool ReadRawSampleBytes(std::int64_t inPosition, std::int64_t inCount, void* outBytes) override {
        if (inPosition >= mFrom) {
            mIsAsked.Open();
            mAnswers.PassThrough(-1);
        }
        for (std::int64_t done = 0; done < inCount; done += sizeof(float)) {
            const auto sample = static_cast<float>((inPosition + done) / std::int64_t{sizeof(float)});
            std::memcpy(static_cast<char*>(outBytes) + done, &sample, sizeof sample);
        }
        return true;
    }

    void WaitUntilAsked() { mIsAsked.PassThrough(-1); }
    void Answer() { mAnswers.Open(); }

private:
    const std::int64_t mFrom;
    vidavad::threads::Gate mIsAsked{false}, mAnswers{false};
};

}  // namespace test
