#pragma once

#include <vector>

#include "editor/ModularScene.h"

namespace meshlo {

/// A port as a dot beside its module's box.
struct TPortScreenPos {
  TModularIO* IO = nullptr;
  TModuleVisualObject* Owner = nullptr;
  TPoint Anchor{};         // its centre, in client pixels of the scene
  bool Candidate = false;  // the wire that is being drawn may end here
  float Phase = 0;         // of what runs along its wires: 0 to 1, 0 while it is idle
};

/// The box of a module: its picture with the caption below, the ports on both sides, and figures above it. The scene
/// paints the ports.
class TModuleVisualObject final : public TSceneItem {
 public:
  TModuleVisualObject(TModularScene& scene, TModularModule& module);
  ~TModuleVisualObject() override;

  TModularModule& Module() const { return module_; }
  /// The active inputs, then the active outputs.
  std::vector<TPortScreenPos>& Ports() { return ports_; }

  /// How far ports and figures reach above the body.
  int Overhang() const { return overhang_; }

  /// What keeps the module silent; empty while all is well.
  String GetProblem() const;
  /// The module's name and its problem, which may tell the name itself.
  String GetHint() const;
  bool IsSilent() const { return isSilent_; }
  void UpdateThumbnail();
  void RebuildPorts();
  void UpdateCpuText();

  void Rescale() override;
  TPointF GetSize() override;
  String GetCaption() override;
  TSceneHit HitTest(TShiftState shift, float x, float y) override;
  void BuildPopupMenu(TQuickPopupMenu& menu) override { Scene().BuildPopupMenu(menu); }

 protected:
  void Paint(TDIB& image) override;
  void LayoutCaption(int& left, int& top, TPointF& size) override;

 private:
  struct TPanelLine {
    String Text;
    TRect Rect;
  };
  TModularScene& GraphScene() const { return static_cast<TModularScene&>(Scene()); }
  bool HasCpuText() const;
  void UpdatePanelTexts();
  TRect LayoutPanel(int bottom);
  TRect LayoutPorts();

  TModularModule& module_;
  TDIBmp* thumbnail_ = nullptr;  // borrowed
  bool isSilent_ = false;        // it has a problem
  std::vector<TPortScreenPos> ports_;
  std::size_t inputCount_ = 0;
  int portsTop_ = 0;  // if they had all the room that they need
  int overhang_ = 0;
  TRect panelRect_;  // in client pixels, as those of its lines
  std::vector<TPanelLine> panel_;
};

/// Rows and columns in which the ports of one side stand.
struct TPortGrid {
  int Rows, Columns;
};
TPortGrid ComputePortGrid(int ports);

}  // namespace meshlo
