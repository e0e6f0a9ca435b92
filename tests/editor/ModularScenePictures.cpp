/*
 * Draws module graphs in a scene and saves pictures of them; the few checks made here concern the
 * wires that the first graph needs. The fixture connects the scene to the map of a test graph
 * before the tests add modules, so a module has a box as soon as it is in the map and can be
 * positioned at once. The tests then add modules, connect ports by their index and save what the
 * scene shows. The first graph is placed by hand and arranged at its end, while the other two
 * leave their layout to `Arrange`.
 */
#include "bindings/abi/GlyphFont.h"
#include "editor/ModuleVisualObject.h"
#include "support/GraphModules.h"
#include "support/ScaledHost.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

/// A module with ports of all types.
class StudioModule : public TModularModule {
 public:
  // The numeric value of a port type is its index in both arrays, so they hold the numbers of
  // audio, event and parameter ports. Ports are added in the same order, which fixes the indexes
  // used for wiring: with inputs {2, 0, 1}, inputs 0 and 1 are audio and input 2 is a parameter.
  StudioModule(TModularMap& map, StringView name, const std::array<int, 3>& inputs, const std::array<int, 3>& outputs)
      : TModularModule(&map, name) {
    for (const PortType type : {PortType::Audio, PortType::Event, PortType::Param}) {
      const auto t = static_cast<std::size_t>(type);
      for (int i = 0; i < inputs[t]; ++i) AddIO(std::make_unique<TModularInput>(this, u"In", type, 2));
      for (int i = 0; i < outputs[t]; ++i) AddIO(std::make_unique<TModularOutput>(this, u"Out", type, 2));
    }
  }
};

}  // namespace

class GraphPictures : public ScaledHostTest {
 protected:
  static constexpr int Width = 900, Height = 560;

  void SetUp() override {
    ScaledHostTest::SetUp();
    Form->SetBounds(0, 0, S(Width), S(Height));
    Host->SetBounds(0, 0, S(Width), S(Height));
    scene_ = Add<TModularScene>({0, 0, S(Width), S(Height)});
    SetControlDispMetrics(scene_, &metrics_);
    scene_->ChangeScale(1, 1);
    // The images of the host's nodes and the thumbnail handler are set before the map, so that
    // they are there when the scene first makes boxes for it.
    graph_.Map.FromNode->Image = Glyph(0xF421);
    graph_.Map.ToNode->Image = Glyph(0xF422);
    scene_->OnFindThumbnail = On<&GraphPictures::FindThumbnail>(this);
    scene_->SetMap(&graph_.Map);
  }
  // The picture is made on the first request and then shared by the modules. It stays valid as
  // long as the fixture, since `images_` owns it.
  TDIBmp* FindThumbnail(TModularModule&) { return plugin_ ? plugin_ : plugin_ = Glyph(0xF501); }

  /// Draws a thumbnail like those of modules without an image of their own.
  TDIBmp* Glyph(char16_t code) {
    const int size = S(32);
    auto* image = New<TDIBmp>();
    // The list takes ownership at once, and callers get a plain pointer that they must not delete.
    images_.emplace_back(image);
    // Half the size is added as room for glyphs that exceed their nominal height: a size of 32
    // gives a bitmap of 48 by 48. Trimming removes what is left over, and the shadow comes last so
    // that it follows the trimmed shape.
    image->SetSize(size * 3 / 2, size * 3 / 2, 32);
    const Owned<TQuickFont> font(New<TQuickFont>());
    font->SetName("P_CVGlyphs");
    font->SetHeight(static_cast<float>(size));
    TRect rect = image->BoundsRect();
    image->DrawTextRect(*font, String(1, code), rect, TextHCenter | TextVCenter | TextNoAccelerator, 0xFFFFFFFF);
    image->TrimTransparentBorders();
    image->AddShadow(-S(2), 16, 0, 0);
    return image;
  }

  // The map owns the module. `FindBox` must find its box right after `AddModule`, even while
  // updates are locked, as in `DrawAGraph`.
  TModularModule& Module(StringView name, float x, float y, std::array<int, 3> inputs, std::array<int, 3> outputs) {
    TModularModule& module = *graph_.Map.AddModule(std::make_unique<StudioModule>(graph_.Map, name, inputs, outputs));
    scene_->FindBox(&module)->SetPosition(x, y);
    return module;
  }

