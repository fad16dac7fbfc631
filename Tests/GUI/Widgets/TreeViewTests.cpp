#include "Classes/GUI/Widgets/TreeView.h"
#include "Tests/GUI/Support/TestDesktop.h"
#include "Tests/GUI/Support/WidgetTest.h"

namespace BrelkEngine::Testing {
namespace {

using testing::ElementsAre;

class Trees : public WidgetTest {
protected:
    void Build(int style, std::initializer_list<const char*> names = {"a", "b", "c", "d"}) {
        tree = CreateTreeView(0, 0, 200, 200, root, style);
        for (const char* name : names) tree->GetRoot()->AddNode(name);
    }

    std::shared_ptr<TreeViewNode> Node(const char* name) const {
        return Cast<TreeViewNode>(tree->GetRoot()->FindChild(name));
    }
    int Top(int row) const { return row * tree->GetRowHeight() + 2; }
    int Middle(int row) const { return Top(row) + tree->GetRowHeight() / 2 - 2; }

    /// "1a 0b ...": the data and the node of each event with this id.
    static String Story(const EventLog& log, int id) {
        String story;
        for (const Event& event : log.Of(id)) story += String(event.data) + Cast<Widget>(event.extra)->GetText() + " ";
        return story.Trim();
    }

    std::shared_ptr<TreeView> tree;
};

TEST_F(Trees, SortAndFilterWithoutRegardToCase) {
    Build(TREEVIEW_SORT, {"b", "z", "B", "a"});
    EXPECT_THAT(ShownTexts(tree), ElementsAre("a", "B", "b", "z"));
    Node("a")->SetText("a");
    Paint();
    for (const WidgetBlock& block : tree->GetBlocks()) EXPECT_TRUE(!block.istext || block.size.x > 0) << block.text;
    Node("a")->SetText("y");
    Node("z")->AddNode("Abc");
    tree->GetRoot()->AddNode("c");
    EXPECT_THAT(ShownTexts(tree), ElementsAre("B", "b", "c", "y", "z"));
    tree->SetFilter("C");
    EXPECT_THAT(ShownTexts(tree), ElementsAre("c", "Abc"));
}

TEST_F(Trees, RowsGrowWithTheScale) {
    Build(TREEVIEW_DEFAULT);
    std::vector<int> heights;
    for (const float scale : {1.0f, 1.5f, 2.0f}) {
        ui->SetScale(scale);
        heights.push_back(tree->GetRowHeight());
    }
    EXPECT_NEAR(heights[1], (heights[0] + heights[2]) / 2, 2);
}

TEST_F(Trees, RefuseCyclesAndForeignNodes) {
    Build(TREEVIEW_DEFAULT);
    const auto a = Node("a"), kid = a->AddNode("kid");
    a->SetParent(kid);
    a->SetParent(kid, 0);
    tree->SelectNode(kid);
    EXPECT_THAT(ShownTexts(tree), ElementsAre("a", "kid", "b", "c", "d"));
    kid->SetParent(nullptr, 0);
    EXPECT_EQ(tree->GetSelectedNode(), nullptr);

    const auto other = CreateTreeView(200, 0, 200, 200, root);
    EXPECT_ANY_THROW(other->SelectNode(a));
    a->SetParent(other->GetRoot());
    other->SelectNode(a);
    EXPECT_THAT(ShownTexts(other), ElementsAre("a"));
    EXPECT_THAT(ShownTexts(tree), ElementsAre("b", "c", "d"));
}

TEST_F(Trees, ReportClicksAndKeys) {
    Build(TREEVIEW_DEFAULT);
    Node("b")->AddNode("kid");
    EventLog log(tree);
    Click(100, Middle(0));
    Click(14, Middle(1));
    Key(KEY_UP);
    Key(KEY_DOWN);
    Key(KEY_LEFT);
    Key(KEY_ENTER);
    Click(100, Middle(2), MOUSE_LEFT, 2);
    EXPECT_EQ(Story(log, EVENT_WIDGETSELECT), "1a 0a 1b 0b 1c");
    EXPECT_EQ(Story(log, EVENT_WIDGETACTION), "0b 0c");
    EXPECT_THAT(log.Ids({EVENT_WIDGETOPEN, EVENT_WIDGETCLOSE}), ElementsAre(EVENT_WIDGETOPEN, EVENT_WIDGETCLOSE));
}

TEST_F(Trees, ExtendTheSelectionOnlyFromAnAnchorThatIsShown) {
    Build(TREEVIEW_MULTISELECT);
    EventLog log(tree);
    Click(100, Middle(1));
    HoldKey(KEY_SHIFT);
    Click(100, Middle(3));
    tree->SetFilter("a");
    Click(100, Middle(0));
    EXPECT_EQ(Story(log, EVENT_WIDGETSELECT), "1b 1c 1d 1a");
    EXPECT_EQ(tree->GetSelectedNodes().size(), 4u);

    ui->SetFocus(nullptr);
    HoldKey(KEY_SHIFT, false);
    Click(100, Middle(0));
    EXPECT_THAT(tree->GetSelectedNodes(), ElementsAre(Node("a")));

    // An anchor that comes back from a longer tree, into a closed node, has no row.
    const auto a = Node("a"), other = CreateTreeView(200, 0, 200, 200, root)->GetRoot();
    tree->SetFilter("");
    for (int i = 0; i < 100; ++i) other->AddNode("x");
    a->SetParent(other);
    EXPECT_EQ(other->GetTreeView()->GetNodeAtPoint(0, Middle(100)), a);
    EXPECT_EQ(tree->GetNodeAtPoint(0, Middle(0)), Node("b"));
    a->SetParent(Node("b"));
    HoldKey(KEY_SHIFT);
    Click(100, Middle(1));
    EXPECT_THAT(tree->GetSelectedNodes(), ElementsAre(Node("c")));
}

TEST_F(Trees, DrawOnlyTheRowsInViewEvenAfterShrinking) {
    Build(TREEVIEW_DEFAULT, {"top"});
    for (int i = 0; i < 1000; ++i) Node("top")->AddNode(WString(i));
    Node("top")->Expand();
    tree->SelectNode(Node("999"));
    EXPECT_EQ(ShownTexts(tree).back(), "999");
    EXPECT_LT(ShownTexts(tree).size(), 12u);
    Node("top")->Collapse();
    EXPECT_THAT(ShownTexts(tree), ElementsAre("top"));
    EXPECT_EQ(tree->GetNodeAtPoint(0, 5), Node("top"));
}

TEST_F(Trees, ReportWhereANodeIsDropped) {
    Build(TREEVIEW_DRAGANDDROP | TREEVIEW_DRAGINSERT);
    Node("a")->AddNode("kid");
    Node("a")->Expand();
    Node("d")->SetDraggable(false);
    tree->GetRoot()->SetText("root");
    tree->SetDropCallback([&](auto, auto onto, int where, bool accepted) {
        return accepted && (onto != Node("d") || where != DROP_INTO);
    });

    const struct {
        int fromRow, toY;
        const char* drop;
    } cases[] = {
        {0, Middle(2), "0b"},     {0, Top(3) + 1, "2root"}, {0, Top(5) - 1, "4root"},
        {2, Top(0) + 1, "0root"}, {2, Top(3) + 1, "0c"}, // the gap right below the dragged node
        {0, Middle(1), ""},                              // its own kid
        {1, Middle(0), ""},                              // its own parent
        {0, Middle(4), ""},                              // refused by the callback
        {4, Middle(2), ""},                              // not draggable
    };
    for (const auto& [fromRow, toY, drop] : cases) {
        EventLog log;
        Press(100, Middle(fromRow));
        Release(100, toY);
        EXPECT_EQ(Story(log, EVENT_WIDGETDROP), drop) << fromRow << " to " << toY;
    }

    EventLog log;
    Press(100, Middle(2));
    Move(100, Middle(3));
    Key(KEY_ESCAPE);
    Release(101, Middle(3));
    Press(100, Middle(2));
    Move(100, Middle(3));
    tree->Disable();
    Release(101, Middle(3));
    EXPECT_EQ(log.Count(EVENT_WIDGETDROP), 0);
}

TEST_F(Trees, OpenAndScrollUnderALingeringDrag) {
    Build(TREEVIEW_DRAGANDDROP);
    for (int i = 0; i < 10; ++i) Node("b")->AddNode(WString(i));
    Press(100, Middle(0));
    Move(100, Middle(1));
    EXPECT_TRUE(PumpUntil([&] { return !Node("b")->GetCollapsed(); }));
    Move(100, 195);
    EXPECT_TRUE(PumpUntil([&] { return ShownTexts(tree).back() == "d"; }));
}

} // namespace
} // namespace BrelkEngine::Testing
