/*
 * Finds the program that the desktop has registered for a file extension and builds the command
 * line that starts it. The extension leads to a MIME type in the globs2 files, the type to names
 * of desktop entries in the mimeapps.list and mimeinfo.cache files, and a name to an entry whose
 * Exec line is split, looked up and filled in. Names and folders are tried in order of preference,
 * and the first installed program ends the search. Nothing is kept between calls, and a file that
 * can't be opened counts as one without entries.
 */
#include "vtbackend/metadata/DesktopApplications.h"

#include <unistd.h>

#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <sstream>

namespace vtb {

namespace {

namespace fs = std::filesystem;
using vidavad::UTF8String;

// A variable that is set but empty counts as unset, so the default covers both cases.
UTF8String GetVariable(const char* inName, const UTF8String& inDefault) {
    const char* const value = std::getenv(inName);
    return value && *value ? value : inDefault;
}

// Empty parts are dropped, so the closing semicolon in "a.desktop;b.desktop;" yields two names and
// no empty third.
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
            // Every header line sets the flag anew, so the same key in another section, such as an
            // Exec of its own, isn't taken.
            isInSection = line == "[" + inSection + "]";
        } else if (isInSection && line.compare(0, inKey.size() + 1, inKey + "=") == 0) {
            // The equals sign is part of the comparison, so "Name[de]=" doesn't pass for "Name".
            // For "Exec=thing %f" the value starts at 4 + 1 = 5. The first match wins.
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
            // The pattern has to be the star and the extension exactly, in the same case;
            // "*.tar.thing" doesn't match ".thing". The first matching line decides, so the user's
            // folder outranks the system's.
            if (fields.size() >= 3 && fields[2] == "*" + inExtension) return fields[1];
        }
    }
    return {};
}

/// The names of all programs for a type, the preferred ones first.
std::vector<UTF8String> FindDesktopEntries(const UTF8String& inType) {
    // Duplicates stay in, which costs the caller a second look at most, since it stops at the
    // first entry that works.
    std::vector<UTF8String> entries;
    const auto append = [&](const fs::path& inFile, const UTF8String& inSection) {
        const std::vector<UTF8String> found = Split(ReadEntry(inFile, inSection, inType), ';');
        entries.insert(entries.end(), found.begin(), found.end());
    };
    for (const fs::path& folder : GetFolders("XDG_CONFIG_HOME", "/.config", "XDG_CONFIG_DIRS", "/etc/xdg"))
        append(folder / "mimeapps.list", "Default Applications");
    for (const fs::path& folder : GetDataFolders())
        append(folder / "applications" / "mimeapps.list", "Default Applications");
    for (const fs::path& folder : GetDataFolders()) append(folder / "applications" / "mimeinfo.cache", "MIME Cache");
    return entries;
}

/// Where a program lies; empty when it isn't installed. Without a folder it is looked for where the shell would.
UTF8String FindProgram(const UTF8String& inProgram) {
    const auto isInstalled = [](const fs::path& inPath) {
        std::error_code ignored;
        // Folders can carry the execute permission too, hence the test for a regular file. The
        // error code keeps an unreadable path from throwing.
        return fs::is_regular_file(inPath, ignored) && ::access(inPath.c_str(), X_OK) == 0;
    };
    // A name with a slash is a path already and is never searched for in PATH.
    if (inProgram.find('/') != inProgram.npos) return isInstalled(inProgram) ? inProgram : UTF8String();
    for (const UTF8String& folder : Split(GetVariable("PATH", "/usr/local/bin:/usr/bin:/bin"), ':')) {
        const fs::path program = fs::path(folder) / inProgram;
        if (isInstalled(program)) return program;
    }
    return {};
}

// Quoting is remembered for the whole word, even when only part of it stood in quotes, because
// FillIn copies such words without looking for codes.
struct Word {
    UTF8String text;
    bool isQuoted = false;
};

