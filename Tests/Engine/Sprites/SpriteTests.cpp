#include "Classes/Core/Event.h"
#include "Classes/Files/Language.h"
#include "Classes/GUI/Widgets/Button.h"
#include "Classes/GUI/Widgets/ComboBox.h"
#include "Classes/GUI/Widgets/Label.h"
#include "Classes/GUI/Widgets/Panel.h"
#include "Classes/GUI/Widgets/Tabber.h"
#include "Classes/GUI/Widgets/TextArea.h"
#include "Classes/GUI/Widgets/TextField.h"
#include "Classes/GUI/Window.h"
#include "Classes/Images/Color.h"
#include "Classes/Images/Font.h"
#include "Classes/Images/Pixmap.h"
#include "Classes/Models/Sprite.h"
#include "Classes/Scene/WorldInterface.h"
#include "Tests/Engine/Support/RenderTest.h"
#include "Tests/Support/Folders.h"

using namespace BrelkEngine;
using namespace BrelkEngine::Testing;

namespace {

/// World units are pixels from the window's bottom left.
struct Sprites : RenderTest {
    Sprites() {
        camera = CreateCamera(world, PROJECTION_ORTHOGRAPHIC);
        camera->SetPosition(SIZE.x / 2, SIZE.y / 2, 0);
    }

    std::shared_ptr<Font> font = LoadFont("Fonts/arial.ttf");
};

} // namespace

TEST_F(Sprites, RectanglesCoverTheirPixelsAndCanBeClipped) {
    const auto sprite = CreateSprite(world, 100, 50, false, 20);
    sprite->SetPosition(10, 12, 0);
    Screenshot picture = Draw();
    EXPECT_EQ(CoveredArea(picture), iVec4(10, 130, 100, 50));
    EXPECT_THAT(picture.At(11, 131), IsColor(BLACK));

    sprite->SetClipRegion({40, 0, 20, 140});
    EXPECT_EQ(CoveredArea(Draw()), iVec4(40, 130, 20, 10));

    sprite->SetPickMode(PICK_MESH);
    EXPECT_EQ(camera->Pick(framebuffer, 50, 150).entity, sprite);
    EXPECT_FALSE(camera->Pick(framebuffer, 11, 131).entity);

    sprite->SetHidden(true);
    const auto outline = CreateSprite(world, 30, 20, true);
    picture = Draw();
    EXPECT_EQ(CoveredArea(picture), iVec4(0, 172, 30, 20));
    EXPECT_THAT(picture.At(15, 182), IsColor(BLACK));
}

TEST_F(Sprites, CoverWhatLiesBehindThemInAnyOrder) {
    const TempFolder folder;
    const String path = folder / "Green.dds";
    const auto image = CreatePixmap(40, 40);
    image->Fill(Rgba(0, 255, 0));
    for (int y = 0; y < 40; ++y) image->WritePixel(39, y, Rgba(0, 0, 0, 0));
    ASSERT_TRUE(image->Save(path));

    camera->SetRange(0, 1000);
    const auto front = CreateSprite(world, 20, 20), back = CreateSprite(world, 80, 80),
               loaded = LoadSprite(world, path);
    ASSERT_TRUE(loaded);
    back->SetColor(1, 0, 0);
    front->SetPosition(50, 50, 10);
    back->SetPosition(50, 50, 30);
    loaded->SetPosition(150, 50, 70);
    AddBox({128, 96, 100}, {0, 0, 1, 1}, {256, 192, 1});
    AddBox({90, 90, 60}, {0, 1, 0, 0.5f}, {100, 100, 1});
    for (const bool refraction : {false, true}) {
        camera->SetRefraction(refraction);
        const Screenshot picture = Draw();
        EXPECT_THAT(picture.At(60, 132), IsColor(WHITE));
        EXPECT_THAT(picture.At(170, 122), IsColor(GREEN)) << "the loaded sprite";
        EXPECT_THAT(picture.At(189, 122), IsColor(BLUE)) << "a clear pixel of the loaded sprite";
        EXPECT_THAT(picture.At(120, 72), IsColor(RED));
        EXPECT_THAT(picture.At(135, 57), IsColor(0x008080)) << "glass before the wall";
    }
}

TEST_F(Sprites, TiltedTextShowsEveryGlyphWhole) {
    camera->SetRange(0, 1000);
    const auto sprite = CreateSprite(world, font, "ffffffffff", 40);
    sprite->SetPosition(20, 60, 300);
    const auto measureLight = [&](float tilt) {
        sprite->SetRotation(0, tilt, 0);
        double light = 0;
        for (const uint32_t color : Draw().pixels) light += Brightness(color);
        return light;
    };
    const double left = measureLight(-25);
    EXPECT_NEAR(measureLight(25) / left, 1, 0.001) << "overlapping glyphs hide parts of each other";
    EXPECT_NEAR(left / measureLight(0), Cos(25), 0.03);
}

