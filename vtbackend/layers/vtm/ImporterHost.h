/// The media engine's importer, behind which other formats than those of the plug-ins are read.
#pragma once

#include "vtbackend/layers/vidavad/System.h"
#include "vtbackend/layers/vidavad/Types.h"
#include "vtbackend/layers/zedevirav/Frames.h"
#include "vtbackend/layers/zodedezezuriz/Audio.h"
#include "vtbackend/layers/zodedezezuriz/Video.h"

#include <boost/function.hpp>
#include <boost/shared_ptr.hpp>
#include <boost/signals2.hpp>

#include <cstdint>
#include <memory>
#include <vector>

namespace vtm {

// Gives access to the memory of a video frame, which lives at least as long as the returned
// pointer is held. The protected destructor prevents deleting a frame through this interface.
class RecycledMemoryVideoFrameInterface {
public:
    virtual boost::shared_ptr<vidavad::utility::RecycledMemory> GetVideoFrameMemory() = 0;

protected:
    ~RecycledMemoryVideoFrameInterface() = default;
};

// One kind of file that a host can open. WaveImporter gives the extensions in lower case and
// without a dot.
struct ImportFormat {
    std::uint32_t code = 0;  // four characters, first one highest
    vidavad::UTF16String title;
    std::vector<vidavad::UTF16String> extensions;
    vidavad::UTF16String text;
};

// One open file with an audio and a video side, which are closed separately or together by Close.
// A reader with only one side still answers for the other: that of WaveImporter returns false from
// ReadVideoFrame and never calls back.
class ImporterHostReader {
public:
    using VideoCallback = boost::function<void(int, zedevirav::VideoFrame*)>;  // 0 delivered
    virtual ~ImporterHostReader() = default;
    virtual vidavad::UTF16String GetTitle() const = 0;
    virtual vidavad::UTF16String GetFormatName() const = 0;
    virtual vidavad::UTF16String GetFormatDescription() const = 0;
    virtual zodedezezuriz::AudioFormat GetAudioFormat() const = 0;
    virtual zodedezezuriz::TickTime GetAudioDuration() const = 0;
    // Belongs to the audio duration. In the WAVE reader a frame of this rate is one sample, so the
    // duration in frames is the sample count.
    virtual zodedezezuriz::FrameRate GetAudioFrameRate() const = 0;
    // An implementation may leave outProgress untouched, as the WAVE reader does when it returns
    // false.
    virtual bool IsMediaPending(float* outProgress) = 0;
    // After CloseAudio the WAVE reader returns false and does not set outRead, so look at the
    // result first.
    virtual bool ReadAudio(std::int64_t inStart, std::int64_t inCount, const std::vector<float*>& outChannels,
                           std::int64_t& outRead) = 0;
    virtual void CloseAudio() = 0;
    virtual zodedezezuriz::TickTime GetVideoDuration() const = 0;  // 0: no video
    virtual zodedezezuriz::FrameRate GetVideoFrameRate() const = 0;
    virtual std::int32_t GetVideoWidth() const = 0;
    virtual std::int32_t GetVideoHeight() const = 0;
    virtual zodedezezuriz::PixelAspectRatio GetPixelAspectRatio() const = 0;
    virtual zodedezezuriz::PixelFormat GetPixelFormat() const = 0;
    virtual zodedezezuriz::FieldType GetFieldType() const = 0;
    virtual vidavad::UTF16String GetVideoFormatDescription() const = 0;
    virtual zodedezezuriz::TickTime GetEmbeddedTimecodeStartTime() const = 0;
    virtual void SetDesiredFrameFormat(const zodedezezuriz::VideoFrameHeader&, zodedezezuriz::RenderQuality) = 0;
    virtual bool ReadVideoFrame(const zodedezezuriz::TickTime&, zedevirav::VideoFrame*, VideoCallback) = 0;
    virtual int GetNumPendingVideoReads() const = 0;
    virtual void CancelPendingVideoReads() = 0;  // no callback for those
    virtual void CloseVideo() = 0;
    virtual bool Close() = 0;  // may come twice
    // A reference into the reader, so it must not be used after the reader is gone.
    virtual boost::signals2::signal<void()>& GetMediaChangedSignal() = 0;
};

class ImporterHostWrapper {
public:
    virtual ~ImporterHostWrapper() = default;
    static ImporterHostWrapper& Instance();
    // Takes ownership and deletes the former host.
    static void SetInstance(std::unique_ptr<ImporterHostWrapper>);  // tests; null restores the default
    virtual std::vector<ImportFormat> GetImportFormats() = 0;
    // WaveImporter sets outError and outErrorText only on failure, and appends to outWarnings
    // without clearing it.
    virtual boost::shared_ptr<ImporterHostReader> OpenFile(
        const vidavad::UTF16String& inPath, bool inAllowDialogs, vidavad::UTF8String& ioPrivateSettings,
        bool& outCancelled, int& outError, vidavad::UTF16String& outErrorText,
        std::vector<vidavad::UTF16String>& outWarnings) = 0;  // null when it fails, with code and text
};

}  // namespace vtm
