/// An editing session: opens a recording, edits it, and writes the result, with a picture of what has become of what.
///
///     edit FOLDER [file.wav]
#include "Edits.h"
#include "Media.h"
#include "Picture.h"
#include "Tune.h"
#include "vtbackend/AsyncOperations/AsyncQueueManager.h"
#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"
#include "vtbackend/MixingEngine/components/AudioFadeComponent.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"
#include "vtbackend/start/Initializer.h"

#include <iomanip>
#include <iostream>
#include <stdexcept>

using namespace vtb;

namespace {

constexpr int kNameWidth = 16;  // of the first column

/// The engine's life in an application. Documents are gone before it ends.
class Engine {
public:
    // Temporary folders are set up last, but before any document exists, because temporary audio
    // goes there.
    Engine() {
        const std::string folder = std::filesystem::temp_directory_path().string();
        mServices.Initialize();
        AsyncQueueManager::Initialize(AsyncQueueManager::GetRecommendedMaxThreadCount());
        XmpMetadata::XmpSystemInitialize();
        FerroHost::Instance().Initialize(nullptr, {}, {});
        afs::AudioFileSystem::SetupTempDirs(vidavad::filesupport::FromNativePath(folder), {}, {}, {}, false);
    }
    ~Engine() {
        mServices.Terminate();
        FerroHost::Instance().Terminate();  // until then, scans in the background read through the plug-ins
        XmpMetadata::XmpSystemTerminate();
    }
    // A copy would shut the engine down a second time when it is destroyed.
    Engine(const Engine&) = delete;
    Engine& operator=(const Engine&) = delete;

private:
    Initializer mServices;
};

/// As over a telephone: nothing below 400 Hz and above 3 kHz.
void SetUpEqualizer(AudioFilterComponentRack& ioRack) {
    using EQ = lumaudiofilters::ParametricEQ;
    // The effect has to be in the slot first, because the lambda below asks it for its parameters.
    ioRack.SetSlotEffect(0, lumaudiofilters::kParametricEQID, true, nullptr);
    // Takes a value in the parameter's own unit, such as 400 Hz, and has the effect's parameter
    // info turn it into the normalized one that SetParam is given.
    const auto set = [&](std::uint32_t inBand, EQ::BandParameter inParameter, float inValue) {
        const std::uint32_t index = EQ::GetIndex(inBand, inParameter);
        ioRack.GetSlotVtComp(0)->SetParam(
            index, ioRack.GetSlotEffect(0)->GetParameterInfo(index)->GetNormalizedValue(inValue));
    };
    set(0, EQ::kType, EQ::kHighPass);
    set(0, EQ::kFrequency, 400);
    set(4, EQ::kType, EQ::kLowPass);
    set(4, EQ::kFrequency, 3000);
}

/// One edit behind the other, with notes for the picture.
class Session {
public:
    // The length is taken once, before any edit, since Find measures everything against it.
    explicit Session(const Document& inDocument) : mDocument(inDocument), mLength(inDocument->GetDuration()) {}

    void Run();
    const std::vector<Mark>& GetMarks() const { return mMarks; }

private:
    // The same stretch of audio twice, in samples: where it lay before all edits, and where it
    // lies at the moment of the call to Find.
    struct Place {
        Range original, now;
    };
    /// A part of the original, which is 1 long. All edits lie before it, so it has moved by as much as the document has
    /// grown.
    Place Find(double inStart, double inEnd) const {
        const auto length = static_cast<double>(mLength);
        const Range original(static_cast<std::int64_t>(inStart * length), static_cast<std::int64_t>(inEnd * length));
        // With a recording of 100 s and 8 s cut out, this is -8 s, so what lay at 22 s is now
        // found at 14 s. The result is out of date as soon as an edit changes the length.
        const std::int64_t moved = mDocument->GetDuration() - mLength;
        return {original, {original.start + moved, original.end + moved}};
    }
    std::string GetTime(std::int64_t inSample) const { return FormatTime(inSample, mDocument->GetSampleRate()); }
    // Keeps the edit for the picture and prints it as a line. The width holds for the next output
    // only, so each line sets it again, while the alignment to the left stays.
    void Note(const char* inName, const char* inColour, Range inOriginal, Range inNow) {
        mMarks.push_back({inName, inColour, inOriginal, inNow});
        std::cout << std::left << std::setw(kNameWidth) << inName << GetTime(inOriginal.start) << " to "
                  << GetTime(inOriginal.end) << ", now " << GetTime(inNow.start) << " to " << GetTime(inNow.end)
                  << "\n";
    }

