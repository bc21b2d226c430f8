/// The format plug-in interface: all that an engine and its format plug-ins know of each other.
///
/// A plug-in is a shared module with the extension ".ferro" that exports one function, FerroInterface. The host calls
/// it with a command, the plug-in's own pointer for an open file (the session data), and the interface object that
/// belongs to the command. The plug-in fetches its inputs from that object, delivers its results to it, and answers
/// with a return code: 0 for success.
///
/// The module
///   The host looks for modules in the folder Plug-Ins/Ferro beside the program and beside its own library. It has one
///   loaded by another process first, to see whether its start-up code crashes. Then come GetInfo and Startup, which
///   must succeed, and at last Shutdown, also for a module that was refused. Files that are open then get no further
///   command: Shutdown frees what they hold. The module may be loaded again afterwards. A program that ends early sends
///   no Shutdown, nor any other command once the static objects of modules end.
///
/// Reading a file
///   PreOpenForRead, OpenForRead and GetVideoFormat come in this order and must succeed; GetVideoFormat tells the
///   format of the audio, whether there is video or not. PreOpenForRead only looks for what the private settings have
///   to tell: it is left out when they are known, as for a document that is opened again, so OpenForRead must not rely
///   on it. Then come reads, in any order and number, perhaps CloseAudio, after which only metadata and
///   pictures are read, and at last Close. A failed OpenForRead has no session: the plug-in frees what it made. After a
///   failed GetVideoFormat comes Close. A failed read ends nothing, and may be tried again. While others are to write
///   or replace the file, the host closes it, and opens it again afterwards.
///
///   A plug-in delivers samples in one of two ways. With ReadSamples, the host copies the audio of a file into
///   temporary storage when it is opened. With kFormatFlag_RawSamples and ReadSamplesRaw it copies nothing, and reads
///   the samples whenever they are needed, also after a crash: that is for files whose samples can be had at once at
///   any position.
///
///   Sound and pictures begin at the same moment. Where the file has one of them begin later, the plug-in fills up with
///   silence, or with its first picture; samples that an encoder only put in to get going are left out. The first
///   picture is number 0. A variable rate is told as 1000 pictures a second: each number then asks for the picture that
///   is there at that thousandth. Pictures behind the count that was told are asked for when somebody makes a clip
///   longer than its film; the last one does for them. Played backwards they are asked for one by one, so a plug-in
///   that must decode from an earlier one on keeps what it passes. A file with several sounds is opened once for each
///   of them, and the private settings tell which. A film is opened once more for its pictures, so that the sound goes
///   on while one of them hangs; where that fails, they come from the first session.
///
/// Writing a file
///   GetExportSettingsInfo says whether the settings can be written, and is asked before each file. WriteStart makes
///   the file, in place of one that is there; when it fails there is no session, and the plug-in removes what it made.
///   WriteSamples comes for one block after the other. WriteFinish ends the session, whatever it answers: also after a
///   failed WriteSamples, and with GetAbandoned when the file is not wanted any more. The plug-in then deletes it.
///
/// Rules for plug-ins
/// - An interface object, and every text it returns, lives until the command returns; a text also ends with the next
///   setter called on the same object. Texts that the plug-in passes are copied.
/// - Commands of different sessions may come at the same time on different threads; those of one session come one by
///   one, but not always on one thread.
/// - A command may come without session data when a file was never opened or is closed already: answer with an error.
/// - A command that the plug-in has nothing for is answered with UnsupportedCommand, one that it doesn't know with
///   UnknownCommand.
/// - What a command throws, and most crashes in it, the host takes for a failure. It shows the text of the error
///   interface to the user, and for a failure without a text one that belongs to the return code.
/// - The order of the functions in each interface is the binary contract. Never reorder them; add none in between.
///
/// Units and limits: a frame is one sample of each channel. Positions and counts of audio are in frames, unless they
/// are called bytes. Channels have the same order in buffers, in frames and in GetChannelDescription, which tells what
/// each of them is. Of a file that is read, the plug-in chooses it, and takes that of the file; of one that is written
/// it is that of WAVE files (left, right, centre, low frequencies, surrounds), or the document's where not every
/// channel has a speaker of its own, and the plug-in puts the channels into the order that its format wants. Files have
/// up to kMostChannelsOfFile channels and 1 to 10000000 frames a second; from 6000 to 192000 they can be played. Texts
/// end with a NUL and are not null unless that is allowed. char16_t texts are UTF-16, char texts UTF-8.
///
/// GetFilePathUTF8 gives a path as the system takes it: pass it on to open or fopen as it is. The name of a file need
/// not be UTF-8, and GetFilePath cannot tell such names to others than the host.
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
/// differs. Functions that came with a later second number say so: they are missing in hosts of an earlier one.
inline constexpr std::uint32_t kFerroInterfaceVersion_First = 1;
inline constexpr std::uint32_t kFerroInterfaceVersion_Second = 3;

