#pragma once

#include <gtest/gtest.h>

#include "bindings/CocoaBridge.h"
#include "support/VirtualDisplay.h"

namespace meshlo::testing {

/// A fixture whose windows stand on a real X server. Run by itself only: a process keeps to the display that it began
/// with.
template <class Base>
class Displayed : public Base {
 protected:
  void SetUp() override {
    const bool isAlone = ::testing::UnitTest::GetInstance()->test_to_run_count() == 1;
    if (!isAlone || Cocoa.QNObjectDispose) GTEST_SKIP() << "others need the process to show its windows elsewhere";
    ASSERT_TRUE(StartVirtualDisplay());
    started_ = true;
    Base::SetUp();
  }
  void TearDown() override {
    if (started_) Base::TearDown();
  }

 private:
  bool started_ = false;
};

}  // namespace meshlo::testing
