#pragma once

#include <QWidget>
#include <deque>
#include <optional>
#include <utility>

#include "bundle/cocoa/Object.h"

namespace meshlo::cocoa {

/// Answers that tests prepare for dialogs. Without them, the dialogs would wait for a user.
template <class Answer>
class PreparedAnswers {
 public:
  void Add(Answer answer) { answers_.push_back(std::move(answer)); }
  std::optional<Answer> Take() {
    if (answers_.empty()) return std::nullopt;
    std::optional<Answer> answer(std::move(answers_.front()));
    answers_.pop_front();
    return answer;
  }

 private:
  std::deque<Answer> answers_;
};

/// The folder in which a file dialog opens if its caller does not name one: that of the last such dialog, or at first
/// the current folder at the start of the program. Plug-ins may change the current folder later.
extern QString DialogFolder;

/// Keeps the dialog in front of `window`, or of the key window if that is null.
void AttachTo(QWidget& dialog, BridgeHandle window);

}  // namespace meshlo::cocoa
