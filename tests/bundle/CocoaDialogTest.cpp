#include "bindings/DragDrop.h"
#include "bundle/CocoaFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

/// Dialogs, menus, the clipboard and drags. Prepared answers take the place of the user.
class CocoaDialog : public CocoaTest {
 protected:
  static TBridgeList Texts(std::initializer_list<StringView> texts) {
    TBridgeList list(NewBridgeArray(static_cast<std::int32_t>(texts.size()), true));
    void** item = list->Items();
    for (const StringView text : texts) *item++ = NewBridgeString(text);
    return list;
  }
};

TEST_F(CocoaDialog, AlertsReturnPreparedAnswersAndNeverWaitWithoutADisplay) {
  const TBridgeText text = StringToCFString(u"Save?");
  const auto ask = [&](std::uint16_t buttons) {
    return Cocoa.QNRunAlert(nullptr, text.get(), nullptr, AlertType::Confirmation, buttons, nullptr);
  };
  Cocoa.QNPrepareAlert(AlertAnswer::Yes);
  EXPECT_EQ(ask(AlertButton::Yes | AlertButton::No | AlertButton::Cancel), AlertAnswer::Yes);
  EXPECT_EQ(ask(AlertButton::Yes | AlertButton::No | AlertButton::Cancel), AlertAnswer::Cancel);
  EXPECT_EQ(ask(AlertButton::Yes | AlertButton::No), AlertAnswer::No);
  EXPECT_EQ(ask(AlertButton::Ok), AlertAnswer::Ok);
}

TEST_F(CocoaDialog, PanelsReturnTheChosenFiles) {
  BridgePanel panel;
  EXPECT_EQ(Cocoa.QNRunOpenPanel(&panel), 0) << "there is no user to choose a file";
  Cocoa.QNPreparePanel(Texts({u"/a/one.wav", u"/b/zwei ü.wav"}).get(), 1);
  ASSERT_NE(Cocoa.QNRunOpenPanel(&panel), 0);
  const TBridgeList result(panel.Result);
  ASSERT_EQ(result->Count, 2);
  EXPECT_EQ(CFStringToString(result->StringAt(1)), u"/b/zwei ü.wav");
  EXPECT_EQ(panel.TypeIndex, 1);
}

TEST_F(CocoaDialog, MenusReportTheChosenItemUnlessItIsDisabled) {
  const BridgeHandle menu = Cocoa.QNMenuCreate(), submenu = Cocoa.QNMenuCreate();
  const auto addItem = [](BridgeHandle to, StringView caption) {
    const BridgeHandle item = Cocoa.QNMenuItemCreate(StringToCFString(caption).get());
    Cocoa.QNMenuAddItem(to, item);
    return item;
  };
  const BridgeHandle open = addItem(menu, u"Open"), recent = addItem(submenu, u"R&D.ovs");
  ObjectSetPropHandle(addItem(menu, u"Recent"), MenuItemProp::Submenu, submenu);
  EventLog openEvents(open), recentEvents(recent);
  const auto choose = [&](StringView caption) {
    Cocoa.QNPrepareMenu(StringToCFString(caption).get());
    Cocoa.QNMenuPopup(menu, 10, 10);
  };
  choose(u"Open");
  choose(u"R&D.ovs");
  choose(u"");
  ObjectSetPropBool(open, MenuItemProp::Enabled, false);
  choose(u"Open");
  EXPECT_EQ(openEvents.Count(FiredEvent), 1);
  EXPECT_EQ(recentEvents.Count(FiredEvent), 1);
  recentEvents.Then = [&](TEventData&) {
    for (const BridgeHandle object : {recent, submenu, menu}) Cocoa.QNObjectDispose(object);
  };
  choose(u"R&D.ovs");
  Cocoa.QNMenuPopup(menu, 10, 10);
  EXPECT_EQ(recentEvents.Count(FiredEvent), 2) << "the handler may delete the menu";
  Cocoa.QNObjectDispose(open);
}

