// Recordings after a crash. A child process works like a host: it records, cuts and deletes, and now and then notes in
// a session which files there are. It is killed somewhere on its way; the next one goes on from what it finds.
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "support/AudioStore.h"
#include "support/ChildProcess.h"
#include "support/TempFolder.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/vidavad/FileSupport.h"
#include "vtbackend/layers/vidavad/PropList.h"
#include "vtbackend/layers/vidavad/Text.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

using namespace vtb::afs;
using vidavad::UTF16String;
using vidavad::proplist::PropList;

namespace {

/// The bytes of a take follow from its number, so that whoever finds it knows what it must hold.
std::vector<unsigned char> MakeTake(std::uint32_t inNumber, std::int64_t inFrom, std::int64_t inCount) {
    std::vector<unsigned char> bytes(static_cast<std::size_t>(inCount));
    for (auto& byte : bytes) {
        const auto position = static_cast<std::uint64_t>(inFrom++);
        // The unsigned arithmetic wraps at 64 bits, and the top byte of the sum is kept: take 0
        // begins with 0x00, 0x9E, 0x3C. A byte depends on number and position alone, so any
        // stretch can be made anew without what precedes it.
        byte = static_cast<unsigned char>((position * 0x9E3779B97F4A7C15 + inNumber * 0xC2B2AE3D27D4EB4F) >> 56);
    }
    return bytes;
}

struct Take {
    AudioFileSystem::FilePtr file;
    std::uint32_t number;  // of the bytes in it
    // Lets a cut be checked by the number of its original: one that starts at byte 333 must equal
    // MakeTake(number, 333, length).
    std::int64_t from;     // its first byte in the take that it was cut from
};

// Drives the file system as an application would and keeps the list of takes that should exist.
// Constructed on the folder of a killed process, it takes over the session which that process
// saved last, and Check compares the audio with what the numbers give.
class Host {
public:
    explicit Host(const UTF16String& inFolder) : mFolder(inFolder) {
        vtb::ThreadUtils::Initialize();
        AudioFileSystem::Initialize();
        const bool isAfterCrash = AudioFileSystem::DoesFolderHaveValidRecoveryData(mFolder);
        AudioFileSystem::SetupTempDirs(mFolder, {}, {}, mFolder, isAfterCrash);
        if (isAfterCrash) Open(GetSession());
    }
    ~Host() {
        mTakes.clear();
        AudioFileSystem::Terminate();
        vtb::ThreadUtils::Terminate();
    }

    /// What is wrong with the takes; empty when all is well.
    std::string Check() const {
        // A take that Open could not restore is not in mTakes, so the loop below would miss it.
        if (!mTrouble.empty()) return mTrouble;
        for (const Take& take : mTakes) {
            const std::int64_t length = take.file->GetLength();
            std::vector<unsigned char> bytes(static_cast<std::size_t>(length));
            if (take.file->SeekRead(0, static_cast<std::uint32_t>(length), bytes.data()) != length)
                return "take " + std::to_string(take.number) + " cannot be read";
            const auto expected = MakeTake(take.number, take.from, length);
            const auto difference = std::mismatch(bytes.begin(), bytes.end(), expected.begin()).first;
            if (difference != bytes.end())
                return "take " + std::to_string(take.number) + " differs at byte " +
                       std::to_string(difference - bytes.begin()) + " of " + std::to_string(length);
        }
        return {};
    }

    // Appends, and the bytes carry on the take's sequence: a cut with from 333 and 500 bytes goes
    // on with position 833. A count divisible by five sets the last argument of SeekWrite, which
    // brings both its values into play.
    bool Record(std::size_t inTake, std::int64_t inCount) {
        const Take& take = mTakes[inTake];
        const std::int64_t end = take.file->GetLength();
        const auto bytes = MakeTake(take.number, take.from + end, inCount);
        return take.file->SeekWrite(end, static_cast<std::uint32_t>(inCount), bytes.data(), inCount % 5 == 0) ==
               inCount;
    }

    void Add(std::uint32_t inNumber, bool inInPlace) {
        auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
        format.SetSampleType(zodedezezuriz::kAudioSampleType_UInt8);
        const UTF16String path = mFolder + u"/" + vidavad::utility::Guid::CreateUnique().AsString() + u".wav";
        const auto file = inInPlace ? AudioFileSystem::AudioFileOpenWave(path, format, false)
                                    : AudioFileSystem::AudioFileCreate(0, false);
        file->SetFormat(format);
        mTakes.push_back({file, inNumber, 0});
        Record(mTakes.size() - 1, 1000);
    }

    void Cut(std::size_t inTake) {
        const Take take = mTakes[inTake];
        // 1000 bytes give a cut of 500 from byte 333 on. Cutting that one again starts at its byte
        // 166, which is 499 in the numbered sequence.
        const std::int64_t length = take.file->GetLength(), start = length / 3;
        if (const auto file = AudioFileSystem::AudioFileCreateByCopy(take.file, start, length / 2))
            mTakes.push_back({file, take.number, take.from + start});
    }

