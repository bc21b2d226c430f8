/// Makes an episode of its parts: joins them, shortens their pauses, brings them to one level, and fades in and out.
/// Ctrl+C takes the last step back, and saves what there is.
///
///     podcast PART.wav... EPISODE.wav
#include "host/Host.h"

#include <ranges>

namespace {

/// Of what is longer than a second, half a second stays.
void ShortenPauses(const host::Media& inEpisode) {
    const int rate = inEpisode.document->GetSampleRate();
    const host::Stretches pauses = host::FindPauses(inEpisode.document, /*inLoudest*/ -45, rate).Wait();
    for (const auto& pause : pauses | std::views::reverse)
        host::Cut(inEpisode, pause.start + rate / 4, pause.end - rate / 4);
}

}  // namespace

int main(int inCount, char** inArguments) {
    return host::RunWithEngine("podcast PART.wav... EPISODE.wav", inCount >= 3, [&] {
        host::Media episode = host::Open(inArguments[1]).Wait();
        episode.document->SetSampleType(zodedezezuriz::kAudioSampleType_Int24);
        const std::int64_t second = episode.document->GetSampleRate();
        host::State before = host::Keep(episode);
        try {
            for (int i = 2; i < inCount - 1; ++i)
                host::Append(episode, host::Open(inArguments[i]).Wait(), second / 10).Wait();
            before = host::Keep(episode);
            ShortenPauses(episode);
            before = host::Keep(episode);
            host::Level(episode, /*inPeak*/ -1).Wait();
            before = host::Keep(episode);
            host::Fade(episode, {.start = 0, .end = second, .fadeIn = true}).Wait();
            const std::int64_t end = episode.document->GetDuration();
            host::Fade(episode, {.start = end - 2 * second, .end = end}).Wait();
        } catch (const host::Cancelled&) {
            host::Restore(episode, before);
        }
        host::Save(episode, inArguments[inCount - 1]).Wait();
    });
}
