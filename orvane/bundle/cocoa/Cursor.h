#pragma once

#include <QCursor>

#include "bundle/cocoa/Object.h"

namespace meshlo::cocoa {

class View;

class Cursor : public Object {
 public:
  explicit Cursor(const QCursor& shape) : Shape(shape) {}
  const QCursor Shape;
};

/// Shows the cursor of the view under the mouse, or that of its nearest ancestor that has one.
void FollowCursor(View* view);

/// Returns the cursor that FollowCursor or QNCursorActivate showed last.
const QCursor& CurrentCursor();

}  // namespace meshlo::cocoa
