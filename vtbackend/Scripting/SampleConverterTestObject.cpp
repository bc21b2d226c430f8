#include "vtbackend/Scripting/SampleConverterTestObject.h"

#include "vtbackend/AudioFileSubSystem/InterleaveUtils.h"
#include "vtbackend/FerroHost/FerroFileWrapper.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/FerroHost/MediaReader.h"
#include "vtbackend/layers/dsp/Samples.h"
#include "vtbackend/layers/lumscripting/ScriptClass.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/LibraryFiles.h"

#include <algorithm>
#include <chrono>
#include <csignal>
#include <cstdint>
#include <limits>
#include <vector>

namespace vts::dom {

namespace {

const lumscripting::factory::ScriptObjectDefinitionRegistrar kRegistrar(
    new lumscripting::factory::ScriptObjectDefinitionInitiator<SampleConverterTestObject>);

// The reference file's frames: a left and a right float.
constexpr std::int32_t kFileChannels = 2;
constexpr std::int64_t kFileFrameBytes = kFileChannels * sizeof(float);
constexpr std::int64_t kChunkFrames = 1024;

struct Packed24Bit {
    std::uint8_t bytes[3];
};

void Convert(float inValue, std::uint8_t& outSample) {
    outSample = inValue >= 1.0f    ? 255
                : inValue <= -1.0f ? 0
                                   : static_cast<std::uint8_t>(128 - static_cast<int>(-128.0f * inValue));
}

void Convert(float inValue, std::int16_t& outSample) {
    outSample = inValue >= 1.0f ? 32767 : inValue <= -1.0f ? -32768 : static_cast<std::int16_t>(32768.0f * inValue);
}

void Convert(float inValue, Packed24Bit& outSample) {
    dsp::Type_24Bit::ConvertFromNormalizedFloat(inValue, outSample.bytes);
}

void Convert(float inValue, float& outSample) {
    outSample = inValue;
}

/// A check that may fail in the field: it is reported and goes on, and can be silenced while the program runs.
struct Assertion {
    const char* condition;
    int line;
    bool isQuiet = false;

    void Check(bool inHolds) {
        if (inHolds || isQuiet) return;
        if (vidavad::debug::BreakAfterAssertDialog(isQuiet, condition, "", __FILE__, line, "InitBufferData") &&
            vidavad::debug::IsDebuggerAttached())
            std::raise(SIGTRAP);
    }
};

template <class Sample>
struct InterleavedTestBuffer {
    InterleavedTestBuffer(int inFrames, int inChannels)
        : channels(inChannels), samples(static_cast<std::size_t>(inFrames) * inChannels) {}

