#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <mutex>

#include "bindings/abi/PaintContext.h"
#include "raster/DrawContext.h"
#include "raster/GraphicsObjects.h"

namespace meshlo {

class TGraphic;

/// What of the attribute objects the drawing context knows already. A set.
using TCanvasState = std::uint8_t;
constexpr TCanvasState csHandleValid = 1, csFontValid = 2, csPenValid = 4, csBrushValid = 8;

/// A drawing target over borrowed pixels: lines, outlines, clearing and graphics. Text and filled shapes are drawn by
/// the raster image. Callers on several threads serialise with Lock and Unlock.
class TCanvas : public TPersistent {
  MESHLO_CLASS(TCanvas, TPersistent)
 public:
  TRect ClipRect;  // of the drawing area, kept by derived canvases
  std::int32_t CopyMode = 0xCC0020;
  TPoint PenPos;
  TNotifyEvent OnChange;
  TNotifyEvent OnChanging;

  void Create();
  void Destroy() override;

  TBrush* Brush() const { return brush_; }
  TFont* Font() const { return font_; }
  TPen* Pen() const { return pen_; }
  /// These assign the values; the argument stays the caller's.
  void SetBrush(TBrush* value) { brush_->Assign(value); }
  void SetFont(TFont* value) { font_->Assign(value); }
  void SetPen(TPen* value) { pen_->Assign(value); }
  /// For canvases that draw only through a raster image. Nothing that needs font, pen or brush may follow.
  void FreeGraphicsObjects();

  virtual void Changed() { OnChange(this); }
  void Changing() { OnChanging(this); }

  /// Binds the pixels that are drawn on, or unbinds with nullptr. The canvas never owns them.
  virtual void SetHandle(TPaintContext* value);
  TPaintContext* Handle() const { return handle_; }
  /// Binds the canvas first when it can bind itself; raises EInvalidOperation when it cannot.
  TPaintContext* GetHandle();
  TDrawContext& GetContext();
  void Refresh();

  void MoveTo(std::int32_t x, std::int32_t y) { PenPos = {x, y}; }
  /// The end point is not part of the line.
  void LineTo(std::int32_t x, std::int32_t y);
  void FrameRect(const TRect& rect);
  /// Announces a change and fills nothing: filled shapes are the raster image's.
  void FillRect(const TRect& rect);
  void ClearRect(const TRect& rect);
  void Draw(std::int32_t x, std::int32_t y, TGraphic* graphic);
  void SaveState();
  void RestoreState();
  /// Draws the part `source` of this canvas into `dest` of the other one.
  virtual void CopyRect(const TRect& dest, TCanvas& canvas, const TRect& source);
  virtual TColor GetPixel(std::int32_t x, std::int32_t y);
  virtual void SetPixel(std::int32_t x, std::int32_t y, TColor color);

  void Lock();
  void Unlock();
  int LockCount() const { return lockCount_; }
  TCanvasState State() const { return state_; }

 protected:
  virtual void CreateHandle() {}
  void RequiredState(TCanvasState required);
  std::recursive_mutex& OwnLock() { return lock_; }

 private:
  void BrushChanged(TObject*) { state_ &= ~csBrushValid; }
  void FontChanged(TObject*) { state_ &= ~csFontValid; }
  void PenChanged(TObject*) { state_ &= ~csPenValid; }
  void ApplyPen();

  TBrush* brush_ = nullptr;  // owned
  TFont* font_ = nullptr;    // owned
  TPen* pen_ = nullptr;      // owned
  TPaintContext* handle_ = nullptr;
  std::unique_ptr<TDrawContext> context_;
  std::recursive_mutex lock_;
  std::atomic<int> lockCount_ = 0;
  TCanvasState state_ = 0;
};

}  // namespace meshlo
