/*
 * Starts the theme store in a fake runtime and checks which source decides the mode: local
 * storage, the user's settings or the system. The storage is a map in memory and the system says
 * light at the start. `startTheme` hands back that map and the listener the store registered, so a
 * test can look at what was written and speak for the system.
 */
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import type { EffectiveTheme, ThemeMode } from "../../../theme/theme-mode.ts";
import { type FakeStores, memoryStorage, testRuntime } from "../../testing.ts";
import type { Settings } from "../../workspace/preferences/settings-row.ts";

const key = "tovane:local:theme";

function startTheme(stored: string | null, fakes: FakeStores = {}) {
  const entries = new Map(stored ? [[key, stored]] : []);
  const runtime = testRuntime(
    { session: { isLoading: false, user: null }, ...fakes },
    { storage: memoryStorage(entries) },
  );
  // `init` puts the store's listener here. The object returned below takes the variable's value at
  // that moment, so it has to be built after `init`, or tests would get this no-op.
  let reportScheme = (_: EffectiveTheme) => {};
  runtime.detectColorScheme = () => "light";
  runtime.addColorSchemeListener = (listener) => {
    reportScheme = listener;
    return () => {};
  };
  runtime.theme.init();
  return { theme: runtime.theme, entries, reportScheme };
}

// "blue" is no mode, so the default dark stays and the storage keeps "blue": only an applied mode
// is written.
test.each([
  [null, "dark", "dark"],
  ["blue", "dark", "dark"],
  ["light", "light", "light"],
  ["system", "system", "light"],
])("starts with the stored mode %s", (stored, mode, effective) => {
  const { theme, entries } = startTheme(stored);
  expect([theme.mode, theme.effectiveMode]).toEqual([mode, effective]);
  expect(entries.get(key) ?? null).toBe(stored);
  expect(theme.resolved).toBe(true);
});

test("follows the system without storing what it says", () => {
  const { theme, entries, reportScheme } = startTheme("system");
  reportScheme("dark");
  expect(theme.effectiveMode).toBe("dark");
  expect(entries.get(key)).toBe("system");
  theme.switchMode();
  expect(theme.mode).toBe("light");
  expect(theme.options.filter((option) => option.selected)).toMatchObject([{ label: "Light" }]);
});

test("takes the mode of the user's settings once they are there, and writes the choice back", () => {
  const settings = observable({ loaded: false, row: null as Settings | null });
  // One action sets both fields, so the store's reaction never sees `loaded` beside the old row.
  const arrive = (theme_mode: string | null) =>
    runInAction(() => Object.assign(settings, { loaded: true, row: { theme_mode } }));
  const setThemeMode = vi.fn((mode: ThemeMode) => arrive(mode));
  const { theme, entries } = startTheme("light", {
    session: { user: { id: "anna" } },
    userPreferences: Object.assign(settings, { setThemeMode }),
  });

  expect([theme.mode, theme.resolved]).toEqual(["light", false]);
  arrive("dark");
  expect([theme.mode, theme.resolved]).toEqual(["dark", true]);
  expect(entries.get(key)).toBe("dark");
  // Neither value is a mode, so the store goes on with the dark it had.
  arrive("purple");
  arrive(null);
  expect(theme.mode).toBe("dark");

  theme.setMode("system");
  expect(settings.row?.theme_mode).toBe("system");
});

test("is unresolved while the session is loading", () => {
  expect(startTheme("light", { session: { isLoading: true } }).theme.resolved).toBe(false);
});