    // Only the handle is constant. The edits change the document behind it, which is the one that
    // Edit saves afterwards.
    const Document mDocument;
    const std::int64_t mLength;
    std::vector<Mark> mMarks;
};

// The edits must run from the front to the back, or Find would shift places by edits that lie
// behind them. For a recording of 100 s, the cut takes 8 s, the paste adds 10 s and the silence 4
// s, so the equalized part moves from 66 s to 72 s and the fade from 88 s to 94 s.
void Session::Run() {
    const Place cut = Find(0.07, 0.15);
    Cut(mDocument, cut.now);
    // Nothing is left of the part, so it is drawn as running into a single point, the seam.
    Note("Cut", "#dc2626", cut.original, {cut.now.start, cut.now.start});

    // Both places may be looked up together, because copying doesn't change the length. The target
    // is an empty range, so the paste replaces nothing.
    const Place copied = Find(0.22, 0.32), target = Find(0.42, 0.42);
    const AudioSelection clipboard = Copy(mDocument, copied.now);
    Paste(mDocument, target.now, clipboard);
    Note("Copy", "#2563eb", copied.original, {target.now.start, target.now.start + GetSelectionLength(clipboard)});

    const Place gap = Find(0.55, 0.55);
    // A 25th of the original length, 4 s of 100 s.
    const Range silence(gap.now.start, gap.now.start + mLength / 25);
    InsertSilence(mDocument, silence);
    Note("Silence", "#475569", gap.original, silence);

    // What is in the rack or set as a fade is only heard while the document plays, until it is processed.
    const Place call = Find(0.66, 0.78);
    const auto rack = mDocument->GetAudioFilterComponentRack();
    SetUpEqualizer(*rack);
    Paste(mDocument, call.now, Process(mDocument, call.now, *rack->GetAudioComponentGroup()));
    // The filter is now part of the samples. Left in the rack, it would be applied to them once
    // more during playback.
    rack->ClearRack();
    Note("Equalizer", "#059669", call.original, call.now);

    // It reaches to 1.0, so its end is the end of the document as it is now.
    const Place end = Find(0.88, 1.0);
    FadeParameters fade;
    fade.start = end.now.start;
    fade.end = end.now.end;
    mDocument->SetFadeParams(fade);
    Paste(mDocument, end.now, Process(mDocument, end.now, *mDocument->GetAudioFadeComponent()));
    // As with the rack: the fade has been written into the samples and must not act on them twice.
    mDocument->ClearFadeParams();
    Note("Fade out", "#d97706", end.original, end.now);

    // To undo an edit, keep the audio as it was: a copy shares it.
    const std::int64_t length = mDocument->GetDuration();
    const AudioSelection before = Copy(mDocument, {0, length});
    Cut(mDocument, {length / 2, length});
    std::cout << std::setw(kNameWidth) << "Cut by mistake" << GetTime(mDocument->GetDuration()) << " left\n";
    // The range is what the cut has left, not the old length. All of it gives way to the kept
    // audio, which brings back the full duration. No mark is noted, since nothing of this remains
    // to be drawn.
    mDocument->ReplaceAudio(0, mDocument->GetDuration(), before);
    std::cout << std::setw(kNameWidth) << "Undone" << GetTime(mDocument->GetDuration()) << " again\n";
}

void Edit(const std::filesystem::path& inRecording, const std::filesystem::path& inFolder) {
    std::cout << std::left << std::setw(kNameWidth) << "Open" << std::flush;
    const Recording recording = OpenWave(inRecording);
    const Document document = recording.document;
    std::cout << std::setw(kNameWidth) << "Opened" << inRecording.string() << ", "
              << FormatTime(document->GetDuration(), document->GetSampleRate()) << "\n";

    // The session changes the document in place, so the picture needs a copy from before the first
    // edit.
    const Document original = AudioSourceSequence::CreateByCopy(document, u"Original", false, false);
    Session session(document);
    session.Run();

    const std::filesystem::path audio = inFolder / "edited.wav", picture = inFolder / "edited.svg";
    std::cout << std::setw(kNameWidth) << "Save" << std::flush;
    // The recording holds the same document that the session has edited, so this saves the result.
    SaveWave(recording, audio);
    DrawBeforeAndAfter(original, document, session.GetMarks(), picture);
    std::cout << "\nListen to " << audio.string() << "\nLook at   " << picture.string() << "\n";
}

}  // namespace

int main(int inCount, char** inArguments) {
    if (inCount < 2 || inCount > 3) {
        std::cerr << "edit FOLDER [file.wav]\n";
        return 2;
    }
    try {
        // It stands inside the try block, outside Edit and WriteTune, so their documents are gone
        // before the engine ends, also when an exception leaves them.
        const Engine engine;
        const std::filesystem::path folder = inArguments[1];
        std::filesystem::create_directories(folder);
        if (inCount == 2) {
            std::cout << std::left << std::setw(kNameWidth) << "Write a tune" << std::flush;
            WriteTune(folder / "tune.wav");
        }
        // Without a file of the user's, the tune just written is edited.
        Edit(inCount == 2 ? folder / "tune.wav" : std::filesystem::path(inArguments[2]), folder);
    } catch (const std::exception& error) {
        std::cerr << error.what() << "\n";
        return 1;
    }
}
