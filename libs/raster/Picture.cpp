/*
 * Owns one graphic whose class can change at run time, and finds that class in a shared list of
 * formats, by file extension or by class name. LoadFromFile and ReadData fill a separate graphic
 * first and then pass it to Install, which connects its events, frees the old graphic and reports
 * the change. The plain stream methods work directly on the picture's own bitmap instead.
 */
#include "raster/Picture.h"

#include <algorithm>
#include <vector>

#include "raster/Bitmap.h"
#include "raster/Icon.h"

namespace meshlo {

MESHLO_DEFINE_CLASS(TPicture)

namespace {

struct FileFormat {
  const Class* Graphic;
  String Extension;  // lower case, without the dot
  String Description;
};

std::vector<FileFormat>& Formats() {
  // Never destroyed, because classes are unregistered after the destructors of static objects.
  static auto& formats =
      *new std::vector<FileFormat>{{&TIcon::Info, u"ico", u"Icons"}, {&TBitmap::Info, u"bmp", u"Bitmaps"}};
  return formats;
}

template <class Matches>
const Class* FindFormat(Matches matches) {
  // Searches from the back, so of two entries for the same extension the one added later wins.
  const auto& formats = Formats();
  const auto found = std::find_if(formats.rbegin(), formats.rend(), matches);
  return found == formats.rend() ? nullptr : found->Graphic;
}

String ExtensionOf(StringView fileName) {
  // Stops at the last dot or separator, so a dot in a folder name does not count: "x/Photo.BMP"
  // gives "bmp", but "a.b/c" gives an empty string.
  const auto dot = fileName.find_last_of(u"./\\");
  return dot == StringView::npos || fileName[dot] != u'.' ? String() : LowerCase(fileName.substr(dot + 1));
}

constexpr std::size_t LongestName = 63;

}  // namespace

Owned<TGraphic> NewGraphic(const Class& graphic) { return Owned<TGraphic>(NewOf<TGraphic>(graphic)); }

void TPicture::RegisterFileFormat(StringView extension, StringView description, const Class& graphic) {
  Formats().push_back({&graphic, LowerCase(extension), String(description)});
}

void TPicture::UnregisterGraphicClass(const Class& graphic) {
  std::erase_if(Formats(), [&](const FileFormat& format) { return format.Graphic->Is(graphic); });
}

void TPicture::Destroy() {
  FreeAndNil(graphic_);
  Super::Destroy();
}

void TPicture::Changed(TObject*) {
  OnChange(this);
  if (Notify) Notify->Changed();
}

void TPicture::Progress(TObject* sender, TProgressStage stage, std::uint8_t percentDone, bool redrawNow,
                        const TRect& rect, StringView message) {
  OnProgress(sender, stage, percentDone, redrawNow, rect, message);
}

void TPicture::Install(TGraphic* graphic) {
  if (graphic) {
    graphic->OnChange = On<&TPicture::Changed>(this);
    graphic->OnProgress = On<&TPicture::Progress>(this);
  }
  // The member already holds the new graphic when the old one is freed, and Changed runs last, so
  // handlers see the final state.
  if (TGraphic* old = std::exchange(graphic_, graphic)) old->Free();
  Changed(this);
}

void TPicture::SetGraphic(TGraphic* value) {
  if (!value) return Install(nullptr);
  // The copy is complete before Install frees the old graphic, so the picture's own graphic can be
  // passed in.
  Owned<TGraphic> copy = NewGraphic(value->ClassType());
  copy->Assign(value);
  Install(copy.release());
}

void TPicture::ForceType(const Class& graphic) {
  if (!graphic_ || !graphic_->Is(graphic)) Install(NewGraphic(graphic).release());
}

TBitmap* TPicture::GetBitmap() {
  ForceType(TBitmap::Info);
  return static_cast<TBitmap*>(graphic_);
}

void TPicture::Assign(TPersistent* source) {
  if (!source) {
    SetGraphic(nullptr);
  } else if (auto* picture = dynamic_cast<TPicture*>(source)) {
    SetGraphic(picture->graphic_);
  } else if (auto* graphic = dynamic_cast<TGraphic*>(source)) {
    SetGraphic(graphic);
  } else {
    Super::Assign(source);
  }
}

void TPicture::AssignTo(TPersistent* target) {
  if (graphic_ && graphic_->Is(target->ClassType())) {
    target->Assign(graphic_);
  } else {
    Super::AssignTo(target);
  }
}

void TPicture::LoadFromFile(StringView fileName) {
  const String extension = ExtensionOf(fileName);
  const Class* type = FindFormat([&](const FileFormat& format) { return format.Extension == extension; });
  if (!type) throw EInvalidGraphic(u"Unknown picture file extension (." + extension + u")");
  Owned<TGraphic> graphic = NewGraphic(*type);
  // Connected here because Install would be too late to report the progress of loading.
  graphic->OnProgress = On<&TPicture::Progress>(this);
  graphic->LoadFromFile(fileName);
  Install(graphic.release());
}

// GetBitmap replaces a graphic of another class first, so that graphic is gone even if loading
// then fails.
void TPicture::LoadFromStream(TStream& stream) { GetBitmap()->LoadFromStream(stream); }

void TPicture::SaveToStream(TStream& stream) { GetBitmap()->SaveToStream(stream); }

void TPicture::ReadData(TStream& stream) {
  std::string name(stream.Get<std::uint8_t>(), '\0');
  stream.ReadBuffer(name.data(), static_cast<std::int64_t>(name.size()));
  const Class* type = FindFormat([&](const FileFormat& format) { return format.Graphic->Name == name; });
  // The data behind an unknown name stays unread, because the stream stores no length for it.
  if (!type) return Install(nullptr);
  Owned<TGraphic> graphic = NewGraphic(*type);
  graphic->ReadData(stream);
  Install(graphic.release());
}

void TPicture::WriteData(TStream& stream) {
  const std::string_view name = graphic_ ? graphic_->ClassName().substr(0, LongestName) : "";
  stream.Put(static_cast<std::uint8_t>(name.size()));
  stream.WriteBuffer(name.data(), static_cast<std::int64_t>(name.size()));
  if (graphic_) graphic_->WriteData(stream);
}

}  // namespace meshlo
