// libFuzzer's own mutations mostly turn JSON into syntax errors, and know nothing of floats. These fill the gaps.

#include <algorithm>
#include <cstring>
#include <nlohmann/json.hpp>
#include <random>

extern "C" size_t LLVMFuzzerMutate(uint8_t* data, size_t size, size_t maxSize);

namespace {

using nlohmann::json;
using Random = std::minstd_rand;

void ListValues(json& value, std::vector<json*>& values) {
    values.push_back(&value);
    if (value.is_structured())
        for (json& member : value) ListValues(member, values);
}

/// Replaces one value with an awkward one or with another of the document. False when the text is no document.
bool MutateJson(std::string& text, Random& random) {
    static const json AWKWARD =
        json::parse(R"([null, true, "", [], {}, [[]], [{}], -1, 0, 1, 2, 3, 4, 5, 255, 256, 65536,
        2147483647, -2147483648, 4294967295, 18446744073709551615, 0.5, 1e-30, 1e9, 1e19, -3e38, 1e300, "7fc00000",
        "7f800000", "7f7fffff", [0, 0, 0], [0, 0, 0, 0], [1e30, 1e30, 1e30], ".", "/dev/zero"])");
    json document = json::parse(text, nullptr, false);
    if (!document.is_structured()) return false;
    std::vector<json*> values;
    ListValues(document, values);
    json& chosen = *values[random() % values.size()];
    if (chosen.is_array() && !chosen.empty() && random() % 2)
        chosen.push_back(json(chosen.back()));
    else
        chosen = json(random() % 4 ? AWKWARD[random() % AWKWARD.size()] : *values[random() % values.size()]);
    text = document.dump();
    return true;
}

void PlantAwkwardWord(uint8_t* data, size_t size, Random& random) {
    constexpr uint32_t WORDS[] = {0,          1,          0x7fffffff, 0x80000000, 0xffffffff,
                                  0x7f800000, 0x7f7fffff, 0xff7fffff, 0x5f000000, 0x10000};
    const size_t alignment = random() % 2 ? sizeof(uint32_t) : 1;
    const size_t offset = random() % (size - sizeof(uint32_t) + 1) / alignment * alignment;
    std::memcpy(data + offset, &WORDS[random() % std::size(WORDS)], sizeof(uint32_t));
}

} // namespace

extern "C" size_t LLVMFuzzerCustomMutator(uint8_t* data, size_t size, size_t maxSize, unsigned seed) {
    Random random(seed);
    uint8_t* const textEnd = std::find(data, data + size, 0); // a side file may follow
    if (std::string text(data, textEnd); random() % 4 && MutateJson(text, random)) {
        text.append(textEnd, data + size);
        if (text.size() <= maxSize) return std::ranges::copy(text, data).out - data;
    }
    if (size < sizeof(uint32_t) || random() % 3) return LLVMFuzzerMutate(data, size, maxSize);
    PlantAwkwardWord(data, size, random);
    return size;
}
