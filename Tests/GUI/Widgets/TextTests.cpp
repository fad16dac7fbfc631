#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Widgets/TextArea.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Widgets/TreeView.h"
#include "Tests/GUI/Support/WidgetTest.h"

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

class TextFields : public WidgetTest {
protected:
    std::shared_ptr<TextField> Focused(const WString& text, int style = TEXTFIELD_DEFAULT) {
        auto field = CreateTextField(0, 0, 200, 24, root, style);
        field->SetText(text);
        field->Activate();
        return field;
    }

    int XOf(const WString& prefix) const { return 4 + ui->GetTextWidth(nullptr, 1, prefix); }
};

TEST_F(TextFields, EditWholeCharactersAndUndoStepByStep) {
    const auto field = Focused("old");
    Type("a😀b");
    Key(KEY_LEFT);
    Type("\b");
    EXPECT_EQ(field->GetText(), "ab");
    Type("\x7f");
    for (const char* expected : {"a", "ab", "a😀b", "a😀", "a", "old", "", ""}) {
        EXPECT_EQ(field->GetText(), expected);
        Type("\x1a");
    }
}

TEST_F(TextFields, ReportAsTheirStyleSays) {
    const struct {
        int style, afterTyping, afterEnter;
    } cases[] = {{24, 0, 1}, {16, 0, 1}, {28, 2, 2}, {0, 0, 0}, {9, 0, 0}};
    for (const auto& [style, afterTyping, afterEnter] : cases) {
        EventLog log(Focused("", style));
        Type("\bab");
        EXPECT_EQ(log.Count(EVENT_WIDGETACTION), afterTyping) << style;
        Key(KEY_ENTER);
        EXPECT_EQ(log.Count(EVENT_WIDGETACTION), afterEnter) << style;
        EXPECT_EQ(ui->GetFocus(), nullptr);
    }
}

TEST_F(TextFields, GuardPasswordsAndReadOnlyText) {
    const auto password = Focused("pw", TEXTFIELD_PASSWORD);
    desktop.clipboard = "a\r\nb";
    Type("\x03\x18\x16");
    EXPECT_EQ(password->GetText(), "a  b");
    EXPECT_THAT(ShownTexts(password), ElementsAre("••••"));

    const auto fixed = Focused("keep", TEXTFIELD_READONLY);
    Type("x\b\x16\x18\x1a\x03");
    EXPECT_EQ(fixed->GetText(), "keep");
    EXPECT_EQ(desktop.clipboard, "keep");
}

TEST_F(TextFields, SelectByMouseAndKeys) {
    const auto field = Focused("one two.three");
    Click(XOf("one tw"), 10, MOUSE_LEFT, 2);
    EXPECT_EQ(field->GetText(true), "two");
    Click(1, 10, MOUSE_LEFT, 2);
    EXPECT_EQ(field->GetText(true), "one");
    Press(XOf("one t"), 10);
    Release(390, 100);
    EXPECT_EQ(field->GetText(true), "wo.three");
    HoldKey(KEY_SHIFT);
    Key(KEY_LEFT);
    EXPECT_EQ(field->GetText(true), "wo.thre");

    field->SetText("o\r\nn");
    Type("e");
    EXPECT_EQ(field->GetText(), "one");
}

TEST_F(TextFields, ForgetModifiersThatAreReleasedElsewhere) {
    const auto field = Focused("text");
    HoldKey(KEY_CONTROL);
    ui->SetFocus(nullptr);
    HoldKey(KEY_CONTROL, false);
    field->Activate();
    Key(KEY_RIGHT);
    Key(KEY_A);
    Type("a");
    EXPECT_EQ(field->GetText(), "texta");

    HoldKey(KEY_SHIFT);
    root->Hide();
    HoldKey(KEY_SHIFT, false);
    root->Show();
    field->Activate();
    Key(KEY_LEFT);
    EXPECT_EQ(field->GetText(true), "");
}

TEST_F(TextFields, KeepTheCaretInView) {
    const auto field = Focused("");
    Type(WString(100, u'm'));
    EXPECT_EQ(Pixel(196, 12), 0xFFFFFFu);
    field->SetText("m");
    EXPECT_EQ(Pixel(XOf("m"), 12), 0xFFFFFFu);
}

TEST_F(TextFields, ReportWhatWasTypedBeforeAnythingElseHappens) {
    const auto page = CreatePanel(0, 0, 200, 100, root);
    const auto field = CreateTextField(0, 0, 200, 24, page);
    const auto tree = CreateTreeView(200, 0, 100, 100, root);
    tree->GetRoot()->AddNode("node");
    const std::pair<const char*, std::function<void()>> leaving[] = {
        {"another row is selected", [&] { Click(250, 10); }},
        {"the page is hidden", [&] { page->Hide(); }},
        {"the field is hidden", [&] { field->Hide(); }},
        {"the page is taken away", [&] { page->SetParent(nullptr); }},
        {"the window is hidden", [&] { window->Hide(); }}};
    for (const auto& [how, leave] : leaving) {
        page->SetParent(root);
        page->Show();
        field->Show();
        field->Activate();
        Type("new");
        EventLog log;
        leave();
        const auto told = log.Ids({EVENT_WIDGETACTION, EVENT_WIDGETSELECT});
        ASSERT_FALSE(told.empty()) << how;
        EXPECT_EQ(told.front(), EVENT_WIDGETACTION) << how;
        EXPECT_EQ(log.Of(EVENT_WIDGETACTION)[0].text, "new") << how;
        EXPECT_EQ(ui->GetFocus() == field, false);
    }
}

