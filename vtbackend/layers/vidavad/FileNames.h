/// Names that disks take, and files that lost theirs.
#pragma once

#include "vtbackend/layers/vidavad/FileSupport.h"

#include <sys/types.h>
#include <atomic>
#include <climits>
#include <cstddef>
#include <functional>

namespace vidavad::filesupport {

/// The same for all ways that lead to a file, over links or from another folder. As the system takes it.
UTF8String GetRealPath(const File& inFile);

/// The name made of the three. Where it is longer than disks take, the title or the extension, whichever is longer,
/// gives way, one character after the other.
UTF16String MakeFileName(UTF16String inTitle, const UTF16String& inSuffix, UTF16String inExtension,
                         std::size_t inMostBytes = NAME_MAX);

File MadeWhenMissing(File inFile);

/// Of what a stream says of its file: false when that was deleted or replaced.
bool HasName(const File& inOpenFile);

/// Puts a new file in the place of the target: whole, or not at all when inWrite throws.
void ReplaceFile(const File& inTarget, const std::function<void(const File&)>& inWrite);

/// Puts a private file in the place of a target that is not, as File::Replace does, unless somebody has the target
/// open. It asks when there is nothing left to wait for: whoever began to read the old file meanwhile keeps it.
void ReplaceUnlessOpen(const File& inPrivateFile, const File& inTarget);

/// Whether a piece of work may put files in the place of others, or change them. Who gives up on it withdraws that, and
/// can tell everybody that it won't happen any more. But not once it has begun: from then on only the drive knows, and
/// what belongs to the file follows it.
class ReplacePermit {
public:
    bool Withdraw();  // false: too late
    bool IsWithdrawn() const { return mState == kWithdrawn; }

    /// The calling thread does the work.
    class Scope {
    public:
        explicit Scope(ReplacePermit& ioPermit);
        ~Scope();
        Scope(const Scope&) = delete;
        Scope& operator=(const Scope&) = delete;

    private:
        ReplacePermit* const mOuter;
    };
    /// Called by it in front of the step that counts. False when it may not; without a permit it may.
    static bool Use();
    static bool IsWithdrawnHere();

private:
    enum State { kGiven, kUsed, kWithdrawn };
    std::atomic<State> mState{kGiven};
};

/// Deletes what killed saves of this target left beside it, as each new one does. In place of the target it takes a
/// temporary file of its.
void DeleteLeftoversOfSaves(const File& inTarget);

/// What becomes of a new file in a folder.
struct NewFile {
    int error = 0;    ///< 0: the folder takes it, and a byte in it
    uid_t owner = 0;  ///< some drives give all files to one user, whoever writes them
};
/// Tries it with a file of which nothing stays, also when the process is killed meanwhile.
NewFile TryNewFile(const Dir& inFolder);

/// Deletes a link, and leaves alone what it leads to. To be called before a file is saved under a name that nobody
/// chose, such as one beside a song: a link there came with the song, and could lead to any of the user's files.
void DeleteLink(const File& inPath);

}  // namespace vidavad::filesupport
