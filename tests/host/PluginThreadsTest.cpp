#include "host/PluginThreads.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/fuse.h>
#include <sched.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <string>
#include <thread>
#include <vector>

#include "support/PrivateMounts.h"

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

namespace {

void WorkFor(Clock::duration time) {
  for (const auto end = Clock::now() + time; Clock::now() < end;) {
  }
}

/// Lets the calling thread run on this processor only.
void StayOn(int processor) {
  cpu_set_t processors;
  CPU_ZERO(&processors);
  CPU_SET(processor, &processors);
  ::sched_setaffinity(0, sizeof processors, &processors);
}

/// Mounts a disk whose driver is a program. Only this process and its children see the disk. Returns the connection for
/// the driver, or -1 if the system does not allow such disks.
int MountFuseDisk(const char* folder) {
  if (!AllowPrivateMounts()) return -1;
  const int device = ::open("/dev/fuse", O_RDWR | O_NONBLOCK);
  const std::string options = "fd=" + std::to_string(device) + ",rootmode=40000,user_id=0,group_id=0";
  return ::mount("test", folder, "fuse", 0, options.c_str()) == 0 ? device : -1;
}

/// Answers each request after a millisecond, as if no file existed. When the driver exits, all requests fail.
void DriveFuseDisk(int device, Clock::duration time) {
  struct {
    fuse_in_header Header;
    char Data[FUSE_MIN_READ_BUFFER];
  } request;
  struct {
    fuse_out_header Header;
    fuse_init_out Version;
  } answer{};
  answer.Version.major = FUSE_KERNEL_VERSION;
  answer.Version.minor = FUSE_KERNEL_MINOR_VERSION;
  for (const auto end = Clock::now() + time; Clock::now() < end;) {
    std::this_thread::sleep_for(1ms);
    if (::read(device, &request, sizeof request) < 0) continue;
    answer.Header = {sizeof answer, 0, request.Header.unique};
    if (request.Header.opcode != FUSE_INIT) answer.Header = {sizeof answer.Header, -ENOENT, request.Header.unique};
    ::write(device, &answer, answer.Header.len);
  }
}

}  // namespace

TEST(PluginThreads, DoesNotWaitForThreadsThatOnlyLookForWork) {
  meshlo::host::PluginThreads watched;
  const int processor = ::sched_getcpu();
  std::vector<std::jthread> threads;
  for (int i = 0; i < 40; ++i) {  // Together, they need most of one processor, so one of them is usually awake.
    threads.emplace_back([processor](std::stop_token stop) {
      StayOn(processor);
      while (!stop.stop_requested()) {
        std::this_thread::sleep_for(5ms);
        WorkFor(100us);
      }
    });
  }
  const auto start = Clock::now();
  watched.WaitForLoading();
  EXPECT_LT(Clock::now() - start, 30s);
}

TEST(PluginThreads, WaitsForAThreadWithoutAFreeProcessor) {
  const int processor = ::sched_getcpu();
  const std::jthread other([processor] {
    StayOn(processor);
    WorkFor(500ms);
  });
  meshlo::host::PluginThreads watched;
  std::atomic<bool> hasLoaded = false;
  const std::jthread loader([&] {
    StayOn(processor);
    const sched_param priority{};
    ::sched_setscheduler(0, SCHED_IDLE, &priority);  // The other thread runs first.
    std::this_thread::yield();
    hasLoaded = true;
  });
  watched.WaitForLoading();
  EXPECT_TRUE(hasLoaded);
}

TEST(PluginThreads, WaitsForAThreadThatLooksForFilesOnAFuseDisk) {
  constexpr int cannotMount = 2;
  const pid_t program = ::fork();
  if (program == 0) {
    const int device = MountFuseDisk("/mnt");
    if (device < 0) std::_Exit(cannotMount);
    if (::fork() == 0) {
      DriveFuseDisk(device, 1s);
      std::_Exit(0);
    }
    ::close(device);
    meshlo::host::PluginThreads watched;
    std::atomic<bool> hasLoaded = false;
    std::thread([&] {
      while (::access("/mnt/sample.wav", R_OK) != 0 && errno == ENOENT) {
      }
      hasLoaded = true;
    }).detach();
    watched.WaitForLoading();
    std::_Exit(hasLoaded ? 0 : 1);
  }
  int status = 0;
  ::waitpid(program, &status, 0);
  if (WEXITSTATUS(status) == cannotMount) GTEST_SKIP() << "needs permission to mount a disk";
  EXPECT_EQ(status, 0);
}
