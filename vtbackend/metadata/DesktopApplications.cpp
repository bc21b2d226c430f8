#include "vtbackend/metadata/DesktopApplications.h"

#include <unistd.h>

#include <algorithm>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <vector>

namespace vtb {

namespace {

namespace fs = std::filesystem;
using vidavad::UTF8String;

UTF8String GetVariable(const char* inName, const UTF8String& inDefault) {
    const char* const value = std::getenv(inName);
    return value && *value ? value : inDefault;
}

std::vector<UTF8String> Split(const UTF8String& inText, char inSeparator) {
    std::vector<UTF8String> parts;
    std::stringstream stream(inText);
    for (UTF8String part; std::getline(stream, part, inSeparator);) {
        if (!part.empty()) parts.push_back(part);
    }
    return parts;
}

/// The user's own folder goes before the system's.
std::vector<fs::path> GetFolders(const char* inHomeVariable, const char* inHomeDefault, const char* inSystemVariable,
                                 const char* inSystemDefault) {
    std::vector<fs::path> folders = {GetVariable(inHomeVariable, GetVariable("HOME", "/") + inHomeDefault)};
    for (const UTF8String& folder : Split(GetVariable(inSystemVariable, inSystemDefault), ':'))
        folders.push_back(folder);
    return folders;
}

std::vector<fs::path> GetDataFolders() {
    return GetFolders("XDG_DATA_HOME", "/.local/share", "XDG_DATA_DIRS", "/usr/local/share:/usr/share");
}

/// The value of a key in one section of a settings file, or nothing.
UTF8String ReadEntry(const fs::path& inFile, const UTF8String& inSection, const UTF8String& inKey) {
    std::ifstream file(inFile);
    bool isInSection = false;
    for (UTF8String line; std::getline(file, line);) {
        if (!line.empty() && line.front() == '[') {
            isInSection = line == "[" + inSection + "]";
        } else if (isInSection && line.compare(0, inKey.size() + 1, inKey + "=") == 0) {
            return line.substr(inKey.size() + 1);
        }
    }
    return {};
}

/// "50:application/x-thing:*.thing"
UTF8String FindType(const UTF8String& inExtension) {
    for (const fs::path& folder : GetDataFolders()) {
        std::ifstream file(folder / "mime" / "globs2");
        for (UTF8String line; std::getline(file, line);) {
            const std::vector<UTF8String> fields = Split(line, ':');
            if (fields.size() >= 3 && fields[2] == "*" + inExtension) return fields[1];
        }
    }
    return {};
}

UTF8String FindDesktopEntry(const UTF8String& inType) {
    std::vector<fs::path> lists;
    for (const fs::path& folder : GetFolders("XDG_CONFIG_HOME", "/.config", "XDG_CONFIG_DIRS", "/etc/xdg"))
        lists.push_back(folder / "mimeapps.list");
    for (const fs::path& folder : GetDataFolders()) lists.push_back(folder / "applications" / "mimeapps.list");
    for (const fs::path& list : lists) {
        const std::vector<UTF8String> entries = Split(ReadEntry(list, "Default Applications", inType), ';');
        if (!entries.empty()) return entries.front();
    }
    for (const fs::path& folder : GetDataFolders()) {
        const std::vector<UTF8String> entries =
            Split(ReadEntry(folder / "applications" / "mimeinfo.cache", "MIME Cache", inType), ';');
        if (!entries.empty()) return entries.front();
    }
    return {};
}

/// A command without a folder is looked for where the shell would.
UTF8String FindProgram(const UTF8String& inProgram) {
    if (inProgram.empty() || inProgram.find('/') != inProgram.npos) return inProgram;
    for (const UTF8String& folder : Split(GetVariable("PATH", "/usr/local/bin:/usr/bin:/bin"), ':')) {
        const fs::path program = fs::path(folder) / inProgram;
        if (::access(program.c_str(), X_OK) == 0) return program;
    }
    return {};
}

}  // namespace

UTF8String FindApplicationForExtension(const UTF8String& inExtension) {
    const UTF8String type = inExtension.empty() ? UTF8String() : FindType(inExtension);
    const UTF8String entry = type.empty() ? UTF8String() : FindDesktopEntry(type);
    if (entry.empty()) return {};
    for (const fs::path& folder : GetDataFolders()) {
        const UTF8String command = ReadEntry(folder / "applications" / entry, "Desktop Entry", "Exec");
        if (!command.empty()) return FindProgram(GetProgramOfCommand(command));
    }
    return {};
}

UTF8String GetProgramOfCommand(const UTF8String& inCommand) {
    const bool isQuoted = !inCommand.empty() && inCommand.front() == '"';
    return inCommand.substr(isQuoted, inCommand.find(isQuoted ? '"' : ' ', 1) - isQuoted);
}

}  // namespace vtb
