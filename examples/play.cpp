/// Plays a WAVE file.
///
///     play FILE.wav
#include "host/Host.h"

#include <iostream>

int main(int inCount, char** inArguments) {
    if (inCount != 2) {
        std::cerr << "play FILE.wav\n";
        return 2;
    }
    return host::RunWithEngine([&] { host::Play(host::Open(inArguments[1]).Wait().document); });
}
