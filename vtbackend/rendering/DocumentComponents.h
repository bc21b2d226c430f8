#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/MixingEngine/components/AudioComponent.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <list>
#include <vector>

namespace vtb {

class AudioFilterComponentRack;
class AudioSourceSequence;

/// What a document brings into the graph of one of its renderers.
///
/// A component can be in one run at a time, while a document may be played, rendered and analysed at once. Playback
/// takes the document's own components, so that every change is heard. An offline run gets copies, and so renders what
/// was set when it was asked for, whatever is changed meanwhile. Gain and mutes are for listening: what is made of the
/// document has all of its audio. Whatever another run has already taken is copied in any case. Only the main component
/// that an operation brings along is taken itself.
class DocumentComponents : public vidavad::utility::RefCountedObject {
public:
    using Ptr = boost::intrusive_ptr<DocumentComponents>;
    using ComponentPtr = AudioComponent::Ptr;

    /// Main thread, as everything that reads or changes a document's components. The main component stands in for the
    /// document's; null for none.
    DocumentComponents(AudioSourceSequence& ioDocument, const RenderingContext& inContext,
                       const ComponentPtr& inMainComponent);

    bool IsEmpty() const;  ///< the document sounds as its samples are

    std::list<ComponentPtr> input;           ///< in playback channel mutes and amplify; main component, rack
    std::vector<ComponentPtr> channelMutes;  ///< in playback, by channel; null for none
    ComponentPtr spectralMute, fade;         ///< null for none
    bool isComplete = true;                  ///< false: something is in another run and cannot be copied

private:
    enum class Take { kOwn, kCopy };
    template <class CreateCopy>
    ComponentPtr Choose(const ComponentPtr& inOwn, Take inPreferred, const CreateCopy& inCreateCopy);
    void AddPlaybackControls(AudioSourceSequence& ioDocument);
    ComponentPtr CopyRack(const AudioFilterComponentRack& inRack);

    const RenderingContext& mContext;
    const Take mPreferred;
    boost::intrusive_ptr<AudioFilterComponentRack> mRackCopy;
};

}  // namespace vtb
