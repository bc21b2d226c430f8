#include "vtbackend/PlayerSupport/PlayerAudioFileInterface.h"

#include "support/AudioStore.h"
#include "support/Patience.h"
#include "support/TestDrive.h"
#include "vtbackend/AudioFileSubSystem/VirtualAudioFile.h"

#include <gtest/gtest.h>

#include <numeric>
#include <thread>

using namespace vtb;

TEST(TakeFileThreads, EndsAtOnceWhileItsDriveSleepsAndIsWholeOnceThatIsAwake) {
    const test::Patience patience(std::chrono::milliseconds(200));
    const test::AudioStore store;
    test::TestDrive drive;
    const auto format = zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(1, 48000);
    std::vector<float> samples(300'000);
    std::iota(samples.begin(), samples.end(), 0.0f);
    {
        const boost::intrusive_ptr<PlayerAudioFileInterface> take(
            new PlayerAudioFileInterface(drive / "take.wav", format));
        take->Open();
        ASSERT_TRUE(take->WriteChannels(0, std::ssize(samples), {samples.data()}));
        drive.Sleep();
        take->EndWrite();
    }
    drive.Wake();
    std::vector<float> read(samples.size());
    while (read != samples) {
        std::this_thread::yield();
        const auto file = afs::AudioFileSystem::AudioFileOpenWave(drive / "take.wav", format, true);
        if (file) file->ReadChannels(0, std::ssize(read), {read.data()}, 0, 0);
    }
}
