/*
 * Checks the icon helpers through tables of inputs and expected results: seeded colours and
 * letters, file and drive icons, closed tabs and subtitles. Most cases sit on a boundary between
 * two rules. The active locale is shared state, and the expected English texts rely on it being
 * put back after the Turkish test.
 */
import { expect, onTestFinished, test } from "vitest";
import { activateLocale } from "../../../locale/catalogs.ts";
import { driveItemIcon, fileItemIcon, iconForItemType } from "./drive-item-icon.ts";
import { fileTypeIconName } from "./file-type-icon.ts";
import { initialOf } from "./first-character.ts";
import { itemSubtitle } from "./item-subtitle.ts";
import { appAccentRgb, avatarLetter, seededHue } from "./seeded-avatar.ts";
import { tabIconForConfig } from "./tab-icon.ts";

// The same seed differs by kind because the kind is part of the hashed text and also shifts the
// hue.
test.each([
  ["abc", "user", 355],
  ["abc", "space", 206],
  ["abc", "app", 337],
  ["default", "app", 320],
  // Its raw hue, 18, would be yellow.
  ["ab", "app", 178],
] as const)("makes the hue of %s as %s", (seed, kind, hue) => {
  expect(seededHue(seed, kind)).toBe(hue);
});

// Hue 320 at saturation 0.62 and lightness 0.58 has a chroma of 0.2604, so red is 255 × 0.8404, or
// 214, and green 255 × 0.3196, or 81.
test("makes an app's accent from its hue", () => {
  expect(appAccentRgb("default")).toBe("214, 81, 170");
});

// Only a plain a to z is capitalised, so "ä" and an "e" with a combining accent stay small.
test.each([
  ["  zed", "Z"],
  ["ärger", "ä"],
  ["👩‍🚀 Space", "👩‍🚀"],
  ["e\u0301tude", "e\u0301"],
  ["  ", "?"],
])("takes the letter of %j as a reader sees it", (label, letter) => {
  expect(avatarLetter(label)).toBe(letter);
});

test("makes capitals as the page's language does", async () => {
  // Registered before the switch, so English comes back even if an expectation fails.
  onTestFinished(async () => void (await activateLocale("en")));
  const letters = () => [initialOf("izmir"), avatarLetter("izmir")];
  expect(letters()).toEqual(["I", "I"]);
  await activateLocale("tr");
  expect(letters()).toEqual(["İ", "İ"]);
});

// "constructor" and "a.constructor" guard the two lookups against properties that plain objects
// inherit.
test.each([
  ["Dockerfile", "docker"],
  [" .env ", "tune"],
  [".bashrc", "file"],
  ["App.TSX", "react_ts"],
  ["archive.tar.gz", "zip"],
  ["README", "file"],
  ["constructor", "file"],
  ["a.constructor", "file"],
  ["", "file"],
])("knows the picture of a file named %j", (name, icon) => {
  expect(fileTypeIconName(name)).toBe(icon);
});

test("chooses the icon of a drive item by what it is before what it is called", () => {
  const app = { type: "app", appId: "a1", appName: "Notes", iconUrl: null };
  const appIcon = { kind: "app", appId: "a1", appName: "Notes", iconUrl: null };
  expect(driveItemIcon({ ...app, isDraftApp: true, isContainer: true })).toEqual({
    kind: "wrench",
  });
  expect(driveItemIcon({ ...app, isContainer: true })).toEqual(appIcon);
  expect(driveItemIcon({ isContainer: true, isSkillFolder: true, isSkill: true })).toEqual({
    kind: "brain",
  });
  expect(driveItemIcon({ isContainer: true, isMount: true, isExpanded: true })).toEqual({
    kind: "folder",
    color: "cyan",
    isOpen: false,
    weight: "regular",
  });
  expect(iconForItemType("storage")).toEqual({
    kind: "folder",
    color: "blue",
    isOpen: false,
    weight: "fill",
  });
  expect(fileItemIcon("Skill.MD")).toEqual({ kind: "brain" });
});

// For tabs the match on "SKILL.md" is case-sensitive and needs the start of the path or a slash
// before it.
test.each([
  [
    { type: "browser", url: "https://a.test" },
    { kind: "favicon", url: "https://a.test" },
  ],
  [{ type: "browser" }, { kind: "static", icon: "globe" }],
  [
    { type: "file", filePath: "x/SKILL.md" },
    { kind: "file", isSkill: true, color: "blue" },
  ],
  [
    { type: "file", filePath: "MYSKILL.md" },
    { kind: "file", isSkill: false, color: "blue" },
  ],
  [{ type: "desktop" }, { kind: "static", icon: "desktop-session" }],
] as const)("chooses the icon of a closed tab %j", (config, icon) => {
  expect(tabIconForConfig(config)).toEqual(icon);
});

test.each([
  ["tab", "Docs", "https://docs.test", "Tab"],
  ["file", "Plan", "File", null],
  ["file", "docs.test", "https://www.docs.test/a · Notes", "Notes"],
  ["file", "Plan", "Plan · Folder", null],
  ["file", "Plan", "Drive · 12:30", "Drive · 12:30"],
])("tells of a %s named %s with %s only what is news", (type, label, subtitle, expected) => {
  expect(itemSubtitle({ type, label, subtitle })).toBe(expected);
});