TEST_F(CocoaDialog, ClipboardKeepsFormatsOfOneCopyTogether) {
  const auto put = [](std::uint32_t format, std::string_view bytes) {
    const GlobalHandle block = Cocoa.QNGlobalAlloc(2, static_cast<std::int64_t>(bytes.size()));
    std::memcpy(Cocoa.QNGlobalLock(block), bytes.data(), bytes.size());
    return Cocoa.QNClipboardSetData(format, block) != 0;
  };
  const auto name = StringToCFString(u"Meshlo module");
  const std::uint32_t own = Cocoa.QNRegisterClipboardFormat(name.get());
  EXPECT_EQ(Cocoa.QNRegisterClipboardFormat(name.get()), own);

  Cocoa.QNClipboardSetText(StringToCFString(u"gain 0.5").get());
  ASSERT_TRUE(put(own, "abc"));
  EXPECT_EQ(CFStringToString(TBridgeText(Cocoa.QNClipboardGetText()).get()), u"gain 0.5");
  const GlobalHandle data = Cocoa.QNClipboardGetData(own);
  ASSERT_NE(data, nullptr);
  EXPECT_EQ(Cocoa.QNGlobalSize(data), 3);
  EXPECT_EQ(std::memcmp(Cocoa.QNGlobalLock(data), "abc", 3), 0);
  Cocoa.QNGlobalFree(data);

  Cocoa.QNApplicationProcessMessages(app_);
  ASSERT_TRUE(put(2, "picture"));
  EXPECT_FALSE(Cocoa.QNClipboardHasFormat(static_cast<std::uint16_t>(own))) << "a new copy replaces the old one";
  EXPECT_EQ(Cocoa.QNClipboardGetText(), nullptr);
}

namespace {

class RecordingTarget : public IDropTarget {
 public:
  std::string Calls;
  String File;

  std::int32_t DragEnter(const BridgeDragData&, BridgePoint, std::int32_t) override { return Called('e'); }
  std::int32_t DragOver(BridgePoint, std::int32_t) override { return Called('o'); }
  void DragLeave() override { Called('l'); }
  std::int32_t Drop(const BridgeDragData& data, BridgePoint, std::int32_t) override {
    File = CFStringToString(data.Files->StringAt(0));
    return Called('d');
  }

 private:
  std::int32_t Called(char call) {
    Calls += call;
    return DropEffect::Copy;
  }
};

}  // namespace

TEST_F(CocoaDialog, DragsReachTheDropTargetUnderThePointer) {
  TestWindow window(app_, {0, 0, 200, 100});
  window.Show();
  RecordingTarget targets[2];
  BridgeHandle views[2];
  std::vector<std::unique_ptr<EventLog>> logs;
  for (int i = 0; i < 2; ++i) {
    views[i] = Cocoa.QNControlCreateEmptyNSView(app_, {i * 100.0, 0, 100, 100});
    Cocoa.QNControlSetParent(views[i], window.Root, nullptr);
    EXPECT_EQ(DragDrop().RegisterDragDrop(views[i], &targets[i]), 0);
    logs.push_back(std::make_unique<EventLog>(views[i]));
    logs.back()->Then = [view = views[i]](TEventData& event) {
      auto& drag = event.As<BridgeDrag>();
      const BridgePoint position{drag.X, drag.Y};
      if (drag.Phase == DragPhase::End) return DragDrop().ProcessDragOver(nullptr, position, &drag);
      drag.Action == BridgeDrag::Dropped ? DragDrop().ProcessDragDrop(view, position, &drag)
                                         : DragDrop().ProcessDragOver(view, position, &drag);
    };
  }
  const TBridgeList files = Texts({u"/tmp/kick.wav"});
  const BridgeDragData data{files.get(), nullptr};
  const auto drag = [&](double x, std::int32_t action) {
    BridgeDrag event;
    event.Phase = DragPhase::Over;
    event.X = x;
    event.Y = 10;
    event.Action = action;
    event.Allowed = DropEffect::Copy;
    event.Data = &data;
    Cocoa.QNSendDrag(window.Window, &event);
    return event.Effect;
  };
  EXPECT_EQ(drag(10, 0), DropEffect::Copy);
  drag(20, 0);
  drag(110, 0);
  EXPECT_EQ(drag(120, BridgeDrag::Dropped), DropEffect::Copy);
  EXPECT_EQ(targets[0].Calls, "eool");
  EXPECT_EQ(targets[1].Calls, "eod");
  EXPECT_EQ(targets[1].File, u"/tmp/kick.wav");
  for (const BridgeHandle view : views) EXPECT_EQ(DragDrop().RevokeDragDrop(view), 0);

  std::int32_t effect = 0;
  Cocoa.QNPrepareDrag(DropEffect::Move);
  EXPECT_EQ(DragDrop().DoDragDrop(&data, nullptr, nullptr, DropEffect::Move, &effect), DragDropped);
  EXPECT_EQ(effect, DropEffect::Move);
  EXPECT_EQ(DragDrop().DoDragDrop(&data, nullptr, nullptr, DropEffect::Move, &effect), DragCanceled);
}
