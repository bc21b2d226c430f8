/// Opens a media file, cuts its first second, and saves the rest as a WAVE file with the metadata that the file had.
///
///     open-and-save FROM TO.wav
#include "host/Host.h"

int main(int inCount, char** inArguments) {
    return host::RunWithEngine("open-and-save FROM TO.wav", inCount == 3, [&] {
        const host::Media media = host::Open(inArguments[1]).Wait();
        host::Cut(media, 0, media.document->GetSampleRate());
        host::Save(media, inArguments[2]).Wait();
    });
}