/// The exported function, by the name kFerroInterfaceName.
using FerroInterfaceFunction = std::int32_t (*)(std::int32_t inCommand, void* inSessionData, void* inInterface);
inline constexpr const char* kFerroInterfaceName = "FerroInterface";
#define FERRO_EXPORT extern "C" __attribute__((visibility("default")))

// ---------------------------------------------------------------------------------------------------------------------
// Values

constexpr std::uint64_t kMostChannelsOfFile = 32;

enum AudioSampleType : std::uint32_t {
    kAudioSampleType_UInt8 = 10,   // 128 is zero
    kAudioSampleType_Int16 = 20,   // little-endian, as all of these
    kAudioSampleType_Int24 = 30,   // three bytes
    kAudioSampleType_Float32 = 40  // full scale is 1
};

enum VideoPixelType : std::int32_t {
    kVideoPixelType_Unknown = 0,
    kVideoPixelType_XRGB_4444_8u = 1,  // four bytes a pixel: nothing, red, green, blue, from 0 to 255
    kVideoPixelType_UYVY_422_8u = 2    // four bytes for two pixels: U, Y, V, Y; Y from 16 to 235
};

/// What a plug-in says about an opened or written file.
enum FormatFlag : std::uint32_t {
    kFormatFlag_RawSamples = 1,             // ReadSamplesRaw is served, and ReadSamples is not asked
    kFormatFlag_RawSamplesInRealTime = 2,   // and fast enough to play from; when writing: can be read meanwhile
    kFormatFlag_ConformUntilEndOfFile = 4,  // the sample count is an estimate: ReadSamples is asked until nothing comes
    kFormatFlag_DoNotUseXmpHandler = 8,     // the plug-in itself reads and writes the XMP packet, as metadata resource
    kFormatFlag_WriteXmpAfterStart = 16     // when writing: changes nothing, the XMP packet comes after WriteFinish
};

/// How a video frame is wanted. Without one of the first two: in between.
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
/// kFerroInterfaceVersion_First as its first version number, it is not used. The host may keep the answers between
/// runs, until the module's file changes.
class FerroGetFerroInfoInterface {
public:
    virtual ~FerroGetFerroInfoInterface() = default;
    virtual void SetVersion(std::uint32_t inFirst, std::uint32_t inSecond) = 0;
    virtual void GetHostVersion(std::uint32_t* outFirst, std::uint32_t* outSecond) = 0;
    /// The id is a GUID of the plug-in's own that never changes: 36 characters with hyphens and without braces.
    /// Documents and settings name the plug-in by it.
    virtual void SetIdAndName(const char* inId, const char16_t* inName) = 0;
    /// A type needs a title for the user and at least one extension (without its dot). The format id names the type in
    /// settings; it may be null when there is one type only, and the further text, which applications may show, always.
    virtual void AddImportFileType(const char16_t* inTitle, const char16_t* inFormatId,
                                   const FerroStringList* inExtensions, const char16_t* inText) = 0;
    virtual void AddExportFileType(const char16_t* inTitle, const char16_t* inFormatId,
                                   const FerroStringList* inExtensions, const char16_t* inText) = 0;
};

/// What the user is told: an error text when a command fails, in whole sentences, and warnings when it succeeds.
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

/// The video streams of a file, or the one format in which a frame is wanted. Only the first stream is used. A file
/// without video leaves all as it is. Indices out of range are ignored by setters and give 0, 0/1, an aspect ratio of 1
/// and no text.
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
    virtual void SetWidth(std::int32_t inStream, std::int32_t inWidth) = 0;  // pixels
    virtual std::int32_t GetHeight(std::int32_t inStream) = 0;
    virtual void SetHeight(std::int32_t inStream, std::int32_t inHeight) = 0;
    virtual double GetPixelAspectRatio(std::int32_t inStream) = 0;
    virtual void SetPixelAspectRatio(std::int32_t inStream, double inRatio) = 0;  // width by height
    virtual const char16_t* GetFormatDescription(std::int32_t inStream) = 0;
    virtual void SetFormatDescription(std::int32_t inStream, const char16_t* inText) = 0;
};

