#pragma once

#include "raster/Graphic.h"

namespace meshlo {

class TBitmap;

/// Told of changes beside the event.
class IChangeNotifier {
 public:
  virtual void Changed() = 0;

 protected:
  ~IChangeNotifier() = default;
};

/// Holds one graphic of any registered class, which a file's extension chooses.
class TPicture : public TPersistent {
  MESHLO_CLASS(TPicture, TPersistent)
 public:
  TNotifyEvent OnChange;
  TProgressEvent OnProgress;
  IChangeNotifier* Notify = nullptr;  // borrowed

  void Destroy() override;
  void Assign(TPersistent* source) override;
  void AssignTo(TPersistent* target) override;

  /// nullptr when the picture is empty.
  TGraphic* Graphic() const { return graphic_; }
  /// Takes a copy.
  void SetGraphic(TGraphic* value);
  /// The graphic as a bitmap; another kind is replaced by an empty one.
  TBitmap* GetBitmap();

  /// Raises EInvalidGraphic for an extension that nobody registered. The old graphic stays until the new one is there.
  void LoadFromFile(StringView fileName);
  void LoadFromStream(TStream& stream);
  void SaveToStream(TStream& stream);
  /// The graphic after its class's name. An unknown name empties the picture.
  void ReadData(TStream& stream);
  void WriteData(TStream& stream);

  /// The class registered last for an extension holds.
  static void RegisterFileFormat(StringView extension, StringView description, const Class& graphic);
  /// Removes the class and those derived from it.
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
