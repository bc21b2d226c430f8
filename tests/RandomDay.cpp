/*
 * Lives through one morning: the constructor takes up what the last one left, each DoSomething
 * does one deed picked by weight, and the destructor brings the threads to an end. Choices are
 * drawn from mRandom, and the diary is told of them. The deeds at the end make trouble for the
 * others: before or while they do, they mark in mJobs and mPlayback what may fail from then on.
 */
#include "RandomDay.h"

#include "support/MediaStore.h"
#include "support/WaveFile.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"

#include <gtest/gtest.h>

namespace test {

using namespace vtb;

// A deed comes up with its weight out of the sum of all, which is 154 here: an edit 20 times in
// 154. Changing a weight or a line shifts what every seed leads to.
const RandomDay::Deed RandomDay::kDeeds[] = {
    {"edits", 20, &RandomDay::Edit},
    {"takes back", 6, &RandomDay::Undo},
    {"does again", 3, &RandomDay::Redo},
    {"gives a title and markers", 5, &RandomDay::Label},
    {"gives a file a title and markers", 3, &RandomDay::LabelFile},
    {"closes", 2, &RandomDay::Close},
    {"looks at", 5, &RandomDay::Check},
    {"notes what is open", 2, &RandomDay::Note},
    {"cancels", 2, &RandomDay::Cancel},
    {"opens", 4, &RandomDay::Open},
    {"opens in place", 4, &RandomDay::OpenInPlace},
    {"saves", 6, &RandomDay::Save},
    {"amplifies", 4, &RandomDay::Amplify},
    {"levels", 4, &RandomDay::Level},
    {"converts", 5, &RandomDay::Convert},
    {"measures", 2, &RandomDay::Measure},
    {"mixes down", 4, &RandomDay::MixDown},
    {"opens another session", 1, &RandomDay::OpenSession},
    {"changes a session", 10, &RandomDay::ChangeSession},
    {"automates a session", 1, &RandomDay::Automate},
    {"rides a volume", 2, &RandomDay::Ride},
    {"puts on a track", 2, &RandomDay::PutOnTrack},
    {"stores effects and opens them again", 2, &RandomDay::ReloadEffects},
    {"freezes a track", 3, &RandomDay::Freeze},
    {"takes a freeze back, or does it again", 2, &RandomDay::TakeFreezeBack},
    {"plays", 5, &RandomDay::Play},
    {"plays a session", 5, &RandomDay::PlaySession},
    {"records", 2, &RandomDay::Record},
    {"records over", 5, &RandomDay::RecordOver},
    {"records in a session", 4, &RandomDay::RecordInSession},
    {"stops recording", 2, &RandomDay::StopRecording},
    {"jumps", 5, &RandomDay::Jump},
    {"stops", 4, &RandomDay::Stop},
    {"uses another window", 5, &RandomDay::UseOtherWindow},
    {"closes the window that plays", 2, &RandomDay::CloseWindow},
    {"goes on with another device", 1, &RandomDay::PullPlug},
    {"fills the disk, or makes room", 2, &RandomDay::FillDisk},
    {"finds that somebody has changed a file", 2, &RandomDay::TakeFileAway},
    {"leaves a drive alone until it sleeps", 4, &RandomDay::SendDriveToSleep},
    {"gives a licence back, or finds another", 2, &RandomDay::ChangeLicence},
};

// Each morning has its own seed as long as there are fewer than 100: seed 1001 and morning 2 give
// 100102. The diary is appended to, so it keeps the mornings that ended in a crash.
RandomDay::RandomDay(const std::filesystem::path& inFolder, unsigned inSeed, int inMorning)
    : Studio(inFolder),
      mRandom(inSeed * 100 + static_cast<unsigned>(inMorning)),
      mDiary(inFolder / "diary", std::ios::app) {
    Tell("\nMorning ", inMorning);
    for (SessionPtr& session : mSessions) session = std::make_shared<Session>(mRandom());
    for (const char* const name : {"files", "temp", "recovery"}) mDrives.emplace_back(mFolder / name);
    for (Take& take : mNotebook.Read()) {
        AddTake(std::move(take));
        SCOPED_TRACE("take " + std::to_string(mTakeCount) + ", after the crash");
        ExpectSame(ReadAll(*mTakes.back()->document), mTakes.back()->audio);
    }
    // A day with nothing noted still needs one take, as the files below are saved from the first.
    const Channels noise{MakeNoise(30000, mRandom()), MakeNoise(30000, mRandom())};
    if (mTakes.empty()) AddTake({MakeDocument(noise), noise});
    for (const char* const name : {"one.wav", "two.wav"}) {
        SavedFile& file = mFiles.emplace_back(mFolder / "files" / name);
        // After a crash the files are compared, not written anew. Where Read gives no function
        // back, there is nothing to compare with.
        if (inMorning > 0) {
            FerroFileWrapper media;
            const auto isRight = Read(file, media);
            if (!isRight) continue;
            const auto document = test::Open(FerroHost::Instance(), file.path.u16string(), true).document;
            EXPECT_TRUE(isRight(ReadAll(*document))) << name << " holds no version whole";
            continue;
        }
        const OpenedMedia media{mTakes[0]->document, new FerroAudioFileSettings};
        media.settings->SetAudioFormat(media.document->GetAudioFormat());
        // What the file is about to hold is told before the write, and the outcome after it, as in
        // TakeFileAway.
        const SavedFile::Save save = file.BeginSave(noise, Labels().Describe());
        file.EndSave(save, test::Save(FerroHost::Instance(), media, file.path.u16string())->DidSaveComplete());
    }
}

/// Whatever still runs is left alone.
RandomDay::~RandomDay() {
    Tell("\nEvening\n");
    // Dropping the jobs cuts their signal connections first, so none of their handlers runs into a
    // day that is half gone. The waker has to be joined at last, since destroying a joinable
    // std::thread ends the process.
    mJobs.clear();
    mDevice.Finish();
    WakeDrive();
}

void RandomDay::DoSomething() {
    int weights = 0;
    for (const Deed& deed : kDeeds) weights += deed.weight;
    // From 0 to 153, so the walk below stops within the table. A 27 loses 20 for the first line
    // and 6 for the second; the 1 left is below 3, so the third deed is done.
    std::int64_t picked = Pick(weights);
    const Deed* deed = kDeeds;
    while (picked >= deed->weight) picked -= deed++->weight;
    mDeed = deed->name;
    Tell("\n", mDeed);
    {
        SCOPED_TRACE(mDeed);
        (this->*deed->act)();
        // Runs what other threads have queued for this one, before the sessions and the sound are
        // looked at.
        ThreadUtils::FlushUIThreadExecutor();
        for (const SessionPtr& session : mSessions)
            if (session->ThawWhatChanged()) Disturb(session);  // also what was told of later, such as by a save
        Listen();
    }
    RunDevice();
    std::erase_if(mJobs, [](const Job& inJob) { return inJob.hasEnded; });
}

// ---- What goes wrong

/// What is open can be played and edited all the same. Some disks are fuller than the engine knows, but not that for
/// recovery: then a file is saved over though the next run will miss its old audio.
void RandomDay::FillDisk() {
    if (mPlayback.recorder && IsOpen(mPlayback.take)) Stop();  // nobody knows what would come of the rest
    mIsDiskFull = !mIsDiskFull;
    // Each place tosses its own coin, so with one chance in eight neither the engine's figure nor
    // a drive is full, though the day counts as such.
    mVolume.SetFree(mIsDiskFull && Pick(2) == 0 ? 0 : AudioStore::kPlenty);
    afs::AudioFileSystem::GetAudioFileSystemFreeSpaceInK();  // measures the drives
    for (TestDrive& drive : mDrives)
        drive.SetFull(mIsDiskFull && Pick(2) == 0 && drive.GetFolder().filename() != "recovery");
    Tell(mIsDiskFull ? ": full" : ": room");
    if (!mIsDiskFull) return;
    mPlayback.metFullDisk = true;
    // Making room does not take this back: a job that met the full disk may still fail later.
    for (Job& job : mJobs) job.mayFail = true;
}

/// Another program deletes a file, or puts one in its place. Who reads the old one in place has it to the end.
void RandomDay::TakeFileAway() {
    SavedFile& file = PickFile();
    file.wasTakenAway = true;
    if (!WriteNote()) return;
    // Only jobs that write this very file are excused, and those already excused stay so.
    for (Job& job : mJobs) job.mayFail |= job.writes == &file;
    const bool isDeleted = Pick(2) == 0;
    // No channels stand for a deleted file. The noise is drawn in both cases.
    const Channels audio(isDeleted ? 0 : 2, MakeNoise(20000, mRandom()));
    Tell(isDeleted ? ": deleted" : ": replaced");
    const SavedFile::Save change = file.BeginSave(audio, isDeleted ? "" : Labels().Describe());
    if (isDeleted) {
        std::filesystem::remove(file.path);
    } else {
        // Written beside the file and then renamed over it, so the path never shows half a file
        // and whoever has the old one open keeps it.
        const std::filesystem::path next = file.path.string() + ".new";
        WriteFile(next.u16string(), MakeWaveOf(audio));
        std::filesystem::rename(next, file.path);
        std::filesystem::remove(XmpMetadata::GetXMPSidecarFilename(file.path.u16string()));  // it has the old title
    }
    file.EndSave(change, true);
}

/// Who asks it next wakes it, which takes a moment.
void RandomDay::SendDriveToSleep() {
    // Joins the last waker, since assigning to a joinable std::thread would end the process. So no
    // more than one drive sleeps at a time.
    WakeDrive();
    TestDrive& drive = *std::next(mDrives.begin(), Pick(std::ssize(mDrives)));
    Tell(" ", drive.GetFolder().filename().string());
    drive.Sleep();
    // The moment, 0 to 29 ms, is drawn here and not in the thread, as mRandom has no lock. The
    // reference to the drive holds because a list does not move its elements.
    mWaker = std::thread([&drive, moment = std::chrono::milliseconds(Pick(30))] {
        drive.WaitUntilAsked();
        std::this_thread::sleep_for(moment);
        drive.Wake();
    });
}

void RandomDay::WakeDrive() {
    if (!mWaker.joinable()) return;
    // Any drive may be the sleeping one, so all are asked. Without that the waker would go on
    // waiting, and the join with it.
    for (const TestDrive& drive : mDrives) std::filesystem::exists(drive.GetFolder());
    mWaker.join();
}

/// Without one, effects refuse to start.
void RandomDay::ChangeLicence() {
    const bool hasLicence = TestFilter::sHasLicence = !TestFilter::sHasLicence;
    Tell(hasLicence ? ": licence" : ": no licence");
    // Set when a licence is found, too: an effect that has refused stays left out until the next
    // start.
    mPlayback.metRefusal = true;
    for (Job& job : mJobs) job.mayFail |= job.usesEffects;
}

}  // namespace test
