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

/// Flags for the attributes that the drawing context already has.
using TCanvasState = std::uint8_t;
constexpr TCanvasState csHandleValid = 1, csFontValid = 2, csPenValid = 4, csBrushValid = 8;

/// Draws lines, outlines and graphics on pixels that it does not own, or clears them. Text and filled shapes are drawn
/// by TDIB. Threads that share a canvas must use Lock and Unlock.
class TCanvas : public TPersistent {
  MESHLO_CLASS(TCanvas, TPersistent)
 public:
  TRect ClipRect;  // the drawing area, set by the owner or a derived class
  std::int32_t CopyMode = 0xCC0020;
  TPoint PenPos;
  TNotifyEvent OnChange;
  TNotifyEvent OnChanging;

  void Create();
  void Destroy() override;

  TBrush* Brush() const { return brush_; }
  TFont* Font() const { return font_; }
  TPen* Pen() const { return pen_; }
  // These copy the values. The argument still belongs to the caller.
  void SetBrush(TBrush* value) { brush_->Assign(value); }
  void SetFont(TFont* value) { font_->Assign(value); }
  void SetPen(TPen* value) { pen_->Assign(value); }
  /// For canvases that are only used through a TDIB. After this, nothing that needs the font, pen or brush may be
  /// called.
  void FreeGraphicsObjects();

  virtual void Changed() { OnChange(this); }
  void Changing() { OnChanging(this); }

  /// Sets the pixels to draw on, or none with nullptr. The canvas never owns them.
  virtual void SetHandle(TPaintContext* value);
  TPaintContext* Handle() const { return handle_; }
  /// Returns the pixels to draw on. If there are none yet, a derived class can supply them; otherwise this throws
  /// EInvalidOperation.
  TPaintContext* GetHandle();
  TDrawContext& GetContext();
  void Refresh();

  void MoveTo(std::int32_t x, std::int32_t y) { PenPos = {x, y}; }
  /// The end point is not part of the line.
  void LineTo(std::int32_t x, std::int32_t y);
  void FrameRect(const TRect& rect);
  /// Reports a change but fills nothing, because filled shapes are drawn by TDIB.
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
