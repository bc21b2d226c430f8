#pragma once

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <map>

namespace vtb {

class AudioSourceSequence;

/// The waveform documents of a session that is copied to be rendered, as they are when the first clip asks for them.
class DocumentSnapshots {
public:
    using DocumentPtr = boost::intrusive_ptr<AudioSourceSequence>;

    DocumentSnapshots();
    ~DocumentSnapshots();
    DocumentSnapshots(const DocumentSnapshots&) = delete;
    DocumentSnapshots& operator=(const DocumentSnapshots&) = delete;

    DocumentPtr Get(const DocumentPtr& inDocument);  ///< null for null

private:
    std::map<DocumentPtr, DocumentPtr> mSnapshots;  ///< by the live document
};

}  // namespace vtb
