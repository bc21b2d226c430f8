// A person's file on its way into the engine and back, beside the least that a program could do, and beside what people
// use today.
#include "AudioStore.h"
#include "Harness.h"
#include "vtbackend/AsyncOperations/files/ConformOperation.h"
#include "vtbackend/AsyncOperations/files/ExportAudioOperation.h"
#include "vtbackend/AsyncOperations/processing/AudioEffectsRackRenderOperation.h"
#include "vtbackend/AudioSourceSequence/AudioSourceSequence.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/FerroHost/FerroAudioFileSettings.h"
#include "vtbackend/FerroHost/FerroAudioWriter.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/lumaudiofilters/AudioFilters.h"
#include "vtbackend/layers/lumaudiofilters/ParametricEQ.h"
#include "vtbackend/layers/wave/WaveWriter.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/MixingEngine/effects/AudioFilterComponentRack.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <memory>
#include <stdexcept>
#include <vector>

namespace {

using namespace vtb;
using vidavad::filesupport::File;

constexpr std::uint32_t kRate = 44100, kChannels = 2;

/// The application, and a file of noise.
class Application {
public:
    Application(std::uint32_t inMinutes, std::uint32_t inBytesPerSample) {
        ThreadUtils::Initialize();
        mStore = std::make_unique<benchmarks::AudioStore>();
        FerroHost::Instance().Initialize(nullptr, {}, {});
        Write(std::int64_t{60} * kRate * inMinutes, inBytesPerSample);
    }
    ~Application() {
        mDocument.reset();
        mStore.reset();
        ThreadUtils::Terminate();
    }
    Application(const Application&) = delete;
    Application& operator=(const Application&) = delete;

    std::filesystem::path GetPath(const char* inName) const { return mStore->folder / inName; }

    AudioSourceSequence::Ptr Open() const {
        FerroFileWrapper file;
        if (!FerroHost::Instance().OpenFile(GetPath("in.wav").u16string(), GetFormat(), file))
            throw std::runtime_error("the WAVE plug-in cannot open the file");
        const boost::intrusive_ptr<ConformOperation> open(new ConformOperation(u"", u"", file.GetMediaReader()));
        Run(*open);
        AudioSelection audio;
        open->GetAudioData(audio);
        return AudioSourceSequence::Create(u"", audio, file.GetMediaReader()->GetFormat().GetSampleType());
    }

    static void Save(const AudioSourceSequence::Ptr& inDocument, zodedezezuriz::AudioSampleType inType,
                     const std::filesystem::path& inPath) {
        FerroFileWrapper file;
        FerroHost::Instance().NewFile(GetFormat(), file);
        const boost::intrusive_ptr<FerroAudioFileSettings> settings(new FerroAudioFileSettings);
        zodedezezuriz::AudioFormat format = inDocument->GetAudioFormat();
        format.SetSampleType(inType);
        settings->SetAudioFormat(format);
        const File target(inPath.u16string());
        const boost::intrusive_ptr<ExportAudioOperation> save(
            new ExportAudioOperation(u"", u"", inDocument, {}, {}, target, target, file.GetAudioWriter(), settings,
                                     nullptr, 0, 0, false, ExportConstants::kExportType_Copy, false, 0, 0, false));
        Run(*save);
    }

    const AudioSourceSequence::Ptr& GetDocument() {
        if (!mDocument) mDocument = Open();
        return mDocument;
    }

    static void Run(AsyncOperation& ioOperation) {
        ioOperation.ProcessStart(true);
        if (ioOperation.GetOperationStatus() != AsyncOperation::Completed)
            throw std::runtime_error(vidavad::utility::UTF16to8(ioOperation.GetOperationError().GetErrorText()));
    }

private:
    static vidavad::utility::Guid GetFormat() { return FerroHost::GetNativeHandlerID(FerroHost::kNativePlugin_Wave); }

