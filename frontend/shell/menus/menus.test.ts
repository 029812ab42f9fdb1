// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { ContextMenuDetails, MenuItem } from "#platform/desktop/contract.ts";
import type { MemoryHost } from "#platform/desktop/memory/host.ts";
import { argumentsOf, servingShell, settle } from "../testing.ts";
import { createMenu } from "./application-menu.ts";

/** What a user finds in the application's menu now. */
function shownEntries(host: MemoryHost): MenuItem[] {
  // The latest installed menu counts. If none was installed, this line throws and the test fails.
  const [menus = []] = argumentsOf(host, "setApplicationMenu").at(-1) as [MenuItem[]];
  // One level deep: the entries of each top menu, without those of submenus. An entry that doesn't
  // mention `visible` counts as shown.
  return menus.flatMap(({ items = [] }) => items).filter(({ visible }) => visible !== false);
}

const labelsOf = (items: MenuItem[]) => items.map(({ label }) => label);

test("the menu imports browser data while a user is signed in on any page", async () => {
  const { host, openWindow } = servingShell();
  const [first, second] = [await openWindow(), await openWindow()];
  const offersImport = () => labelsOf(shownEntries(host)).includes("Import browser data…");

  first.tovane.menu.setLoggedIn(true);
  first.tovane.menu.setLoggedIn(true);
  expect(offersImport()).toBe(true);
  // Saying the same thing twice must not install the menu a second time.
  expect(argumentsOf(host, "setApplicationMenu")).toHaveLength(1);
  const { page } = first.window;
  // A navigation that has only started may still come to nothing, so the page counts as signed in
  // until `did-navigate`.
  host.fire(page, "did-start-navigation", { isMainFrame: true, isSameDocument: false });
  expect(offersImport()).toBe(true);
  host.fire(page, "did-navigate", "http://localhost/", 200, "OK");
  expect(offersImport()).toBe(false);

  // With both pages signed in, closing one must keep the entry, and closing the last must remove
  // it.
  second.tovane.menu.setLoggedIn(true);
  first.tovane.menu.setLoggedIn(true);
  second.window.close();
  expect(offersImport()).toBe(true);
  first.window.close();
  expect(offersImport()).toBe(false);
});

test("an entry of the menu acts in the window that has the keyboard", async () => {
  const { host, shell, openWindow } = servingShell({ platform: "darwin" });
  const [first, second] = [await openWindow(), await openWindow()];
  const heard: string[] = [];
  first.tovane.menu.onCloseTab(() => heard.push("first"));
  second.tovane.menu.onCloseTab(() => heard.push("second"));
  // Installed before the second window is shown, so the choices below prove that the target is
  // looked up at the click.
  createMenu(shell);
  const choose = (label: string) =>
    shownEntries(host)
      .find((item) => item.label === label)
      ?.click?.();

  second.window.show();
  choose("Close Tab");
  choose("Select All");
  choose("Toggle Full Screen");
  expect(heard).toEqual(["second"]);
  // Also checks the target, as the edit goes straight to a page and not through a channel that
  // `heard` could record.
  expect(host.calls.find(({ name }) => name === "selectAll")?.target).toBe(second.window.page);
  expect([first, second].map(({ window }) => window.isFullScreen())).toEqual([false, true]);
  second.tovane.quit.onShow(() => heard.push("asked to quit"));
  choose(`Quit ${shell.environment.appName}`);
  await settle();
  expect(heard).toEqual(["second", "asked to quit"]);
  // Takes back the quitting, so that the entries below are chosen in a program that goes on
  // running.
  second.tovane.quit.cancel();
  choose("Close Window");
  await settle();
  expect(shell.registry.getAll()).toEqual([first.shellWindow]);

  // `choose` finds only visible entries, and this one is visible only when `isDefault` is exactly
  // false. So the state is asked for first.
  await first.tovane.defaultBrowser.isDefault();
  choose("Make Tovane default browser");
  await settle();
  expect(await host.app.isDefaultProtocolClient("https")).toBe(true);
  // Visibility is fixed when a menu is built, so this also shows that a new one was installed
  // after the request.
  expect(labelsOf(shownEntries(host))).not.toContain("Make Tovane default browser");
});