/// Format, settings and metadata of one file. Setters count at GetVideoFormat and GetDefaultFormat, where the plug-in
/// tells everything, at GetExportSettingsInfo, and in the dialogs. Everywhere else the object only tells what is known.
class FerroFormatInterface {
public:
    virtual ~FerroFormatInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual std::int32_t GetSampleRate() = 0;
    virtual void SetSampleRate(std::int32_t inRate) = 0;  // frames a second
    virtual AudioSampleType GetSampleType() = 0;
    virtual void SetSampleType(
        AudioSampleType inType) = 0;  // in which samples cross the interface, whatever the file has
    virtual std::uint64_t GetChannelCount() = 0;
    virtual void SetChannelCount(std::uint64_t inCount) = 0;  // gives 1, 2 and 6 channels their usual labels
    /// The speaker of a channel: 0 none, 100 left, 101 right, 102 centre, 103 low frequencies, 104 left surround, 105
    /// right surround, 106 back centre, 107 left and 108 right of the centre, 109 left side, 110 right side; above the
    /// listener 111 centre, 112 front left, 113 front right, 114 front centre, 115 back left, 116 back right, 117 back
    /// centre; 134 for the first channel of ambisonic audio.
    virtual std::uint32_t GetChannelDescription(std::uint64_t inChannel) = 0;
    virtual void SetChannelDescription(std::uint64_t inChannel, std::uint32_t inDescription) = 0;
    virtual FerroVideoFormatInterface* GetVideoFormatInterface() = 0;
    virtual void SetFormatID(const char16_t* inId) = 0;  // one of the plug-in's file types; null: none
    virtual const char16_t* GetFormatID() = 0;
    /// The plug-in's own text, such as the quality that the user chose. The host keeps it with the document and hands
    /// it back when the file is opened again or written.
    virtual const char16_t* GetPrivateSettings() = 0;
    virtual void SetPrivateSettings(const char16_t* inSettings) = 0;
    virtual void SetExportInfoText(const char* inText) = 0;  // for the application; the engine doesn't read it
    virtual const char* GetExportInfoText() = 0;
    /// At GetExportSettingsInfo: who writes XMP metadata into the finished file, as four characters in one number, the
    /// first in the highest byte: "WAV ", "AIFF", "MP3 " or "MOV ". Four blanks, as it is at first, for nobody.
    virtual void SetXmpHandlerId(std::uint32_t inId) = 0;
    virtual std::uint32_t GetXmpHandlerId() = 0;
    virtual void SetExportInfoValue(std::uint32_t inValue) = 0;  // for the application, as the text is
    virtual std::uint32_t GetExportInfoValue() = 0;
    /// At GetVideoFormat: announces an item of the file's metadata. inCookie is the plug-in's own number for it, with
    /// which ReadMetadata asks for the bytes until the file is closed. The type is one of kMetadataType. The hint tells
    /// where in the file the item lies: 0 before the samples, 1 behind them.
    virtual bool AddMetadataResource(std::uint64_t inCookie, const char* inType, std::uint64_t inSize,
                                     double inLocationHint) = 0;
    /// When writing: what is to go into the file. Items of types that it cannot hold are left out.
    virtual std::int32_t GetMetadataResourceCount() = 0;
    virtual bool GetMetadataResourceInfo(std::int32_t inIndex, FerroStringBuffer* outType, std::uint64_t* outSize,
                                         double* outLocationHint) = 0;
    /// False unless all of the bytes were read. Up to 134217727 at a time.
    virtual bool ReadMetadataResource(std::int32_t inIndex, void* outBytes, std::int64_t inOffset,
                                      std::int64_t inSize) = 0;
    virtual void SetSampleCount(std::int64_t inCount) = 0;  // frames
    virtual std::int64_t GetSampleCount() = 0;
    /// At GetExportSettingsInfo: what files with these settings may be called, if not all that the file type lists.
    virtual void AddAllowedExtensions(const FerroStringList* inExtensions) = 0;
    virtual const FerroStringList* GetAllowedExtensions() = 0;
    /// Who read the media that this file was made from, and with which settings.
    virtual void GetOriginalMediaSettings(const char** outPlugInId, const char16_t** outFormatId,
                                          const char16_t** outPrivateSettings) = 0;
};

// ---------------------------------------------------------------------------------------------------------------------
// Reading

