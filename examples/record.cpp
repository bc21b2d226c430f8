/// Records five seconds into a new WAVE file.
///
///     record FILE.wav
#include "host/Engine.h"
#include "host/Media.h"
#include "host/Player.h"
#include "vtbackend/layers/zedevirav/Player.h"

#include <iostream>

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
        if (!host::Connect(player)) return;
        player->Record();
        host::RunMainLoopUntil([&] { return player->GetPosition() >= kSeconds * kRate; });
        player->StopSynchronous(true, true);
        host::Disconnect();
        host::Save(host::Media(document), inArguments[1]);
    });
}