    void Write(std::int64_t inFrames, std::uint32_t inBytesPerSample) const {
        wave::WaveWriteSettings settings;
        settings.sampleRate = kRate;
        settings.channels = kChannels;
        settings.bytesPerSample = inBytesPerSample;
        settings.bitsPerSample = 8 * inBytesPerSample;
        wave::WaveWriteError error;
        const auto writer = wave::WaveWriter::Create(GetPath("in.wav").u16string(), settings, error);
        const std::int64_t frameSize = kChannels * inBytesPerSample;
        std::vector<std::uint8_t> second(static_cast<std::size_t>(kRate * frameSize));
        for (std::size_t i = 0; i < second.size(); ++i) second[i] = static_cast<std::uint8_t>(i * 7919 >> 5);
        for (std::int64_t frame = 0; frame < inFrames; frame += kRate)
            writer->WriteDataBytes(frame * frameSize, static_cast<std::uint32_t>(second.size()), second.data(), error);
        if (!writer->Finish(error)) throw std::runtime_error("no room for the file");
    }

    std::unique_ptr<benchmarks::AudioStore> mStore;
    AudioSourceSequence::Ptr mDocument;
};

/// To the disk, as a person's file must get there when it is saved.
void Copy(const std::filesystem::path& inSource, const std::filesystem::path& inTarget, bool inToDisk) {
    const int source = ::open(inSource.c_str(), O_RDONLY),
              target = ::open(inTarget.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0644);
    std::vector<char> chunk(1 << 20);
    for (ssize_t count; (count = ::read(source, chunk.data(), chunk.size())) > 0;)
        if (::write(target, chunk.data(), static_cast<std::size_t>(count)) != count)
            throw std::runtime_error("no room for a copy");
    if (inToDisk) ::fsync(target);
    ::close(source);
    ::close(target);
}

constexpr std::uint32_t kHour = 60;

const benchmarks::Comparison kOpen("Files: opening an hour of 24 bits, with its overview, to copying it", 2.0, [] {
    const auto application = std::make_shared<Application>(kHour, 3);
    return benchmarks::Pair{
        .subject = [=] { application->Open(); },
        .baseline = [=] { Copy(application->GetPath("in.wav"), application->GetPath("copy.wav"), false); }};
});

const benchmarks::Comparison kSave("Files: saving an hour of 24 bits to copying it to the disk", 2.0, [] {
    const auto application = std::make_shared<Application>(kHour, 3);
    application->GetDocument();
    return benchmarks::Pair{
        .subject =
            [=] {
                Application::Save(application->GetDocument(), zodedezezuriz::kAudioSampleType_Int24,
                                  application->GetPath("out.wav"));
            },
        .baseline = [=] { Copy(application->GetPath("in.wav"), application->GetPath("copy.wav"), true); }};
});

void SetUpEqualizer(AudioFilterComponentRack& ioRack) {
    using EQ = lumaudiofilters::ParametricEQ;
    ioRack.SetSlotEffect(0, lumaudiofilters::kParametricEQID, true, nullptr);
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

void Equalize(const AudioSourceSequence::Ptr& inDocument) {
    SetUpEqualizer(*inDocument->GetAudioFilterComponentRack());
    const AudioSourceChannelGroup channels(inDocument->ChannelBegin(), inDocument->ChannelEnd());
    const boost::intrusive_ptr<AudioEffectsRackRenderOperation> apply(
        new AudioEffectsRackRenderOperation(u"", u"", inDocument, channels, 0, inDocument->GetDuration()));
    Application::Run(*apply);
    AudioSelection audio;
    apply->GetAudioData(audio);
    inDocument->ReplaceAudio(0, inDocument->GetDuration(), audio);
}

/// The row is there where the other program is installed.
const bool kSox = [] {
    if (std::system("command -v sox >/dev/null") != 0) return false;
    static const benchmarks::Comparison comparison(
        "Files: half an hour opened, equalized and saved with 16 bits to sox", 0.6, [] {
            const auto application = std::make_shared<Application>(kHour / 2, 2);
            const std::string command = "sox " + application->GetPath("in.wav").string() + " " +
                                        application->GetPath("sox.wav").string() + " highpass 400 lowpass 3000";
            return benchmarks::Pair{.subject =
                                        [=] {
                                            const auto document = application->Open();
                                            Equalize(document);
                                            Application::Save(document, zodedezezuriz::kAudioSampleType_Int16,
                                                              application->GetPath("out.wav"));
                                        },
                                    .baseline =
                                        [=] {
                                            if (std::system(command.c_str()) != 0)
                                                throw std::runtime_error("sox has failed");
                                        }};
        });
    return true;
}();

}  // namespace
