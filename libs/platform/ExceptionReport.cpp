#include "platform/ExceptionReport.h"

#include <dlfcn.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <future>
#include <memory>
#include <utility>
#include <vector>

#include "runtime/MainQueue.h"

namespace meshlo {
namespace {

constexpr int AddressDigits = 16;
/// How long a thread waits for the main thread to begin the report. It must not wait forever, because the main thread
/// may be waiting for something that the thread holds.
constexpr auto MaxWait = std::chrono::seconds(2);

std::atomic<void (*)(const String&, const String&)> hostExceptionHook{nullptr};
std::terminate_handler previousHandler = nullptr;

String Address(const void* address) { return IntToHex(reinterpret_cast<std::uint64_t>(address), AddressDigits); }

using Modules = std::vector<std::pair<String, String>>;  // full path and file name

String FormatAddressLine(void* address, Modules& modules) {
  Dl_info info{};
  if (!dladdr(address, &info) || !info.dli_fname) return Address(address) + u": ";
  const String path = ToUtf16(info.dli_fname);
  const String name = path.substr(path.rfind(u'/') + 1);
  if (std::ranges::find(modules, path, &Modules::value_type::first) == modules.end()) modules.emplace_back(path, name);
  return Address(info.dli_fbase) + u":" + Address(address) + u": " + name;
}

void ShowReport(const String& message, const String& stackTrace) {
  if (const auto hook = hostExceptionHook.load()) hook(message, stackTrace);
}

void ReportException(const Exception& exception) {
  const String message = DescribeException(exception), details = GetExceptionDetails(exception);
  if (MainQueue::OnMainThread()) return ShowReport(message, details);
  struct Progress {
    std::promise<void> Begun, Done;
  };
  const auto progress = std::make_shared<Progress>();
  MainQueue::Queue([=] {
    progress->Begun.set_value();
    ShowReport(message, details);
    progress->Done.set_value();
  });
  if (progress->Begun.get_future().wait_for(MaxWait) == std::future_status::ready) progress->Done.get_future().wait();
}

[[noreturn]] void ReportAndEnd() {
  // If the report itself fails, this function must not run again.
  std::set_terminate(previousHandler);
  if (const std::exception_ptr current = std::current_exception()) {
    try {
      std::rethrow_exception(current);
    } catch (const Exception& exception) {
      ReportException(exception);
    } catch (...) {
      ReportException(Exception(CurrentExceptionMessage()));
    }
  }
  if (previousHandler) previousHandler();
  std::abort();
}

}  // namespace

String DescribeException(const Exception& exception) {
  return ToUtf16(exception.ClassName()) + u" - " + exception.Message() +
         (MainQueue::OnMainThread() ? u" - main thread" : u" - side thread");
}

String GetExceptionDetails(const Exception& exception) {
  if (const auto* host = dynamic_cast<const EHostException*>(&exception)) return host->StackTrace;
  Modules modules;
  String text;
  for (void* frame : exception.CallStack()) text += FormatAddressLine(frame, modules) + u"\r";
  text += u"\rModules:\r";
  for (const auto& [path, name] : modules) text += name + u": " + path + u"\r";
  return text;
}

void SetHostExceptionHook(void (*hook)(const String&, const String&)) { hostExceptionHook = hook; }

bool StartExceptionReports() {
  previousHandler = std::set_terminate(ReportAndEnd);
  return true;
}

void EndExceptionReports() {
  if (std::get_terminate() == ReportAndEnd) std::set_terminate(previousHandler);
}

}  // namespace meshlo
