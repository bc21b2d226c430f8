/// The main function of all fuzzers. What parsers do with names out of a damaged file is anybody's guess, so they work
/// as an ordinary user in a folder of their own. It stays behind, with the input in it, when one of them falls.
#include "fuzz/Fuzzer.h"
#include "support/OrdinaryUser.h"

#include <sys/prctl.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <random>

namespace {

namespace fs = std::filesystem;

constexpr unsigned kMostSecondsPerInput = 30;   // on a busy machine, with sanitizers
constexpr std::size_t kLongestInput = 1 << 16;  // of those that are made: many short ones find more

[[noreturn]] void Fail(const char* inWhat) {
    std::perror(inWhat);
    std::exit(2);
}

void LeaveAdministration(const fs::path& inFolder) {
    if (::geteuid() != 0) return;
    if (!test::GiveToOrdinaryUser(inFolder) || !test::BecomeOrdinaryUser()) Fail("cannot become an ordinary user");
    ::prctl(PR_SET_DUMPABLE, 1);  // or nothing could show where it fell
}

void Read(const std::string& inInput) {
    const fs::path file = fs::current_path() / "input";
    fs::remove(file);
    std::ofstream(file, std::ios::binary) << inInput;
    ::alarm(kMostSecondsPerInput);  // ends the process
    fuzz::Read(inInput, file.u16string());
    ::alarm(0);
}

/// Changes inputs as disks, editors and attackers do.
class Damage {
public:
    explicit Damage(std::size_t inSeed) : mRandom(inSeed) {}

    std::string Apply(std::string inInput, const std::string& inOther) {
        for (std::size_t steps = 1 + Below(6); steps > 0; --steps) Change(inInput, inOther);
        if (inInput.size() > kLongestInput) inInput.resize(kLongestInput);
        return inInput;
    }

    std::size_t Below(std::size_t inCount) { return inCount ? mRandom() % inCount : 0; }

private:
    void Change(std::string& ioInput, const std::string& inOther) {
        const std::size_t place = Below(ioInput.size()), rest = ioInput.size() - place;
        const std::size_t length = Below(std::min<std::size_t>(rest, Below(2) ? 8 : 1000)) + 1;
        switch (Below(7)) {
            case 0:
                if (rest) ioInput[place] = static_cast<char>(mRandom());
                break;
            case 1:
                if (rest) ioInput[place] = "\0\xFF\x7F\x80<>[]{}\"'&;/=:,"[Below(19)];
                break;
            case 2: {  // a size or a count
                constexpr std::uint32_t kNumbers[] = {0, 1, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0xFFFFFFF8, 0x01000000};
                const std::uint32_t number = kNumbers[Below(std::size(kNumbers))];
                for (std::size_t i = 0; i < std::min<std::size_t>(rest, 4); ++i)
                    ioInput[place + i] = static_cast<char>(number >> 8 * i);
                break;
            }
            case 3:
                ioInput.erase(place, length);
                break;
            case 4: {  // nests what nests
                const std::string part = ioInput.substr(place, length);
                for (std::size_t times = Below(4) ? 1 : Below(1000); times > 0 && ioInput.size() < kLongestInput;
                     --times)
                    ioInput.insert(place, part);
                break;
            }
            case 5:
                ioInput.insert(place, inOther, Below(inOther.size()), length);
                break;
            default:
                ioInput.resize(place);
        }
    }

    std::mt19937_64 mRandom;
};

void ReadDamaged(std::vector<std::string> inSamples, double inSeconds, std::size_t inSeed) {
    using Clock = std::chrono::steady_clock;
    std::size_t count = 0;
    std::erase_if(inSamples, [](const std::string& inSample) { return inSample.size() > kLongestInput; });
    Damage damage(inSeed);
    const auto pick = [&]() -> const std::string& { return inSamples[damage.Below(inSamples.size())]; };
    for (const auto start = Clock::now(); std::chrono::duration<double>(Clock::now() - start).count() < inSeconds;
         ++count) {
        const std::string& sample = pick();
        Read(damage.Apply(sample, pick()));
    }
    std::printf("%zu damaged inputs\n", count);
}

}  // namespace

/// Large claims are refused before memory is set aside for them. What is never freed is the tests' business.
extern "C" const char* __asan_default_options() {
    return "detect_leaks=0:max_allocation_size_mb=1024:hard_rss_limit_mb=3000";
}

int main(int inCount, char** inArguments) {
    const char* const argument = inCount > 1 ? inArguments[1] : "10";
    std::string input;
    const bool isFile = fs::exists(argument);
    if (isFile) {
        std::ifstream file(argument, std::ios::binary);
        input.assign(std::istreambuf_iterator<char>(file), {});
    }
    std::string folder = (fs::temp_directory_path() / "fuzz-XXXXXX").string();
    if (!::mkdtemp(folder.data()) || ::chdir(folder.c_str()) != 0) Fail("cannot make a folder");
    LeaveAdministration(folder);
    std::printf("%s in %s: ", fs::path(inArguments[0]).filename().c_str(), folder.c_str());
    std::fflush(stdout);
    const std::vector<std::string> samples = fuzz::MakeSamples();
    for (const std::string& sample : isFile ? std::vector{input} : samples) Read(sample);
    if (!isFile) ReadDamaged(samples, std::atof(argument), inCount > 2 ? std::strtoul(inArguments[2], nullptr, 10) : 1);
    std::error_code ignored;
    fs::remove_all(folder, ignored);
}
