#include "vtbackend/start/Initializer.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/AudioFileSubSystem/Drive.h"
#include "vtbackend/AudioSourceSequence/peaks/PeakThreadQueue.h"
#include "vtbackend/AudioSourceSequence/PitchThreadQueue.h"
#include "vtbackend/AudioSourceSequence/spectra/SpectralDataManager.h"
#include "vtbackend/core/DebugFlags.h"
#include "vtbackend/core/SilenceUtils.h"
#include "vtbackend/core/ThreadUtils.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/layers/vidavad/Debug.h"
#include "vtbackend/layers/vidavad/Executors.h"
#include "vtbackend/layers/vidavad/Insist.h"
#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/zedevirav/Player.h"
#include "vtbackend/queues/AsyncQueueManager.h"

#include <limits>
#include <utility>

namespace vtb {

namespace {

const vidavad::utility::InitializerRegistrar kRegistration("VtBackend", 4, {}, {}, {},
                                                           std::vector<vidavad::UTF8String>(16));

// What the outside libraries take at their start.
constexpr int kDeviceLibraryArgument = 16, kPlayerThreadPriority = 5;

int sInitialized = 0;  // initializers; the main thread's

void StartInputWithDevices() {
    const auto& settings = vidavad::debug::DebugDatabase::Instance();
    if (!GetDebugDatabaseFlag(settings, "AudioIO.StartInputOnDeviceCreation", true)) return;
    for (const std::uint32_t id : lumaudiodevice::GetDeviceClassList())
        if (const auto deviceClass = lumaudiodevice::GetDeviceClass(id))
            deviceClass->SetStartInputOnDeviceCreation(true);
}

void Stop(void (*inService)()) {
    vidavad::threads::InsistForAWhile("A service was not stopped", inService);
}

}  // namespace

void Initializer::Initialize() {
    if (std::exchange(*mInitialized, true) || ++sInitialized > 1) return;
    SilenceUtils::Initialize();  // before any document can ask for silence
    lumaudiodevice::Initialize(kDeviceLibraryArgument, lumaudiodevice::kLongestCycle);
    StartInputWithDevices();
    zedevirav::AudioDeviceRenderer::Initialize();
    ThreadUtils::Initialize();
    afs::AudioFileSystem::Initialize();
    zedevirav::Player::Initialize(kPlayerThreadPriority);
    pk::PeakThreadQueue::Initialize();
    spectral::SpectralDataManager::GetInstance().Initialize();
    pitch::PitchThreadQueue::Initialize();
}

void Initializer::Terminate() {
    if (!std::exchange(*mInitialized, false) || --sInitialized > 0) return;
    afs::Patience::SetEngineEnds(true);
    Stop([] { AsyncQueueManager::Stop(); });  // operations that end now leave the threads below with less to end
    // While the main thread still has its loop: without one, the playback thread would end a recording as well.
    Stop([] { zedevirav::AudioDeviceRenderer::StopPlayer(); });
    Stop([] { ThreadUtils::Terminate(); });
    Stop([] { AsyncQueueManager::Terminate(); });
    Stop([] { zedevirav::AudioDeviceRenderer::Terminate(); });
    Stop([] { lumaudiodevice::Shutdown(); });
    Stop([] { spectral::SpectralDataManager::GetInstance().Terminate(); });
    Stop([] { pk::PeakThreadQueue::Terminate(); });
    Stop([] { pitch::PitchThreadQueue::Terminate(); });
    Stop([] { zedevirav::Player::Terminate(); });
    Stop([] { afs::AudioFileSystem::Terminate(); });
    Stop([] { vidavad::threads::WaitForReleasedExecutors(); });  // from here on nobody else can ask for silence
    Stop([] { SilenceUtils::Terminate(); });
    vidavad::utility::MemoryRecycler::PurgeBytes(std::numeric_limits<std::size_t>::max());
}

}  // namespace vtb
