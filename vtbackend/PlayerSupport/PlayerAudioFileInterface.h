#pragma once

#include "vtbackend/layers/vidavad/RefCounting.h"
#include "vtbackend/layers/zedevirav/Streams.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"

#include <boost/smart_ptr/intrusive_ptr.hpp>

#include <cstdint>
#include <vector>

namespace vtb {

namespace afs {
class VirtualAudioFile;
}

/// Records into the engine's own storage, where documents can use the samples as soon as they are written.
///
/// Control thread. A write that fails, or finds no file, is told to the user as a full disk.
class PlayerAudioFileInterface : public zedevirav::AudioFileInterface, public vidavad::utility::RefCountedObject {
public:
    using FilePtr = boost::intrusive_ptr<afs::VirtualAudioFile>;

    /// A new WAVE file, which is written in place. Where none can be made, the user is told, and the recording
    /// goes to temporary storage.
    PlayerAudioFileInterface(const vidavad::UTF16String& inPath, const zodedezezuriz::AudioFormat& inFormat);
    /// Temporary storage.
    explicit PlayerAudioFileInterface(const zodedezezuriz::AudioFormat& inFormat);
    explicit PlayerAudioFileInterface(FilePtr inFile);  // may be null
    PlayerAudioFileInterface(const PlayerAudioFileInterface& inOther);
    ~PlayerAudioFileInterface() override;

    vidavad::UTF16String GetFullPath() override;
    void Reset() override;  // goes on in a new file in temporary storage
    bool WriteChannels(std::int64_t inPosition, std::int64_t inCount, const std::vector<float*>& inChannels) override;
    void SetFormat(const zodedezezuriz::AudioFormat& inFormat) override;
    std::int64_t GetSampleCount() override;
    void EndWrite() override;

    const FilePtr& GetVirtualAudioFile() const { return mFile; }  // null when there was no room for one

private:
    void MakeTemporaryFile();

    zodedezezuriz::AudioFormat mFormat;
    FilePtr mFile;
};

}  // namespace vtb
