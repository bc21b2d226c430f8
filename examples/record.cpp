/// Records five seconds into a new WAVE file.
///
///     record FILE.wav
#include "host/Host.h"

#include <exception>
#include <filesystem>
#include <iostream>
#include <string>

namespace {

constexpr int kRate = 48000, kSeconds = 5;

/// The only copy lies in temporary storage, which goes with the engine: asks for other names until one can be written.
/// When nobody answers, it is left to the next run, as after a crash.
void SaveRecording(const host::Media& inRecording, std::string inPath) {
    for (;;) {
        try {
            return host::Save(inRecording, inPath).Wait();
        } catch (const std::exception& error) {
            std::cerr << error.what() << "\nSave it as: ";
            if (!std::getline(std::cin, inPath)) throw;
        }
    }
}

std::string FindFreeName() {
    for (int number = 1;; ++number) {
        const std::string name = "recovered " + std::to_string(number) + ".wav";
        if (!std::filesystem::exists(name)) return name;
    }
}

/// As far as it comes: until Ctrl+C, or until the device is unplugged.
void Record(const host::Media& inRecording) {
    const auto player = host::Connect(vtb::NewPlayerFactory::Create(inRecording.document));
    player->Record();
    try {
        for (int second = 1; second <= kSeconds && !player->IsStopped(); ++second) {
            host::RunMainLoopUntil([&] { return player->IsStopped() || player->GetPosition() >= second * kRate; });
            host::NoteWhatIsOpen({inRecording}).Start();  // from now on all of it survives a crash
        }
    } catch (const host::Cancelled&) {
        // What has been recorded until then is saved.
    }
    player->StopSynchronous(true, true);
    host::NoteWhatIsOpen({inRecording}).Start();
}

}  // namespace

int main(int inCount, char** inArguments) {
    return host::RunWithEngine("record FILE.wav", inCount == 2, [&] {
        for (const host::Media& recording : host::GetWhatWasOpen()) SaveRecording(recording, FindFreeName());

        const host::Media recording(vtb::AudioSourceSequence::CreateEmpty(
            u"Recording", zodedezezuriz::AudioFormat::CreateDefaultAudioFormat(2, kRate)));
        Record(recording);
        SaveRecording(recording, inArguments[1]);
    });
}
