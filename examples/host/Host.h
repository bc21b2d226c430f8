/// What applications do with the engine, to be copied with the sources beside it.
///
/// All of it belongs to the main thread. What takes time is Work, which runs beside that thread.
#pragma once

#include "vtbackend/AsyncOperations/processing/AsyncSequenceRenderOperation.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/Markers/MarkerContainer.h"
#include "vtbackend/Markers/PlayListItem.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/MixingEngine/components/FadeParameters.h"
#include "vtbackend/multitrack/AudioClipTrack.h"
#include "vtbackend/multitrack/AudioSourceSequenceClip.h"
#include "vtbackend/multitrack/MultitrackSequence.h"
#include "vtbackend/PlayerSupport/NewPlayerFactory.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <cstdint>
#include <filesystem>
#include <functional>
#include <future>
#include <memory>
#include <stdexcept>
#include <utility>
#include <vector>

namespace host {

// ---- The engine's life and its main loop

/// Starts the engine, runs the program, and stops the engine. Documents and players are gone when the program returns.
/// What is being saved then is finished, unless Ctrl+C is pressed once more, and other work is cancelled. What the
/// program throws is printed. The result is that of main.
int RunWithEngine(const std::function<void()>& inProgram);
/// For programs with arguments. Those that are called in another way only say how.
int RunWithEngine(const char* inUsage, bool inIsCalledSo, const std::function<void()>& inProgram);
/// Sleeps until the engine has something for the main thread, or a moment has passed, and looks whether it is done.
/// Throws Cancelled once for each Ctrl+C; a second one before that ends the program at once.
void RunMainLoopUntil(const std::function<bool()>& inIsDone);
/// Somebody has pressed Ctrl+C, closed the terminal, or cancelled the work.
struct Cancelled : std::runtime_error {
    using std::runtime_error::runtime_error;
};

// ---- Work

// The steps of Work, for operations without a result to put in place
using Queue = vtb::AsyncQueueManager::QueueType;
void Run(const vtb::AsyncOperation::Ptr& inOperation, Queue inQueue = Queue::General);  // throws as CheckEnd
void Start(const vtb::AsyncOperation::Ptr& inOperation, Queue inQueue, const std::function<void()>& inThen);
void CheckEnd(const vtb::AsyncOperation::Ptr& inOperation);  // prints its warnings; throws unless it has done its work

/// An operation on a thread of the engine, and what the main thread does with its result. One of the two calls has it
/// done: `host::Open(path).Wait()`.
template <class Result = void>
struct [[nodiscard]] Work {
    /// For programs without a window: turns the main loop meanwhile. Ctrl+C cancels the work. Throws Cancelled, or
    /// std::runtime_error with the reason, when there is no result.
    Result Wait() && {
        Run(operation, queue);
        return finish();
    }
    /// For applications with a loop of their own, which calls RunPending of ThreadUtils::GetUIThreadExecutor() whenever
    /// its GetWakeDescriptor() can be read. Returns at once, and calls inThen from that loop, where get() gives the
    /// result or throws as Wait does. What inThen throws is printed. The operation tells how far it is;
    /// AsyncQueueManager::Cancel ends it.
    vtb::AsyncOperation::Ptr Start(const std::function<void(std::future<Result>)>& inThen = [](auto inResult) {
        inResult.get();
    }) && {
        const auto end = std::make_shared<std::packaged_task<Result()>>([work = *this] {
            CheckEnd(work.operation);
            return work.finish();
        });
        host::Start(operation, queue, [=] {
            (*end)();
            inThen(end->get_future());
        });
        return operation;
    }

    vtb::AsyncOperation::Ptr operation;
    std::function<Result()> finish;
    Queue queue = Queue::General;  // IOBound: in the order in which it was started
};

/// A function as an operation. Fails when it throws std::runtime_error, and ends early when SetProgress says so.
struct Job : vtb::AsyncOperation {
    Job(const std::u16string& inName, std::function<void(Job&)> inBody)
        : AsyncOperation(inName, inName), body(std::move(inBody)) {}
    void Process() override;
    using AsyncOperation::SetProgress;

    const std::function<void(Job&)> body;
    vtb::AsyncOperationError outcome;  // for its warnings
};

// ---- Files

using Document = vtb::AudioSourceSequence::Ptr;

/// A document, and what a file of it holds beside the audio. Copies share it all.
struct Media {
    /// With the markers that stand in metadata and settings.
    explicit Media(
        const Document& inDocument, const vtb::XmpMetadata::Ptr& inMetadata = new vtb::XmpMetadata,
        const boost::intrusive_ptr<vtb::FerroAudioFileSettings>& inSettings = new vtb::FerroAudioFileSettings);

