/*
 * Checks which toolbar panel is open after calls of show and hide, and which moves of the user
 * close it. A plain observable plays the user; the panels watch it through MobX, so the effect of
 * a change can be checked right after it, without waiting.
 */
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test } from "vitest";
import { ToolbarPanels } from "./toolbar-panels.ts";

function startPanels() {
  const user = observable({ seesTab: true, isInPage: true, url: "https://a.test/" });
  const panels = new ToolbarPanels({
    seesTab: () => user.seesTab,
    isInPage: () => user.isInPage,
    url: () => user.url,
  });
  // Stops the watching even when a test fails halfway.
  onTestFinished(() => panels.dispose());
  const change = (fields: Partial<typeof user>) => runInAction(() => Object.assign(user, fields));
  return { panels, change };
}

test("one panel is open at most, and to close another leaves it open", () => {
  const { panels } = startPanels();
  const anchor = { x: 1, y: 2, width: 3, height: 4 };
  panels.show("extensions", anchor);
  expect([panels.open, panels.anchor]).toEqual(["extensions", anchor]);
  panels.show("siteInfo");
  // The anchor of the panel before must not carry over to one shown without its own.
  expect([panels.open, panels.anchor]).toEqual(["siteInfo", null]);
  panels.hide("menu");
  expect(panels.open).toBe("siteInfo");
  panels.hide("siteInfo");
  expect(panels.open).toBeNull();
});

test.each([
  ["menu", "goes on to another page", { url: "https://b.test/" }, true],
  ["siteInfo", "goes on to another page", { url: "https://b.test/" }, false],
  ["adblock", "goes on to another page", { url: "https://b.test/" }, false],
  ["downloads", "leaves the page for the toolbar", { isInPage: false }, true],
  ["downloads", "goes to another tab", { seesTab: false }, false],
] as const)("%s, when the user %s: open is %3$s", (panel, _what, fields, isOpen) => {
  const { panels, change } = startPanels();
  panels.show(panel);
  change(fields);
  expect(panels.open === panel).toBe(isOpen);
  // Steps out before stepping in, because only a change to being in the page closes a panel, and
  // most rows start out there.
  change({ isInPage: false });
  change({ isInPage: true });
  expect(panels.open).toBeNull();
});
