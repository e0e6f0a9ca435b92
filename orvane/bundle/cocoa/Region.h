/*
 * Defines what a region handle points to: a `QRegion` in a struct.
 */
#pragma once

#include <QRegion>

#include "bundle/cocoa/Entries.h"

namespace meshlo {

struct RegionObject {
  QRegion Area;
};

}  // namespace meshlo