    const int channels;
    std::vector<Sample> samples;
};

/// Left and right in turns, for any count of channels.
template <class Sample>
void ConvertFrames(const float* inFrames, std::int64_t inCount, int inChannels, Sample* outSamples) {
    for (std::int64_t frame = 0; frame < inCount; ++frame, inFrames += kFileChannels) {
        for (int channel = 0; channel < inChannels; ++channel)
            Convert(inFrames[channel % kFileChannels], *outSamples++);
    }
}

/// The reference file's audio from its beginning, as far as it or the buffer goes; the frames written.
template <class Sample>
std::int64_t ReadReferenceFile(std::int64_t inStart, std::int64_t inCount, InterleavedTestBuffer<Sample>& ioBuffer) {
    static Assertion sOpens{"false && \"Could not open file\"", __LINE__};
    static Assertion sHasReader{"false && \"Could not get MediaReader\"", __LINE__};
    static Assertion sChannels{"audioFormat.GetChannelCount() == 2", __LINE__};
    static Assertion sRate{"audioFormat.GetSampleRate() == 44100", __LINE__};
    static Assertion sType{"audioFormat.GetSampleType() == lummediatypes::kAudioSampleType_Float32", __LINE__};
    static Assertion sReads{"false && \"Error reading test file samples\"", __LINE__};

    using namespace vidavad::filesupport;
    const File file(commondirs::BesideProgramOrLibrary(u"Support Files"), u"BaseFile.wav");
    vtb::FerroHost& host = vtb::FerroHost::Instance();
    vtb::FerroFileWrapper wrapper;
    const bool isOpen =
        host.OpenFile(file.FullPath(), host.GetNativeHandlerID(vtb::FerroHost::kNativePlugin_Wave), wrapper);
    sOpens.Check(isOpen);
    const auto reader = isOpen ? wrapper.GetMediaReader() : nullptr;
    if (isOpen) sHasReader.Check(reader != nullptr);
    if (!reader) return 0;

    const auto format = reader->GetFormat();
    sChannels.Check(format.GetChannelCount() == kFileChannels);
    sRate.Check(format.GetSampleRate() == 44100);
    sType.Check(format.GetSampleType() == zodedezezuriz::kAudioSampleType_Float32);
    const std::int64_t alignment = format.GetSampleAlignment();
    if (alignment > kFileFrameBytes) return 0;  // a frame would not fit

    std::vector<float> scratch(kChunkFrames * kFileChannels);
    const std::int64_t count = std::min(reader->GetSampleCount(), inCount);
    std::int64_t done = 0;
    while (done < count) {
        const std::int64_t chunk = std::min(count - done, kChunkFrames);
        if (!reader->ReadRawSampleBytes(done * alignment, chunk * alignment, scratch.data())) {
            sReads.Check(false);
            break;
        }
        ConvertFrames(scratch.data(), chunk, ioBuffer.channels,
                      ioBuffer.samples.data() + (inStart + done) * ioBuffer.channels);
        done += chunk;
    }
    return done;
}

/// The reference file's audio, again and again until the buffer is full. Where that doesn't work it holds zeros only.
template <class Sample>
void InitBufferData(InterleavedTestBuffer<Sample>& outBuffer) {
    static Assertion sFills{"false && \"Could not open test file\"", __LINE__};
    const std::int64_t frames = static_cast<std::int64_t>(outBuffer.samples.size()) / outBuffer.channels;
    for (std::int64_t done = 0; done < frames;) {
        const std::int64_t added = ReadReferenceFile(done, frames - done, outBuffer);
        sFills.Check(added > 0);
        if (added <= 0) {
            std::fill(outBuffer.samples.begin(), outBuffer.samples.end(), Sample());
            return;
        }
        done += added;
    }
}

struct PlanarTestBuffers {
    PlanarTestBuffers(int inChannels, int inFrames)
        : samples(static_cast<std::size_t>(inChannels) * inFrames), pointers(static_cast<std::size_t>(inChannels)) {
        for (std::size_t i = 0; i < pointers.size(); ++i) pointers[i] = samples.data() + i * inFrames;
    }

    std::vector<float> samples;
    std::vector<float*> pointers;
};

template <class Run>
double Measure(int inTimes, const Run& inRun) {
    using Clock = std::chrono::steady_clock;
    const auto start = Clock::now();
    for (int i = 0; i < inTimes; ++i) inRun();
    return static_cast<double>(std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - start).count()) /
           1000.0;
}

using ContextPtr = boost::intrusive_ptr<lumscripting::ScriptContext>;

template <class Sample>
double TestDeInterleave(const ContextPtr& inContext, vtb::afs::DeInterleaveFunction* inKernel, int inSourceChannels,
                        int inDestinationChannels, int inBufferSize, int inNumBuffers, int inSingleChannelIndex) {
    const std::int64_t widest = std::max(inSourceChannels, inDestinationChannels);
    const bool isSensible = inSourceChannels >= 1 && inDestinationChannels >= 1 && inBufferSize >= 0 &&
                            inNumBuffers >= 0 && inSingleChannelIndex >= -1 &&
                            inSingleChannelIndex < inSourceChannels &&
                            inBufferSize <= std::numeric_limits<std::int32_t>::max() / widest;
    if (!isSensible) throw lumscripting::ParameterErrorException();

    const std::size_t frameBytes = static_cast<std::size_t>(inSourceChannels) * sizeof(Sample) +
                                   static_cast<std::size_t>(inDestinationChannels) * sizeof(float);
    const lumscripting::ScriptMemory memory(
        inContext, inBufferSize * frameBytes + static_cast<std::size_t>(inDestinationChannels) * sizeof(float*));
    InterleavedTestBuffer<Sample> source(inBufferSize, inSourceChannels);
    InitBufferData(source);
    PlanarTestBuffers destination(inDestinationChannels, inBufferSize);
    return Measure(inNumBuffers, [&] {
        inKernel(source.samples.data(), destination.pointers, static_cast<std::uint64_t>(inBufferSize), 0,
                 static_cast<std::uint64_t>(inSourceChannels), static_cast<std::uint64_t>(inSingleChannelIndex),
                 inSingleChannelIndex != -1);
    });
}

/// 0 for methods that convert nothing.
float GetMultiplier(int inConvertMethod) {
    constexpr int kLibrarysOwn = 14, kFirstInverse = 17, kLast = 18;
    if (inConvertMethod < 0 || inConvertMethod > kLast) return 0.0f;
    if (inConvertMethod >= kFirstInverse) return 1.0f / 32768.0f;
    return inConvertMethod == kLibrarysOwn
               ? dsp::Tuning_Helper_Type_32BitFloat_32768::kConvertFromNormalizedFloatMultiplier
               : 32768.0f;
}

}  // namespace

