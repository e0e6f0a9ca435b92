#pragma once

#include "bindings/SignalLibrary.h"
#include "bindings/VectorLibrary.h"
#include "raster/DIBmp.h"
#include "support/TemporaryFolder.h"
#include "support/WindowFixture.h"
#include "toolkit/look/Look.h"
#include "toolkit/menus/QuickMenuProp.h"
#include "toolkit/painting/QuickWinControl.h"

namespace meshlo::testing {

/// Shows a form that contains a paint host for self-drawn controls.
class ToolkitTest : public WindowTest {
 protected:
  void SetUp() override {
    ASSERT_TRUE(StartSignalLibrary());
    ASSERT_TRUE(BindVectorEngineFactory());
    WindowTest::SetUp();
    ASSERT_TRUE(StartLook());
    InitQuickMenus();
    Form = ShowForm({100, 100, 300, 200});
    Host = New<TQuickWinControl>(Form);
    SetPaintHost(Host, true);
    Host->SetBounds(0, 0, 200, 100);
    Host->SetParent(Form);
    Settle();
  }
  void TearDown() override {
    FreeAndNil(Form);
    DoneQuickMenus();
    EndLook();
    WindowTest::TearDown();
  }

  template <class T>
  T* Add(const TRect& bounds, TWinControl* parent = nullptr) {
    T* control = New<T>(Form);
    control->SetBoundsRect(bounds);
    control->SetParent(parent ? parent : Host);
    return control;
  }
  /// Runs the event loop until everything is painted.
  void Settle() {
    RunFor(std::chrono::milliseconds(20));
    if (Form) Form->Update();
  }

  /// Returns the host's color at a point.
  TPixel PixelAt(int x, int y) {
    const auto image = TDIB::CreateDIB(Host->Width(), Host->Height());
    PaintHostToDIB(Host, *image, 0, 0);
    return image->GetPixel(x, y);
  }

  /// Returns whether the window looks as it would after a full repaint. The host must be filled with opaque controls.
  bool ShowsNothingStale() {
    const TemporaryFolder folder;
    const String file = folder.File(u"window.png");
    if (!Cocoa.QNMakeScreenshot(Form->NativeWindow(), StringToCFString(file).get())) return false;
    const Owned<TDIBmp> shown(New<TDIBmp>());
    shown->LoadFromFile(file);
    const auto whole = TDIB::CreateDIB(Host->Width(), Host->Height());
    PaintHostToDIB(Host, *whole, 0, 0);
    for (int y = 0; y < Host->Height(); ++y) {
      for (int x = 0; x < Host->Width(); ++x) {
        if ((shown->GetPixel(x, y) ^ whole->GetPixel(x, y)) & 0xFFFFFF) return false;
      }
    }
    return true;
  }

  TForm* Form = nullptr;
  TQuickWinControl* Host = nullptr;
};

}  // namespace meshlo::testing
