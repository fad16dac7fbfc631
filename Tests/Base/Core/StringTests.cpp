#include "Classes/Core/Json.h"
#include "Classes/Files/Language.h"
#include "Tests/Support/Folders.h"

#include <gmock/gmock.h>

using namespace BrelkEngine;
using testing::ElementsAreArray;

TEST(String, ConversionKeepsEveryByte) {
    EXPECT_EQ(WString("Größe €😀"), u"Größe €😀");
    for (const char* text : {"Größe €😀", "latin-1 \xE9t\xE9", "cut \xF0\x9F", "overlong \xC0\xAF", "\xED\xB2\x80"})
        EXPECT_EQ(WString(text).ToUtf8(), text);
}

TEST(String, NarrowAndWideTextsMix) {
    const WString wide = u"é";
    const String narrow = "ü";
    EXPECT_EQ("<" + wide + narrow + std::string("-") + u'x' + WString(7) + ">", "<éü-x7>");
    EXPECT_EQ((narrow + "a" + narrow + std::string("b") + 'c' + String(0.1f)).Upper(), "üAüBC0.1");
    EXPECT_TRUE(narrow + wide == u"üé" && wide != narrow && narrow != wide && "é" == wide && wide == wide);
    EXPECT_EQ(WString("ÄÖ Straße").Lower(), "äö straße");
}

TEST(String, SplitKeepsEmptyPartsExceptTheLast) {
    const struct {
        String text, separator;
        std::vector<String> parts;
    } cases[] = {
        {",a,,b,", ",", {"", "a", "", "b"}},
        {"", ",", {}},
        {"a::b", "::", {"a", "b"}},
        {" a \t b  ", "", {"", "a", "b"}},
    };
    for (const auto& [text, separator, parts] : cases) EXPECT_THAT(text.Split(separator), ElementsAreArray(parts));
}

TEST(String, SlicesAreClampedAndReplaceDoesNotRescan) {
    const String text = "banana";
    EXPECT_EQ(text.Left(99) + text.Left(-1) + text.Right(2) + text.Mid(5, 9) + text.Mid(9), "banananaa");
    EXPECT_EQ(text.Replace("a", "aa"), "baanaanaa");
    EXPECT_EQ(text.Replace("", "x"), text);
    EXPECT_TRUE(text.Match("b*n*a") && text.Match("*") && text.Match("banana*"));
    EXPECT_FALSE(text.Match("*nab") || text.Match("banan") || text.Match(""));
}

TEST(String, NumbersReadAndPrint) {
    EXPECT_EQ(String(1e6) + " " + String(1.0f) + " " + String(-0.0) + " " + String(1234.567), "1e+06 1 -0 1234.57");
    EXPECT_EQ(WString(" -12px").ToInt(), -12);
    EXPECT_EQ(String("1.5e2 m").ToFloat(), 150);
    EXPECT_EQ(String("#fF1").HexToInt(), 0xFF1u);
    EXPECT_EQ(FormatNumber(-123456) + " " + FormatNumber(1234567), "-123,456 1,234,567");
    EXPECT_EQ(FormatBytes(1) + ", " + FormatBytes(2600) + ", " + FormatTime(1449), "1 byte, 3 kilobytes, 1.4 seconds");
}

TEST(String, JsonHoldsWideTextAsUnits) {
    EXPECT_EQ(WStringToJson("plain"), "plain");
    EXPECT_EQ(WStringToJson("é!").dump(), "[233,33]");
    EXPECT_EQ(JsonToWString(Json::parse("[233,33]")), "é!");
}

TEST(Language, TranslatesKnownTextsOnly) {
    Testing::TempFolder folder;
    const auto language = LoadLanguage(folder.Write("de.json", R"({"Open": "Öffnen"})"));
    ASSERT_TRUE(language);
    EXPECT_EQ(language->Translate("Open") + language->Translate("Close"), "ÖffnenClose");
    EXPECT_FALSE(LoadLanguage(folder.Write("bad.json", "[")));
}
