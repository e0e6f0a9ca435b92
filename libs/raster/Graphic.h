#pragma once

#include <cstdint>

#include "raster/GraphicsObjects.h"
#include "runtime/Streams.h"

namespace meshlo {

class TCanvas;

enum class TProgressStage : std::uint8_t { psStarting, psRunning, psEnding };
using TProgressEvent = Event<void(TObject* sender, TProgressStage stage, std::uint8_t percentDone, bool redrawNow,
                                  const TRect& rect, StringView message)>;

using PaletteHandle = std::uint64_t;

/// The base of all images that a canvas can draw and a picture can hold.
class TGraphic : public TPersistent {
  MESHLO_CLASS(TGraphic, TPersistent)
 public:
  TNotifyEvent OnChange;
  TProgressEvent OnProgress;
  bool Modified = false;

  virtual void Create() {}

  virtual void Changed(TObject* sender);
  virtual void Draw(TCanvas& canvas, const TRect& rect) = 0;
  /// Returns whether both have the same class and save the same bytes. Two empty graphics are equal, whatever their
  /// classes.
  virtual bool Equals(TGraphic* other);
  virtual bool GetEmpty() const = 0;
  virtual std::int32_t GetHeight() const = 0;
  virtual std::int32_t GetWidth() const = 0;
  virtual void SetHeight(std::int32_t value) = 0;
  virtual void SetWidth(std::int32_t value) = 0;
  virtual void SetSize(std::int32_t width, std::int32_t height);
  /// The platform has no palettes: the getter returns 0, and the setter does nothing.
  PaletteHandle GetPalette() const { return 0; }
  void SetPalette(PaletteHandle) {}
  bool GetTransparent() const { return transparent_; }
  virtual void SetTransparent(bool value);
  void Progress(TObject* sender, TProgressStage stage, std::uint8_t percentDone, bool redrawNow, const TRect& rect,
                StringView message);

  virtual void LoadFromStream(TStream& stream) = 0;
  virtual void SaveToStream(TStream& stream) = 0;
  virtual void LoadFromFile(StringView fileName);
  /// Throws EInvalidGraphicOperation if there is nothing to save, as for an icon. The file then stays as it is.
  virtual void SaveToFile(StringView fileName);
  /// Read and write the format in which a TPicture stores its graphic.
  virtual void ReadData(TStream& stream) { LoadFromStream(stream); }
  virtual void WriteData(TStream& stream) { SaveToStream(stream); }
  virtual void LoadFromClipboardFormat(std::uint32_t format, std::span<const std::byte> data) = 0;
  /// Returns the data and sets `format` to its clipboard format.
  virtual std::vector<std::byte> SaveToClipboardFormat(std::uint32_t& format) = 0;

 protected:
  bool transparent_ = false;
};

}  // namespace meshlo
