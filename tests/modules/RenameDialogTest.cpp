/*
 * Lets a plug-in ask its host for a new name and color, and answers the dialog from the test. The
 * host object comes from the RecordingModule, which kept it when the wrapper was created.
 */
#include <thread>

#include "controls/NameEdit.h"
#include "modules/NativeHost.h"
#include "support/DialogFixture.h"
#include "support/TestPlug.h"

using namespace meshlo;
using namespace meshlo::testing;

namespace {

class Plug final : public TestPlug {
 public:
  Plug() : TestPlug(nullptr, 0, "Asks for a name", 0, {}) {}
  void DestroySelf() override {}
};

class RenameDialog : public DialogTest {};

}  // namespace

TEST_F(RenameDialog, ReturnsNameAndColorToThePlugin) {
  Plug plug;
  test::HostedPlugin hosted(plug);
  TVanticPlugHost* host = hosted.Module.HostOfHosted;
  ASSERT_NE(host, nullptr);
  char name[256] = "Kick \xC3\xA9";
  std::uint32_t color = 0x3796FF;
  // The parameter hides the outer color, so that null can be passed too.
  const auto ask = [&](std::uint32_t* color) { return host->ShowRenameDialog(100, 100, "Rename", name, color); };
  Use<TNameEditForm>(
      [&](TNameEditForm& dialog) {
        EXPECT_EQ(dialog.Caption(), u"Rename");
        EXPECT_EQ(dialog.NameEdit->Text(), u"Kick \u00E9");
        dialog.NameEdit->SetText(String(300, u'\u00E9'));
        dialog.SetNameColor(0x112233);
        dialog.SetModalResult(mrOk);
      },
      [&] { EXPECT_EQ(ask(&color), -1); });
  // The text needs 600 bytes. 255 fit before the terminator, and that is 127 characters of two
  // bytes.
  EXPECT_EQ(std::string(name).size(), 254u) << "as many whole characters as fit";
  EXPECT_EQ(color, 0x112233u);

  color = UINT32_MAX;
  // UINT32_MAX and null both mean that there is no color to choose.
  for (std::uint32_t* none : {&color, static_cast<std::uint32_t*>(nullptr)}) {
    Use<TNameEditForm>([&](TNameEditForm& dialog) { EXPECT_FALSE(dialog.ColorBtn->Visible()); },
                       [&] { EXPECT_EQ(ask(none), 0); });
  }
  EXPECT_EQ(color, UINT32_MAX);
  std::thread([&] { EXPECT_EQ(ask(&color), 0) << "only on the main thread"; }).join();
}
