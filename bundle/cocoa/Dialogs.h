#pragma once

#include <QWidget>
#include <deque>
#include <optional>
#include <utility>

#include "bundle/cocoa/Object.h"

namespace meshlo::cocoa {

/// Answers that tests put there for dialogs that would otherwise wait for somebody.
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

/// Keeps the dialog in front of the window, or of the key window when there is none.
void AttachTo(QWidget& dialog, BridgeHandle window);

}  // namespace meshlo::cocoa
