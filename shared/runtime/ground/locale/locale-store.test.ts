/*
 * Checks which language a page starts with, when a stored choice, the device or the user's
 * settings decide it, and what is kept of it. `start` seeds a map that serves as the device's
 * storage, runs the real store on it and hands back both, so a test can change the settings
 * through `answer` and then read storage and page. What is stored changes at once, but what is
 * shown changes only with its catalogue, hence the waiting in `shows`. The active language lives
 * in the shared `i18n`, so each start also arranges for a return to English.
 */
import { autorun } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { activateLocale, CATALOG_LOADERS } from "../../../locale/catalogs.ts";
import { i18n } from "../../../locale/i18n.ts";
import { type FakeStores, memoryStorage } from "../../testing.ts";
import type { PalettePicker } from "../../workspace/palette/palette-records.ts";
import { runtimeWithSettings } from "../../workspace/preferences/testing.ts";

const key = "tovane:local:locale";

function start(stored: string | null, fakes: FakeStores = {}) {
  const entries = new Map(stored === null ? [] : [[key, stored]]);
  const parts = runtimeWithSettings(fakes, { storage: memoryStorage(entries) });
  const { locale } = parts.runtime;
  // Has to be replaced before `init`, which asks the device as soon as it finds nothing stored.
  // With null stored, "pt-BR" comes out as "pt".
  parts.runtime.detectDeviceLocale = () => "pt-BR";
  locale.init();
  onTestFinished(async () => {
    locale.close();
    await activateLocale("en");
  });
  const shows = (code: string) => vi.waitFor(() => expect(locale.currentLocale).toBe(code), 10_000);
  return { ...parts, locale, entries, shows };
}

test.each([
  // Then the device's counts.
  [null, "pt"],
  ["zh-TW", "zh-Hant"],
  ["", "en"],
])("starts with the stored language %j", async (stored, code) => {
  const { entries, shows } = start(stored);
  // No wait is needed here: `apply` writes the resolved code while the catalogue may still be
  // loading.
  expect(entries.get(key)).toBe(code);
  await shows(code);
});

test("follows the user's settings, and changes together with the catalogue", async () => {
  const { locale, entries, db, answer, shows } = start("en");
  const seen: string[] = [];
  onTestFinished(autorun(() => seen.push(`${locale.currentLocale} ${i18n.locale}`)));
  answer({ locale: "ja" });
  await shows("ja");
  answer({ locale: null });
  // The null row adds no entry, because the store's reaction skips an empty code and leaves "ja"
  // on.
  expect(seen).toEqual(["en en", "ja ja"]);
  expect([entries.get(key), locale.currentLocaleLabel]).toEqual(["ja", "日本語"]);
  expect(locale.localizedDocsUrl).toMatch(/\/ja$/);
  expect(locale.docsUrl("x")).toBe(locale.docsUrl("/x"));
  // A language that comes from the settings goes through `apply` alone; only `setLocale` writes
  // back to them.
  expect(db.update).not.toHaveBeenCalled();
});

test("stays with the last choice when an earlier catalogue arrives after it", async () => {
  const { locale } = start("en");
  let arrive = () => {};
  const slow = new Promise<{ messages: Record<string, string> }>((resolve) => {
    arrive = () => resolve({ messages: {} });
  });
  const load = vi.spyOn(CATALOG_LOADERS as Record<"vi", () => unknown>, "vi").mockReturnValue(slow);
  onTestFinished(() => load.mockRestore());
  locale.setLocale("vi");
  locale.setLocale("en");
  arrive();
  await slow;
  // Proves that the slow load did begin; without it the test would also pass if "vi" had never
  // been requested.
  expect(load).toHaveBeenCalled();
  expect(locale.currentLocale).toBe("en");
});

test("offers the languages in the palette, and keeps what is picked", () => {
  const openPicker = vi.fn<(picker: PalettePicker) => void>();
  const { runtime, locale } = start("en", { actions: { openPicker } });
  locale.openPicker();
  const picker = openPicker.mock.lastCall?.[0];
  expect(picker?.options.slice(0, 2)).toMatchObject([
    { id: "en", sublabel: "Change language", selected: true },
    { id: "es", label: "Español", sublabel: "Spanish", selected: false },
  ]);
  picker?.onSelect("en-XX");
  // `setLocale` keeps what `apply` returns, so the settings get the resolved "en" and not the
  // picked "en-XX".
  expect(runtime.userPreferences.row?.locale).toBe("en");
});
