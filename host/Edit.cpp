/*
 * Runs a plug-in session with its editor in a window, either until the application's run loop
 * returns or just long enough to write a picture. The calling thread handles the window and its
 * messages, while a second thread keeps rendering blocks from the same session. A given state is
 * loaded before plug-ins are added, and saving comes last, with window and playback still there.
 */
#include "host/Edit.h"

#include <chrono>
#include <thread>

#include "host/EditorWindow.h"
#include "host/Session.h"
#include "platform/Files.h"
#include "runtime/Exceptions.h"
#include "runtime/Streams.h"
#include "window/Application.h"
#include "window/Framework.h"

namespace meshlo::host {
namespace {

using namespace std::chrono_literals;

constexpr int Rate = 44100;

/// Runs the plug-in as an audio device would. What it plays goes nowhere.
class Playback {
 public:
  Playback(Session& session, int block) : thread_([&session, block](std::stop_token stop) {
    // Multiplies before it divides, so that only a fraction of a nanosecond is lost: 441 frames
    // give 10,000,000 ns, or 10 ms.
    const auto length = std::chrono::nanoseconds(1s) * block / Rate;
    std::vector<float> source(2 * static_cast<std::size_t>(block)), destination(source.size());
    auto next = std::chrono::steady_clock::now();
    while (!stop.stop_requested()) {
      std::ranges::fill(destination, 0.0f);
      session.Plug().RenderEffect(source.data(), destination.data(), block);
      session.Host.Position += block;
      // After a block that took too long, the schedule goes on from now, so that no burst of
      // blocks makes up for the lost time.
      next = std::max(next + length, std::chrono::steady_clock::now());
      std::this_thread::sleep_until(next);
    }
  }) {}

 private:
  // Its destructor requests a stop and joins, so the session must outlive this object.
  std::jthread thread_;
};

/// Until two pictures in a row are the same.
void TakePicture(const EditorWindow& window, const std::string& file) {
  constexpr auto pause = 150ms, longest = 5000ms;
  const auto end = std::chrono::steady_clock::now() + longest;
  std::vector<std::byte> last;
  while (true) {
    for (const auto next = std::chrono::steady_clock::now() + pause; std::chrono::steady_clock::now() < next;) {
      Application->ProcessMessages();
      std::this_thread::sleep_for(1ms);
    }
    if (!window.SavePicture(file)) throw Exception("Cannot create file \"" + file + "\".");
    std::vector<std::byte> picture = ReadFile(ToUtf16(file));
    // The deadline is checked only after a picture is written, so the file is there even when the
    // editor never comes to rest.
    if (picture == last || std::chrono::steady_clock::now() > end) return;
    last = std::move(picture);
  }
}

}  // namespace

void Edit(const Options& options) {
  if (!StartWindowFramework()) throw Exception("The window library does not start.");
  {
    // This scope ends the window first, then playback, then the session, all before the framework
    // ends.
    Session session(options, Application->Handle());
    session.Start(Rate, options.Block, false);
    if (!options.State.empty()) session.LoadState(options.State);
    for (const std::string& plugin : options.Add) session.AddPlugin(plugin);
    const Playback playback(session, options.Block);
    EditorWindow window(Application->Handle(), session.Plug(), options.Width, options.Height);
    if (options.Picture.empty()) {
      window.OnClose = [] { Cocoa.QNApplicationTerminate(Application->Handle()); };
      Cocoa.QNApplicationRun(Application->Handle());
    } else {
      TakePicture(window, options.Picture);
    }
    if (!options.Save.empty()) session.SaveState(options.Save);
  }
  EndWindowFramework();
}

}  // namespace meshlo::host
