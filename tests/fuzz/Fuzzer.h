/// A parser that is fed with damaged input. Each *.fuzz.cpp defines both functions and becomes a program of its own,
/// which is built on demand (target "fuzzers") and best run with the address sanitizer:
///
///     fuzz_PropList 60        damages the samples for a minute; another number behind it damages them otherwise
///     fuzz_PropList input     reads this file again, in a debugger
#pragma once

#include <string>
#include <vector>

namespace fuzz {

/// Good inputs, which are there to be damaged, and those that once did harm.
std::vector<std::string> MakeSamples();

/// Reads an input, which also lies in a file. It may be refused in any way that its callers expect.
void Read(const std::string& inInput, const std::u16string& inPath);

}  // namespace fuzz
