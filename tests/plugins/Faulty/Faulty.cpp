#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <stdexcept>
#include <string_view>
#include <thread>

#include "support/TestPlug.h"

// An effect that fails in the call that MESHLO_TEST_FAULT selects: "render:write" is the fault "write" in the call
// "render".
// Calls: create, message, idle, save, load, param, render, voice, destroy, and exit (of the process).
// Faults: write (to address 0), throw, divide (by 0), instruction (an invalid one), free (the same memory twice),
// thread (a new thread aborts), signal (sends SIGTERM to the process), deaf (ignores SIGTERM from then on), end (exits
// the process), child (waits for a child process that calls exit()), hang (never returns), folder (changes the current
// folder), settings (changes a setting; only while rendering).
// If "locked" follows the fault, the plug-in holds two locks of the host when it fails.

namespace {

using namespace meshlo;

[[gnu::no_sanitize("undefined")]] void FailIn(std::string_view call, TVanticPlugHost* host) {
  const char* variable = std::getenv("MESHLO_TEST_FAULT");
  if (!variable) return;
  const std::string_view request(variable);
  if (!request.starts_with(call) || request.substr(call.size(), 1) != ":") return;
  const std::string_view fault = request.substr(call.size() + 1);
  if (fault.ends_with("locked")) {
    host->LockProcessing();
    host->LockStatic(0);  // the lock that all graphs share
  }
  volatile int zero = 0;
  if (fault.starts_with("write")) *reinterpret_cast<volatile int*>(zero) = 1;
  if (fault.starts_with("thread")) std::thread([] { std::abort(); }).detach();
  if (fault.starts_with("throw")) throw std::runtime_error("Faulty does not like this call");
  if (fault.starts_with("divide") && 100 / zero == 0) std::abort();  // ARM processors return 0
  if (fault.starts_with("instruction")) __builtin_trap();
  if (fault.starts_with("free")) {
    void* volatile piece = std::malloc(5000);
    void* volatile next = std::malloc(5000);
    std::free(piece);
    std::free(piece);
    std::free(next);
  }
  if (fault.starts_with("signal")) std::raise(SIGTERM);
  if (fault.starts_with("deaf")) std::signal(SIGTERM, SIG_IGN);
  if (fault.starts_with("folder") && ::chdir("/") != 0) std::abort();
  if (fault.starts_with("end")) std::exit(0);
  if (fault.starts_with("child")) {
    const pid_t child = ::fork();
    if (child == 0) std::exit(1);
    ::waitpid(child, nullptr, 0);
  }
  while (fault.starts_with("hang")) ::pause();
}

struct AtExit {
  ~AtExit() { FailIn("exit", nullptr); }
} atExit;

class Faulty final : public TestPlug {
 public:
  Faulty(TVanticPlugHost* host, std::int64_t tag) : TestPlug(host, tag, "Faulty", PlugFlag::TakesVoices, params_) {
    FailIn("create", host);
    host->HandleMessage(tag, HostRequest::IdleMode, 0, IdleWhen::Always);
    std::signal(SIGSEGV, SIG_DFL);  // libraries that report crashes replace the handler, too
  }

  void DestroySelf() override {
    FailIn("destroy", host_);
    TestPlug::DestroySelf();
  }
  std::int64_t HandleMessage(std::int64_t id, std::int64_t index, std::int64_t value) override {
    FailIn("message", host_);
    return TestPlug::HandleMessage(id, index, value);
  }
  void IdleTick() override { FailIn("idle", host_); }
  void SaveOrLoadState(IHostStream* stream, std::int32_t save) override {
    FailIn(save ? "save" : "load", host_);
    TestPlug::SaveOrLoadState(stream, save);
  }
  std::int32_t AccessParam(std::int32_t index, std::int32_t value, std::int32_t flags) override {
    if (flags & ParamAccess::Set) FailIn("param", host_);
    return TestPlug::AccessParam(index, value, flags);
  }
  void RenderEffect(const float* source, float* destination, std::int32_t frames) override {
    FailIn("render", host_);
    const char* const fault = std::getenv("MESHLO_TEST_FAULT");
    if (fault && fault == std::string_view("render:settings")) params_[0].Value = 1;
    std::copy_n(source, frames * 2, destination);
  }
  std::int64_t StartVoice(TVoiceParams*, std::int64_t) override {
    FailIn("voice", host_);
    return -1;
  }

 private:
  TestPlug::Param params_[1] = {{"Value", 0, 10, 0}};
};

}  // namespace

TEST_PLUGIN(Faulty)