TEST_F(Sprites, TextIsAlignedToTheOriginAndFollowsSetText) {
    const auto sprite = CreateSprite(world, font, "HH\nHHHH", 20, TEXT_RIGHT | TEXT_BOTTOM);
    sprite->SetPosition(200, 50, 0);
    const iVec4 twoLines = CoveredArea(Draw());
    EXPECT_NEAR(twoLines.x + twoLines.z, 200, 3);
    EXPECT_EQ(twoLines.y + twoLines.w, SIZE.y - 50);
    EXPECT_NEAR(twoLines.z, font->GetTextWidth("HHHH", 20), 4);

    const Mesh* const mesh = sprite->GetMesh().get();
    sprite->SetText("H");
    EXPECT_EQ(sprite->GetMesh().get(), mesh);
    EXPECT_LT(CoveredArea(Draw()).z, 20);
    sprite->SetText("HHHHHHHH");
    EXPECT_NEAR(CoveredArea(Draw()).z, 2 * twoLines.z, 6);
    EXPECT_THROW(CreateSprite(world, nullptr, "H", 20), std::runtime_error);
}

TEST_F(Sprites, AnInstanceGetsATextOfItsOwn) {
    const auto sprite = CreateSprite(world, font, "HHHH", 20);
    sprite->SetPosition(50, 50, 0);
    const iVec4 area = CoveredArea(Draw());
    const auto instance = Cast<Sprite>(sprite->Instantiate());
    instance->SetText("H");
    EXPECT_EQ(CoveredArea(Draw()), area);
    sprite->SetHidden(true);
    EXPECT_LT(CoveredArea(Draw()).z, 20);
}

TEST_F(Sprites, WidgetsFollowTheFontAndThePaddingAroundThem) {
    const auto interface = CreateInterface(world, font, SIZE);
    interface->GetRoot()->SetColor(0, 0, 0, 1);
    const auto panel = CreatePanel(20, 30, 100, 60, interface->GetRoot());
    panel->SetColor(0, 0, 0, 1);
    const auto kid = CreatePanel(10, 10, 200, 20, panel);
    kid->SetColor(1, 0, 0, 1);
    Draw();
    panel->SetPadding(5, 15, 10, 0);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(35, 50, 70, 20));
    kid->SetHidden(true);

    const auto label = CreateLabel("iiii iiii", 10, 10, 200, 100, interface->GetRoot(), LABEL_WORDWRAP);
    const iVec4 area = CoveredArea(Draw());
    interface->SetFont(LoadFont("/usr/share/fonts/truetype/liberation/LiberationMono-Regular.ttf"));
    EXPECT_GT(CoveredArea(Draw()).z, 2 * area.z);
}

TEST_F(Sprites, WidgetsAreDrawnInOrderAndClippedToTheirParents) {
    const auto interface = CreateInterface(world, font, SIZE);
    interface->GetRoot()->SetColor(0, 0, 1, 1); // shows a hole
    const auto panel = CreatePanel(20, 30, 100, 60, interface->GetRoot());
    const auto kid = CreatePanel(80, 10, 100, 20, panel);
    panel->SetColor(1, 0, 0, 1);
    kid->SetColor(0, 0.2f, 0, 1);
    const Screenshot picture = Draw();
    EXPECT_EQ(CoveredArea(picture, BLUE), iVec4(20, 30, 100, 60));
    EXPECT_THAT(picture.At(110, 50), IsColor(0x003300)) << "as a window paints it";
    EXPECT_THAT(picture.At(90, 50), IsColor(RED));
    EXPECT_EQ(world->GetEntities().size(), 1u);

    kid->SetTexture(CreateTestTexture(1, {WHITE}), PIXMAP_STRETCH);
    EXPECT_THAT(Draw().At(110, 50), IsColor(WHITE));
    panel->SetHidden(true);
    EXPECT_EQ(CoveredArea(Draw(), BLUE), iVec4());
}

