#include "editor/ModuleVisualObject.h"
#include "support/GraphModules.h"
#include "support/ToolkitFixture.h"

using namespace meshlo;
using namespace meshlo::testing;

class GraphScene : public ToolkitTest {
 protected:
  void SetUp() override {
    ToolkitTest::SetUp();
    Form->SetBounds(100, 100, 640, 400);
    Host->SetBounds(0, 0, 640, 400);
    scene_ = Add<TModularScene>({0, 0, 640, 400});
    scene_->SetMap(&graph_.Map);
    Settle();
  }
  void TearDown() override { ToolkitTest::TearDown(); }

  TestGraph graph_;
  TModularScene* scene_ = nullptr;
};

TEST_F(GraphScene, ShowsTheGraph) {
  EXPECT_EQ(scene_->Items().size(), 2u);
  TestModule& organ = graph_.Add(u"Organ");
  TModuleVisualObject* box = scene_->FindBox(&organ);
  ASSERT_TRUE(box);
  EXPECT_EQ(box->Ports().size(), 2u);
  graph_.Map.RemoveModule(&organ);
  EXPECT_EQ(scene_->Items().size(), 2u);
}