double SampleConverterTestObject::TestDeInterleave8Bit(int inSourceChannels, int inDestinationChannels,
                                                       int inBufferSize, int inNumBuffers, int inSingleChannelIndex) {
    return TestDeInterleave<std::uint8_t>(GetContext(), &vtb::afs::DeInterleave8Bit, inSourceChannels,
                                          inDestinationChannels, inBufferSize, inNumBuffers, inSingleChannelIndex);
}

double SampleConverterTestObject::TestDeInterleave16Bit(int inSourceChannels, int inDestinationChannels,
                                                        int inBufferSize, int inNumBuffers, int inSingleChannelIndex) {
    return TestDeInterleave<std::int16_t>(GetContext(), &vtb::afs::DeInterleave16Bit, inSourceChannels,
                                          inDestinationChannels, inBufferSize, inNumBuffers, inSingleChannelIndex);
}

double SampleConverterTestObject::TestDeInterleave24Bit(int inSourceChannels, int inDestinationChannels,
                                                        int inBufferSize, int inNumBuffers, int inSingleChannelIndex) {
    return TestDeInterleave<Packed24Bit>(GetContext(), &vtb::afs::DeInterleave24Bit, inSourceChannels,
                                         inDestinationChannels, inBufferSize, inNumBuffers, inSingleChannelIndex);
}

double SampleConverterTestObject::TestDeInterleave32BitFloat(int inSourceChannels, int inDestinationChannels,
                                                             int inBufferSize, int inNumBuffers,
                                                             int inSingleChannelIndex) {
    return TestDeInterleave<float>(GetContext(), &vtb::afs::DeInterleave32BitFloat, inSourceChannels,
                                   inDestinationChannels, inBufferSize, inNumBuffers, inSingleChannelIndex);
}

double SampleConverterTestObject::TestSampleConverter_FromNormalizedFloat(int inBufferSize, int inLoops,
                                                                          int inConvertMethod) {
    if (inBufferSize < 0 || inLoops < 0) throw lumscripting::ParameterErrorException();
    const lumscripting::ScriptMemory memory(GetContext(), static_cast<std::size_t>(inBufferSize) * 2 * sizeof(float));
    InterleavedTestBuffer<float> source(inBufferSize, 1), destination(inBufferSize, 1);
    InitBufferData(source);
    InitBufferData(destination);
    const float multiplier = GetMultiplier(inConvertMethod);
    return Measure(inLoops, [&] {
        if (multiplier == 0.0f) return;
        std::transform(source.samples.begin(), source.samples.end(), destination.samples.begin(),
                       [multiplier](float inSample) { return inSample * multiplier; });
        asm volatile("" : : "r"(destination.samples.data()) : "memory");  // every run counts, though nobody reads them
    });
}

void SampleConverterTestObject::DefineObject() {
    using namespace lumscripting;
    using Definition = definition::ScriptObjectDefinitionBaseT<SampleConverterTestObject>;
    const auto addMethod = [](const char* inName, auto inParameters, auto inMember) {
        Definition::AddMethodItem(inName, PropertyType<double>(), inParameters, inMember, false, 0x100000, 0x10000,
                                  "SHORT DESCRIPTION HERE", "");
    };
    const auto number = [](const char* inName) { return ParameterType<int>(inName); };
    const auto deInterleave = Parameters(number("sourceChannels"), number("destinationChannels"), number("bufferSize"),
                                         number("numBuffers"), ParameterType<int>(-1, "singleChannelIndex"));
    Definition::AddObjectFlag(0x10000);
    addMethod("testSampleConverter_FromNormalizedFloat",
              Parameters(number("bufferSize"), number("loops"), number("convertMethod")),
              &SampleConverterTestObject::TestSampleConverter_FromNormalizedFloat);
    addMethod("testDeInterleave32BitFloat", deInterleave, &SampleConverterTestObject::TestDeInterleave32BitFloat);
    addMethod("testDeInterleave24Bit", deInterleave, &SampleConverterTestObject::TestDeInterleave24Bit);
    addMethod("testDeInterleave16Bit", deInterleave, &SampleConverterTestObject::TestDeInterleave16Bit);
    addMethod("testDeInterleave8Bit", deInterleave, &SampleConverterTestObject::TestDeInterleave8Bit);
}

}  // namespace vts::dom
