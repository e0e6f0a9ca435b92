/*
 * Starts and ends the toolkit's look as a whole. StartLook registers the image formats, creates
 * the touch engine and the metrics, and then installs hooks through which other modules show
 * errors, ask for the text resolution and choose the wait animation. EndLook first removes the
 * hooks and then frees what they and the cursors depend on.
 */
#include "toolkit/look/Look.h"

#include "raster/DIBmp.h"
#include "raster/JPEGImage.h"
#include "raster/Picture.h"
#include "raster/QuickFont.h"
#include "raster/ScratchImages.h"
#include "runtime/MainQueue.h"
#include "toolkit/look/AnimationTimer.h"
#include "toolkit/look/Cursors.h"
#include "toolkit/look/DispMetrics.h"
#include "toolkit/look/TouchTools.h"
#include "toolkit/look/UISettings.h"
#include "window/Application.h"
#include "window/Dialogs.h"
#include "window/MouseHelp.h"

namespace meshlo {
namespace {

bool ShowError(const String& message) {
  // A dialog needs the application object and the main thread. Otherwise the result tells the
  // caller that nothing was shown.
  if (!Application || !MainQueue::OnMainThread()) return false;
  MessageDlg(message, AlertType::Error, AlertButton::Ok);
  return true;
}

}  // namespace

bool StartLook() {
  TPicture::RegisterFileFormat(u"dib", u"Device Independent Bitmap", TDIBmp::Info);
  TPicture::RegisterFileFormat(u"png", u"Portable Network Graphics", TDIBmp::Info);
  for (StringView extension : {u"jpeg", u"jpg"}) {
    TPicture::RegisterFileFormat(extension, u"JPEG Image File", TJPEGImage::Info);
  }
  ShowImageError = ShowError;
  InitTouchTools();
  InitDispMetrics();
  // Reads the metrics at each call, so it follows later scale changes. It must be installed after
  // InitDispMetrics and removed before DoneDispMetrics.
  TextPixelsPerInch = [] { return DefaultDispMetrics->TextPPI; };
  SetWaitAnimation([] { return FancyAnimationsLevel >= 3; }, nullptr);  // keeps the arrow cursor at level 3
  return true;
}

void EndLook() {
  ShowImageError = nullptr;
  TextPixelsPerInch = nullptr;
  SetWaitAnimation(nullptr, nullptr);
  ReleaseAnimTimer();
  // The cursor font is a quick font, so it goes before the quick fonts are shut down.
  DoneCursors();
  DoneQuickFonts();
  DoneDispMetrics();
  DoneTouchTools();
  FreeUnusedScratchDIBs();
  TPicture::UnregisterGraphicClass(TJPEGImage::Info);
  TPicture::UnregisterGraphicClass(TDIBmp::Info);
}

}  // namespace meshlo
