#pragma once

#include <filesystem>

/// Writes a piece for two guitars, for want of a recording.
void WriteTune(const std::filesystem::path& inPath);
