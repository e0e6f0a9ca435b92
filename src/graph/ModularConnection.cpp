/*
 * Compares a port with both ends to find its opposite one.
 */
#include "graph/ModularConnection.h"

namespace meshlo {

TModularIO* TModularConnection::OtherEnd(const TModularIO* port) const {
  if (port == Input) return Output;
  if (port == Output) return Input;
  return nullptr;
}

}  // namespace meshlo
