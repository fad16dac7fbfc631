#include "Classes/Core/Json.h"

#include "Classes/Core/JsonText.h"

#include <gtest/gtest.h>
#include <nlohmann/json.hpp>

using namespace BrelkEngine;

TEST(Json, OnlyAnArrayOfIntegersIsText) {
    const std::pair<const char*, WString> cases[] = {
        {"[72, 105]", "Hi"}, {"[70000, -1]", u"\u1170\uFFFF"}, {"[72, 105.0]", ""}, {"[72, true]", ""}, {"72", ""}};
    for (const auto& [json, text] : cases) EXPECT_EQ(JsonToWString(Json::parse(json)), text) << json;
}

TEST(Json, ParseJsonAcceptsObjectsOnly) {
    EXPECT_EQ(ParseJson(" \n{\"a\": 1}\t"), Json({{"a", 1}}));
    for (const char* text : {"", "[1]", "{broken}", "{\"a\": 1e999}"}) EXPECT_TRUE(ParseJson(text).is_null()) << text;
    const std::string deep = "{\"a\": " + std::string(100'000, '[') + std::string(100'000, ']') + "}";
    EXPECT_TRUE(ParseJson(deep).is_null()) << "copying it would overflow the stack";
}

TEST(Json, ReadingAndWritingMatchTheLibrary) {
    const char* const texts[] = {
        R"({"b": [1, -2, 0, -0, 18446744073709551615, -9223372036854775808], "a": {}, "b2": [[], [{}], ""]})",
        "[1.5, -0.0, 1e3, 2.0, 0.1, 1E-7, 1e+20, 123456789012345678901234567890, 0.30000001192092896]",
        R"(["a\"b\\\u00e9\ud83d\ude00\n\/", "é😀", "\u0001", "", true, false, null])",
        R"({"twice": {"old": 1}, "twice": [2], "é": 3})",
        " \t\r\n7 ",
        "[01]",
        "[1.]",
        "[.5]",
        "[1e]",
        "[+1]",
        "[1,]",
        "[,1]",
        "{\"a\":1,}",
        "{\"a\" 1}",
        "{a: 1}",
        "[1] 2",
        "[1",
        "[\"open",
        "[\"\\x\"]",
        "[\"\\",
        "[\"\n\"]",
        "[\"\xFF\"]",
        "[tru]",
        "[NaN]",
        "[1e999]",
        "",
        "-",
        "{",
        "]",
    };
    for (const char* text : texts) {
        const Json expected = Json::parse(text, nullptr, false), value = Core::ReadJson(text);
        if (expected.is_discarded()) {
            EXPECT_TRUE(value.is_null()) << text;
            continue;
        }
        EXPECT_EQ(value, expected) << text;
        EXPECT_EQ(value.dump(), expected.dump()) << text << ": the kinds of numbers differ";
        EXPECT_EQ(Core::WriteJson(value), expected.dump(1, '\t')) << text;
    }
    EXPECT_THROW(Core::WriteJson("\xFF"), Json::exception);
}
