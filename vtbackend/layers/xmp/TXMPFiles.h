#pragma once

#include "vtbackend/layers/xmp/TXMPMeta.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

struct TXMPAlbumArt {
    std::uint8_t usage = 0;   // as the file counts them: 3 is the front cover
    std::uint8_t format = 0;  // 1 JPEG, 2 PNG, 0 any other
    std::uint8_t encoding = 0;
    std::string description;
    std::vector<std::uint8_t> image;
};

/// A media file whose metadata are read or written. WAVE, RF64 and MP3 files have a place for them; in all others a
/// packet can only be replaced by one that is no longer.
///
/// Texts that other programs keep outside the packet, as players read them, are read where the packet doesn't say them,
/// and say what the packet says when it has been written.
///
/// Samples never move, and whatever ends the process at any moment of a save leaves a file whose audio opens, whole.
class TXMPFiles {
public:
    enum : std::uint32_t { kFormat_Unknown = 0x20202020, kFormat_WAVE = 0x57415620, kFormat_MP3 = 0x4D503320 };
    enum OpenFlags : std::uint32_t { kOpen_Read = 1, kOpen_Update = 2, kOpen_KnownFormatOnly = 0x20 };
    static constexpr std::uint32_t kHandler_AlbumArt = 0x8000;

    static bool Initialize(const std::string& inPlugInFolder);  // the handlers are built in
    static void Terminate() {}

    TXMPFiles();
    ~TXMPFiles();  // closes without writing

    /// False when there is no such file, or it can't be opened so. The format is found out, whatever is asked for.
    bool OpenFile(const std::string& inPath, std::uint32_t inFormat, std::uint32_t inFlags);
    /// False when there are no texts at all. Those outside of a packet have no length, and leave it as it is.
    bool GetXMP(TXMPMeta& outMeta, std::int32_t& outLength);
    std::uint32_t GetFormat() const;
    bool CanPutXMP(const TXMPMeta& inMeta) const;
    // Kept until the file is closed.
    void PutXMP(const TXMPMeta& inMeta);
    void WriteAlbumArt(std::vector<TXMPAlbumArt> inImages);  // replaces all; an empty list removes them
    void ReadAlbumArt(std::vector<TXMPAlbumArt>& outImages);
    /// Writes. Throws when the file could not be brought up to date. Others read the old metadata until the last step,
    /// around which inAround may do what belongs to it.
    using Step = std::function<void()>;
    void CloseFile(const std::function<void(const Step& inStep)>& inAround = [](const Step& inStep) { inStep(); });

    static std::uint32_t CheckFileFormat(const std::string& inPath);
    static bool GetFormatInfo(std::uint32_t inFormat, std::uint32_t& outHandlerFlags);  // false for an unknown format

private:
    struct Impl;
    std::unique_ptr<Impl> mImpl;  // null while no file is open
};
