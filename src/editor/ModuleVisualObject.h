#pragma once

#include <vector>

#include "editor/ModularScene.h"

namespace meshlo {

/// A port as a dot beside its module's box.
struct TPortScreenPos {
  TModularIO* IO = nullptr;
  TModuleVisualObject* Owner = nullptr;
  TPoint Anchor{};         // center, in client pixels of the scene
  bool Candidate = false;  // the wire that is being dragged can end here
  float Phase = 0;         // position of the arrows that run along its wires, 0 to 1; 0 while idle
};

/// The box of a module: its image with the caption below, the ports on both sides, and latency and load above. The
/// scene paints the ports.
class TModuleVisualObject final : public TSceneItem {
 public:
  TModuleVisualObject(TModularScene& scene, TModularModule& module);
  ~TModuleVisualObject() override;

  TModularModule& Module() const { return module_; }
  /// The active inputs, then the active outputs.
  std::vector<TPortScreenPos>& Ports() { return ports_; }

  /// Returns how far ports and figures extend above the body.
  int Overhang() const { return overhang_; }

  /// Returns why the module is silent, or an empty string.
  String GetProblem() const;
  /// Returns the module's name, followed by its problem if there is one. A problem that contains the name is returned
  /// alone.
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
  bool isSilent_ = false;        // the plug-in has a problem
  std::vector<TPortScreenPos> ports_;
  std::size_t inputCount_ = 0;
  int portsTop_ = 0;  // top edge that the ports would have without the limit of the margin
  int overhang_ = 0;
  TRect panelRect_;  // in client pixels, like the lines
  std::vector<TPanelLine> panel_;
};

/// The rows and columns in which the ports of one side are arranged.
struct TPortGrid {
  int Rows, Columns;
};
TPortGrid ComputePortGrid(int ports);

}  // namespace meshlo
