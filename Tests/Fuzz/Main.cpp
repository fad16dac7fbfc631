// Fuzz TARGET [OPTION...] [INPUT...]: runs one target under libFuzzer, which takes the options. See Docs/Fuzzing.md.

#include "Classes/Core/Event.h"
#include "Tests/Fuzz/FuzzTarget.h"
#include "Tests/Support/Folders.h"
#include "Tests/Support/Isolation.h"

#include <filesystem>
#include <fstream>
#include <iostream>
#include <span>

extern "C" int LLVMFuzzerRunDriver(int* argc, char*** argv, int (*run)(const uint8_t* data, size_t size));

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;
namespace fs = std::filesystem;

namespace {

const FuzzTarget* target = nullptr;

int RunInput(const uint8_t* data, size_t size) {
    target->read(std::string(data, data + size));
    while (PeekEvent()) WaitEvent();
    return 0;
}

void WriteSeeds(const fs::path& corpus) {
    fs::create_directories(corpus);
    int number = 0;
    for (const std::string& seed : target->makeSeeds())
        std::ofstream(corpus / ("seed-" + std::to_string(++number)), std::ios::binary) << seed;
}

} // namespace

int main(int argc, char** argv) {
    const auto& targets = GetFuzzTargets();
    if (argc < 2 || !targets.contains(argv[1])) {
        for (const auto& entry : targets) std::cout << entry.first << '\n';
        return argc < 2 ? EXIT_SUCCESS : EXIT_FAILURE;
    }
    target = &targets.at(argv[1]);
    const std::string results = BuildFolder() + "/Fuzz/" + argv[1];

    // Of two values for an option, the later holds.
    std::vector<std::string> words = {argv[0],          "-max_total_time=600", "-timeout=25",
                                      "-max_len=32768", "-rss_limit_mb=2560",  "-artifact_prefix=" + results + "/"};
    words.push_back("-detect_leaks=0");                 // leaves the slow search to the end of the run
    words.push_back("-entropic_scale_per_exec_time=1"); // prefers quick inputs
    bool hasInputs = false;
    for (const std::string word : std::span(argv + 2, argv + argc)) {
        const bool isInput = !word.starts_with('-');
        words.push_back(isInput ? fs::absolute(word).string() : word);
        hasInputs |= isInput;
    }
    if (!hasInputs) words.push_back(results + "/Corpus");

    setenv("TMPDIR", "/dev/shm", false); // many targets write a file for each input
    IsolateProcess();
    PrepareFuzzing();
    WriteSeeds(results + "/Corpus");

    std::vector<char*> arguments;
    for (std::string& word : words) arguments.push_back(word.data());
    argc = static_cast<int>(arguments.size());
    arguments.push_back(nullptr);
    argv = arguments.data();
    return LLVMFuzzerRunDriver(&argc, &argv, RunInput);
}
