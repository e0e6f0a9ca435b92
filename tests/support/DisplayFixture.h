#pragma once

#include <gtest/gtest.h>

#include "bindings/CocoaBridge.h"
#include "support/VirtualDisplay.h"

namespace meshlo::testing {

/// Shows the fixture's windows on a real X server. Such tests are skipped unless they run alone, because a process
/// cannot change its display later.
template <class Base>
class Displayed : public Base {
 protected:
  void SetUp() override {
    const bool isAlone = ::testing::UnitTest::GetInstance()->test_to_run_count() == 1;
    if (!isAlone || Cocoa.QNObjectDispose) GTEST_SKIP() << "others need the process to show its windows elsewhere";
    ASSERT_TRUE(StartVirtualDisplay(BitsPerPixel()));
    started_ = true;
    Base::SetUp();
  }
  void TearDown() override {
    if (started_) Base::TearDown();
  }

  virtual int BitsPerPixel() const { return 24; }

 private:
  bool started_ = false;
};

}  // namespace meshlo::testing
