#pragma once

#include "vtbackend/AudioSourceSequence/AudioSource.h"
#include "vtbackend/AudioSourceSequence/ChannelSelection.h"
#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <map>
#include <vector>

namespace vtb {

class AudioSourceSequence;

/// One recording into a document, from its first sample to its last.
///
/// The thread for recording writes the file. What has come to it goes into the document here, on the main thread: as
/// much as there is, whenever somebody asks. The take finds its place by the audio that it has put in before, so edits
/// may move that, take it apart or take it out meanwhile.
class Take {
public:
    using DocumentPtr = boost::intrusive_ptr<AudioSourceSequence>;
    using FilePtr = boost::intrusive_ptr<PlayerAudioFileInterface>;

    /// A file may be null: then nothing comes into the document.
    Take(DocumentPtr inDocument, FilePtr inFile);
    ~Take();
    Take(const Take&) = delete;
    Take& operator=(const Take&) = delete;

    const FilePtr& GetFile() const { return mFile; }
    /// The position counts for the first sample, and the channels, by their place in file and document, for all.
    void Grow(std::int64_t inPosition, const std::vector<bool>& inChannels);
    /// The document is made longer ahead of the audio.
    void ReserveRoom(std::int64_t inEnd);
    /// Gives back what is left of that room.
    void End();

    bool IsEmpty() const { return mSources.empty(); }
    // As they were when the audio came in, or, after the end, as they are.
    std::int64_t GetStart() const { return mStart; }
    std::int64_t GetEnd() const { return mEnd; }
    const AudioSelection& GetDocumentBefore() const { return mDocumentBefore; }

private:
    void Begin(std::int64_t inPosition, const std::vector<bool>& inChannels);

    const DocumentPtr mDocument;
    const FilePtr mFile;
    AudioSelection mDocumentBefore;
    std::map<std::uint64_t, AudioSource::Ptr> mSources;  ///< by channel; the blocks over them are the take's
    AudioSource::Ptr mRoom;                              ///< the silence ahead of it
    std::int64_t mStart = 0, mEnd = 0;
    PlayerAudioFileInterface::WrittenAudio mWritten;  ///< on its way into the document
};

}  // namespace vtb
