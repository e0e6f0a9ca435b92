#pragma once

namespace meshlo::cocoa {

class View;

/// Called when the mouse moves over a view. The view's tool tip appears once the mouse rests.
void FollowToolTip(View* view);
void HideToolTip();

}  // namespace meshlo::cocoa
