#include "host/Edit.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <functional>
#include <new>
#include <semaphore>
#include <span>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

#include "bindings/SignalLibrary.h"
#include "bindings/VectorLibrary.h"
#include "bindings/abi/ScreenMetric.h"
#include "host/FileChecks.h"
#include "host/Keeper.h"
#include "host/PluginList.h"
#include "host/Project.h"
#include "host/Session.h"
#include "host/WindowServices.h"
#include "runtime/MainQueue.h"
#include "runtime/Scope.h"
#include "toolkit/look/DispMetrics.h"
#include "toolkit/look/Look.h"
#include "toolkit/menus/QuickMenuProp.h"
#include "window/Application.h"
#include "window/Dialogs.h"
#include "window/Framework.h"

namespace meshlo::host {
namespace {

using namespace std::chrono_literals;

constexpr int Rate = 44100;
constexpr int Block = 512;              // frames
constexpr TPoint FirstSize{1100, 760};  // the size of a new project's window, at 96 pixels per inch

/// Starts and ends the libraries for the host's own menus and dialogs.
class Toolkit {
 public:
  Toolkit() {
    if (!StartSignalLibrary() || !BindVectorEngineFactory() || !StartWindowFramework() || !StartLook())
      throw Exception("The host's libraries could not be started.");
    InitQuickMenus();
  }
  ~Toolkit() {
    DoneQuickMenus();
    EndLook();
    EndWindowFramework();
  }
  Toolkit(const Toolkit&) = delete;
  Toolkit& operator=(const Toolkit&) = delete;
};

/// Returns whether the editor should run without a display, as in tests.
bool WantsNoScreen() {
  const char* const platform = std::getenv("QT_QPA_PLATFORM");
  return platform && platform == std::string_view("offscreen");
}

/// Runs the plug-in as an audio device would, and drops its output.
class Playback {
 public:
  Playback(Session& session, int block)
      : thread_([this, &session, block](std::stop_token stop) {
          const auto length = std::chrono::nanoseconds(1s) * block / Rate;
          std::vector<float> source(2 * static_cast<std::size_t>(block)), destination(source.size());
          auto next = std::chrono::steady_clock::now();
          for (bool isFirst = true; !stop.stop_requested(); isFirst = false) {
            std::ranges::fill(destination, 0.0f);
            session.Plug().RenderEffect(source.data(), destination.data(), block);
            session.Host.Position += block;
            if (isFirst) firstBlock_.release();
            next = std::max(next + length, std::chrono::steady_clock::now());
            std::this_thread::sleep_until(next);
          }
        }) {}

  /// Waits for the end of the first block, but only for a few seconds, because a plug-in may hang in it.
  void AwaitFirstBlock() { static_cast<void>(firstBlock_.try_acquire_for(3s)); }

