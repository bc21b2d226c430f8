#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/vidavad/Types.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <mutex>
#include <set>

namespace vtb {

/// Held by whoever uses a temp render; the first token of a file that goes takes the file with it.
class SemiPersistentFileToken : public vidavad::utility::RefCountedObject {
public:
    explicit SemiPersistentFileToken(vidavad::UTF16String inPath) : mPath(std::move(inPath)) {}
    ~SemiPersistentFileToken() override;

private:
    vidavad::UTF16String mPath;
};

/// Files on disk that go when they are no longer used, unless they are told to stay. Any thread may call it.
class SemiPersistentFileManager {
public:
    static SemiPersistentFileManager& GetInstance();

    boost::intrusive_ptr<SemiPersistentFileToken> GetTokenForTempRender(const vidavad::UTF16String& inPath);
    void NotifyTempRenderShouldStay(const vidavad::UTF16String& inPath);

private:
    friend class SemiPersistentFileToken;

    void DoneWithTempRender(const vidavad::UTF16String& inPath);

    std::mutex mLock;
    std::set<vidavad::UTF16String> mPaths;
};

}  // namespace vtb
