#pragma once

#include <cstdint>
#include <string>
#include <thread>

/// Starts an X server without a screen, which ends with this process. Call it before the bridge is bound: the process
/// then shows real windows there. False when there is no such server.
bool StartVirtualDisplay();

/// What the desktop's settings say, 96 being the usual. Before the bridge is bound.
void SetDotsPerInch(int value);

/// What the screen shows there, as 0xRRGGBB.
std::uint32_t ScreenPixel(int x, int y);
/// A window of another program, as it were, that fills its parent's top left corner with one colour.
void OpenForeignWindow(std::uintptr_t parent, int width, int height, std::uint32_t rgb);
/// A dialog of such a program at a point of the screen. It names the innermost window of another point as its owner.
void OpenForeignDialog(int x, int y, int ownerX, int ownerY);
/// A panel at the bottom of the screen that a window manager knows of.
void OpenPanel(int height);
/// Whether the window that shows at one point names that of another one as its owner, with all inside: a window manager
/// knows no others.
bool WindowBelongsTo(int x, int y, int ownerX, int ownerY);
/// The least height that a window manager may give to the window that shows there.
int LeastHeightOfWindow(int x, int y);
/// Gives the keyboard to the window that shows there, as a window manager does when the user clicks on it.
void FocusWindowAt(int x, int y);
/// Drags a file to a point of the screen, as another program does, for as long as the answer lives.
std::jthread DropFile(const std::string& uri, int x, int y);
/// What was dropped on such a window since the last call.
std::string TakeDroppedFiles();
/// How often a key was pressed for such windows since the last call.
int CountForeignKeys();
enum class PointerEvent { Press, Move, Release };
/// What the left button does at a point of the screen, as from a mouse that is faster than the
/// program: the events count from where the window was at the press.
void SendPointer(PointerEvent kind, int x, int y);
/// Moves the mouse there and uses its left button. The server decides who gets that.
void UseMouse(PointerEvent kind, int x, int y);
void ClickWithMouse(int x, int y);
/// A key press and release for the window that has the keyboard. The code is that of evdev (30 is A).
void PressKey(int code, bool control = false);
/// The same from the keyboard: the server decides who gets it.
void TypeKey(int code);
/// What the key does from now on, such as "Escape" or "dead_acute", which only begins a character.
void ChangeKey(int code, const char* symbol);
/// An error of this process, which its error handler hears of. Xlib's own ends the process.
void MakeX11Error();