test("a page's menu answers the entry that was chosen, also when it closes first", async () => {
  const { host, openWindow } = servingShell();
  const { tovane } = await openWindow();
  const chooseFrom = async (pick: (items: MenuItem[]) => MenuItem | null | undefined) => {
    // Stands in for the user: the function gets the entries and returns the chosen one, or null
    // for closing the menu without a choice.
    host.answers.menu = (items) => pick(items) ?? null;
    const answer = tovane.menu.showContextMenu(
      [
        { type: "submenu", label: "Move", items: [{ type: "item", id: "inner", label: "Here" }] },
        { type: "separator" },
        { type: "item", id: "marked", label: "Marked", checked: false },
        { type: "item", id: "off", label: "Off", enabled: false },
      ],
      { x: 10.6, y: 20.4, isByKey: true },
    );
    await settle();
    // Lets the delayed null of `onClose` run. Without it the menu closed without a choice would
    // never answer.
    host.clock.advance(0);
    return answer;
  };
  // An entry inside a submenu answers with its own id, as the same `onPick` is handed down.
  expect(await chooseFrom(([move]) => move?.items?.[0])).toBe("inner");
  expect(await chooseFrom(() => null)).toBe(null);
  const [shown] = argumentsOf(host, "popup")[0] as [{ items: MenuItem[] }];
  // Whole pixels: 10.6 becomes 11 and 20.4 becomes 20.
  expect(shown).toMatchObject({ x: 11, y: 20, isByKey: true });
  expect(shown.items.slice(1)).toMatchObject([
    { type: "separator" },
    { type: "checkbox", checked: false, enabled: true },
    { enabled: false },
  ]);
  // The page's "item" is no native type, so a plain entry has to arrive without one.
  expect(shown.items.at(-1)?.type).toBeUndefined();
});

/**
 * A click on empty space; each case below overrides only what differs.
 */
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
const picture = { mediaType: "image", srcURL: "blob:1" } as const;
/**
 * "-" stands for an entry without a label, which is a separator. "Einfügen" is the label that the
 * test sends, while "Cut" stays English because the test sends an empty text for it.
 */
const editEntries = [
  "Undo",
  "Redo",
  "-",
  "Cut",
  "Copy",
  "Einfügen",
  "Paste and match style",
  "Select all",
];

// The columns are the place, the details that differ, the expected labels, and what the page's
// script answers about the picture. Where the last is missing, no address is known and "Copy image
// address" is not offered.
test.each<[string, Partial<ContextMenuDetails>, string[], unknown?]>([
  ["empty space", {}, []],
  ["selected text", { selectionText: "a" }, ["Copy", "Select all"]],
  ["a mail address", { linkURL: "mailto:a@web.example" }, ["Copy email address"]],
  [
    "a link in a field",
    { linkURL: "https://web.example/", isEditable: true, selectionText: "a" },
    ["Copy link address", "-", ...editEntries],
  ],
  ["a picture that only the page has", picture, ["Copy image", "Save image as…"]],
  [
    "a picture that the page has got from somewhere",
    picture,
    ["Copy image", "Copy image address", "Save image as…"],
    "https://web.example/a.png",
  ],
])("a right click on %s offers what is of use there", async (_, details, expected, source) => {
  const { host, openWindow } = servingShell();
  const { tovane, window } = await openWindow();
  // Sent before the click, because a menu takes its labels when it is made.
  tovane.menu.setContextMenuLabels({ paste: "Einfügen", cut: "" });
  host.answers.script = () => source;
  host.fire(window.page, "context-menu", { ...nothing, ...details });
  await settle();
  const menus = argumentsOf(host, "popup") as [{ items: MenuItem[] }][];
  // Flattened over all popups, so the empty list for empty space holds whether no menu opens or
  // one without entries.
  expect(menus.flatMap(([{ items }]) => items.map(({ label }) => label ?? "-"))).toEqual(expected);
});

test("dialogs say what the page has told, and the rest in English", async () => {
  const { host, openWindow } = servingShell();
  const { tovane } = await openWindow();
  tovane.menu.setContextMenuLabels({ cancel: "Abbrechen" });
  await settle();
  // The outer list also checks that the texts were set exactly once. "Save" was not sent and comes
  // from the defaults.
  expect(argumentsOf(host, "setTexts")).toMatchObject([[{ cancel: "Abbrechen", save: "Save" }]]);
});

test("a picture that can't be saved says why", async () => {
  const { host, openWindow } = servingShell();
  const { window } = await openWindow();
  // Fails the way a real download might, so that the entry's promise rejects.
  const asked = vi.spyOn(window.page, "downloadURL").mockRejectedValue(new Error("It is gone."));
  const notified = vi.spyOn(host.system, "notify");
  host.answers.script = () => "https://web.example/a.png";
  host.answers.menu = (items) => items.find(({ label }) => label === "Save image as…") ?? null;
  host.fire(window.page, "context-menu", { ...nothing, ...picture });
  await settle();
  // The address is the one that the script answered, not the "blob:1" of the click.
  expect(asked).toHaveBeenCalledWith("https://web.example/a.png");
  // The title is the label of the chosen entry and the body is the error's message, as
  // `MenuEntries.attempting` puts them together.
  expect(notified).toHaveBeenCalledWith({ title: "Save image as…", body: "It is gone." });
});
