/*
 * Builds small catalogues in memory and checks how they are parsed, decrypted and found inside a
 * library file. Plain bytes go straight to TMoFile, encrypted ones pass through DecryptCatalogue
 * first, and ReadCatalogue gets the path of a catalogue together with a library that may carry it.
 * Truncated input and wrong keys have to end in ETranslationIO. TestKey holds the public half of
 * the key pair, while Encrypt uses the private one.
 */
#include <gtest/gtest.h>

#include "settings/CatalogueCipher.h"
#include "settings/CatalogueFile.h"
#include "settings/TestCatalogue.h"
#include "support/Fuzz.h"
#include "support/Hex.h"
#include "support/HomeFolder.h"

using namespace meshlo;

namespace {

const CatalogueKey TestKey{TBigInteger::FromHex(TestModulus), 17};
const Texts Few{{"Gain", "Pegel"}, {"Gain|Too high", "Pegel|Zu hoch"}, {"Zoom", "Lupe"}, {"Ende", "\xC3\x84nde"}};

std::optional<std::string_view> None;

}  // namespace

TEST(Catalogue, FindsOnlyWholeTexts) {
  for (const bool swapped : {false, true}) {
    const TMoFile catalogue(MakeCatalogue(Few, Utf8Header, swapped));
    for (const auto& [original, translation] : Few) EXPECT_EQ(catalogue.Find(original), translation);
    // These are near misses of the sorted originals: Gai and Gain| are beginnings of entries, A
    // sorts before Ende, and Zoom in continues the last entry.
    for (const char* unknown : {"Gai", "Gain|", "A", "Zoom in"}) EXPECT_EQ(catalogue.Find(unknown), None) << unknown;
    EXPECT_EQ(catalogue.HeaderField(u"Content-Type"), u"text/plain; charset=utf-8");
    EXPECT_EQ(catalogue.HeaderField(u"Content"), u"");
  }
}

TEST(Catalogue, RejectsIncompleteFiles) {
  // The endings are 4 to 11 bytes long, so the file sizes cover all eight remainders modulo 8 and
  // with them each length of the unencrypted tail.
  for (const char* last :
       {"Lupe", "Lupe.", "Lupe..", "Lupe...", "Lupe....", "Lupe.....", "Lupe......", "Lupe......."}) {
    const Bytes whole = MakeCatalogue({{"Gain", "Pegel"}, {"Zoom", last}}), secret = Encrypt(whole);
    for (std::size_t cut = 1; cut <= whole.size(); ++cut) {
      const auto less = [cut](const Bytes& bytes) { return Bytes(bytes.begin(), bytes.end() - std::ptrdiff_t(cut)); };
      EXPECT_THROW(TMoFile(less(whole)), ETranslationIO) << cut;
      EXPECT_THROW(TMoFile(DecryptCatalogue(less(secret), TestKey)), ETranslationIO) << cut;
    }
  }
}

TEST(Catalogue, RequiresTheRightKey) {
  const Bytes plain = MakeCatalogue(Few);
  ASSERT_NE(plain.size() % 8, 0u) << "the last bytes are not encrypted";
  const Bytes file = Encrypt(plain);
  EXPECT_EQ(DecryptCatalogue(file, TestKey), plain);
  // These bytes were computed by another program.
  EXPECT_EQ(ToHex(std::span(file).subspan(4, 64)),
            "AC1DE9F273B90161517ECA678609242FFB96DEF6BFA903D7D95F123137CC9AED"
            "56077335880CD390072636F3B0679DEFB4A9E2DE70D8364132D940F464FA7C71");
  const HomeFolder home;
  const CatalogueKey own = CatalogueKey::FromSettings();
  EXPECT_EQ(own.Modulus.BitCount(), 2048u);
  EXPECT_THROW(DecryptCatalogue(file, own), ETranslationIO);
  // Modulo 1 the key block always decrypts to 0, which must be refused as well.
  EXPECT_THROW(DecryptCatalogue(file, {1, 1}), ETranslationIO);
  UseTestKey();
  EXPECT_EQ(CatalogueKey::FromSettings().Modulus, TestKey.Modulus);
}

namespace {

/// Returns a library with two catalogues appended to it.
Bytes LibraryWithCatalogues() {
  const CatalogueMarkers markers;
  const Bytes first = MakeCatalogue(Few), second = MakeCatalogue({{"Gain", "Gagner"}});
  TMemoryStream stream;
  const auto put = [&](std::string_view text) { stream.Put(std::as_bytes(std::span(text))); };
  put("code");
  put(markers.Begin);
  const std::int64_t base = stream.Position();
  stream.Put(first);
  stream.Put(second);
  const std::int64_t directory = stream.Position() - base;
  const auto add = [&](std::string_view name, std::int64_t place, std::int64_t size) {
    // An entry starts with the offset of the next one, counted from the end of the begin marker:
    // 24 bytes for three numbers, plus the name. The first name has 26 characters, so the second
    // entry lies 50 bytes further on.
    stream.Put(stream.Position() - base + 24 + std::int64_t(name.size()));
    stream.Put(place);
    stream.Put(size);
    put(name);
  };
  add("de/LC_MESSAGES/default.moe", 0, std::int64_t(first.size()));
  // Neither the space at the end nor the capitals of FR in the later lookup may prevent a match.
  add("fr/LC_MESSAGES/default.moe ", std::int64_t(first.size()), std::int64_t(second.size()));
  for (int i = 0; i < 3; ++i) stream.Put(std::int64_t(0));
  // The offset of the directory stands right before the end marker, so a reader can start from the
  // back.
  stream.Put(directory);
  put(markers.End);
  return stream.Take();
}

}  // namespace

TEST(Catalogue, ReadsCataloguesAppendedToALibrary) {
  const TemporaryFolder folder;
  const String library = folder.File(u"library.so");
  ReplaceFile(library, LibraryWithCatalogues());
  EXPECT_EQ(ReadCatalogue(folder.File(u"de/LC_MESSAGES/default.moe"), library)->Find("Gain"), "Pegel");
  EXPECT_EQ(ReadCatalogue(folder.File(u"FR/LC_MESSAGES/default.moe"), library)->Find("Gain"), "Gagner");
  EXPECT_FALSE(ReadCatalogue(folder.File(u"it/LC_MESSAGES/default.moe"), library));
  ReplaceFile(library, MakeCatalogue(Few));
  EXPECT_FALSE(ReadCatalogue(folder.File(u"de/LC_MESSAGES/default.moe"), library));
}

TEST(Catalogue, SurvivesDamagedFiles) {
  Fuzz({MakeCatalogue(Few), MakeCatalogue(Few, Utf8Header, true)}, [](const Bytes& bytes) {
    const TMoFile catalogue(bytes);
    for (const auto& [original, translation] : Few) (void)catalogue.Find(original);
    (void)catalogue.HeaderField(u"Content-Type");
  });
  Fuzz({Encrypt(MakeCatalogue(Few))}, [](const Bytes& bytes) { TMoFile(DecryptCatalogue(bytes, TestKey)); });
  const TemporaryFolder folder;
  // Italian is in neither entry, so in the undamaged library the lookup passes over both instead
  // of stopping at a match.
  Fuzz({LibraryWithCatalogues()}, [&](const Bytes& bytes) {
    ReplaceFile(folder.File(u"library.so"), bytes);
    (void)ReadCatalogue(folder.File(u"it/LC_MESSAGES/default.moe"), folder.File(u"library.so"));
  });
}