 private:
  std::binary_semaphore firstBlock_{0};
  std::jthread thread_;
};

/// Takes pictures of the window until two in a row are the same.
std::vector<std::byte> TakePicture(const EditorWindow& window) {
  constexpr auto pause = 150ms, longest = 5000ms;
  const auto end = std::chrono::steady_clock::now() + longest;
  std::vector<std::byte> last;
  while (true) {
    for (const auto next = std::chrono::steady_clock::now() + pause; std::chrono::steady_clock::now() < next;) {
      Application->ProcessMessages();
      std::this_thread::sleep_for(1ms);
    }
    std::vector<std::byte> picture = window.Picture();
    if (picture == last || std::chrono::steady_clock::now() > end) return picture;
    last = std::move(picture);
  }
}

/// Loads the project and adds the plug-ins of the options. Collects the messages of the plug-in without duplicates, to
/// be shown when there is a window. Questions are shown immediately.
void BuildProject(Session& session, const Options& options, bool interactive, std::vector<std::string>& messages) {
  const auto print = session.Host.Message;
  session.Host.Message = [&](const std::string& text) {
    print(text);
    if (std::ranges::find(messages, text) == messages.end()) messages.push_back(text);
  };
  if (interactive) {
    session.Host.Ask = [](const std::string& text, std::int64_t style) {
      return MessageStyle::IsQuestion(style) ? ShowMessageBox(text, style) : 0;
    };
  }
  const AtExit restore([&] {
    session.Host.Message = print;
    session.Host.Ask = nullptr;
  });
  session.LoadState(options);
  for (const std::string& plugin : options.Add) session.AddPlugin(plugin);
}

/// Returns whether the options make a project that differs from the file in which it will be saved.
bool IsUnsaved(const Options& options) {
  if (options.Save.empty()) return false;
  return !options.Add.empty() || (!options.State.empty() && !IsSameFile(options.State, options.Save));
}

void ShowMessages(const std::vector<std::string>& messages) {
  constexpr std::size_t max = 8;  // The button of a larger box could be below the screen.
  std::string text;
  for (const std::string& message : std::span(messages).first(std::min(messages.size(), max))) {
    text += (text.empty() ? "" : "\n\n") + message;
  }
  if (messages.size() > max) {
    text += "\n\nFurther messages in the terminal: " + std::to_string(messages.size() - max);
  }
  if (!text.empty()) MessageDlg(ToUtf16(text), AlertType::Warning, AlertButton::Ok);
}

void ShowCrashReport(const std::string& text) {
  const Toolkit toolkit;
  MessageDlg(ToUtf16(text), AlertType::Error, AlertButton::Ok);
}

void RunEditor(Options options, Keeper& keeper, std::vector<std::string>& messages) {
  const bool interactive = options.Picture.empty();
  const Toolkit toolkit;
  if (interactive && !Cocoa.QNScreenGetMetric(ScreenMetric::CanShow) && !WantsNoScreen()) {
    throw Exception("The editor needs a display. Only --picture works without one.");
  }
  if (interactive && !WantsNoScreen()) ScanPluginsOnce();
  Session session(options, Application->Handle());
  session.Start(Rate, Block, false);
  const TPoint defaultSize = EditorWindow::EditorSize(session.Plug());
  const bool isUnsavedWork = interactive && OfferUnsavedWork(options);
  BuildProject(session, options, interactive, messages);
  TPoint size{options.Width, options.Height};
  if (size.X == 0 && EditorWindow::EditorSize(session.Plug()) == defaultSize) {
    size = {DefaultDispMetrics->ScaleFloor(FirstSize.X), DefaultDispMetrics->ScaleFloor(FirstSize.Y)};
  }
  WindowServices services(session, size, interactive);
  if (!interactive) {
    const Playback playback(session, Block);
    ReplaceFile(ToUtf16(options.Picture), TakePicture(services.Window()), NameMatch::Exact);
    if (options.Project.empty()) session.SaveState(session.State());
    return;
  }
  Project project(session, services.Window(), keeper);
  const bool isNewWork = !isUnsavedWork && IsUnsaved(options);
  if (isNewWork) project.KeepCopy();  // before the first block, in which a plug-in may crash
  Playback playback(session, Block);
  if (!isNewWork) {
    playback.AwaitFirstBlock();  // Some plug-ins change their state with the first block after it was loaded.
    if (isUnsavedWork) {
      project.KeepCopy();
      keeper.ReportOpened(options.State);
    } else {
      session.SetUnchanged();
    }
  }
  MainQueue::Queue([shown = std::exchange(messages, {})] { ShowMessages(shown); });
  Cocoa.QNApplicationRun(Application->Handle());
  project.End();
}

}  // namespace

void Edit(const Options& options) {
  Keeper keeper;
  if (options.Picture.empty()) keeper.Start(ShowCrashReport);
  std::vector<std::string> messages;  // explain a failure
  try {
    RunEditor(options, keeper, messages);
  } catch (const std::bad_alloc&) {
    keeper.ReportFailure("There is not enough memory.");
    throw;
  } catch (const std::exception& error) {
    std::string reason;
    for (const std::string& message : messages) reason += message + "\n\n";
    keeper.ReportFailure(reason + error.what());
    throw;
  }
}

}  // namespace meshlo::host