/// PreOpenForRead: a quick look, before anything is opened. Success also when nothing is to be said.
class FerroPreOpenInterface {
public:
    virtual ~FerroPreOpenInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual void SetRequiresUserInteraction(bool inRequired) = 0;  // the import settings dialog must come first
    virtual bool GetRequiresUserInteraction() = 0;
    virtual const char16_t* GetFilePath() = 0;
    virtual const char* GetFilePathUTF8() = 0;
};

/// RunImportSettingsDialog: only comes when PreOpenForRead required it, or the user asks for the settings. The choice
/// goes into the private settings, which OpenForRead then finds.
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

/// OpenForRead. The format interface only tells what is known so far, such as the private settings; the file's own
/// format is told at GetVideoFormat.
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
    virtual void SetBitRate(std::int32_t inRate) = 0;  // bits a second
    virtual std::int32_t GetBitRate() = 0;
    virtual void SetOpenHint(std::uint64_t inHint) = 0;  // kept, and not used
    virtual std::uint64_t GetOpenHint() = 0;
    /// Since 1.3. Tells whoever waits how far an open that takes long has come, from 0 to 1.
    virtual void SetProgress(float inPart) = 0;
};

/// ReadSamples: samples go into one buffer a channel, in the type told at GetVideoFormat. A plug-in may deliver fewer
/// than are asked for; the host then asks for the rest. Where it delivers none, with Success, the file ends.
class FerroReadSamplesInterface {
public:
    virtual ~FerroReadSamplesInterface() = default;
    virtual std::int64_t GetStartSample() = 0;
    virtual std::int64_t GetSampleCount() = 0;
    virtual void* GetChannelBuffer(std::int32_t inChannel) = 0;  // null: not wanted
    virtual std::int64_t GetBufferSize() = 0;                    // bytes in each buffer
    virtual void SetSamplesRead(std::int64_t inCount) = 0;       // without it: as many as were asked for
    virtual void SetNewSampleCount(std::int64_t inCount) = 0;    // of the whole file, which is shorter or longer
    virtual FerroErrorInterface* GetErrorInterface() = 0;        // since 1.3
};

/// ReadSamplesRaw: the bytes of the samples as if the file were one run of frames in the type told at GetVideoFormat:
/// all channels of the first frame, then those of the next. That need not be how the file has them. A range may begin
/// and end within a frame. The plug-in delivers all of it or answers with an error: it cannot deliver less.
class FerroReadSamplesRawInterface {
public:
    virtual ~FerroReadSamplesRawInterface() = default;
    virtual std::int64_t GetByteOffset() = 0;
    virtual std::int64_t GetByteCount() = 0;
    virtual void* GetBuffer() = 0;
    virtual FerroErrorInterface* GetErrorInterface() = 0;  // since 1.3
};

/// ReadVideoFrame: one picture, line by line from the top, without gaps between lines, in the size that is wanted. It
/// stands upright: whoever held the camera on its side has told the file, and the plug-in turns the picture.
class FerroReadVideoFrameInterface {
public:
    virtual ~FerroReadVideoFrameInterface() = default;
    virtual std::uint32_t GetFrameNumber() = 0;
    virtual std::uint32_t GetStreamIndex() = 0;
    virtual FerroVideoFormatInterface* GetVideoFormatInterface() = 0;  // one stream: the format wanted
    virtual std::uint32_t GetFrameFlags() = 0;                         // VideoFrameFlag
    virtual void* GetDestination() = 0;
    virtual FerroErrorInterface* GetErrorInterface() = 0;  // since 1.3
};

/// ReadMetadata: a range of an item's bytes, which lies within the size that was announced. All of it or an error.
class FerroReadMetadataInterface {
public:
    virtual ~FerroReadMetadataInterface() = default;
    virtual std::uint64_t GetResourceCookie() = 0;
    virtual std::int64_t GetOffset() = 0;
    virtual std::int64_t GetSize() = 0;
    virtual void* GetBuffer() = 0;
    virtual FerroErrorInterface* GetErrorInterface() = 0;  // since 1.3
};

// ---------------------------------------------------------------------------------------------------------------------
// Writing

