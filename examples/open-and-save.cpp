/// Opens a media file, cuts its first second, and saves the rest as a WAVE file with the metadata that the file had.
///
///     open-and-save FROM TO.wav
#include "host/Host.h"

#include <iostream>

int main(int inCount, char** inArguments) {
    if (inCount != 3) {
        std::cerr << "open-and-save FROM TO.wav\n";
        return 2;
    }
    return host::RunWithEngine([&] {
        const host::Media media = host::Open(inArguments[1]).Wait();
        host::Cut(media, 0, media.document->GetSampleRate());
        host::Save(media, inArguments[2]).Wait();
    });
}
