/// Players that are ready to be connected to the device, each for one kind of content.
#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <memory>

namespace lumaudiofilterhost {
class AudioFilter;
}
namespace zedevirav {
class Player;
}

namespace vtb {

namespace afs {
class VirtualAudioFile;
}
class AudioSourceSequence;
class BasicIAudioStreamInterface;
class CDDevice;
class MultitrackSequence;

/// An empty pointer for a null argument. Documents at a rate that no device can play get a silent player; everything
/// else gets none. The player owns what was made for it.
namespace NewPlayerFactory {

using PlayerPtr = std::shared_ptr<zedevirav::Player>;

/// It records over what is there. Its master stream, an AudioSourceSequencePlaybackStream, has the level meters, and
/// punch times that keep a recording to a stretch, while what lies around that is heard. StopRecord stops playback too.
PlayerPtr Create(const boost::intrusive_ptr<AudioSourceSequence>& inDocument);
/// With the pictures of its first video track, if it has any just now. Its master stream is a
/// MultitrackSequencePlaybackStream. After StopRecord it plays on.
PlayerPtr Create(const boost::intrusive_ptr<MultitrackSequence>& inDocument);
PlayerPtr Create(const boost::intrusive_ptr<afs::VirtualAudioFile>& inFile);
/// Lets an offline effect be heard before it is applied. inSpectral: it gets only what the document's selection in time
/// and frequency holds, and the rest is added again.
PlayerPtr Create(const boost::intrusive_ptr<AudioSourceSequence>& inDocument,
                 const boost::intrusive_ptr<lumaudiofilterhost::AudioFilter>& inEffect, bool inSpectral);
/// Plays a whole disc.
PlayerPtr Create(const boost::intrusive_ptr<CDDevice>& inDevice);
/// Plays what the interface renders on the device's thread, without end.
PlayerPtr CreateDirectRender(const boost::intrusive_ptr<BasicIAudioStreamInterface>& inInterface);

// Hosts call them; no player needs them.
void SetNumOfflineProcessPrefetchBuffers(int);
void SetNumOfflineProcessPrefetchBuffersNeededToStartPlayback(int);

/// The last step for every player: it plays from 0 to the end.
PlayerPtr FinishPlayer(PlayerPtr inPlayer, std::int64_t inEnd);

}  // namespace NewPlayerFactory

}  // namespace vtb
