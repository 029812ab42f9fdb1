/*
 * Works the command palette by keyboard and checks what it lists, what it opens and where the
 * cursor goes afterwards. Rows for items and chats are written straight into the local database,
 * so their order and their space are known. The shared step is to type a query and wait until the
 * wanted row is selected, after which Enter can be trusted to hit it. Several journeys leave a
 * draft in the message box and add to it at the end, which shows whether a key was lost or went
 * elsewhere. On the desktop the palette is in a separate page for panels, which has its own
 * keyboard.
 */
import type { Page } from "playwright-core";
import { registerDevice } from "#platform/service/computers/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { DesktopKeyboard } from "../../helpers/desktop-keyboard.ts";
import { addLocalRows, waitForUploads } from "../../helpers/page/local-database.ts";
import { messenger } from "../../helpers/page/messenger.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { settings } from "../../helpers/page/settings-page.ts";
import { chooseInAccountMenu, sidebar } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import {
  editorOf,
  emptyThread,
  messageBox,
  openMainThread,
  play,
  shownThread,
  textIn,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

const field = (page: Page) => page.getByRole("dialog").getByRole("combobox");
const option = (page: Page, name: string | RegExp) => page.getByRole("option", { name });
/** Headings and rows, in their order. */
const listed = (page: Page) => page.getByRole("listbox").locator("> *").allTextContents();
const closed = (page: Page) => page.getByRole("dialog").waitFor({ state: "detached" });

/**
 * Waits for the row to be selected and not just shown. An Enter sent too early could still run the
 * first row of the previous list.
 */
async function type(page: Page, text: string, row: string | RegExp) {
  await page.keyboard.type(text);
  await page.getByRole("option", { name: row, selected: true }).waitFor();
}

journey("the palette finds commands, items and chats of this space", async ({ page, expect }) => {
  // The clock has to be replaced before the page loads, so that the app's timers can be moved on
  // later.
  await page.clock.install();
  const { spaceId, userId } = await openMainThread(page);
  // Counts from one: 3 gives 1, 2, 3.
  const numbered = (count: number) => Array.from({ length: count }, (_, index) => index + 1);
  // Number 7 would be the newest but lies in another space, so it must not show up. Twice the
  // present time puts these rows ahead of any real ones, and adding the number makes a higher one
  // newer.
  const place = (n: number) => ({
    id: crypto.randomUUID(),
    space_id: n === 7 ? "another" : spaceId,
    updated_at: 2 * Date.now() + n,
  });
  const items = numbered(7).map((n) => ({ ...place(n), name: `Item ${n}`, path: `i${n}` }));
  const chats = numbered(7).map((n) => {
    const row = place(n);
    return { ...row, title: `Chat ${n}`, user_id: userId, last_message_at: row.updated_at };
  });
  await addLocalRows(page, "drive_items", items);
  await addLocalRows(page, "threads", chats);

  await editorOf(messageBox(page)).fill("A draft");
  await page.keyboard.press("Control+k");
  // Each group shows its five newest. Number 7 is left out for its space and number 1 for lack of
  // room, which leaves 6 down to 2. Two headings and twice five rows make the last twelve entries.
  const newest = (name: string) => [6, 5, 4, 3, 2].map((n) => `${name} ${n}`);
  await expect
    .poll(async () => (await listed(page)).slice(-12))
    .toEqual(["Drive", ...newest("Item"), "Recent threads", ...newest("Chat")]);
  const rows = await listed(page);
  // Looks only at the rows between the first heading and "Global". A row's text has its title and
  // its keys run together.
  expect(rows.slice(1, rows.indexOf("Global"))).toContain("Find in threadCtrlF");
  expect(rows).toContain("SettingsCtrl,");
  await page.keyboard.type("7");
  await page.getByText('No results for "7"').waitFor();

  // Two minutes pass while the palette is open. Closing it must still return the cursor to the end
  // of the draft.
  await page.clock.fastForward("02:00");
  await page.keyboard.press("Escape");
  await closed(page);
  await page.keyboard.type("!");
  expect(await textIn(messageBox(page))).toBe("A draft!");

  await page.keyboard.press("Control+k");
  await type(page, "find in", /Find in thread/);
  await page.keyboard.press("Enter");
  // The find field has to keep the cursor. The closing palette must not pull it back to the
  // message box.
  await page.getByRole("textbox", { name: "Find in page" }).and(page.locator(":focus")).waitFor();
  await page.keyboard.press("Escape");

  await page.keyboard.press("Control+k");
  // Chat 1 was not among the five on show, so this finds it by search, and from the middle of a
  // word.
  await type(page, "hat 1", "Chat 1");
  await page.keyboard.press("Enter");
  await shownThread(page, "Chat 1").waitFor();
  await closed(page);
});

journey(
  "the first of twenty chats is found by its name, on another device too",
  async ({ page, otherPage }) => {
    const { email } = await openMainThread(page);
    // Space, user and agent are copied from the main thread, so the new rows belong to the same
    // account. The one with the umlaut is written first, with nineteen others after it.
    await page.evaluate(async () => {
      const { db } = window.__TOVANE_RUNTIME__ ?? {};
      const [main] = (await db?.getAll("SELECT space_id, user_id, agent_id FROM threads")) ?? [];
      for (let count = 1; count <= 20; count++) {
        const title = count === 1 ? "Übersicht" : `Chat ${count}`;
        await db?.insert("threads", { ...main, id: crypto.randomUUID(), title });
      }
    });
    // The other device can only receive the rows once they have been uploaded.
    await waitForUploads(page);
    await signIn(otherPage, { email });
    for (const each of [page, otherPage]) {
      // The name has to be found without its umlaut, first among the mentions in the message box
      // and then in the palette. Escape closes the mentions before the palette is opened.
      await editorOf(messageBox(each)).pressSequentially("@uber");
      await option(each, /^Übersicht/).waitFor();
      await each.keyboard.press("Escape");
      await each.keyboard.press("Control+k");
      await type(each, "uber", /^Übersicht/);
      await each.keyboard.press("Enter");
      await shownThread(each, "Übersicht").waitFor();
    }
  },
);

journey("the palette searches inside files", async ({ page, expect, ownService: { url } }) => {
  const { spaceId } = await signIn(page, { url });
  await emptyThread(page).waitFor();
  const input = { action: "write", path: "notes/a.txt", content: "one\nAlpha beta\nthree alpha" };
  await play(page, { tool: "fs", input }, { text: "Done." });
  await waitForSavedReply(page);
  const token = await page.evaluate(() => window.__TOVANE_RUNTIME__?.auth.getAuthToken());
  // The device is registered, but nothing runs on it. That makes the mount below a folder that is
  // offline.
  const { id: computer_id } = await registerDevice(url, { spaceId, token: token ?? "" });
  await page.evaluate(
    async (owner) => {
      // A mount is a row of the drive that points to a folder on a computer. The search has to
      // name it as left out instead of passing over it in silence.
      const place = { name: "Notes", path: "Notes", parent_path: "", sort_key: "a" };
      const mount = { type: "mount", mount_path: "/notes", ...owner };
      const { db } = window.__TOVANE_RUNTIME__ ?? {};
      await db?.insert("drive_items", { id: crypto.randomUUID(), ...place, ...mount });
    },
    { space_id: spaceId, computer_id },
  );
  await waitForUploads(page);
  // Collects the queries that really go to the service. The type allows null because a missing
  // parameter reads as null.
  const asked: (string | null)[] = [];
  page.on("request", (request) => {
    const { pathname, searchParams } = new URL(request.url());
    if (pathname.endsWith("/fs/search")) asked.push(searchParams.get("query"));
  });

  await page.keyboard.press("Control+Shift+F");
  await page.getByText("Type to search for files").waitFor();
  // One letter is looked for in names only, and this one is in none.
  await field(page).fill("b");
  await page.getByText('No results for "b"').waitFor();
  await field(page).fill("alpha");
  await expect
    .poll(() => listed(page))
    .toEqual(["Inside files", "a.txtFiles/notes2", "2Alpha beta", "3three alpha"]);
  // The single letter tried before must not have reached the service.
  expect(asked).toEqual(["alpha"]);
  await page.getByText("Offline and not searched: Notes.").waitFor();
  // Enter on the file's row folds its hits away, and the click brings them back. From that row two
  // steps down lead to the second hit.
  await page.keyboard.press("Enter");
  await option(page, /three/).waitFor({ state: "detached" });
  await option(page, /a\.txt/).click();
  for (const key of ["ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await page.locator(".cm-restingSelection", { hasText: "three alpha" }).waitFor();
  await closed(page);
  await page.keyboard.press("Control+k");
  // The file just opened now comes first in the palette.
  await expect.poll(async () => (await listed(page))[0]).toBe("a.txt");

  const path = `/spaces/${spaceId}/fs/search`;
  // The fault is set before the next query, so that the same word now fails. The palette has to
  // say so and not claim that nothing was found.
  await ask(url, "POST /dev/faults", { method: "GET", path, status: 500 });
  await page.keyboard.press("Control+Shift+F");
  await field(page).fill("alpha");
  await page.getByText("Couldn't search inside files.").waitFor();
  await field(page).fill("");
  // Backspace in an empty field leads from the file search back to the list of commands.
  await page.keyboard.press("Backspace");
  await option(page, /Search in files/).waitFor();
  // The key that opens the palette closes it as well.
  await page.keyboard.press("Control+k");
  await closed(page);

  await page.keyboard.press("Control+k");
  await option(page, /Search in files/).waitFor();
  // Other shortcuts work while the palette is open: the settings come up and the palette goes
  // away.
  await page.keyboard.press("Control+,");
  await settings(page).waitFor();
  await closed(page);
});

journey("the palette changes the language, and a list has all keys", async ({ page, expect }) => {
  await openMainThread(page);
  await page.keyboard.press("Control+/");
  const entries = page.getByRole("dialog", { name: "Shortcut panel" }).getByRole("listitem");
  await page.getByPlaceholder("Search shortcuts...").and(page.locator(":focus")).waitFor();
  await page.keyboard.type("actions");
  await expect.poll(() => entries.allTextContents()).toEqual(["ActionsCtrlK"]);
  await page.keyboard.press("Control+/");
  await closed(page);

  // Asks for the cursor too, so waiting for it means that the next keys will land in this field.
  const languages = page.getByPlaceholder("Search languages...").and(page.locator(":focus"));
  await chooseInAccountMenu(page, "Change language");
  await languages.waitFor();
  // The name is found without its cedilla. Escape then leaves without a change of language.
  await type(page, "francais", /Français/);
  await page.keyboard.press("Escape");
  await closed(page);
  await page.keyboard.press("Control+k");
  await type(page, "change lang", /Change Language/);
  await page.keyboard.press("Enter");
  await languages.waitFor();
  await type(page, "deutsch", /Deutsch/);
  // Selecting a row is not yet choosing it, so the page stays English until Enter is pressed.
  expect(await page.locator("html").getAttribute("lang")).toBe("en");
  await page.keyboard.press("Enter");
  await page.locator("html[lang=de]").waitFor();
  await closed(page);
});

journey("the palette opens for the first time without a connection", async ({ page, context }) => {
  await openMainThread(page);
  // Both waits are needed before the connection is cut. The palette can open offline only when its
  // host and the list of actions are already there.
  await page.locator("[data-inline-overlay-host]").waitFor({ state: "attached" });
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.actions.list);
  await context.setOffline(true);
  await page.keyboard.press("Control+k");
  await type(page, "theme", /Switch theme/);
});

journey("no key goes astray between message, palette and report", async ({ page, expect }) => {
  const { keyboard } = page;
  // A promise runs its function at once, so this placeholder is replaced by the real resolve
  // before the route can use it.
  let loadForm = () => {};
  const formMayLoad = new Promise<void>((resolve) => {
    loadForm = resolve;
  });
  // Holds back the code of the report form until the test lets it go, to make a gap in which keys
  // could get lost.
  await page.route(/report-issue-/, (route) => formMayLoad.then(() => route.continue()));
  await openMainThread(page);
  await editorOf(messageBox(page)).fill("A draft");
  await keyboard.press("Control+k");
  await type(page, "report", "Report issue");
  await keyboard.press("Enter");
  // Typed while there is no form yet. These letters have to be kept and stand in front of what
  // follows.
  await keyboard.type("Early");
  loadForm();
  const report = editorOf(page.getByRole("textbox", { name: "Feedback" }));
  await report.and(page.locator(":focus")).waitFor();
  await keyboard.type(" words");
  expect(await textIn(report)).toBe("Early words");

  // The palette opens on top of the report. The first Escape closes only the palette and the
  // second the report, after which the message box has the cursor and its draft again.
  await keyboard.press("Control+Shift+F");
  await field(page).and(page.locator(":focus")).waitFor();
  await keyboard.press("Escape");
  await field(page).waitFor({ state: "detached" });
  await keyboard.press("Escape");
  await messageBox(page).and(page.locator(":focus")).waitFor();
  await keyboard.type("!");
  expect(await textIn(messageBox(page))).toBe("A draft!");
});

journey("on the desktop the key for full screen leads out again", async ({ desktop, expect }) => {
  // The account has to be stored before the start, so that the program comes up signed in.
  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  const panels = await panelsOf(page);
  await page.keyboard.press("Control+k");
  // The palette's field is in the panels page. Letters may be sent there only once it has the
  // cursor.
  await panels.locator("input:focus").waitFor();
  await type(panels, "full", /Enter Full Screen/);
  await panels.keyboard.press("Enter");
  // The hidden sidebar is the sign that full screen is on.
  await sidebar(page).waitFor({ state: "hidden" });
  await page.keyboard.press("F11");

  // Each letter goes on into the message, whatever comes back beside it.
  const askForShell = async () => {
    await page.keyboard.press("Control+k");
    await type(panels, "terminal panel", /Terminal panel/);
    await panels.keyboard.press("Enter");
  };
  await askForShell();
  // From here on the shell shows the state: full screen takes it out of the page, and leaving full
  // screen puts it back.
  const shell = page.locator(".xterm-helper-textarea");
  await shell.and(page.locator(":focus")).waitFor();
  // It is there already, and has that key itself.
  await page.keyboard.press("Control+F6");
  await askForShell();
  await messageBox(page).click();
  // The box is clicked once and then typed into across two presses of F11. The three pieces make
  // one sentence only if the returning shell does not take the cursor.
  await page.keyboard.type("full ");
  await page.keyboard.press("F11");
  await shell.waitFor({ state: "detached" });
  await page.keyboard.type("screen ");
  await page.keyboard.press("F11");
  await shell.waitFor({ state: "attached" });
  await page.keyboard.type("twice");
  expect(await textIn(messageBox(page))).toBe("full screen twice");

  // From the shell too, unless one has gone on writing elsewhere.
  const hideShell = async () => {
    await page.locator(".xterm-screen").click();
    await shell.and(page.locator(":focus")).waitFor();
    await page.keyboard.press("F11");
    await shell.waitFor({ state: "detached" });
  };
  // Full screen starts from the shell this time, but the message box is clicked before leaving it,
  // so the cursor has to stay in the message.
  await hideShell();
  await messageBox(page).click();
  await page.keyboard.type(", and");
  await page.keyboard.press("F11");
  await shell.waitFor({ state: "attached" });
  await page.keyboard.type(" again");
  expect(await textIn(messageBox(page))).toBe("full screen twice, and again");
  await hideShell();
  // Nothing was clicked in between, so here the shell does get the cursor back.
  await page.keyboard.press("F11");
  await shell.and(page.locator(":focus")).waitFor();
  const url = `${siteOn(desktop.serviceUrl)}/form`;
  await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), url);
  // The first text field of the web page, which is a view of its own beside the program's page.
  const name = (await desktop.view()).getByRole("textbox").first();
  await hideShell();
  await name.click();
  // Keys sent through the program's own page would not reach the web page, so this keyboard takes
  // over.
  const keyboard = await DesktopKeyboard.of(desktop);
  await keyboard.press("F11");
  await shell.waitFor({ state: "attached" });
  await keyboard.type("Ann");
  // The returning shell must not take these letters, as the cursor was put into the web page
  // during full screen.
  await expect.poll(() => name.inputValue()).toBe("Ann");
  keyboard.close();
  await chooseInAccountMenu(page, "Support");
  await messenger(panels).waitFor();
});
