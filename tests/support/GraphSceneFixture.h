/*
 * Puts a graph into a scene on a test form and drives it with simulated mouse and key events.
 * Tests add modules and ports, ask for the points where these are drawn, and pass those points to
 * the mouse helpers. SetUp must have run first, because the helpers use the scene it creates.
 */
#pragma once

#include "editor/ModuleVisualObject.h"
#include "runtime/MainQueue.h"
#include "support/GraphModules.h"
#include "support/ToolkitFixture.h"

namespace meshlo::testing {

/// Shows a graph, and uses it with the mouse.
class GraphScene : public ToolkitTest {
 public:
  /// Moves the pointer before the scene handles the press, as a quick user does.
  void MovePointerAhead(TObject*) {
    const TPoint at = GetCursorPos();
    SetCursorPos(at.X + 20, at.Y + 60);
  }

 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    Form->SetBounds(100, 100, 640, 400);
    Host->SetBounds(0, 0, 640, 400);
    scene_ = Add<TModularScene>({0, 0, 640, 400});
    scene_->SetMap(&graph_->Map);
    Settle();
  }

  TestModule& AddModule(StringView name, float x, float y, int inputs = 1, int outputs = 1) {
    TestModule& module = graph_->Add(name, inputs, outputs);
    // The box must already exist here, so the scene has to create it while the module is being
    // added to the graph.
    scene_->FindBox(&module)->SetPosition(x, y);
    scene_->RefreshContent();
    return module;
  }
  TModularIO& AddPort(TestModule& module, bool isInput, PortType type) {
    std::unique_ptr<TModularIO> port;
    if (isInput) {
      port = std::make_unique<TModularInput>(&module, u"Port", type, 0);
    } else {
      port = std::make_unique<TModularOutput>(&module, u"Port", type, 0);
    }
    // The reference stays valid after the move, because only the ownership passes to the module.
    TModularIO& added = *port;
    module.AddIO(std::move(port));
    return added;
  }

  TPoint At(const TModularIO& port) { return scene_->FindPort(&port)->Anchor; }
  TPoint At(const TModularModule& module) {
    const TPointF anchor = scene_->FindBox(&module)->Anchor();
    return {static_cast<int>(anchor.X), static_cast<int>(anchor.Y)};
  }
  TPoint At(const TModularConnection& wire) {
    const TPoint a = At(*wire.Input), b = At(*wire.Output);
    // Aims halfway between the two ports: (100, 50) and (200, 150) give (150, 100).
    return {(a.X + b.X) / 2, (a.Y + b.Y) / 2};
  }
  // Leaves the left button down. Drag shows the full sequence with the release.
  void Press(TPoint at, std::uint64_t flags = 0) {
    Mouse(Form, MouseAction::Move, at.X, at.Y, 0, flags);
    Mouse(Form, MouseAction::Down, at.X, at.Y, 0, flags | MouseFlag::Left);
  }
  void DragOn(TPoint to) { Mouse(Form, MouseAction::Move, to.X, to.Y, 0, MouseFlag::Left); }
  /// Drags with the right (1) or middle (2) button.
  void DragBy(int button, TPoint from, TPoint by) {
    const std::uint64_t held = button == 1 ? MouseFlag::Right : MouseFlag::Middle;
    Mouse(Form, MouseAction::Move, from.X, from.Y);
    Mouse(Form, MouseAction::Down, from.X, from.Y, button, held);
    Mouse(Form, MouseAction::Move, from.X + by.X, from.Y + by.Y, 0, held);
    Mouse(Form, MouseAction::Up, from.X + by.X, from.Y + by.Y, button);
  }
  void PressEscape() {
    std::uint16_t key = VK_ESCAPE;
    scene_->KeyDown(key, 0);
    // The key is passed by reference, and the scene sets it to 0 to show that it has used it.
    EXPECT_EQ(key, 0);
  }
  void Drag(TPoint from, TPoint to) {
    Press(from);
    DragOn(to);
    Mouse(Form, MouseAction::Up, to.X, to.Y);
  }
  /// Opens the context menu at the point, clicks the item at the end of the path, and returns the captions of the menu.
  std::vector<String> UseMenu(TPoint at, std::initializer_list<StringView> path = {}) {
    std::vector<String> captions;
    // Queued before the click, so that it can run while the menu is open. It refers to local
    // variables and must therefore run before this method returns.
    MainQueue::Queue([&] {
      TMenuItem* item = ActiveQuickMenu ? ActiveQuickMenu->Items() : nullptr;
      for (int i = 0; item && i < item->Count(); ++i) captions.push_back(item->Items(i)->Caption());
      // Each caption is looked up among the children of the item before it. A missing one leaves
      // null, which fails the check below.
      for (const StringView caption : path) item = item ? Find(*item, caption) : nullptr;
      EXPECT_TRUE(item);
      // With an empty path the item is still the root, so the captions are only read and nothing
      // is clicked.
      if (item && path.size() > 0) {
        EXPECT_TRUE(item->Enabled());
        item->Click();
      }
      CloseActiveQuickMenu();
    });
    Click(Form, at.X, at.Y, 1);
    Settle();
    return captions;
  }
  // Searches direct children only. The first of several equal captions wins.
  static TMenuItem* Find(TMenuItem& parent, StringView caption) {
    for (int i = 0; i < parent.Count(); ++i) {
      if (parent.Items(i)->Caption() == caption) return parent.Items(i);
    }
    return nullptr;
  }

  std::unique_ptr<TestGraph> graph_ = std::make_unique<TestGraph>();
  TModularScene* scene_ = nullptr;
};

}  // namespace meshlo::testing
