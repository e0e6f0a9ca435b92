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

/// The pointer came over this view: shows the cursor that the view or one around it asks for.
void FollowCursor(View* view);

/// The one that was activated last.
const QCursor& CurrentCursor();

}  // namespace meshlo::cocoa