/// GetExportSettingsInfo: can these settings be written? Either as they are (Success), or as the plug-in sets them now
/// in the format interface (SettingsAdjusted). With any other answer not at all, and the error text tells why.
class FerroGetExportSettingsInfoInterface {
public:
    virtual ~FerroGetExportSettingsInfoInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual FerroFormatInterface* GetFormatInterface() = 0;
    virtual std::uint32_t GetFixFormatMode() = 0;  // 0: anything may change; 1: keep sample rate and channels
    // Number, flag and description are for the application; the engine doesn't read them.
    virtual void SetExportInfoNumber(std::uint64_t inNumber) = 0;
    virtual std::uint64_t GetExportInfoNumber() = 0;
    virtual void SetExportInfoFlag(bool inFlag) = 0;
    virtual bool GetExportInfoFlag() = 0;
    virtual void SetLossy(bool inLossy) = 0;  // reading gives other samples than were written; true until set
    virtual bool GetLossy() = 0;
    virtual void SetExportInfoDescription(const char16_t* inText) = 0;
    virtual const char16_t* GetExportInfoDescription() = 0;
};

/// RunExportSettingsDialog: the user chooses how a file is written. The choice goes into the private settings.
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

/// WriteStart. The format interface has everything that is to go into the file but the samples; what the plug-in needs
/// of it later it also finds at WriteFinish.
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

/// WriteSamples. The host writes each block behind the last one.
class FerroWriteSamplesInterface {
public:
    virtual ~FerroWriteSamplesInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual std::int64_t GetStartSample() = 0;
    virtual std::int64_t GetSampleCount() = 0;
    virtual void* GetChannelBuffer(std::int32_t inChannel) = 0;  // in the format's sample type; null: silence
    virtual FerroFormatInterface* GetFormatInterface() = 0;
};

/// WriteFinish: Success only when the file is whole.
class FerroWriteFinishInterface {
public:
    virtual ~FerroWriteFinishInterface() = default;
    virtual FerroErrorInterface* GetErrorInterface() = 0;
    virtual bool GetAbandoned() = 0;  // true: remove the file
    virtual FerroFormatInterface* GetFormatInterface() = 0;
};

// ---------------------------------------------------------------------------------------------------------------------
// Answering by a list of functions, for plug-ins that don't want to tell the commands apart themselves

/// A function of the plug-in gets the interface object, and before that the session data when it is for an open file;
/// it may also be a member of the session. For example {kFerroInterfaceCommand_ReadSamples, CallFunction<&Read>}.
struct Answer {
    FerroInterfaceCommand command;
    std::int32_t (*function)(void* inSessionData, void* inInterface);
};

template <class Interface>
std::int32_t Call(std::int32_t (*inFunction)(Interface&), void*, void* inInterface) {
    return inFunction(*static_cast<Interface*>(inInterface));
}
template <class Session, class Interface>
std::int32_t Call(std::int32_t (*inFunction)(Session&, Interface&), void* inSession, void* inInterface) {
    if (!inSession) return kFerroInterfaceReturnCode_GeneralError;
    return inFunction(*static_cast<Session*>(inSession), *static_cast<Interface*>(inInterface));
}
template <class Session, class Interface>
std::int32_t Call(std::int32_t (Session::*inFunction)(Interface&), void* inSession, void* inInterface) {
    if (!inSession) return kFerroInterfaceReturnCode_GeneralError;
    return (static_cast<Session*>(inSession)->*inFunction)(*static_cast<Interface*>(inInterface));
}
template <auto kFunction>
std::int32_t CallFunction(void* inSessionData, void* inInterface) {
    return Call(kFunction, inSessionData, inInterface);
}
/// For Close.
template <class Session>
std::int32_t DeleteSession(void* inSessionData, void*) {
    delete static_cast<Session*>(inSessionData);
    return kFerroInterfaceReturnCode_Success;
}

/// What most plug-ins have nothing to do for succeeds without a function.
template <std::size_t kCount>
std::int32_t FindAnswer(const Answer (&inAnswers)[kCount], std::int32_t inCommand, void* inSessionData,
                        void* inInterface) {
    for (const Answer& answer : inAnswers)
        if (answer.command == inCommand) return answer.function(inSessionData, inInterface);
    for (const auto command : {kFerroInterfaceCommand_Startup, kFerroInterfaceCommand_Shutdown,
                               kFerroInterfaceCommand_PreOpenForRead, kFerroInterfaceCommand_CloseAudio})
        if (command == inCommand) return kFerroInterfaceReturnCode_Success;
    return inCommand <= kFerroInterfaceCommand_WriteFinish ? kFerroInterfaceReturnCode_UnsupportedCommand
                                                           : kFerroInterfaceReturnCode_UnknownCommand;
}

}  // namespace ferro