TEST_F(TextFields, DrawOnlyWhatIsSeenOfALongText) {
    WString text;
    for (int i = 0; i < 3000; ++i) text += WString(i) + " ";
    const auto field = Focused(text);
    field->SetSelection(text.GetSize(), text.GetSize());
    Key(KEY_RIGHT);
    const auto shown = ShownTexts(field);
    ASSERT_EQ(shown.size(), 1u);
    EXPECT_LT(shown[0].size(), 4000u);
    EXPECT_TRUE(shown[0].EndsWith("2999 "));

    Click(190 - ui->GetTextWidth(nullptr, 1, "2999 ") / 2, 12, MOUSE_LEFT, 2);
    EXPECT_EQ(field->GetText(true), "2999");
}

using TextAreas = WidgetTest;

TEST_F(TextAreas, WrapTheSameWhetherSetOrAppended) {
    const auto whole = CreateTextArea(0, 0, 120, 60, root, TEXTAREA_WORDWRAP);
    const auto pieces = CreateTextArea(200, 0, 120, 60, root, TEXTAREA_WORDWRAP);
    for (const char* piece :
         {"several words that do not ", "fit on one row\r", "\n\nUnbreakableAndFarTooLongAWord ", "end\n"})
        pieces->AddText(piece);
    whole->SetText("several words that do not fit on one row\r\n\nUnbreakableAndFarTooLongAWord end\n");
    EXPECT_EQ(pieces->GetText(), whole->GetText());
    EXPECT_EQ(ShownTexts(pieces).back(), "end");
    EXPECT_NE(ShownTexts(whole).back(), "end");
    for (const String& row : ShownTexts(whole))
        EXPECT_TRUE(!row.Contains(" ") || ui->GetTextWidth(nullptr, 1, row) < 120 - 16) << row;
    Wheel(10, 10, 10);
    EXPECT_EQ(ShownTexts(whole), ShownTexts(pieces));

    whole->SetShape(0, 0, 400, 300);
    EXPECT_THAT(ShownTexts(whole),
                ElementsAre("several words that do not fit on one row", "", "UnbreakableAndFarTooLongAWord end"));
}

TEST_F(TextAreas, LookTheSameHoweverTheyCameToTheirSize) {
    const auto page = CreatePanel(0, 0, 400, 300, root);
    const auto area = CreateTextArea(0, 0, 100, 60, page, TEXTAREA_WORDWRAP);
    area->SetText("some words that fill three rows");
    const std::pair<const char*, std::function<void()>> steps[] = {
        {"higher", [&] { area->SetShape(0, 0, 100, 90); }},
        {"lower", [&] { area->SetShape(0, 0, 100, 30); }},
        {"higher, with more text", [&] { area->AddText(" and then some more"), area->SetShape(0, 0, 100, 120); }},
        {"wider while hidden", [&] { page->Hide(), area->SetShape(0, 0, 180, 60), page->Show(); }},
        {"with a larger font", [&] { area->SetFontScale(1.5f); }},
        {"with a new text while hidden", [&] { page->Hide(), area->SetText("a b c\n\nd"), page->Show(); }},
    };
    for (const auto& [how, change] : steps) {
        change();
        const auto fresh = CreateTextArea(0, 0, area->size.x, area->size.y, page, TEXTAREA_WORDWRAP);
        fresh->SetFontScale(area->GetFontScale());
        fresh->SetText(area->GetText());
        EXPECT_EQ(ShownTexts(area), ShownTexts(fresh)) << how;
        EXPECT_EQ(area->GetKids()[1]->GetHidden(), fresh->GetKids()[1]->GetHidden()) << how;
        fresh->SetParent(nullptr);
    }

    page->Hide();
    area->SetShape(0, 0, 60, 40);
    area->AddText(" the end");
    page->Show();
    EXPECT_EQ(ShownTexts(area).back(), "end");
}

TEST_F(TextAreas, ScrollSidewaysWithoutWrapping) {
    const auto area = CreateTextArea(0, 0, 120, 60, root);
    const auto bar = area->GetKids()[0];
    area->SetText(WString(80, u'm'));
    Wheel(10, 10, 1);
    EXPECT_EQ(bar->GetValue(), 3);

    const int first = area->GetCaretX(), second = area->GetCaretX(1), width = second - first;
    EXPECT_EQ(area->GetCaretX(1000), first + 80 * width);
    EXPECT_EQ(area->GetCharIndexAt(second + width / 4, false), 1);
    EXPECT_EQ(area->GetCharIndexAt(second + width / 4, true), 2);
    area->SetText("");
    EXPECT_TRUE(bar->GetHidden());
    EXPECT_THAT(ShownTexts(area), IsEmpty());
}

} // namespace
} // namespace BrelkEngine::Testing