    /// A deleted take leaves the session before its audio goes.
    void Delete(std::size_t inTake) {
        // This copy holds the file until the function returns, thus past Save. Without it the
        // erased entry could be the last reference, and the audio would go while the session on
        // disk still names it.
        const Take take = mTakes[inTake];
        mTakes.erase(mTakes.begin() + static_cast<std::ptrdiff_t>(inTake));
        Save();
    }

    /// Returns when a crash can take nothing away any more.
    void Save() {
        // The order matters: first the audio, then the recovery files, and last the session that
        // relies on both. A process killed in between leaves the former session to go on from.
        PropList session;
        for (std::size_t i = 0; i < mTakes.size(); ++i) {
            mTakes[i].file->FlushWrittenDataToDisk();
            PropList& entry = *session.NewSubList("Take_" + std::to_string(i));
            entry.SetValue("Number", mTakes[i].number);
            entry.SetValue("From", mTakes[i].from);
            mTakes[i].file->SerializeOut(*entry.NewSubList("File"));
        }
        test::FlushRecoveryFiles(mClock);
        vidavad::filesupport::SafeSave save(GetSession());
        vidavad::proplist::utils::SavePropList(save.GetTempFile(), session);
        save.Commit();
    }

    std::size_t GetCount() const { return mTakes.size(); }

private:
    vidavad::filesupport::File GetSession() const { return vidavad::filesupport::File(mFolder + u"/session.xml"); }

    void Open(const vidavad::filesupport::File& inSession) {
        PropList session;
        // A process killed before its first Save leaves no session, and then no take is expected.
        if (!inSession.Exists()) return;
        if (!vidavad::proplist::utils::LoadPropList(inSession, session)) mTrouble = "the session cannot be read";
        for (const auto& key : session.GetKeys()) {
            const PropList& entry = *session.GetSubList(key);
            Take take{AudioFileSystem::AudioFileCreateFromSerialized(*entry.GetSubList("File")), 0, 0};
            entry.GetValue("Number", take.number);
            entry.GetValue("From", take.from);
            // The length noted by Save is the yardstick: a take must come back with just that many
            // bytes, whatever was recorded afterwards. In the message, -1 stands for a file that
            // could not be made at all.
            std::int64_t length = 0;
            entry.GetSubList("File")->GetValue("Length", length);
            if (!take.file || take.file->GetLength() != length)
                mTrouble = "take " + std::to_string(take.number) +
                           " is not whole: " + std::to_string(take.file ? take.file->GetLength() : -1) + " of " +
                           std::to_string(length);
            else
                mTakes.push_back(take);
        }
    }

    const UTF16String mFolder;
    test::ManualClock mClock;
    std::vector<Take> mTakes;
    std::string mTrouble;
};

/// Ends only by being killed, or when something was lost.
void WorkUntilKilled(const UTF16String& inFolder) {
    constexpr std::size_t kTakes = 12;
    Host host(inFolder);
    // A failed assertion returns from this function and so ends the child, which the parent
    // notices in HearStep.
    ASSERT_EQ(host.Check(), "");
    std::mt19937 random(std::random_device{}());
    const auto pick = [&](std::size_t inBelow) {
        return std::uniform_int_distribution<std::size_t>(0, inBelow - 1)(random);
    };
    for (std::uint32_t step = 0;; ++step) {
        // Of ten draws, 0 adds, 1 cuts, 2 deletes, 3 saves and 4 to 9 record. With more than 12
        // takes, 2 to 9 all delete; with a single take, 2 records instead.
        const std::size_t kind = pick(10);
        if (host.GetCount() == 0 || kind == 0)
            host.Add(static_cast<std::uint32_t>(random()), pick(3) == 0);
        else if (kind == 1)
            host.Cut(pick(host.GetCount()));
        else if (host.GetCount() > 1 && (kind == 2 || host.GetCount() > kTakes))  // something must be there to be lost
            host.Delete(pick(host.GetCount()));
        else if (kind == 3)
            host.Save();
        else
            ASSERT_TRUE(host.Record(pick(host.GetCount()), static_cast<std::int64_t>(1 + pick(200000))));
        // Told once the step is done, so the parent's kill falls somewhere after it, often in the
        // midst of a later step.
        test::ChildProcess::TellStep();
    }
}

}  // namespace

TEST(Crash, TheNextProcessGoesOnWithEverythingThatWasFlushed) {
    if (test::ChildProcess::IsInside())
        return WorkUntilKilled(vidavad::filesupport::FromNativePath(test::ChildProcess::Argument()));

    // One folder serves all rounds: each child begins with what the one killed before it has left.
    test::TempFolder folder;
    for (const int steps : {1, 2, 3, 5, 8, 13, 21, 34, 55, 40, 30, 20, 10, 7, 60, 11, 25, 17, 33, 4}) {
        test::ChildProcess child(folder.Path());
        for (int i = 0; i < steps; ++i) ASSERT_TRUE(child.HearStep()) << "the process ended by itself";
        child.Kill();
    }
    Host host(folder.Path().u16string());
    EXPECT_EQ(host.Check(), "");
    // Check has no complaint about an empty session, so this makes sure that there was something
    // to lose.
    EXPECT_GT(host.GetCount(), 0u);
}
