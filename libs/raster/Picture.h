#pragma once

#include "raster/Graphic.h"

namespace meshlo {

class TBitmap;

/// Receives the changes of a picture, in addition to OnChange.
class IChangeNotifier {
 public:
  virtual void Changed() = 0;

 protected:
  ~IChangeNotifier() = default;
};

/// Holds a graphic of any registered class. When a file is loaded, its extension selects the class.
class TPicture : public TPersistent {
  MESHLO_CLASS(TPicture, TPersistent)
 public:
  TNotifyEvent OnChange;
  TProgressEvent OnProgress;
  IChangeNotifier* Notify = nullptr;  // borrowed

  void Destroy() override;
  void Assign(TPersistent* source) override;
  void AssignTo(TPersistent* target) override;

  /// Returns nullptr if the picture is empty.
  TGraphic* Graphic() const { return graphic_; }
  /// Stores a copy of the graphic.
  void SetGraphic(TGraphic* value);
  /// Returns the graphic as a bitmap. If it has another class, an empty bitmap replaces it.
  TBitmap* GetBitmap();

  /// Throws EInvalidGraphic if no class is registered for the extension. If loading fails, the old graphic stays.
  void LoadFromFile(StringView fileName);
  void LoadFromStream(TStream& stream);
  void SaveToStream(TStream& stream);
  /// Read and write the name of the graphic's class, followed by its data. An unknown name empties the picture.
  void ReadData(TStream& stream);
  void WriteData(TStream& stream);

  /// Registers a class for a file extension. It takes precedence over those registered earlier.
  static void RegisterFileFormat(StringView extension, StringView description, const Class& graphic);
  /// Unregisters the class and all classes derived from it.
  static void UnregisterGraphicClass(const Class& graphic);

 private:
  void Changed(TObject*);
  void Progress(TObject* sender, TProgressStage stage, std::uint8_t percentDone, bool redrawNow, const TRect& rect,
                StringView message);
  void Install(TGraphic* graphic);
  void ForceType(const Class& graphic);

  TGraphic* graphic_ = nullptr;  // owned
};

/// Makes an empty graphic of a registered class.
Owned<TGraphic> NewGraphic(const Class& graphic);

}  // namespace meshlo