  // Arranging comes first, because the zoom depends on where the boxes end up, and the content is
  // redrawn for both.
  void Arrange() {
    scene_->AutoArrange();
    scene_->ZoomToContent(false);
    scene_->RefreshContent();
  }

  // Members are destroyed in reverse order, so the images outlive the graph, whose nodes point to
  // them.
  std::vector<Owned<TDIBmp>> images_;
  TDIBmp* plugin_ = nullptr;
  TestGraph graph_;
  TModularScene* scene_ = nullptr;
};

TEST_P(GraphPictures, DrawAGraph) {
  TModularMap& map = graph_.Map;
  // A port through which the host feeds the graph is an output of `FromNode`, and one that leads
  // back to the host is an input of `ToNode`. The event port gets index 1, after the audio port
  // that is already there.
  map.AddHostPort(std::make_unique<TModularOutput>(map.FromNode.get(), u"MIDI", PortType::Event, 0));
  map.AddHostPort(std::make_unique<TModularInput>(map.ToNode.get(), u"MIDI", PortType::Event, 0));
  scene_->ChangeUpdateLock(true);
  TModularModule& keys = Module(u"Keyboard splitter", 170, 90, {0, 1, 0}, {0, 3, 0});
  TModularModule& piano = Module(u"Grand piano", 320, 50, {0, 1, 2}, {1, 0, 0});
  TModularModule& strings = Module(u"Strings", 320, 160, {0, 1, 0}, {1, 0, 0});
  TModularModule& bass = Module(u"Bass", 320, 270, {0, 1, 0}, {1, 0, 0});
  TModularModule& lfo = Module(u"LFO", 170, 320, {0, 0, 0}, {0, 0, 4});
  TModularModule& echo = Module(u"Echo", 470, 90, {1, 0, 3}, {1, 0, 0});
  TModularModule& comp = Module(u"Compressor", 470, 270, {2, 0, 1}, {1, 0, 1});
  TModularModule& reverb = Module(u"Reverb", 470, 400, {1, 0, 0}, {1, 0, 0});
  TModularModule& mixer = Module(u"Mixer", 640, 200, {12, 0, 6}, {2, 0, 0});
  TModularModule& limiter = Module(u"Limiter", 760, 120, {1, 0, 0}, {1, 0, 0});
  Module(u"Spare", 640, 420, {1, 1, 1}, {1, 1, 1});
  scene_->FindBox(map.FromNode.get())->SetPosition(50, 200);
  scene_->FindBox(map.ToNode.get())->SetPosition(850, 200);
  scene_->ChangeUpdateLock(false);

  // Indexes count through the ports of all types. As `comp` has two audio inputs, `wire(lfo, 2,
  // comp, 2)` ends at its parameter input. The connection is returned so that its gain or mute
  // state can be changed.
  const auto wire = [](TModularModule& from, std::size_t out, TModularModule& to, std::size_t in) {
    TModularConnection* made = from.ActiveOutputs[out]->ConnectTo(to.ActiveInputs[in]);
    EXPECT_TRUE(made);
    return made;
  };
  wire(*map.FromNode, 1, keys, 0);
  wire(keys, 0, piano, 0);
  wire(keys, 1, strings, 0);
  wire(keys, 2, bass, 0);
  wire(lfo, 0, piano, 1);
  wire(lfo, 1, echo, 1);
  wire(lfo, 2, comp, 2);
  wire(piano, 0, echo, 0);
  // This input now has two wires, from the piano and the strings, and the output of the strings
  // gets a second one further down.
  wire(strings, 0, echo, 0);
  wire(bass, 0, comp, 0);
  TModularConnection* muted = wire(strings, 0, comp, 1);
  muted->Muted = true;
  wire(echo, 0, mixer, 0);
  TModularConnection* gain = wire(comp, 0, mixer, 1);
  wire(*map.FromNode, 0, reverb, 0);
  wire(reverb, 0, mixer, 4);
  wire(mixer, 0, limiter, 0);
  wire(limiter, 0, *map.ToNode, 0);

  Settle();
  Save("graph", Width, Height);

  gain->Gain = 1.3f;
  scene_->SetHover({WirePart, gain});
  scene_->SelectItem(*scene_->FindBox(&echo));
  // The compressor is on just one of the branches that meet in the mixer, so the latencies of
  // these branches differ by 1024 there. `UpdateLatencies` has to follow the changes.
  limiter.SetOwnLatency(64);
  comp.SetOwnLatency(1024);
  map.UpdateLatencies();
  map.SetMeasuring(true);
  // This test processes no audio, so the activity is set by hand.
  for (TModularModule* module : {&piano, &echo, &comp})
    for (const auto& output : module->AllOutputs) output->Activity = 0.5f;
  scene_->SetViewActive(true);
  scene_->SetViewOptions(0x3F, true);
  for (int i = 0; i < 16; ++i) scene_->UpdateHint();
  Save("graph-figures", Width, Height);

  // Drag a wire close to a port to which it can be connected.
  scene_->SetViewOptions(voAudio | voEvents | voParameters, true);
  scene_->ClearSelection();
  map.FromNode->ActiveOutputs[0]->ConnectTo(map.ToNode->ActiveInputs[0]);
  scene_->FindBox(&limiter)->SetPosition(560, 30);
  // The port positions are read after this, when the changes to the options and the layout have
  // been handled.
  Settle();
  const TPoint from = scene_->FindPort(strings.ActiveOutputs[0])->Anchor;
  const TPoint to = scene_->FindPort(mixer.ActiveInputs[2])->Anchor;
  Mouse(Form, MouseAction::Move, from.X, from.Y);
  Mouse(Form, MouseAction::Down, from.X, from.Y, 0, MouseFlag::Left);
  // The pointer stops a little to the left of the port and below it with the button still down, so
  // the picture shows the wire before it is connected. The release further down is exactly on the
  // port.
  Mouse(Form, MouseAction::Move, to.X - S(12), to.Y + S(3), 0, MouseFlag::Left);
  EXPECT_EQ(scene_->DragMode(), dmWire);
  Save("graph-wiring", Width, Height);
  Mouse(Form, MouseAction::Up, to.X, to.Y);
  EXPECT_TRUE(strings.ActiveOutputs[0]->IsConnectedTo(mixer.ActiveInputs[2]));
  Save("graph-wired", Width, Height);

  Arrange();
  Save("graph-arranged", Width, Height);
}

