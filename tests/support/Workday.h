/// A day's work with the whole engine, as an application does it: takes are recorded, edited, processed, saved and
/// measured, a session is changed, mixed down and frozen, scripts run, and now and then the disk is full. Whatever
/// comes out is compared with plain arrays.
///
/// What the last note tells of comes back after the process was killed.
#pragma once

#include "support/RandomSession.h"
#include "support/Studio.h"
#include "support/Takes.h"
#include "vtbackend/queues/AsyncOperation.h"

#include <filesystem>
#include <memory>
#include <random>
#include <vector>

namespace test {

class Workday : private Studio {
public:
    Workday(const std::filesystem::path& inFolder, unsigned inSeed);
    ~Workday();

    /// An hour has some of everything.
    void WorkAnHour();
    /// What is open now can't be lost any more.
    void Note() { mNotebook.Write({mTakes.begin(), mTakes.end()}); }
    void CheckTakes();
    std::size_t GetTakeCount() const { return mTakes.size(); }

private:
    /// Room on the disk. Without it operations may fail, and then change nothing.
    enum class Disk { kHasRoom, kMayBeFull };

    int Pick(int inBelow) { return static_cast<int>(mRandom() % static_cast<unsigned>(inBelow)); }
    OpenTake& PickTake() { return mTakes[static_cast<std::size_t>(Pick(static_cast<int>(mTakes.size())))]; }
    vtb::AsyncOperation::AsyncOperationStatus Run(const vtb::AsyncOperation::Ptr& inOperation) const;
    bool Succeeds(const vtb::AsyncOperation::Ptr& inOperation, Disk inDisk) const;

    void Record();
    void Edit(OpenTake& ioTake);
    void ApplyEffect(OpenTake& ioTake, Disk inDisk);
    void Save(const OpenTake& inTake, Disk inDisk);
    void OpenSaved(OpenTake& outTake) const;
    void Measure(const OpenTake& inTake) const;
    void ChangeSession();
    void Freeze();
    void CheckMixdown() const;
    void RunScript() const;
    void FillDisk();

    std::mt19937 mRandom;
    const TestFilter::Installation mEffect{70};  // samples late
    Scissors mScissors{mRandom};
    std::vector<OpenTake> mTakes;
    const std::u16string mFile = (mFolder / "files" / "take.wav").u16string();
    Channels mSaved;  // what the file holds
    std::unique_ptr<RandomSession> mSession;
    Notebook mNotebook{mFolder};
};

}  // namespace test
