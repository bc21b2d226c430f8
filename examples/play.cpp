/// Plays a WAVE file.
///
///     play FILE.wav
#include "host/Engine.h"
#include "host/Media.h"
#include "host/Player.h"

#include <iostream>

int main(int inCount, char** inArguments) {
    if (inCount != 2) {
        std::cerr << "play FILE.wav\n";
        return 2;
    }
    return host::RunWithEngine([&] {
        const host::Media media = host::Open(inArguments[1]);
        host::Play(vtb::NewPlayerFactory::Create(media.document));
    });
}