TEST_F(Sprites, AnInterfaceOfAnySizeIsClippedWhereverTheCameraShowsIt) {
    const auto interface = CreateInterface(world, font, {120, 90});
    interface->GetRoot()->SetColor(0, 0, 1, 1);
    const auto panel = CreatePanel(10, 20, 60, 50, interface->GetRoot());
    const auto kid = CreatePanel(40, 30, 100, 100, panel); // 20 by 20 of it lie within its parent
    panel->SetColor(1, 0, 0, 1);
    kid->SetColor(0, 1, 0, 1);
    const struct {
        Vec2 position;
        float zoom;
        iVec4 whole, kid;
    } views[] = {
        {{128, 96}, 1, {0, 102, 120, 90}, {50, 152, 20, 20}},
        {{60, 45}, 1, {68, 51, 120, 90}, {118, 101, 20, 20}},
        {{60, 45}, 2, {8, 6, 240, 180}, {108, 106, 40, 40}},
    };
    for (const auto& [position, zoom, whole, inner] : views) {
        camera->SetPosition(position.x, position.y, 0);
        camera->SetZoom(zoom);
        Screenshot picture = Draw();
        EXPECT_EQ(CoveredArea(picture), whole) << position;
        for (uint32_t& color : picture.pixels) color = color == GREEN ? GREEN : BLACK;
        EXPECT_EQ(CoveredArea(picture), inner) << position;
    }
}

TEST_F(Sprites, WidgetsInALinkedWorldFollowTheirChanges) {
    const auto hud = CreateWorld();
    world->AddLinkedWorld(hud);
    const auto overlay = CreateCamera(hud, PROJECTION_ORTHOGRAPHIC);
    overlay->SetPosition(SIZE.x / 2, SIZE.y / 2, 0);
    overlay->SetClearMode(CLEAR_DEPTH);
    overlay->SetOrder(1);
    const auto interface = CreateInterface(hud, font, SIZE);
    interface->GetRoot()->SetColor(0, 0, 0, 0);
    const auto panel = CreatePanel(20, 30, 100, 60, interface->GetRoot());
    panel->SetColor(1, 0, 0, 1);
    EXPECT_EQ(CoveredArea(Draw()), iVec4(20, 30, 100, 60));
    panel->SetShape(40, 50, 60, 20);
    panel->SetColor(0, 1, 0, 1);
    const Screenshot picture = Draw();
    EXPECT_EQ(CoveredArea(picture), iVec4(40, 50, 60, 20));
    EXPECT_THAT(picture.At(60, 60), IsColor(GREEN));
}

TEST_F(Sprites, LabelsInTheWorldWrapAndCanBeBold) {
    const auto interface = CreateInterface(world, font, SIZE);
    interface->GetRoot()->SetColor(0, 0, 0, 1);
    const auto label = CreateLabel("HHHHH HHHHH HHHHHHHHHHHHHHH", 10, 10, 100, 120, interface->GetRoot());
    const auto light = [&] {
        double sum = 0;
        for (const uint32_t color : Draw().pixels) sum += Brightness(color);
        return sum;
    };
    const int oneLine = CoveredArea(Draw()).w;
    const double thin = light();
    label->SetFontBold(true);
    EXPECT_GT(light(), 1.2 * thin);

    const auto wrapped =
        CreateLabel("HHHHH HHHHH HHHHHHHHHHHHHHH", 10, 10, 100, 120, interface->GetRoot(), LABEL_WORDWRAP);
    label->SetHidden(true);
    const iVec4 area = CoveredArea(Draw());
    EXPECT_GT(area.w, 3 * oneLine);
    EXPECT_LE(area.z, 100);
}

TEST_F(Sprites, LabelsInTheWorldShowWholeLettersAtEveryEdge) {
    const auto interface = CreateInterface(world, font, SIZE);
    interface->GetRoot()->SetColor(0, 0, 0, 1);
    for (const float scale : {0.85f, 1.0f, 1.5f, 3.0f}) {
        const auto measure = [&](const char* text, int height, int style) {
            const auto label = CreateLabel("", 10, 10, 200, height, interface->GetRoot(), style);
            label->SetFontScale(scale);
            label->SetText(text);
            const int covered = CoveredArea(Draw()).w;
            label->SetParent(nullptr);
            return covered;
        };
        const int lineHeight = interface->GetLineHeight(nullptr, scale);
        for (const int style : {LABEL_TOP, LABEL_MIDDLE, LABEL_BOTTOM}) {
            EXPECT_EQ(measure("Ågj", lineHeight, style), measure("Ågj", 150, LABEL_MIDDLE)) << scale << " " << style;
            // Letters that reach farther than the font itself says.
            for (const char* text : {"ÉŮçģ", "│"})
                EXPECT_EQ(measure(text, 2 * lineHeight, style), measure(text, 150, LABEL_MIDDLE))
                    << text << " " << scale << " " << style;
        }
    }
}

TEST_F(Sprites, AFontKeepsTheTexturesThatAreShownAndSmallOnes) {
    constexpr int SMALL = 40, LARGE = 150, SHOWN = 154; // of 4 and 64 MB
    const auto shown = CreateSprite(world, font, "Score", SHOWN);
    std::map<int, std::weak_ptr<Texture>> textures;
    for (const int size : {SHOWN, SMALL, LARGE, LARGE + 1, LARGE + 2, LARGE + 3, SMALL + 1})
        textures[size] = font->GetTexture(size);
    EXPECT_TRUE(textures[LARGE + 3].expired());
    for (const int size : {SMALL, SHOWN}) EXPECT_FALSE(textures[size].expired()) << size;
}

