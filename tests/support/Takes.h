/// Documents with plain arrays beside them, which get the same edits and must hold the same audio.
///
///     test::Scissors scissors(random);
///     scissors.Edit(take);
///     EXPECT_TRUE(test::ReadAll(*take.document) == take.audio);
#pragma once

#include "support/Documents.h"

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <random>
#include <vector>

namespace test {

/// What is recorded into a take. Edits move the place of the next sample as they move the others.
struct Recording {
    struct Input {
        std::int64_t start = 0;  ///< the device's time at its first sample
        std::int64_t count = 0;  ///< of samples that have come
        bool hasEnded = false;
    };
    std::shared_ptr<Input> input;
    std::vector<std::int64_t> next = {};  ///< where the next sample goes, by channel
    std::int64_t count = 0;               ///< of those that lie in the arrays
};

struct Take {
    vtb::AudioSourceSequence::Ptr document;
    Channels audio;
    std::optional<Recording> recording = {};  ///< that is under way

    std::int64_t GetLength() const { return std::ssize(audio[0]); }
    /// In the arrays only. Channels that get nothing keep what they have, and silence makes them as long as the others.
    void Replace(std::int64_t inStart, std::int64_t inEnd, const Channels& inAudio);
    /// Puts what has come since into the arrays, over what is there.
    void Record();

private:
    void Pad();
};

/// A take whose last edits and conversions can be undone, and done again. While somebody records into it, what was done
/// before stays, and so does what has come since an edit.
struct OpenTake : Take {
    void KeepStep();  // before an edit
    void Undo() { Exchange(steps, undone); }
    void Redo() { Exchange(undone, steps); }

    struct Step {
        zodedezezuriz::AudioFormat format;
        vtb::AudioSelection selection;
        Channels audio;
        std::optional<Recording> recording;
    };
    std::vector<Step> steps = {}, undone = {};

private:
    Step MakeStep() const;
    void Exchange(std::vector<Step>& ioFrom, std::vector<Step>& ioTo);  // nothing, when there is none
};

/// Whether some of its audio is still read from the file that it was opened from.
bool ReadsInPlace(const vtb::AudioSourceSequence& inDocument, const std::filesystem::path& inPath);

/// Silence stands for what is missing.
Channels Cut(const Channels& inAudio, std::int64_t inStart, std::int64_t inCount);

/// Plain files of the arrays: how many channels, and one behind the other.
void WriteArrays(const std::filesystem::path& inPath, const Channels& inAudio);
Channels ReadArrays(const std::filesystem::path& inPath);

/// Lets the next process go on with the takes of one that was killed.
class Notebook {
public:
    explicit Notebook(const std::filesystem::path& inFolder) : mFolder(inFolder) {}

    /// When it returns, they can't be lost any more. False when the disk doesn't take all of it: the old note stays.
    bool Write(const std::vector<Take>& inTakes);
    std::vector<Take> Read();

private:
    const std::filesystem::path mFolder;
    // What the note tells of: the documents keep the audio.
    std::vector<vtb::AudioSourceSequence::Ptr> mDocuments;
    std::vector<std::filesystem::path> mArrays;
};

/// The same lengths, and no sample further away than the tolerance.
bool AreNear(const Channels& inLeft, const Channels& inRight, float inTolerance);

/// Cuts, copies, pastes and inserts silence by chance. All takes share one clipboard, and those of another sample rate
/// or with fewer channels refuse what is in it.
class Scissors {
public:
    explicit Scissors(std::mt19937& ioRandom) : mRandom(ioRandom) {}

    void Edit(Take& ioTake);
    void EmptyClipboard();

private:
    std::int64_t Pick(std::int64_t inBelow);

    std::mt19937& mRandom;
    vtb::AudioSelection mClipboard;
    Channels mCopied;
};

}  // namespace test
