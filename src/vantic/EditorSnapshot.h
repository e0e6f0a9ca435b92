#pragma once

namespace meshlo {

class TWinControl;
struct TSnapshotRequest;

/// Paints the control with all that it holds into the host's pixels: from the top left corner, as much as fits.
void SnapshotEditor(TWinControl& editor, TSnapshotRequest& request);

}  // namespace meshlo
