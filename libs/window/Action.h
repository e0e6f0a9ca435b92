#pragma once

#include <vector>

#include "window/ShortCut.h"
#include "window/WinControl.h"

namespace meshlo {

class TChangeLink;
class TCustomActionList;
class TCustomImageList;

/// A command with its caption, hint, state and handler. Menu items and controls copy these when they are assigned the
/// action.
class TCustomAction : public TComponent {
  MESHLO_CLASS(TCustomAction, TComponent)
 public:
  using ExecuteChanged = Event<void(const TNotifyEvent& execute)>;

  /// The menu item that was clicked, while its action is executed.
  static inline TComponent* ActionComponent = nullptr;

  TNotifyEvent OnChange, OnUpdate;
  Event<void(String& hint, bool& canShow)> OnHint;
  std::vector<TShortCut> SecondaryShortCuts;
  int GroupIndex = 0;
  bool AutoCheck = false;
  bool DisableIfNoHandler = false;  // disables the action if neither the action nor a form handles it
  THelpType HelpType = htKeyword;

  static std::span<const Property> Published();
  void Destroy() override;
  void SetParentComponent(TComponent* value) override;
  void AssignTo(TPersistent* target) override;

  /// Offers the action to its list, the application, its own handler and the forms, in this order. Returns false if the
  /// action is disabled or was not handled.
  virtual bool Execute();
  virtual bool Update();
  bool HandleShortCut() { return Execute(); }
  /// Lets OnHint change the hint. Returns whether the hint may be shown.
  bool DoHint(String& hint);

  const TNotifyEvent& OnExecute() const { return onExecute_; }
  void SetOnExecute(TNotifyEvent value);
  const String& Caption() const { return caption_; }
  void SetCaption(const String& value) { Store(caption_, value); }
  const String& Hint() const { return hint_; }
  void SetHint(const String& value) { Store(hint_, value); }
  bool Enabled() const { return enabled_; }
  void SetEnabled(bool value) { Store(enabled_, value); }
  bool Visible() const { return visible_; }
  void SetVisible(bool value) { Store(visible_, value); }
  bool Checked() const { return checked_; }
  /// Also unchecks the other actions of the group.
  void SetChecked(bool value);
  int HelpContext() const { return helpContext_; }
  void SetHelpContext(int value) { Store(helpContext_, value); }
  const String& HelpKeyword() const { return helpKeyword_; }
  void SetHelpKeyword(const String& value) { Store(helpKeyword_, value); }
  int ImageIndex() const { return imageIndex_; }
  void SetImageIndex(int value) { Store(imageIndex_, value); }
  TShortCut ShortCut() const { return shortCut_; }
  void SetShortCut(TShortCut value) { Store(shortCut_, value); }

  TCustomActionList* ActionList() const { return list_; }
  void SetActionList(TCustomActionList* value);
  /// Groups the actions when a list of them is shown.
  const String& Category() const { return category_; }
  void SetCategory(const String& value);
  /// The position in the list, or -1 without a list.
  int Index() const;
  void SetIndex(int value);

  /// `changed` is called with each new OnExecute handler before the action stores it.
  void AddClient(TComponent* client, ExecuteChanged changed) { clients_.push_back({client, changed}); }
  void RemoveClient(TComponent* client);

 private:
  friend class TCustomActionList;
  struct Client {
    TComponent* Component;
    ExecuteChanged Changed;
  };

  template <class T>
  void Store(T& field, const T& value) {
    if (field == value) return;
    field = value;
    OnChange(this);
  }
  bool SendToForms(std::uint32_t message);

  std::vector<Client> clients_;
  TCustomActionList* list_ = nullptr;
  TNotifyEvent onExecute_;
  String caption_, hint_, helpKeyword_, category_;
  int helpContext_ = 0;
  int imageIndex_ = -1;
  TShortCut shortCut_ = 0;
  bool enabled_ = true;
  bool visible_ = true;
  bool checked_ = false;
  bool checking_ = false;
};

/// Actions that belong together. A form passes shortcuts to its action lists.
class TCustomActionList : public TComponent {
  MESHLO_CLASS(TCustomActionList, TComponent)
 public:
  Event<void(TCustomAction*action, bool&handled)> OnExecute, OnUpdate;
  TNotifyEvent OnChange;

  void Destroy() override;
  void Notification(TComponent* component, ComponentOperation operation) override;

  const std::vector<TCustomAction*>& Actions() const { return actions_; }
  /// The images that the actions' ImageIndex refers to.
  TCustomImageList* Images() const { return images_; }
  void SetImages(TCustomImageList* value);
  /// Calls OnChange of the list, then OnChange of each action.
  virtual void Change();
  bool HandleShortCut(TWMKey& message);

 private:
  friend class TCustomAction;

  void ImageListChanged(TObject*) { Change(); }

  std::vector<TCustomAction*> actions_;  // freed with the list
  TCustomImageList* images_ = nullptr;   // borrowed
  TChangeLink* imageChanges_ = nullptr;  // owned; nullptr without images
};

}  // namespace meshlo
