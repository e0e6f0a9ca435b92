#pragma once

namespace meshlo::cocoa {

class View;

/// The pointer moved over this view: its text appears once the pointer rests.
void FollowToolTip(View* view);
void HideToolTip();

}  // namespace meshlo::cocoa
