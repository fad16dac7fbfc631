#include "Classes/Core/Json.h"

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
