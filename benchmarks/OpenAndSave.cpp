// A person's file on its way into the engine and back, beside the least that a program could do, and beside what people
// use today.
#include "Application.h"
#include "Harness.h"
#include "vtbackend/AsyncOperations/processing/AudioEffectsRackRenderOperation.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <fcntl.h>
#include <unistd.h>

#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <vector>

namespace {

using namespace vtb;
using benchmarks::Application;

/// To the disk, as a person's file must get there when it is saved.
void Copy(const std::filesystem::path& inSource, const std::filesystem::path& inTarget, bool inToDisk) {
    const int source = ::open(inSource.c_str(), O_RDONLY),
              target = ::open(inTarget.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
    // A megabyte at a time, so that the cost of the calls hardly counts beside that of the data.
    std::vector<char> chunk(1 << 20);
    for (ssize_t count; (count = ::read(source, chunk.data(), chunk.size())) > 0;)
        if (::write(target, chunk.data(), static_cast<std::size_t>(count)) != count)
            throw std::runtime_error("no room for a copy");
    // Without this the copy would be done as soon as the system holds the data in memory. Saving
    // is compared with a copy that has reached the disk, opening with one that need not.
    if (inToDisk) ::fsync(target);
    ::close(source);
    ::close(target);
}

// In minutes, the unit in which Application takes its length; half of it makes the half hour
// below.
constexpr std::uint32_t kHour = 60;

const benchmarks::Comparison kOpen("Files: opening an hour of 24 bits, with its overview, to copying it", 2.0, [] {
    // The lambdas share one Application, so the files they read and write stay there for as long
    // as either of them does.
    const auto application = std::make_shared<Application>(kHour, 3);
    return benchmarks::Pair{
        .subject = [=] { application->Open(); },
        .baseline = [=] { Copy(application->GetPath("in.wav"), application->GetPath("copy.wav"), false); }};
});

const benchmarks::Comparison kSave("Files: saving an hour of 24 bits to copying it to the disk", 2.0, [] {
    const auto application = std::make_shared<Application>(kHour, 3);
    // The result is dropped. The call is here so that the cost of the first request for the
    // document falls before the runs and not into the first save.
    application->GetDocument();
    return benchmarks::Pair{
        .subject =
            [=] {
                Application::Save(application->GetDocument(), zodedezezuriz::kAudioSampleType_Int24,
                                  application->GetPath("out.wav"));
            },
        .baseline = [=] { Copy(application->GetPath("in.wav"), application->GetPath("copy.wav"), true); }};
});

// Turns the first and the last of the five bands into a high-pass at 400 and a low-pass at 3000,
// the same corners that the sox command asks for. The slot must hold the effect before its
// parameters can be reached.
void SetUpEqualizer(AudioFilterComponentRack& ioRack) {
    using EQ = lumaudiofilters::ParametricEQ;
    ioRack.SetSlotEffect(0, lumaudiofilters::kParametricEQID, true, nullptr);
    // Takes values in the parameter's own units, such as 400 for a frequency. SetParam wants them
    // normalized, and the effect's parameter info does the conversion.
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

// Renders all channels over the whole length through the rack, then puts the result in the place
// of the original audio. Without that last step the document would be saved as it was opened.
void Equalize(const AudioSourceSequence::Ptr& inDocument) {
    SetUpEqualizer(*inDocument->GetAudioFilterComponentRack());
    const AudioSourceChannelGroup channels(inDocument->ChannelBegin(), inDocument->ChannelEnd());
    const boost::intrusive_ptr<AudioEffectsRackRenderOperation> apply(
        new AudioEffectsRackRenderOperation(u"", u"", inDocument, channels, 0, inDocument->GetDuration()));
    Application::Run(*apply);
    AudioSelection audio;
    // The operation has to have run before it can hand out its audio.
    apply->GetAudioData(audio);
    inDocument->ReplaceAudio(0, inDocument->GetDuration(), audio);
}

/// The row is there where the other program is installed.
const bool kSox = [] {
    if (std::system("command -v sox >/dev/null") != 0) return false;
    // Static, so that it stays after the lambda has returned; where the shell does not find sox,
    // it is never made.
    static const benchmarks::Comparison comparison(
        "Files: half an hour opened, equalized and saved with 16 bits to sox", 0.6, [] {
            const auto application = std::make_shared<Application>(kHour / 2, 2);
            const std::string command = "sox " + application->GetPath("in.wav").string() + " " +
                                        application->GetPath("sox.wav").string() + " highpass 400 lowpass 3000";
            return benchmarks::Pair{.subject =
                                        [=] {
                                            // Opened anew in every run, because Equalize changes
                                            // the document and a second run would filter audio
                                            // that is already filtered.
                                            const auto document = application->Open();
                                            Equalize(document);
                                            Application::Save(document, zodedezezuriz::kAudioSampleType_Int16,
                                                              application->GetPath("out.wav"));
                                        },
                                    .baseline =
                                        [=] {
                                            // A status other than 0 stops the benchmark, so that a
                                            // failed command is not timed as a fast one.
                                            if (std::system(command.c_str()) != 0)
                                                throw std::runtime_error("sox has failed");
                                        }};
        });
    return true;
}();

}  // namespace
