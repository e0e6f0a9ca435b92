#pragma once

#include "hosting/AudioPluginEditor.h"

namespace meshlo {

class TVST3Plugin;

/// Keeps plug-ins that are made with VSTGUI from crashing when their windows are opened again. Call this function when
/// a window of the plug-in has been opened in `parent`.
///
/// VSTGUI closes its connection to the display with the last window of a module. Before version 4.14.2, cairo then
/// still remembers the connection, and the plug-in crashes as soon as a new connection gets the same address. This
/// function therefore opens a hidden window of the module, which stays open until the process exits.
void KeepDisplayConnection(TVST3Plugin& plugin, TViewHandle parent);

}  // namespace meshlo
