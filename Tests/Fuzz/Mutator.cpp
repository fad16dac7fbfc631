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

void MutateText(std::string& text) {
    constexpr size_t MOST_GROWTH = 16;
    const size_t size = text.size();
    text.resize(size + MOST_GROWTH);
    text.resize(LLVMFuzzerMutate(reinterpret_cast<uint8_t*>(text.data()), size, text.size()));
}

/// Changes a value but keeps its type, so that the reader goes on. An object may take members from `donor`.
void Vary(json& value, json donor, Random& random) {
    if (value.is_string()) {
        MutateText(value.get_ref<std::string&>());
    } else if (value.is_boolean()) {
        value = !value.get<bool>();
    } else if (value.is_number_integer()) {
        value = value.get<uint64_t>() + random() % 9 - 4;
    } else if (value.is_object() && donor.is_object()) {
        value.insert(donor.begin(), donor.end());
    } else if (value.is_structured() && !value.empty()) {
        const auto member = std::next(value.begin(), random() % value.size());
        if (value.is_array() && random() % 2)
            value.push_back(json(*member));
        else
            value.erase(member);
    }
}

/// Varies one value, or replaces it with an awkward one or with another of the document. False for other texts.
bool MutateJson(std::string& text, Random& random) {
    static const json AWKWARD =
        json::parse(R"([null, true, "", [], {}, [[]], [{}], -1, 0, 1, 2, 3, 4, 5, 255, 256, 65536,
        2147483647, -2147483648, 4294967295, 18446744073709551615, 0.5, 1e-30, 1e9, 1e19, -3e38, 1e300, "7fc00000",
        "7f800000", "7f7fffff", [0, 0, 0], [0, 0, 0, 0], [1e30, 1e30, 1e30], ".", "/dev/zero"])");
    json document = json::parse(text, nullptr, false);
    if (!document.is_structured()) return false;
    std::vector<json*> values;
    ListValues(document, values);
    json &chosen = *values[random() % values.size()], &other = *values[random() % values.size()];
    if (random() % 2 && !chosen.is_number_float())
        Vary(chosen, other, random);
    else
        chosen = json(random() % 4 ? AWKWARD[random() % AWKWARD.size()] : other);
    text = document.dump(-1, ' ', false, json::error_handler_t::replace);
    return true;
}

/// The document is the first chunk of a GLB file, or else ends at a zero byte, which a side file may follow.
bool MutateDocument(std::string& file, Random& random) {
    constexpr size_t GLB_LENGTH_OFFSET = 12, GLB_TEXT_OFFSET = 20;
    const bool isGLB = file.starts_with("glTF") && file.size() > GLB_TEXT_OFFSET;
    const size_t start = isGLB ? GLB_TEXT_OFFSET : 0;
    uint32_t length = std::strlen(file.c_str());
    if (isGLB) std::memcpy(&length, &file[GLB_LENGTH_OFFSET], sizeof length);

    std::string text = file.substr(start, length);
    if (!MutateJson(text, random)) return false;
    file.replace(start, length, text);
    length = text.size();
    if (isGLB) std::memcpy(&file[GLB_LENGTH_OFFSET], &length, sizeof length);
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
    if (std::string file(data, data + size); random() % 4 && MutateDocument(file, random) && file.size() <= maxSize)
        return std::ranges::copy(file, data).out - data;
    if (size < sizeof(uint32_t) || random() % 3) return LLVMFuzzerMutate(data, size, maxSize);
    PlantAwkwardWord(data, size, random);
    return size;
}