/// Blanks separate words; between double quotes they don't, and a backslash takes the next character's meaning away.
std::vector<Word> SplitCommand(const UTF8String& inCommand) {
    std::vector<Word> words;
    bool isInWord = false, isInQuotes = false;
    for (std::size_t i = 0; i < inCommand.size(); ++i) {
        const char character = inCommand[i];
        if (character == ' ' && !isInQuotes) {
            isInWord = false;
            continue;
        }
        // The word begins before its character is examined, so a bare pair of quotes gives an
        // empty word rather than none.
        if (!isInWord) words.emplace_back();
        isInWord = true;
        if (character == '"') {
            isInQuotes = !isInQuotes;
            words.back().isQuoted = true;
        } else {
            // Stepping over the character after the backslash keeps an escaped quote from closing
            // the quotes. Outside quotes, or at the very end, a backslash is an ordinary
            // character.
            const bool isEscaped = character == '\\' && isInQuotes && i + 1 < inCommand.size();
            words.back().text += isEscaped ? inCommand[++i] : character;
        }
    }
    return words;
}

/// The arguments of a command line, its program left out, with its codes filled in: "%f" and its relatives are the
/// file, "%c" the program's name, "%k" the entry, "%i" its icon. Quoted words have none, for what stands in quotes may
/// be a script.
std::vector<UTF8String> FillIn(const std::vector<Word>& inWords, const fs::path& inEntry,
                               const std::vector<UTF8String>& inFileArguments) {
    std::vector<UTF8String> arguments;
    bool hasFile = false;
    for (std::size_t i = 1; i < inWords.size(); ++i) {
        const Word& word = inWords[i];
        if (word.isQuoted || word.text.find('%') == word.text.npos) {
            arguments.push_back(word.text);
            continue;
        }
        UTF8String text;
        for (std::size_t k = 0; k < word.text.size(); ++k) {
            // Zero marks an ordinary character, or a percent sign with nothing after it; both are
            // copied as they are.
            const char code = word.text[k] == '%' && k + 1 < word.text.size() ? word.text[++k] : '\0';
            if (!code) {
                text += word.text[k];
            } else if (code == '%') {
                text += code;
            } else if (code == 'c') {
                text += ReadEntry(inEntry, "Desktop Entry", "Name");
            } else if (code == 'k') {
                text += inEntry;
            } else if (code == 'i') {
                // The icon becomes two arguments, "--icon" and its name. Without an icon the word
                // stays empty and is dropped below.
                text = ReadEntry(inEntry, "Desktop Entry", "Icon");
                if (!text.empty()) arguments.push_back("--icon");
            } else if (std::strchr("fFuU", code) && !hasFile && !inFileArguments.empty()) {
                hasFile = true;
                // All but the last file argument become arguments of their own, and the last joins
                // the word. With {"--new", "/a.wav"}, the word "--open=%f" gives "--new" and
                // "--open=/a.wav". A second file code adds nothing, nor does an unknown code.
                arguments.insert(arguments.end(), inFileArguments.begin(), inFileArguments.end() - 1);
                text += inFileArguments.back();
            }
        }
        if (!text.empty()) arguments.push_back(text);
    }
    // A command line without a usable file code still gets the file, at its end.
    if (!hasFile) arguments.insert(arguments.end(), inFileArguments.begin(), inFileArguments.end());
    return arguments;
}

}  // namespace

std::optional<DesktopCommand> FindCommandForExtension(const UTF8String& inExtension,
                                                      const std::vector<UTF8String>& inFileArguments) {
    const UTF8String type = inExtension.empty() ? UTF8String() : FindType(inExtension);
    // An empty extension must not reach FindType, where it would match the pattern "*".
    if (type.empty()) return {};
    for (const UTF8String& name : FindDesktopEntries(type)) {
        for (const fs::path& folder : GetDataFolders()) {
            const fs::path entry = folder / "applications" / name;
            const std::vector<Word> words = SplitCommand(ReadEntry(entry, "Desktop Entry", "Exec"));
            // No words means that this folder lacks the entry or its Exec line, so the next folder
            // is asked for the same name.
            if (words.empty()) continue;
            const UTF8String program = FindProgram(words.front().text);
            if (program.empty()) break;  // uninstalled; the next one may be there
            DesktopCommand command{ReadEntry(entry, "Desktop Entry", "Path"), FillIn(words, entry, inFileArguments)};
            // FillIn leaves the program out, so the path that FindProgram found goes in front.
            command.arguments.insert(command.arguments.begin(), program);
            if (command.folder.empty()) command.folder = fs::path(program).parent_path();
            return command;
        }
    }
    return {};
}

}  // namespace vtb
