#include "settings/PluralForms.h"

namespace meshlo {
namespace {

using Rule = unsigned (*)(unsigned n);

constexpr bool EndsInOne(unsigned n) { return n % 10 == 1 && n % 100 != 11; }
/// Returns whether the last two digits are 10 to 19. For these, the last digit does not determine the form.
constexpr bool IsTeen(unsigned n) { return n % 100 >= 10 && n % 100 < 20; }
constexpr bool EndsInTwoToFour(unsigned n) { return n % 10 >= 2 && n % 10 <= 4 && !IsTeen(n); }

constexpr Rule OneAndOthers = [](unsigned n) { return n == 1 ? 0u : 1u; };
constexpr Rule Always = [](unsigned) { return 0u; };
constexpr Rule UpToOneAndOthers = [](unsigned n) { return n <= 1 ? 0u : 1u; };
constexpr Rule Latvian = [](unsigned n) { return EndsInOne(n) ? 0u : n != 0 ? 1u : 2u; };
constexpr Rule Irish = [](unsigned n) { return n == 1 ? 0u : n == 2 ? 1u : 2u; };
constexpr Rule Lithuanian = [](unsigned n) { return EndsInOne(n) ? 0u : n % 10 >= 2 && !IsTeen(n) ? 1u : 2u; };
constexpr Rule EastSlavic = [](unsigned n) { return EndsInOne(n) ? 0u : EndsInTwoToFour(n) ? 1u : 2u; };
constexpr Rule Czech = [](unsigned n) { return n == 1 ? 0u : n >= 2 && n <= 4 ? 1u : 2u; };
constexpr Rule Polish = [](unsigned n) { return n == 1 ? 0u : EndsInTwoToFour(n) ? 1u : 2u; };
constexpr Rule Slovenian = [](unsigned n) {
  const unsigned last = n % 100;
  return last == 1 ? 0u : last == 2 ? 1u : last == 3 || last == 4 ? 2u : 3u;
};

constexpr struct {
  StringView Language;
  Rule Form;
} Rules[] = {
    {u"hu", Always},     {u"ko", Always},           {u"zh", Always},           {u"ja", Always}, {u"tr", Always},
    {u"lv", Latvian},    {u"fr", UpToOneAndOthers}, {u"fa", UpToOneAndOthers}, {u"ga", Irish},  {u"lt", Lithuanian},
    {u"ru", EastSlavic}, {u"uk", EastSlavic},       {u"hr", EastSlavic},       {u"cs", Czech},  {u"sk", Czech},
    {u"pl", Polish},     {u"sl", Slovenian},
};

Rule RuleOf(StringView language) {
  if (SameText(language, u"pt_br")) return UpToOneAndOthers;
  for (const auto& rule : Rules) {
    if (SameText(language.substr(0, 2), rule.Language)) return rule.Form;
  }
  return OneAndOthers;
}

}  // namespace

unsigned PluralForm(StringView language, int count) {
  const auto n = static_cast<unsigned>(count);
  return RuleOf(language)(count < 0 ? 0 - n : n);
}

}  // namespace meshlo
