/*
 * Supplies the behavior that image classes share: change notification, comparison, and loading and
 * saving of files. The file methods and Equals rely on the stream methods that each class
 * implements.
 */
#include "raster/Graphic.h"

#include <algorithm>

namespace meshlo {

MESHLO_DEFINE_CLASS(TGraphic)

void TGraphic::Changed(TObject*) {
  Modified = true;
  OnChange(this);
}

bool TGraphic::Equals(TGraphic* other) {
  if (!other) return false;
  if (GetEmpty() || other->GetEmpty()) return GetEmpty() && other->GetEmpty();
  // Past this point, both images are nonempty and of one class, so their saved bytes are
  // comparable.
  if (&ClassType() != &other->ClassType()) return false;
  TMemoryStream own, theirs;
  SaveToStream(own);
  other->SaveToStream(theirs);
  return std::ranges::equal(own.Bytes(), theirs.Bytes());
}

void TGraphic::SetSize(std::int32_t width, std::int32_t height) {
  SetWidth(width);
  SetHeight(height);
}

void TGraphic::SetTransparent(bool value) {
  if (value == transparent_) return;
  transparent_ = value;
  Changed(this);
}

void TGraphic::Progress(TObject* sender, TProgressStage stage, std::uint8_t percentDone, bool redrawNow,
                        const TRect& rect, StringView message) {
  OnProgress(sender, stage, percentDone, redrawNow, rect, message);
}

void TGraphic::LoadFromFile(StringView fileName) {
  TFileStream stream(fileName, FileMode::Read);
  LoadFromStream(stream);
}

void TGraphic::SaveToFile(StringView fileName) {
  // The image is saved to memory first, so an exception or an empty result leaves the existing
  // file untouched.
  TMemoryStream stream;
  SaveToStream(stream);
  if (stream.Size() == 0) throw EInvalidGraphicOperation("There is no image to save");
  ReplaceFile(fileName, stream.Bytes());
}

}  // namespace meshlo
