/*
 * Starts the engine's services, the XMP system and the host, then the temporary folders, the
 * queues and a stereo device, all over one folder; the destructor ends the first three in an order
 * of its own.
 */
#include "support/Studio.h"

#include "vtbackend/AudioFileSubSystem/AudioFileSystem.h"
#include "vtbackend/FerroHost/FerroHost.h"
#include "vtbackend/layers/lumaudiodevice/AudioDevice.h"
#include "vtbackend/metadata/XmpMetadata.h"
#include "vtbackend/queues/AsyncQueueManager.h"

namespace test {

using namespace vtb;
using afs::AudioFileSystem;

Studio::Studio(const std::filesystem::path& inFolder) : mFolder(inFolder), mVolume((inFolder / "temp").u16string()) {
    // A folder that exists already is no error for create_directory, so a second process can start
    // over the same one.
    for (const char* const name : {"temp", "recovery", "files"}) std::filesystem::create_directory(mFolder / name);
    mServices.Initialize();
    XmpMetadata::XmpSystemInitialize();
    FerroHost::Instance().Initialize(nullptr, {}, {});
    const std::u16string recovery = (mFolder / "recovery").u16string();
    // Asked before SetupTempDirs, which gets the answer along with the same folder.
    const bool wasKilled = AudioFileSystem::DoesFolderHaveValidRecoveryData(recovery);
    AudioFileSystem::SetupTempDirs((mFolder / "temp").u16string(), {}, {}, recovery, wasKilled);
    AsyncQueueManager::Initialize(2);
    if (lumaudiodevice::GetCurrentDevice()) return;  // each one that was ever used stays until the process ends
    const auto stereo = zodedezezuriz::CreateStereoChannelLayout();
    lumaudiodevice::UseManualDevice({.inputLayout = stereo, .outputLayout = stereo});
}

Studio::~Studio() {
    mServices.Terminate();
    FerroHost::Instance().Terminate();
    XmpMetadata::XmpSystemTerminate();
}

}  // namespace test