TEST_F(Sprites, PicturesWithoutAlphaShowInTheWorld) {
    const auto interface = CreateInterface(world, font, SIZE);
    const auto panel = CreatePanel(0, 0, 20, 20, interface->GetRoot());
    const auto blue = CreatePixmap(20, 20);
    blue->Fill(Rgba(0, 0, 255));
    for (const TextureFormat format : {TEXTURE_RGB, TEXTURE_RGB16_UNORM, TEXTURE_RGB32_SFLOAT}) {
        panel->SetPixmap(blue->Convert(format));
        EXPECT_EQ(Draw().At(10, 10), 0x0000FFu) << format;
    }
}

TEST_F(Sprites, ATranslationIsShortenedAndMeasuredInPlaceOfItsKey) {
    const auto interface = CreateInterface(world, font, SIZE);
    const auto root = interface->GetRoot();
    const auto draw = [&](const std::shared_ptr<Widget>& widget) {
        const Screenshot picture = Draw();
        widget->SetParent(nullptr);
        return picture.pixels;
    };
    const std::function<std::vector<uint32_t>(const WString&)> cases[] = {
        [&](const WString& text) { return draw(CreateLabel(text, 10, 10, 60, 24, root, LABEL_ELLIPSIS)); },
        [&](const WString& text) {
            const auto box = CreateComboBox(10, 10, 80, 24, root);
            box->AddItem(text, true);
            return draw(box);
        },
        [&](const WString& text) {
            const auto tabber = CreateTabber(10, 10, 200, 80, root);
            tabber->AddItem(text);
            tabber->AddItem("2");
            return draw(tabber);
        },
        [&](const WString& text) {
            const auto group = CreatePanel(10, 10, 200, 80, root, PANEL_GROUP);
            group->SetText(text);
            return draw(group);
        },
    };
    const auto language = std::make_shared<Language>();
    language->dictionary = {{"Go", "Continue the game"}, {"Start the whole game again", "No"}};
    for (const auto& [key, translation] : language->dictionary)
        for (const auto& show : cases) {
            const auto expected = show(translation);
            SetLanguage(language);
            EXPECT_TRUE(show(key) == expected) << key << " in case " << &show - cases;
            SetLanguage(nullptr);
        }
}

TEST_F(Sprites, WhatIsTypedIsNeverTranslated) {
    const auto interface = CreateInterface(world, font, SIZE);
    const auto root = interface->GetRoot();
    const auto draw = [&](const std::shared_ptr<Widget>& widget) {
        widget->SetText("left");
        const Screenshot picture = Draw();
        widget->SetParent(nullptr);
        return picture.pixels;
    };
    const auto drawField = [&] { return draw(CreateTextField(10, 10, 200, 24, root)); };
    const auto drawLabel = [&] { return draw(CreateLabel("", 10, 10, 200, 24, root)); };
    const auto drawChat = [&] { return draw(CreateTextArea(10, 10, 200, 24, root)); };
    const auto field = drawField(), label = drawLabel(), chat = drawChat();

    const auto german = std::make_shared<Language>();
    german->dictionary["left"] = "links";
    SetLanguage(german);
    EXPECT_TRUE(drawField() == field);
    EXPECT_TRUE(drawChat() == chat);
    EXPECT_FALSE(drawLabel() == label);

    const auto edited = CreateTextField(10, 10, 200, 24, root);
    edited->SetText("lef");
    Draw();
    EXPECT_TRUE(draw(edited) == field);
    SetLanguage(nullptr);
}

TEST_F(Sprites, AClickReachesAButtonInTheWorld) {
    const auto interface = CreateInterface(world, font, SIZE);
    const auto button = CreateButton("HELLO", 60, 70, 120, 40, interface->GetRoot());
    const Screenshot picture = Draw();
    int top = SIZE.y, bottom = 0;
    for (int y = 72; y < 108; ++y)
        for (int x = 70; x < 170; ++x)
            if (Brightness(picture.At(x, y)) > 150) top = std::min(top, y), bottom = y + 1;
    EXPECT_NEAR((top + bottom) / 2, 90, 1) << "the caption is centred";

    bool pressed = false;
    ListenEvent(EVENT_WIDGETACTION, button, [&](const Event&) { return pressed = true; });
    ListenEvent(EVENT_NONE, window, interface, [&](const Event& event) {
        interface->ProcessEvent(event);
        return true;
    });
    ClickAt(window, 120, 90);
    EXPECT_TRUE(PumpUntil([&] { return pressed; }));
}
