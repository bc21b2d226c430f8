/// Records five seconds into a new WAVE file.
///
///     record FILE.wav
#include "host/Engine.h"
#include "host/Media.h"
#include "host/Player.h"
#include "vtbackend/layers/zedevirav/Player.h"

#include <exception>
#include <iostream>
#include <string>

namespace {

/// The only copy lies in temporary storage, which goes with the engine: asks for other names until one can be written.
void SaveRecording(const host::Media& inRecording, std::string inPath) {
    for (;;) {
        try {
            return host::Save(inRecording, inPath);
        } catch (const std::exception& error) {
            std::cerr << error.what() << "\nSave it as: ";
            if (!std::getline(std::cin, inPath)) throw;
        }
    }
}

}  // namespace

int main(int inCount, char** inArguments) {
    if (inCount != 2) {
        std::cerr << "record FILE.wav\n";
        return 2;
    }
    return host::RunWithEngine([&] {
        constexpr int kRate = 48000, kSeconds = 5;
        const auto document = vtb::AudioSourceSequence::CreateEmpty(
            u"Recording", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, kRate));
        const auto player = vtb::NewPlayerFactory::Create(document);
        host::Connect(player);
        player->Record();
        try {
            host::RunMainLoopUntil([&] { return player->GetPosition() >= kSeconds * kRate; });
        } catch (const host::Cancelled&) {
            // What has been recorded until then is saved.
        }
        player->StopSynchronous(true, true);
        host::Disconnect();
        SaveRecording(host::Media(document), inArguments[1]);
    });
}
