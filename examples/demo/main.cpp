/// From a recording to a finished song: edits a take, puts it into a session with other tracks, mixes that down, and
/// saves and draws the result.
///
///     demo FOLDER
#include "Band.h"
#include "Edits.h"
#include "host/Host.h"
#include "Picture.h"
#include "Song.h"

#include <iostream>

namespace {

void MakeSong(const std::filesystem::path& inFolder) {
    std::filesystem::create_directories(inFolder);
    const std::filesystem::path recording = inFolder / "take.wav", song = inFolder / "song.wav",
                                picture = inFolder / "song.svg";

    std::cout << "\n1. A recording\n";
    host::Save(host::Media(band::PlayGuitar()), recording).Wait();

    std::cout << "\n2. is opened and edited,\n";
    const host::Media take = host::Open(recording).Wait();
    const auto original = vtb::AudioSourceSequence::CreateByCopy(take.document, u"Original", false, false);
    const std::vector<Edit> edits = EditTake(take);

    std::cout << "\n3. becomes part of a session,\n";
    const Song arranged = Arrange(take.document);

    std::cout << "\n4. and is mixed down and saved.\n";
    const host::Media mixdown = host::MixDown(*arranged.session).Wait();
    mixdown.metadata->SetAudioTitle(u"Four Bars");
    mixdown.metadata->SetArtist(u"The Computed Band");
    mixdown.markers->AddMarkers(arranged.markers);
    host::Save(mixdown, song).Wait();
    DrawSong(original, edits, arranged, mixdown.document, picture);
    std::cout << "\nListen to " << song.string() << "\nLook at   " << picture.string() << "\n";
}

}  // namespace

int main(int inCount, char** inArguments) {
    return host::RunWithEngine("demo FOLDER", inCount == 2, [&] { MakeSong(inArguments[1]); });
}