TEST_P(GraphPictures, DrawArrangedChains) {
  TModularMap& map = graph_.Map;
  map.AddHostPort(std::make_unique<TModularOutput>(map.FromNode.get(), u"MIDI", PortType::Event, 0));
  TModularModule* last = map.FromNode.get();
  // All modules start at the same point, so the order in the picture comes from the wires alone.
  // The names end in one digit, which suffices for 1 to 8.
  for (int i = 0; i < 8; ++i) {
    TModularModule& next =
        Module(FormatText(u"Effect %s", {String(1, static_cast<char16_t>(u'1' + i))}), 100, 100, {1, 1, 0}, {1, 0, 0});
    last->ActiveOutputs[0]->ConnectTo(next.ActiveInputs[0]);
    map.FromNode->ActiveOutputs[1]->ConnectTo(next.ActiveInputs[1]);
    last = &next;
  }
  last->ActiveOutputs[0]->ConnectTo(map.ToNode->ActiveInputs[0]);
  Arrange();
  Save("arranged-chain", Width, Height);
}

TEST_P(GraphPictures, DrawArrangedStrips) {
  TModularMap& map = graph_.Map;
  for (int i = 0; i < 6; ++i) {
    TModularModule& synth = Module(u"Synth", 100, 100, {0, 1, 0}, {1, 0, 0});
    TModularModule* last = &synth;
    // The strips get 0, 1, 2, 3, 0 and 1 effects, so chains of different lengths end at the same
    // input of the host.
    for (int k = 0; k < i % 4; ++k) {
      TModularModule& next = Module(u"Effect", 100, 100, {1, 0, 0}, {1, 0, 0});
      last->ActiveOutputs[0]->ConnectTo(next.ActiveInputs[0]);
      last = &next;
    }
    last->ActiveOutputs[0]->ConnectTo(map.ToNode->ActiveInputs[0]);
  }
  Module(u"Spare", 100, 100, {1, 0, 0}, {1, 0, 0});
  Arrange();
  Save("arranged-strips", Width, Height);
}

INSTANTIATE_TEST_SUITE_P(Scales, GraphPictures, ::testing::Values(1, 2));
