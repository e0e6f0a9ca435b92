#include "window/Framework.h"

#include "platform/ExceptionReport.h"
#include "raster/PatternBitmaps.h"
#include "raster/Regions.h"
#include "raster/SystemColors.h"
#include "runtime/MainQueue.h"
#include "window/Application.h"
#include "window/DragEngine.h"
#include "window/Menu.h"
#include "window/Screen.h"

namespace meshlo {
namespace {

TColor PlatformColor(TColor color) { return static_cast<TColor>(Cocoa.QNScreenGetSystemColor(color)); }

void ReportHostException(const String& message, const String& stackTrace) {
  if (!Application) return;
  try {
    throw EHostException(message, stackTrace);
  } catch (...) {
    Application->HandleException(Application);
  }
}

}  // namespace

bool StartWindowFramework() {
  if (!BindQuenloCocoa()) return false;
  MainQueue::SetMainThread();
  MainQueue::SetWake([] { Cocoa.QNCallInMainThread(nullptr, nullptr, 0); });
  SetSystemColorSource(PlatformColor);
  Screen = New<TScreen>(nullptr);
  Application = New<TApplication>(nullptr);
  Application->ShowHint = true;
  SetHostExceptionHook(ReportHostException);
  StartExceptionReports();
  Application->StartIdleTimer();
  return true;
}

void EndWindowFramework() {
  if (!Application) return;
  MainQueue::SetWake(nullptr);
  EndExceptionReports();
  SetHostExceptionHook(nullptr);
  EndMenus();
  CancelDrag();  // the drag can own a form
  // Free everything that the application owns first, because it may still use the application. Nothing may call this
  // library after it has been unloaded.
  while (!Screen->CustomForms().empty()) Screen->CustomForms().back()->Free();
  while (!Application->Components().empty()) Application->Components().back()->Free();
  FreePatternBitmaps();
  FreeAndNil(Application);
  FreeAndNil(Screen);
  SetSystemColorSource(nullptr);
  EndRegions();
}

}  // namespace meshlo
