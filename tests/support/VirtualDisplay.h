#pragma once

#include <cstdint>
#include <string>
#include <thread>
#include <vector>

/// Starts an X server without a monitor, which exits with this process. Must be called before the window library is
/// bound, so that its windows open there. Returns false if the server cannot be started.
bool StartVirtualDisplay(int bitsPerPixel = 24);

/// Sets the resolution in the desktop's settings, which is normally 96. Must be called before the window library is
/// bound.
void SetDotsPerInch(int value);

bool WindowExists(std::uintptr_t window);
/// Returns the color of the screen at a point, as 0xRRGGBB.
std::uint32_t ScreenPixel(int x, int y);
/// Opens a window like one of another program, in the top left corner of `parent`, or of the screen if that is 0. The
/// window is filled with one color.
void OpenForeignWindow(std::uintptr_t parent, int width, int height, std::uint32_t rgb);
/// Opens such a window, but hidden until ShowEmbeddedWindows finds a message that its parent has embedded it.
void OpenWaitingForeignWindow(std::uintptr_t parent, int width, int height, std::uint32_t rgb);
void ShowEmbeddedWindows();
/// Returns the widths that the X server has reported for a window since the last call. The first call returns none.
std::vector<int> TakeReportedWidths(std::uintptr_t window);
/// Opens a dialog like one of another program. Its owner is the innermost window at the second point of the screen.
void OpenForeignDialog(int x, int y, int ownerX, int ownerY);
/// Opens a menu or a tool tip like one of a foreign window.
void OpenForeignPopup(int x, int y, bool isMenu);
/// Grabs the mouse, as some menus of foreign windows do.
void GrabForeignPointer();
/// Announces a feature that most window managers have: Qt then adds a hidden window to each of its windows.
void SupportUserTimeWindows();
/// Announces a panel at the bottom of the screen, as a window manager does.
void OpenPanel(int height);
/// Returns whether the top-level window at the first point is owned by the top-level window at the second point. Window
/// managers only know top-level windows.
bool WindowBelongsTo(int x, int y, int ownerX, int ownerY);
/// Returns whether the window at a point has the type of a utility window.
bool IsUtilityWindow(int x, int y);
/// Returns the minimum height that the window at a point has requested from the window manager.
int MinHeightOfWindow(int x, int y);
/// Gives the keyboard focus to the window at a point, as a window manager does when the user clicks there.
void FocusWindowAt(int x, int y);
/// Drags a file to a point of the screen, as another program does. The drag ends when the returned thread is destroyed.
std::jthread DropFile(const std::string& uri, int x, int y);
/// Returns the files that were dropped on foreign windows since the last call.
std::string TakeDroppedFiles();
/// Returns the number of key presses in foreign windows since the last call.
int CountForeignKeys();
enum class PointerEvent { Press, Move, Release };
/// Sends an event of the left mouse button at a point of the screen. Its window coordinates are relative to the
/// window's position at the press, as if the program had not moved the window since.
void SendPointer(PointerEvent kind, int x, int y);
/// Moves the mouse to a point and uses its left button. The X server chooses the window that receives the events.
void UseMouse(PointerEvent kind, int x, int y);
void ClickWithMouse(int x, int y);
/// Sends a key press and release to the window with the keyboard focus. Key codes are those of evdev (30 is A).
void PressKey(int code, bool control = false);
/// Presses and releases a key of the keyboard. The X server chooses the window that receives the events.
void TypeKey(int code, bool control = false);
/// Presses a key of the keyboard, or releases it.
void HoldKey(int code, bool held);
/// Changes the symbol of a key, for example to "Escape", or to "dead_acute", which waits for a second key.
void ChangeKey(int code, const char* symbol);
/// Causes an X11 error in this process. Xlib's own error handler would exit the process.
void MakeX11Error();
