/*
 * Registers the picture formats for the dib, jpeg and jpg extensions and prepares touch handling
 * and display metrics. EndRaster gives these up again, together with the animation timer, cursors,
 * fonts and scratch images.
 */
#include "raster/Raster.h"

#include "raster/AnimationTimer.h"
#include "raster/Cursors.h"
#include "raster/DIBmp.h"
#include "raster/DispMetrics.h"
#include "raster/JPEGImage.h"
#include "raster/QuickFont.h"
#include "raster/ScratchImages.h"
#include "raster/TouchTools.h"
#include "window/Picture.h"

namespace meshlo {

bool StartRaster() {
  TPicture::RegisterFileFormat(u"dib", u"Device Independent Bitmap", TDIBmp::Info);
  for (StringView extension : {u"jpeg", u"jpg"}) {
    TPicture::RegisterFileFormat(extension, u"JPEG Image File", TJPEGImage::Info);
  }
  InitTouchTools();
  InitDispMetrics();
  return true;
}

void EndRaster() {
  ReleaseAnimTimer();
  DoneCursors();
  DoneQuickFonts();
  DoneDispMetrics();
  DoneTouchTools();
  // Leaves images in use alone, so borrowers must call ReleaseScratchDIB before this.
  FreeAllScratchDIBs();
  TPicture::UnregisterGraphicClass(TJPEGImage::Info);
  TPicture::UnregisterGraphicClass(TDIBmp::Info);
}

}  // namespace meshlo
