/*
 * Checks the text made from an exception and the report printed when one is never caught. The
 * death tests throw inside noexcept functions, which ends the child process through
 * std::terminate, once on the main thread and once on another.
 */
#include "platform/ExceptionReport.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <thread>

#include "runtime/MainQueue.h"

using namespace meshlo;

namespace {

void Fail() { throw EReadError("lost"); }

void StartPrintedReports() {
  MainQueue::SetMainThread();
  StartExceptionReports();
  // EXPECT_DEATH compares its pattern with stderr, so the hook has to print the message there.
  SetHostExceptionHook(
      [](const String& message, const String&) { std::fprintf(stderr, "%s\n", ToUtf8(message).c_str()); });
}

}  // namespace

TEST(ExceptionReport, DescribesClassThreadAndModules) {
  MainQueue::SetMainThread();
  const EConvertError error("odd");
  EXPECT_EQ(DescribeException(error), u"EConvertError - odd - main thread");
  std::thread([&] { EXPECT_EQ(DescribeException(error), u"EConvertError - odd - side thread"); }).join();
  const String details = GetExceptionDetails(error);
  EXPECT_NE(details.find(u"\r\rModules:\r"), String::npos);
  EXPECT_NE(details.find(u"\rtest-platform: "), String::npos);
  // A host exception brings its own stack text, which is returned unchanged in place of the module
  // list.
  EXPECT_EQ(GetExceptionDetails(EHostException(u"a", u"stack")), u"stack");
}

TEST(ExceptionReportDeathTest, ReportsUncaughtExceptions) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_DEATH(
      {
        StartPrintedReports();
        []() noexcept { Fail(); }();
      },
      "EReadError - lost - main thread");
  // The main thread is busy and cannot show the report, but the process must end all the same.
  EXPECT_DEATH(
      {
        StartPrintedReports();
        std::thread([]() noexcept { Fail(); }).join();
      },
      "");
}
