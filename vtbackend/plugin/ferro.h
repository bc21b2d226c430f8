/// The format plug-in interface: all that an engine and its format plug-ins know of each other.
///
/// A plug-in is a shared module with the extension ".ferro" that exports one function, FerroInterface. The host calls
/// it with a command, the plug-in's own pointer for an open file (the session data), and the interface object that
/// belongs to the command. The plug-in fetches its inputs from that object, delivers its results to it, and answers
/// with a return code.
///
/// Rules for plug-ins:
/// - An interface object, and every text it returns, lives until the command returns; a text also ends with the next
///   setter called on the same object.
/// - Commands of different files may come at the same time on different threads; those of one file come one by one.
/// - A command may come without session data when a file was never opened or is closed already: answer with an error.
/// - The order of the functions in each interface is the binary contract. Never reorder them; add none in between.
///
/// Texts end with a NUL. char16_t texts are UTF-16, char texts UTF-8 unless stated otherwise.
#pragma once

#include <cstddef>
#include <cstdint>
#include <list>
#include <string>

namespace ferro {

// ---------------------------------------------------------------------------------------------------------------------
// Commands and return codes

enum FerroInterfaceCommand : std::int32_t {               // interface object                        session data
    kFerroInterfaceCommand_GetInfo = 0,                   // FerroGetFerroInfoInterface              none
    kFerroInterfaceCommand_Startup = 1,                   // none                                    none
    kFerroInterfaceCommand_Shutdown = 2,                  // none                                    none
    kFerroInterfaceCommand_PreOpenForRead = 3,            // FerroPreOpenInterface                   none
    kFerroInterfaceCommand_RunImportSettingsDialog = 4,   // FerroRunImportSettingsDialogInterface   none
    kFerroInterfaceCommand_OpenForRead = 5,               // FerroOpenInterface                      made here
    kFerroInterfaceCommand_GetVideoFormat = 6,            // FerroFormatInterface                    of the read session
    kFerroInterfaceCommand_ReadSamples = 7,               // FerroReadSamplesInterface               of the read session
    kFerroInterfaceCommand_ReadSamplesRaw = 8,            // FerroReadSamplesRawInterface            of the read session
    kFerroInterfaceCommand_ReadVideoFrame = 9,            // FerroReadVideoFrameInterface            of the read session
    kFerroInterfaceCommand_ReadMetadata = 10,             // FerroReadMetadataInterface              of the read session
    kFerroInterfaceCommand_CloseAudio = 11,               // none                                    of the read session
    kFerroInterfaceCommand_Close = 12,                    // none                                    of the read session
    kFerroInterfaceCommand_GetDefaultFormat = 13,         // FerroFormatInterface                    none
    kFerroInterfaceCommand_GetExportSettingsInfo = 14,    // FerroGetExportSettingsInfoInterface     none
    kFerroInterfaceCommand_RunExportSettingsDialog = 15,  // FerroRunExportSettingsDialogInterface   none
    kFerroInterfaceCommand_WriteStart = 17,               // FerroWriteStartInterface                made here
    kFerroInterfaceCommand_WriteSamples = 18,  // FerroWriteSamplesInterface              of the write session
    kFerroInterfaceCommand_WriteFinish = 19    // FerroWriteFinishInterface               of the write session
};

enum FerroInterfaceReturnCode : std::int32_t {
    kFerroInterfaceReturnCode_Success = 0,
    kFerroInterfaceReturnCode_GeneralError = -1,
    kFerroInterfaceReturnCode_UnknownCommand = -2,
    kFerroInterfaceReturnCode_UnsupportedCommand = -3,
    kFerroInterfaceReturnCode_CorruptOrUnsupported = -4,
    kFerroInterfaceReturnCode_NoSuchItem = -5,
    kFerroInterfaceReturnCode_ParameterOutOfRange = -6,
    kFerroInterfaceReturnCode_PlugInException = -7,  // the host's own, for a plug-in that threw or crashed
    kFerroInterfaceReturnCode_SettingsAdjusted = -8  // GetExportSettingsInfo only: not as asked, but as now set
};

/// The host's interface version. A plug-in reports the version it was built for and is refused when the first number
/// differs.
inline constexpr std::uint32_t kFerroInterfaceVersion_First = 1;
inline constexpr std::uint32_t kFerroInterfaceVersion_Second = 2;

/// The exported function, by the name kFerroInterfaceName.
using FerroInterfaceFunction = std::int32_t (*)(std::int32_t inCommand, void* inSessionData, void* inInterface);
inline constexpr const char* kFerroInterfaceName = "FerroInterface";
#define FERRO_EXPORT extern "C" __attribute__((visibility("default")))

// ---------------------------------------------------------------------------------------------------------------------
// Values

enum AudioSampleType : std::uint32_t {
    kAudioSampleType_UInt8 = 10,   // 128 is zero
    kAudioSampleType_Int16 = 20,   // little-endian, as all of these
    kAudioSampleType_Int24 = 30,   // three bytes
    kAudioSampleType_Float32 = 40  // full scale is 1
};

enum VideoPixelType : std::int32_t {
    kVideoPixelType_Unknown = 0,
    kVideoPixelType_XRGB_4444_8u = 1,  // four bytes a pixel
    kVideoPixelType_UYVY_422_8u = 2    // two bytes a pixel
};

/// What a plug-in says about an opened or written file.
enum FormatFlag : std::uint32_t {
    kFormatFlag_RawSamples = 1,             // ReadSamplesRaw is served, and the host reads nothing else
    kFormatFlag_RawSamplesInRealTime = 2,   // and fast enough to play from; when writing: can be read meanwhile
    kFormatFlag_ConformUntilEndOfFile = 4,  // the sample count is an estimate, read until nothing more comes
    kFormatFlag_DoNotUseXmpHandler = 8,     // the plug-in itself keeps the XMP packet
    kFormatFlag_WriteXmpAfterStart = 16     // when writing: the XMP packet goes in before the samples
};

/// How a video frame is wanted.
enum VideoFrameFlag : std::uint32_t {
    kVideoFrameFlag_HighQuality = 2,
    kVideoFrameFlag_Draft = 4,
    kVideoFrameFlag_XRGB = 64  // the requested pixel type is kVideoPixelType_XRGB_4444_8u
};

/// Kinds of metadata resources, as id texts. A generic resource is one whole chunk of the file, its
/// 8-byte header included.
inline constexpr const char* kMetadataType_GenericAiff = "FBB4209D-D2CA-4EE9-A569-B9EB30D33B81";
inline constexpr const char* kMetadataType_GenericWave = "D3F80001-8DFA-4E93-B85C-B94A96522E45";
inline constexpr const char* kMetadataType_Xmp = "0D2AE778-D75A-41EA-8B43-55E42F73BA5B";

// ---------------------------------------------------------------------------------------------------------------------
// Texts in lists and buffers

struct FerroStringNode {
    FerroStringNode* next = nullptr;
    FerroStringNode* previous = nullptr;
    const char* text = nullptr;
};

/// A circular list of 8-bit texts. The sentinel is no element; nodes without text are passed over.
struct FerroStringList {
    std::uint32_t reserved = 0;
    FerroStringNode* sentinel = nullptr;
    std::uint64_t count = 0;
};
static_assert(offsetof(FerroStringList, sentinel) == 8 && offsetof(FerroStringList, count) == 16);
static_assert(offsetof(FerroStringNode, previous) == 8 && offsetof(FerroStringNode, text) == 16);

template <class Function>
void ForEachText(const FerroStringList* inList, Function inFunction) {
    if (!inList || !inList->sentinel) return;
    for (const FerroStringNode* node = inList->sentinel->next; node && node != inList->sentinel; node = node->next)
        if (node->text) inFunction(node->text);
}

/// Makes a FerroStringList and owns its texts.
class FerroStringListOwner {
public:
    FerroStringListOwner() {
        mSentinel.next = mSentinel.previous = &mSentinel;
        mList.sentinel = &mSentinel;
    }
    FerroStringListOwner(const FerroStringListOwner&) = delete;
    FerroStringListOwner& operator=(const FerroStringListOwner&) = delete;

