#include "Classes/Files/Utilities.h"

#include "Classes/Core/Report.h"
#include "Platform/System/Environment.h"

#include <charconv>
#include <iostream>
#include <map>
#include <mutex>
#include <nlohmann/json.hpp>
#include <optional>
#include <random>

namespace BrelkEngine {

namespace {

struct StringValues {
    static StringValues& Get() {
        static StringValues instance;
        return instance;
    }

    std::mutex mutex;
    std::map<std::u16string, WString> values;
};

Json OptionValue(const std::string& text) {
    if (text == "true" || text == "false") return text == "true";
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    if (std::to_string(number) == text) return number;
    return WStringToJson(text);
}

String ReadInputLine(const String& prompt) {
    if (!prompt.empty()) Print(prompt);
    std::string line;
    std::getline(std::cin, line);
    return line;
}

} // namespace

String CreateUuid() {
    constexpr const char* DIGITS = "0123456789abcdef";
    thread_local std::random_device random;
    std::string uuid = "xxxxxxxx-xxxx-4xxx-yxxx-xxxxxxxxxxxx"; // version 4; y is the variant, 8 to b
    uint32_t bits = 0;
    int used = 0;
    for (char& c : uuid) {
        if (c != 'x' && c != 'y') continue;
        bits = used++ % 8 == 0 ? random() : bits >> 4;
        c = DIGITS[c == 'x' ? bits & 0xF : (bits & 0x3) | 0x8];
    }
    return uuid;
}

uint64_t GetMemoryUsage() {
    return Platform::GetResidentMemory();
}

Json ParseCommandLine(int argc, const char* const* argv) {
    Json options;
    std::optional<std::string> pending;
    for (int i = 1; i < argc; ++i) {
        const std::string argument = argv[i];
        if (pending) {
            options[*pending] = OptionValue(argument);
            pending.reset();
        } else if (argument.size() >= 2 && argument[0] == '+') {
            pending = argument.substr(1);
        } else if (argument.size() >= 2 && argument[0] == '-') {
            options[argument.substr(1)] = true;
        }
    }
    return options;
}

String Input(const String& prompt) {
    const String line = ReadInputLine(prompt);
    if (!line.empty()) Print(line);
    return line;
}

WString Input(const WString& prompt) {
    return Input(String(prompt));
}

String Input(const char* prompt) {
    return prompt && *prompt ? ReadInputLine(prompt) : String();
}

void SetStringValue(const WString& key, const WString& value) {
    StringValues& table = StringValues::Get();
    const std::scoped_lock lock(table.mutex);
    table.values[key] = value;
}

WString GetStringValue(const WString& key, const WString& fallback) {
    StringValues& table = StringValues::Get();
    const std::scoped_lock lock(table.mutex);
    const auto found = table.values.find(key);
    return found == table.values.end() ? fallback : found->second;
}

} // namespace BrelkEngine
