/*
 * Checks how a tag becomes a locale, how catalogues are loaded and switched, and how missing texts
 * fall back to English. The tests share the one `i18n` instance and overwrite entries of
 * `CATALOG_LOADERS`. The hook after each test therefore puts the loaders back and returns to
 * English, which the next test takes as its start.
 */
import { msg, plural, t } from "@lingui/core/macro";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import {
  activateLocale,
  activateWhenLoaded,
  bootstrapLocale,
  CATALOG_LOADERS,
  resolveLocale,
} from "./catalogs.ts";
import { i18n, translate } from "./i18n.ts";
import { localeSearchTerms, matchLocale } from "./supported-locales.ts";

/** Tests replace those of languages that no other file loads: a catalogue stays for all files of a worker. */
const loaders = { ...CATALOG_LOADERS };

afterEach(async () => {
  Object.assign(CATALOG_LOADERS, loaders);
  await activateLocale("en");
});

// The underscore makes "de_AT.UTF-8" an invalid tag, so it gives English and not German. "zh-TW"
// and "zh-HK" name no script, but their regions imply the traditional one.
test.each([
  [null, "en"],
  ["", "en"],
  ["xx-YY", "en"],
  ["EN-us", "en"],
  ["pt-BR", "pt"],
  ["zh-TW", "zh-Hant"],
  ["zh-HK", "zh-Hant"],
  ["zh", "zh-Hans"],
  ["de_AT.UTF-8", "en"],
  ["zh-hant", "zh-Hant"],
  ["en-XX", "en"],
])("resolves the tag %s to %s", (tag, code) => {
  expect(resolveLocale(tag)).toBe(code);
});

// The whole code is compared first, without regard to case. If the pseudo locale is no candidate,
// language and script decide, and "en" is the first entry that shares them.
test("offers the pseudo locale only where asked", () => {
  expect(matchLocale("en-xx", true)).toBe("en-XX");
  expect(matchLocale("en-xx", false)).toBe("en");
});

test("translates, and shows English where a catalogue has no text", async () => {
  const retry = msg`Retry`;
  expect(translate(retry)).toBe("Retry");
  await activateLocale("de-AT");
  expect(translate(retry)).toBe("Erneut versuchen");
  // With an empty catalogue no key is found, so each text takes the way through the English
  // fallback.
  CATALOG_LOADERS.pl = async () => ({ messages: {} });
  await activateLocale("pl");
  expect(translate(retry)).toBe("Retry");
  const name = "a.txt";
  expect(t`Deleted "${name}"`).toBe('Deleted "a.txt"');
});

test("counts as English does in a text that is not translated", async () => {
  // Indonesian has a single plural form, so its own rules would give "1 hits". The expected "1
  // hit" shows that an untranslated text is counted by English rules.
  const found = (count: number) => t`${plural(count, { one: "# hit", other: "# hits" })}`;
  CATALOG_LOADERS.id = async () => ({ messages: {} });
  await activateLocale("id");
  expect([0, 1, 2].map(found)).toEqual(["0 hits", "1 hit", "2 hits"]);
});

test("loads a catalogue once and keeps the active locale when loading fails", async () => {
  const load = vi.fn().mockRejectedValueOnce(new Error("offline"));
  load.mockResolvedValue({ messages: {} });
  CATALOG_LOADERS.it = load;

  await expect(activateLocale("it")).rejects.toThrow("offline");
  expect(i18n.locale).toBe("en");
  await activateLocale("it");
  await activateLocale("en");
  // Not awaited on purpose: a catalogue that is already there must be active by the next line. The
  // two loads counted below are the failed one and the one that succeeded.
  void activateLocale("it");
  expect(i18n.locale).toBe("it");
  expect(load).toHaveBeenCalledTimes(2);
});

test("a language comes once its catalogue can be loaded, unless another was chosen since", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const offline = vi.fn().mockRejectedValue(new Error("offline"));
  // Both languages share one mock, so both can load from the moment it resolves. Only the later
  // choice, "tr", may then become active.
  Object.assign(CATALOG_LOADERS, { ko: offline, tr: offline });
  const onDelay = vi.fn();
  void activateWhenLoaded("ko", onDelay);
  await vi.advanceTimersByTimeAsync(20_000);
  expect([i18n.locale, onDelay.mock.calls.length]).toEqual(["en", 1]);
  void activateWhenLoaded("tr");
  offline.mockResolvedValue({ messages: {} });
  await vi.advanceTimersByTimeAsync(20_000);
  expect(i18n.locale).toBe("tr");
});

test("starts in the stored language or the device's, and in English when it cannot load", async () => {
  await bootstrapLocale(
    () => "de",
    () => "fr",
  );
  expect(i18n.locale).toBe("de");
  // Nothing is stored here, so the device's "fr-CH" decides; above, the stored "de" won over the
  // device's "fr".
  await bootstrapLocale(
    () => null,
    () => "fr-CH",
  );
  expect(i18n.locale).toBe("fr");

  CATALOG_LOADERS.nl = () => Promise.reject(new Error("offline"));
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  await bootstrapLocale(
    () => "nl",
    () => null,
  );
  expect(i18n.locale).toBe("en");
  log.mockRestore();
});

test("finds a language by its names in the offered languages", () => {
  expect(localeSearchTerms("de")).toEqual(
    expect.arrayContaining(["de", "German", "Deutsch", "allemand", "ドイツ語"]),
  );
});
