/// Plays a WAVE file.
///
///     play FILE.wav
#include "host/Host.h"

int main(int inCount, char** inArguments) {
    return host::RunWithEngine("play FILE.wav", inCount == 2,
                               [&] { host::Play(host::Open(inArguments[1]).Wait().document); });
}
