#pragma once

namespace meshlo {

class TWinControl;
struct TSnapshotRequest;

/// Paints the control and its children into the host's pixels: the top left part, as far as it fits.
void SnapshotEditor(TWinControl& editor, TSnapshotRequest& request);

}  // namespace meshlo