    Document document;
    vtb::MarkerContainer::Ptr markers;                           // they follow the edits below
    std::vector<vtb::PlayListItem::Ptr> playList;                // of these markers
    vtb::XmpMetadata::Ptr metadata;                              // titles, and when the audio was recorded
    boost::intrusive_ptr<vtb::FerroAudioFileSettings> settings;  // with what other programs have put into the file
};

/// A file of any format for which there is a plug-in. Copies the audio, so that the file may go away. Fails while this
/// program still saves the file.
Work<Media> Open(const std::filesystem::path& inPath);
/// As a WAVE file of what the media is now, in the document's sample type. One that is there is replaced once the new
/// one is whole. It gets the document's samples: for what is only heard, call ApplyEffects first.
Work<> Save(const Media& inMedia, const std::filesystem::path& inPath);

/// All of it but its audio, for which AudioSourceSequence has SerializeOut.
vidavad::proplist::PropList Describe(const Media& inMedia);
Media Recall(const Document& inDocument, const vidavad::proplist::PropList& inDescription);

/// Tells the next run what is open. It has all of that back when this one is killed, and when the program ends with
/// what it throws, or before something could be saved.
Work<> NoteWhatIsOpen(const std::vector<Media>& inOpen);
/// Before the first note. A document whose drive is away is named, and left to the next run.
std::vector<Media> GetWhatWasOpen();

// ---- Edits: nothing clicks, everything can be undone, and markers, loops and timecode stay with their sound.

/// All that edits change, as it was at one moment: a step of undo. It shares the audio, so it costs next to nothing.
struct State {
    vtb::AudioSelection audio = {};
    zodedezezuriz::AudioFormat format = {};
    double gain = 0;
    vtb::FadeParameters fade = {};
    vidavad::proplist::PropList effects = {};
    std::vector<std::pair<vtb::Marker::Ptr, vtb::Marker::Ptr>> markers = {};  // each with a copy of what it said
    std::int64_t timecode = 0;
    vtb::FerroAudioFileSettings::MetadataList chunks = {};  // what other programs say of the audio
};
State Keep(const Media& inMedia);
void Restore(const Media& inMedia, const State& inState);
/// The same audio, heard in the same way. An edit that is made twice gives new audio.
bool SoundTheSame(const State& inLeft, const State& inRight);

// These throw std::runtime_error when the document doesn't take the edit.

/// Takes a stretch out, and joins the rest.
void Cut(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd);
/// Puts audio of the same format (see Convert), with its markers, in the place of a stretch. The fades at both ends are
/// at most so long.
void Paste(const Media& inMedia, std::int64_t inStart, std::int64_t inEnd, const Media& inOther,
           std::int64_t inLongestFade);

// When somebody has changed the sound before these are done, that stays, and they throw.

/// The end of the one and the start of the other, in whatever format, are heard together for as long as the crossfade.
Work<> Append(const Media& inMedia, const Media& inOther, std::int64_t inCrossfade);
Work<> Convert(const Media& inMedia, int inSampleRate, const zodedezezuriz::AudioChannelLayout& inLayout);
Work<> Fade(const Media& inMedia, const vtb::FadeParameters& inFade);
/// Brings the loudest sample to so many decibels.
Work<> Level(const Media& inMedia, double inPeak);
/// Makes the document's gain, fade and effects part of its samples.
Work<> ApplyEffects(const Media& inMedia);
/// Puts the result of any other operation in the place of the audio that it was made for.
Work<> Apply(const Media& inMedia, const boost::intrusive_ptr<vtb::AsyncSequenceRenderOperation>& inOperation);

/// Stretches in which no channel is louder than so many decibels for at least so many samples, in their order.
using Stretches = std::vector<vidavad::value_range<std::int64_t>>;
Work<Stretches> FindPauses(const Document& inDocument, double inLoudest, std::int64_t inShortest);

// ---- Multitrack sessions

/// Below those that are there. It feeds the master.
vtb::AudioClipTrack::Ptr AddTrack(vtb::MultitrackSequence& ioSession, const vidavad::UTF16String& inName);
/// Plays the document from its beginning. The clip holds no audio of its own. Throws std::runtime_error when the
/// document has another sample rate than the session: see Convert.
vtb::AudioSourceSequenceClip::Ptr AddClip(vtb::MultitrackSequence& ioSession, const vtb::AudioClipTrack::Ptr& inTrack,
                                          const Document& inDocument, std::int64_t inStart, std::int64_t inEnd);
/// All that is heard, with the echo behind the last clip. The session can be played and edited meanwhile. Throws
/// std::runtime_error when nothing is.
Work<Media> MixDown(const vtb::MultitrackSequence& inSession);

// ---- The sound device

/// Gives the device to a player, as long as somebody holds what is returned. Its Play and Record return at once;
/// IsStopped tells of their end, also when the device was unplugged. Throws std::runtime_error when there is none.
vtb::NewPlayerFactory::PlayerPtr Connect(const vtb::NewPlayerFactory::PlayerPtr& inPlayer);
// Both return when it has come to its end.
void Play(const Document& inDocument);
void Play(const vtb::MultitrackSequence::Ptr& inSession);

}  // namespace host
