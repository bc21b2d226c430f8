/*
 * Creates analyzers and processors by name, through functions registered under these names. Each
 * kind has its own registry, so one name can stand for both an analyzer and a processor. An
 * unknown name gives null.
 */
#include "vtbackend/layers/vtc/LinearPhaseFilter.h"
#include "vtbackend/layers/vtc/Offline.h"

#include <map>
#include <mutex>
#include <utility>

namespace vtc {

namespace {

// Names and their makers behind a lock. Find hands out a copy, so a maker runs after the lock is
// released and may use the registry itself.
template <class Maker>
class Registry {
public:
    explicit Registry(std::map<vidavad::UTF8String, Maker> inMakers = {}) : mMakers(std::move(inMakers)) {}

    // A maker replaces the one of the same name; an empty one removes the name.
    void Register(const vidavad::UTF8String& inName, Maker inMaker) {
        const std::lock_guard lock(mMutex);
        if (inMaker)
            mMakers[inName] = std::move(inMaker);
        else
            mMakers.erase(inName);
    }
    Maker Find(const vidavad::UTF8String& inName) const {
        const std::lock_guard lock(mMutex);
        const auto maker = mMakers.find(inName);
        return maker == mMakers.end() ? Maker() : maker->second;
    }

private:
    mutable std::mutex mMutex;
    std::map<vidavad::UTF8String, Maker> mMakers;
};

auto& GetAnalyzers() {
    // Made at the first call, so other static objects can register during start-up, whatever their
    // order.
    static Registry<DSPKernelFactory::AnalyzerMaker> registry;
    return registry;
}

auto& GetProcessors() {
    // The linear phase filter is there from the start, but can be replaced or removed like the
    // others.
    static Registry<DSPKernelFactory::ProcessorMaker> registry(
        {{LinearPhaseFilter::kID, [](float inRate, int inCount) { return new LinearPhaseFilter(inRate, inCount); }}});
    return registry;
}

}  // namespace

dsp::DSPAnalyzer* DSPKernelFactory::CreateAnalyzer(const vidavad::UTF8String& inName, float inSampleRate,
                                                   int inChannels) {
    const AnalyzerMaker maker = GetAnalyzers().Find(inName);
    return maker ? maker(inSampleRate, inChannels) : nullptr;
}

dsp::DSPProcess* DSPKernelFactory::CreateProcessor(const vidavad::UTF8String& inName, float inSampleRate,
                                                   int inChannels) {
    const ProcessorMaker maker = GetProcessors().Find(inName);
    return maker ? maker(inSampleRate, inChannels) : nullptr;
}

void DSPKernelFactory::RegisterAnalyzer(const vidavad::UTF8String& inName, AnalyzerMaker inMaker) {
    GetAnalyzers().Register(inName, std::move(inMaker));
}

void DSPKernelFactory::RegisterProcessor(const vidavad::UTF8String& inName, ProcessorMaker inMaker) {
    GetProcessors().Register(inName, std::move(inMaker));
}

}  // namespace vtc