    void Add(const char* inText) {
        Entry& entry = mEntries.emplace_back();
        entry.text = inText;
        entry.node = {&mSentinel, mSentinel.previous, entry.text.c_str()};
        mSentinel.previous->next = &entry.node;
        mSentinel.previous = &entry.node;
        ++mList.count;
    }
    const FerroStringList* Get() const { return &mList; }

private:
    struct Entry {
        FerroStringNode node;
        std::string text;
    };
    std::list<Entry> mEntries;  // never moves an entry, whose node and text are pointed to
    FerroStringNode mSentinel;
    FerroStringList mList;
};

/// A text buffer that the plug-in provides and the host fills. When the text does not fit, the host puts a new array
/// (new char[capacity]) in place of the old one and leaves the old one to the plug-in, which then owns both.
struct FerroStringBuffer {
    void* reserved1 = nullptr;
    char* data = nullptr;
    std::uint32_t reserved2[3] = {};
    std::int32_t length = 0;    // without the NUL
    std::int32_t capacity = 0;  // bytes at data
};
static_assert(offsetof(FerroStringBuffer, data) == 8 && offsetof(FerroStringBuffer, length) == 28 &&
              offsetof(FerroStringBuffer, capacity) == 32);

// ---------------------------------------------------------------------------------------------------------------------
// General interfaces

/// GetInfo: what the plug-in is and which file types it serves. Without an id, a type to import or export, or
/// kFerroInterfaceVersion_First as its first version number, it is not used.
class FerroGetFerroInfoInterface {
public:
    virtual ~FerroGetFerroInfoInterface() = default;
    virtual void SetVersion(std::uint32_t inFirst, std::uint32_t inSecond) = 0;
    virtual void GetHostVersion(std::uint32_t* outFirst, std::uint32_t* outSecond) = 0;
    virtual void SetIdAndName(const char* inId, const char16_t* inName) = 0;  // 36 characters with hyphens
    /// A type needs a title and at least one extension (without its dot). The format id names the type in settings; it
    /// and the further text may be null.
    virtual void AddImportFileType(const char16_t* inTitle, const char16_t* inFormatId,
                                   const FerroStringList* inExtensions, const char16_t* inText) = 0;
    virtual void AddExportFileType(const char16_t* inTitle, const char16_t* inFormatId,
                                   const FerroStringList* inExtensions, const char16_t* inText) = 0;
};

/// What the user is told.
class FerroErrorInterface {
public:
    virtual ~FerroErrorInterface() = default;
    virtual void SetErrorText(const char16_t* inText) = 0;
    virtual const char16_t* GetErrorText() = 0;
    virtual bool HasError() = 0;  // an error text is set
    virtual void AddWarning(const char16_t* inText) = 0;
    virtual const char16_t* GetWarning(std::int32_t inIndex) = 0;  // empty when out of range
    virtual std::uint64_t GetWarningCount() = 0;
    virtual void ClearWarnings() = 0;
};

/// The video streams of a file, or the one format in which a frame is wanted. Indices out of range are ignored by
/// setters and give 0, 0/1, an aspect ratio of 1 and no text.
class FerroVideoFormatInterface {
public:
    virtual ~FerroVideoFormatInterface() = default;
    virtual std::int32_t GetStreamCount() = 0;
    virtual void SetStreamCount(std::int32_t inCount) = 0;
    virtual std::uint32_t GetFrameCount(std::int32_t inStream) = 0;
    virtual void SetFrameCount(std::int32_t inStream, std::uint32_t inCount) = 0;
    virtual VideoPixelType GetPixelType(std::int32_t inStream) = 0;
    virtual void SetPixelType(std::int32_t inStream, VideoPixelType inType) = 0;
    virtual double GetFrameRate(std::int32_t inStream) = 0;  // frames per second
    virtual void GetFrameRateRational(std::int32_t inStream, std::int64_t* outNumerator,
                                      std::int64_t* outDenominator) = 0;
    virtual void SetFrameRate(std::int32_t inStream, double inRate) = 0;
    virtual void SetFrameRateRational(std::int32_t inStream, std::int64_t inNumerator, std::int64_t inDenominator) = 0;
    virtual std::int32_t GetWidth(std::int32_t inStream) = 0;
    virtual void SetWidth(std::int32_t inStream, std::int32_t inWidth) = 0;
    virtual std::int32_t GetHeight(std::int32_t inStream) = 0;
    virtual void SetHeight(std::int32_t inStream, std::int32_t inHeight) = 0;
    virtual double GetPixelAspectRatio(std::int32_t inStream) = 0;
    virtual void SetPixelAspectRatio(std::int32_t inStream, double inRatio) = 0;
    virtual const char16_t* GetFormatDescription(std::int32_t inStream) = 0;
    virtual void SetFormatDescription(std::int32_t inStream, const char16_t* inText) = 0;
};

/// Format, settings and metadata of one file.
class FerroFormatInterface {
public:
    virtual ~FerroFormatInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual std::int32_t GetSampleRate() = 0;
    virtual void SetSampleRate(std::int32_t inRate) = 0;
    virtual AudioSampleType GetSampleType() = 0;
    virtual void SetSampleType(AudioSampleType inType) = 0;
    virtual std::uint64_t GetChannelCount() = 0;
    virtual void SetChannelCount(std::uint64_t inCount) = 0;  // gives 1, 2 and 6 channels their usual labels
    virtual std::uint32_t GetChannelDescription(std::uint64_t inChannel) = 0;  // speaker label, 0 none
    virtual void SetChannelDescription(std::uint64_t inChannel, std::uint32_t inDescription) = 0;
    virtual FerroVideoFormatInterface* GetVideoFormatInterface() = 0;
    virtual void SetFormatID(const char16_t* inId) = 0;  // one of the plug-in's file types; null: none
    virtual const char16_t* GetFormatID() = 0;
    virtual const char16_t* GetPrivateSettings() = 0;  // the plug-in's own text, which the host only keeps
    virtual void SetPrivateSettings(const char16_t* inSettings) = 0;
    virtual void SetExportInfoText(const char* inText) = 0;
    virtual const char* GetExportInfoText() = 0;
    virtual void SetXmpHandlerId(std::uint32_t inId) = 0;
    virtual std::uint32_t GetXmpHandlerId() = 0;
    virtual void SetExportInfoValue(std::uint32_t inValue) = 0;
    virtual std::uint32_t GetExportInfoValue() = 0;
    /// Announces an item of the file's metadata; its bytes are asked for with the cookie, by ReadMetadata.
    virtual bool AddMetadataResource(std::uint64_t inCookie, const char* inType, std::uint64_t inSize,
                                     double inLocationHint) = 0;
    virtual std::int32_t GetMetadataResourceCount() = 0;
    virtual bool GetMetadataResourceInfo(std::int32_t inIndex, FerroStringBuffer* outType, std::uint64_t* outSize,
                                         double* outLocationHint) = 0;
    virtual bool ReadMetadataResource(std::int32_t inIndex, void* outBytes, std::int64_t inOffset,
                                      std::int64_t inSize) = 0;
    virtual void SetSampleCount(std::int64_t inCount) = 0;
    virtual std::int64_t GetSampleCount() = 0;
    virtual void AddAllowedExtensions(const FerroStringList* inExtensions) = 0;
    virtual const FerroStringList* GetAllowedExtensions() = 0;
    /// Who read the media that this file was made from, and with which settings.
    virtual void GetOriginalMediaSettings(const char** outPlugInId, const char16_t** outFormatId,
                                          const char16_t** outPrivateSettings) = 0;
};

// ---------------------------------------------------------------------------------------------------------------------
// Reading

class FerroPreOpenInterface {
public:
    virtual ~FerroPreOpenInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual void SetRequiresUserInteraction(bool inRequired) = 0;  // the import settings dialog must come first
    virtual bool GetRequiresUserInteraction() = 0;
    virtual const char16_t* GetFilePath() = 0;
    virtual const char* GetFilePathUTF8() = 0;
};

class FerroRunImportSettingsDialogInterface {
public:
    virtual ~FerroRunImportSettingsDialogInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual const char16_t* GetFilePath() = 0;
    virtual const char* GetFilePathUTF8() = 0;
    virtual FerroFormatInterface* GetFormatInterface() = 0;
    virtual void* GetParentWindow() = 0;  // may be null
    virtual void SetCancelled(bool inCancelled) = 0;
    virtual bool GetCancelled() = 0;
};

/// The format interface only tells what is known so far; the file's own format is told at GetVideoFormat.
class FerroOpenInterface {
public:
    virtual ~FerroOpenInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual const char16_t* GetFilePath() = 0;
    virtual const char* GetFilePathUTF8() = 0;
    virtual FerroFormatInterface* GetFormatInterface() = 0;
    virtual void SetSessionData(void* inData) = 0;
    virtual void* GetSessionData() = 0;
    virtual void SetFormatFlags(std::uint32_t inFlags) = 0;  // FormatFlag
    virtual std::uint32_t GetFormatFlags() = 0;
    virtual void SetFormatDescription(const char16_t* inText) = 0;
    virtual const char16_t* GetFormatDescription() = 0;
    virtual void SetBitRate(std::int32_t inRate) = 0;
    virtual std::int32_t GetBitRate() = 0;
    virtual void SetOpenHint(std::uint64_t inHint) = 0;
    virtual std::uint64_t GetOpenHint() = 0;
};

/// Samples go into one buffer a channel, in the file's sample type.
class FerroReadSamplesInterface {
public:
    virtual ~FerroReadSamplesInterface() = default;
    virtual std::int64_t GetStartSample() = 0;
    virtual std::int64_t GetSampleCount() = 0;
    virtual void* GetChannelBuffer(std::int32_t inChannel) = 0;  // null: not wanted
    virtual std::int64_t GetBufferSize() = 0;                    // bytes in each buffer
    virtual void SetSamplesRead(std::int64_t inCount) = 0;       // when fewer than asked for
    virtual void SetNewSampleCount(std::int64_t inCount) = 0;    // the file turned out shorter or longer
};

/// Bytes of the sample data as they stand in the file, frame after frame.
class FerroReadSamplesRawInterface {
public:
    virtual ~FerroReadSamplesRawInterface() = default;
    virtual std::int64_t GetByteOffset() = 0;
    virtual std::int64_t GetByteCount() = 0;
    virtual void* GetBuffer() = 0;
};

class FerroReadVideoFrameInterface {
public:
    virtual ~FerroReadVideoFrameInterface() = default;
    virtual std::uint32_t GetFrameNumber() = 0;
    virtual std::uint32_t GetStreamIndex() = 0;
    virtual FerroVideoFormatInterface* GetVideoFormatInterface() = 0;  // one stream: the format wanted
    virtual std::uint32_t GetFrameFlags() = 0;                         // VideoFrameFlag
    virtual void* GetDestination() = 0;
};

class FerroReadMetadataInterface {
public:
    virtual ~FerroReadMetadataInterface() = default;
    virtual std::uint64_t GetResourceCookie() = 0;
    virtual std::int64_t GetOffset() = 0;
    virtual std::int64_t GetSize() = 0;
    virtual void* GetBuffer() = 0;
};

// ---------------------------------------------------------------------------------------------------------------------
// Writing

/// Can these settings be written? Either as they are (Success), or as the plug-in sets them now (SettingsAdjusted).
class FerroGetExportSettingsInfoInterface {
public:
    virtual ~FerroGetExportSettingsInfoInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual FerroFormatInterface* GetFormatInterface() = 0;
    virtual std::uint32_t GetFixFormatMode() = 0;  // 0: anything may change; 1: keep sample rate and channels
    virtual void SetExportInfoNumber(std::uint64_t inNumber) = 0;
    virtual std::uint64_t GetExportInfoNumber() = 0;
    virtual void SetExportInfoFlag(bool inFlag) = 0;
    virtual bool GetExportInfoFlag() = 0;
    virtual void SetLossy(bool inLossy) = 0;  // true until set
    virtual bool GetLossy() = 0;
    virtual void SetExportInfoDescription(const char16_t* inText) = 0;
    virtual const char16_t* GetExportInfoDescription() = 0;
};

class FerroRunExportSettingsDialogInterface {
public:
    virtual ~FerroRunExportSettingsDialogInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual FerroFormatInterface* GetFormatInterface() = 0;
    virtual void* GetParentWindow() = 0;  // may be null
    virtual void SetCancelled(bool inCancelled) = 0;
    virtual bool GetCancelled() = 0;
    virtual std::uint64_t GetFixFormatMask() = 0;  // 7: the dialog may change everything; 0: nothing of the format
};

class FerroWriteStartInterface {
public:
    virtual ~FerroWriteStartInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual const char16_t* GetFilePath() = 0;
    virtual const char* GetFilePathUTF8() = 0;
    virtual FerroFormatInterface* GetFormatInterface() = 0;
    virtual void SetFormatFlags(std::uint32_t inFlags) = 0;  // FormatFlag
    virtual std::uint32_t GetFormatFlags() = 0;
    virtual void SetFormatDescription(const char16_t* inText) = 0;
    virtual const char16_t* GetFormatDescription() = 0;
    virtual void SetSessionData(void* inData) = 0;
    virtual void* GetSessionData() = 0;
};

class FerroWriteSamplesInterface {
public:
    virtual ~FerroWriteSamplesInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual std::int64_t GetStartSample() = 0;
    virtual std::int64_t GetSampleCount() = 0;
    virtual void* GetChannelBuffer(std::int32_t inChannel) = 0;  // samples in the type of the file's format
    virtual FerroFormatInterface* GetFormatInterface() = 0;
};

class FerroWriteFinishInterface {
public:
    virtual ~FerroWriteFinishInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual bool GetAbandoned() = 0;  // true: remove the file
    virtual FerroFormatInterface* GetFormatInterface() = 0;
};

}  // namespace ferro
