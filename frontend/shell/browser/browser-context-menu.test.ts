// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { ContextMenuDetails, MenuItem } from "#platform/desktop/contract.ts";
import { argumentsOf, servingShell, settle } from "../testing.ts";
import { pagesOf, place } from "./testing.ts";

const nothing: ContextMenuDetails = {
  x: 5,
  y: 6,
  frameURL: "https://one.example/",
  linkURL: "",
  srcURL: "",
  mediaType: "none",
  isEditable: false,
  selectionText: "",
  isByKey: false,
};
const link = { linkURL: "https://web.example/next" };
const picture = { mediaType: "image", srcURL: "https://other.example/a.png" } as const;
const flags = {
  isPaused: false,
  isMuted: false,
  isLooping: true,
  isControlsVisible: false,
  canLoop: true,
  canToggleControls: true,
  hasAudio: true,
};

async function openPage(partition?: string) {
  const { host, openWindow } = servingShell();
  const opened = await openWindow({ currentSpaceId: "home" });
  const { tovane } = opened;
  const pages = pagesOf(opened);
  await pages.open("a", { partition });
  await pages.show("a");
  const { page } = pages.viewOf("a");
  const requested: unknown[] = [];
  tovane.browser.onNewTabRequested((request) => requested.push(request));

  const click = (details: Partial<ContextMenuDetails>): MenuItem[] => {
    host.fire(page, "context-menu", { ...nothing, ...details });
    const [menu] = argumentsOf(host, "popup").at(-1) as [{ items: MenuItem[] }];
    return menu.items;
  };
  const choose = async (details: Partial<ContextMenuDetails>, label: string) => {
    click(details)
      .find((item) => item.label === label)
      ?.click?.();
    await settle();
  };
  return { ...opened, ...pages, host, page, requested, click, choose };
}

const labelsOf = (items: MenuItem[]) => items.map(({ label }) => label ?? "-");
const moves = ["Back", "Forward", "Reload", "-"];

test.each<[string, Partial<ContextMenuDetails>, string[]]>([
  ["empty space", {}, [...moves, "Save page as…", "View page source", "-"]],
  [
    "a picture that is a link",
    { ...link, ...picture },
    [
      ...["Open link in new tab", "Copy link address", "Save link as…", "-"],
      ...["Open image in new tab", "Save image as…", "Copy image", "Copy image address", "-"],
      ...moves,
    ],
  ],
  [
    "a film",
    { mediaType: "video", srcURL: "https://web.example/a.mp4", mediaFlags: flags },
    [
      ...["Loop", "Show controls", "-"],
      ...["Open video in new tab", "Save video as…", "Copy video address", "-"],
      ...moves,
    ],
  ],
  [
    "a sound that can't be changed",
    { mediaType: "audio", srcURL: "https://web.example/a.mp3" },
    ["Open audio in new tab", "Save audio as…", "Copy audio address", "-", ...moves],
  ],
  [
    "selected words in a field",
    { isEditable: true, selectionText: "a" },
    [
      ...[...moves, "Undo", "Redo", "-", "Cut", "Copy", "Paste"],
      ...["Paste and match style", "Select all", "-"],
    ],
  ],
  ["selected blanks", { selectionText: " \n" }, [...moves, "Copy", "Select all", "-"]],
])("a right click on %s offers what is of use there", async (_, details, expected) => {
  const { click } = await openPage();
  expect(labelsOf(click(details))).toEqual([...expected, "Inspect element"]);
});

test("the menu searches for all selected words, and names the first ones", async () => {
  const { tovane, click, choose, requested } = await openPage();
  const words = `${"a".repeat(30)}b & $& c`;
  const label = `Nach „${"a".repeat(30)}…“ suchen`;
  tovane.menu.setContextMenuLabels({ searchGoogleFor: "Nach „%s“ suchen" });
  expect(labelsOf(click({ selectionText: "$& a" }))).toContain("Nach „$& a“ suchen");
  await choose({ selectionText: ` ${words} ` }, label);
  const [{ url, activate }] = requested as [{ url: string; activate: boolean }];
  expect([new URL(url).searchParams.get("q"), activate]).toEqual([words, true]);
});

test.each([
  ["persist:profile", false],
  ["incognito-1", true],
])("what a menu opens from a page of %s is as private", async (partition, incognito) => {
  const { choose, requested } = await openPage(partition);
  await choose(link, "Open link in new tab");
  await choose(picture, "Open image in new tab");
  await choose({}, "View page source");
  const shared = { sourceBrowserTabId: "a", incognito };
  expect(requested).toEqual([
    { url: link.linkURL, activate: false, ...shared },
    { url: picture.srcURL, activate: true, ...shared },
    { url: "view-source:https://a.example/", activate: true, ...shared },
  ]);
});

test("only a link to a web address opens in a tab, and a page that has gone does nothing", async () => {
  const { click, choose, page, run, requested } = await openPage();
  const [open] = click({ linkURL: "mailto:a@web.example" });
  expect(open).toMatchObject({ label: "Open link in new tab", enabled: false });
  const [back, , , , , source] = click({});
  expect(back).toMatchObject({ label: "Back", enabled: false });
  await run("navigation.navigate", "a", { url: "https://b.example/" });
  await choose({}, "Back");
  expect(page.getURL()).toBe("https://a.example/");
  await run("lifecycle.destroy", "a");
  source?.click?.();
  back?.click?.();
  expect(requested).toEqual([]);
});

test("the menu lies where the page was clicked, also when that is enlarged", async () => {
  const { click, host, run } = await openPage();
  await run("page.setZoom", "a", { level: 1 });
  click({ x: 10, y: 20 });
  expect(argumentsOf(host, "popup")).toMatchObject([[{ x: place.x + 12, y: place.y + 24 }]]);
});

test("a page is saved under its title, which names no folder", async () => {
  const { choose, host, page } = await openPage();
  const save = vi
    .spyOn(host.dialogs, "save")
    .mockResolvedValue({ canceled: false, filePath: "/a" });
  const written = vi.spyOn(page, "savePage");
  for (const [title, name] of [
    ["../a/b: c?", /\/-a-b- c-\.mhtml$/],
    ["", /\/page\.mhtml$/],
    ["ä".repeat(500), /\/ä{50}\.mhtml$/],
  ] as const) {
    host.fire(page, "page-title-updated", title);
    await choose({}, "Save page as…");
    expect(save.mock.lastCall?.[1].defaultPath).toMatch(name);
  }
  expect(written).toHaveBeenCalledWith("/a");
});
