/*
 * Leads through the program by the keyboard and checks where the focus lands. The helpers press
 * one key until the focused control has the wanted name, so the journeys describe routes instead
 * of counting presses. F6 is used to go between regions, Tab and the arrows to go on from there.
 * The order of steps matters, as most begin from the focus that the step before has left. Mouse
 * clicks and calls to the runtime serve to bring about a situation.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import {
  chatRow,
  chatRows,
  chooseInChatMenu,
  newConversation,
} from "../../helpers/page/sidebar.ts";
import { askForCode, enterCode, signIn } from "../../helpers/page/sign-in.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import {
  button,
  emptyThread,
  messageBox,
  openMainThread,
  play,
  send,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

/** What has the keyboard, by the name that a screen reader tells. */
const focused = (page: Page) =>
  page.evaluate(() => {
    // Without a label ariaLabel is null and the text counts instead. With nothing focused both are
    // undefined, which gives an empty name.
    const { ariaLabel, textContent } = document.activeElement ?? {};
    return ariaLabel ?? textContent ?? "";
  });

/** Presses a key until it has led to the control of this name. */
async function reach(page: Page, key: string, name: string) {
  // Kept for the error message, and as the limit: after 25 presses a key that goes round in a
  // circle is given up.
  const passed: string[] = [];
  while (passed.length < 25) {
    // The element itself is compared, not its name, since two neighbours can have the same name.
    const before = await page.evaluateHandle(() => document.activeElement);
    // The press comes before the first check, so a control that already has the focus is passed
    // over. Callers that may stand on their goal have to look first, as choose does.
    await page.keyboard.press(key);
    // Menus move the keyboard a moment later.
    const hasMoved = (from: Element | null) => document.activeElement !== from;
    // A press that moves nothing is no error here: after a second the name is read anyway and the
    // loop goes on.
    await page.waitForFunction(hasMoved, before, { timeout: 1000 }).catch(() => {});
    passed.push(await focused(page));
    // The beginning of the name is enough, so "Link 2" would also stop at a "Link 20" that came
    // earlier.
    if (passed.at(-1)?.startsWith(name)) return;
  }
  throw new Error(`${key} leads to ${passed.join(", ")}, but not to ${name}`);
}

async function choose(page: Page, entry: string) {
  // A menu that is opened by a key begins on its first entry.
  await page.locator("[role=menuitem]:focus").waitFor();
  if (!(await focused(page)).startsWith(entry)) await reach(page, "ArrowDown", entry);
  await page.keyboard.press("Enter");
}

journey("the keyboard alone leads everywhere", async ({ page, expect }) => {
  // Else the browser may be told too late that a test answers.
  page.on("filechooser", () => {});
  // A new address for each run, so that no earlier account or chat gets in the way.
  const email = `${crypto.randomUUID()}@test.example`;
  await page.goto("/");
  await ask(new URL(page.url()).origin, "POST /dev/spaces", { email, name: "Home" });
  await enterCode(page, await askForCode(page, email));
  await messageBox(page).and(page.locator(":focus")).waitFor();

  await reach(page, "F6", "Tovane");
  await reach(page, "Shift+Tab", "Create");
  await page.keyboard.press("Enter");
  await choose(page, "New conversation");
  // At once, while the conversation opens.
  await page.keyboard.type("[mock:links]");
  await expect.poll(() => messageBox(page).innerText()).toBe("[mock:links]");
  await reach(page, "Shift+F6", "Messages");
  await page.keyboard.press("F6");
  await reach(page, "Tab", "Add");
  await page.keyboard.press("Enter");
  const attach = page.getByRole("option", { name: "Attach files" });
  // The focus stays in the message box while the arrows go through the options, so reach cannot be
  // used here. The chosen option is marked by aria-selected, and the box has to point to its id
  // for a screen reader to tell it.
  const isChosen = async () => (await attach.getAttribute("aria-selected")) === "true";
  while (!(await isChosen())) await page.keyboard.press("ArrowDown");
  expect(await messageBox(page).getAttribute("aria-activedescendant")).toBe(
    await attach.getAttribute("id"),
  );
  // The wait begins before the key is pressed, or the event could pass unheard.
  const choice = page.waitForEvent("filechooser");
  await page.keyboard.press("Enter");
  const file = { mimeType: "text/plain", buffer: Buffer.from("a") };
  await (await choice).setFiles(["a.txt", "b.txt"].map((name) => ({ name, ...file })));
  await button(page, "Remove b.txt").press("Enter");
  // The button that was pressed goes away with its file. The focus has to pass to the remaining
  // one and not fall back to the document.
  await button(page, "Remove a.txt").and(page.locator(":focus")).waitFor();
  await messageBox(page).focus();
  // Sends the text typed further above, which has stayed in the box.
  await page.keyboard.press("Enter");
  await waitForSavedReply(page);

  await reach(page, "Shift+F6", "Messages");
  await reach(page, "Tab", "Copy");
  await page.keyboard.press("Enter");
  await button(page, "Copied").waitFor();
  await reach(page, "Shift+Tab", "Link 2");
  await page.keyboard.press("Enter");
  await tabNamed(page, "guide.md").waitFor();
  await reach(page, "F6", "guide.md");
  await page.keyboard.press("Delete");
  await tabNamed(page, "guide.md").waitFor({ state: "detached" });

  await reach(page, "F6", "[mock:links]");
  await page.keyboard.press("Shift+F10");
  await choose(page, "Rename");
  // The line break is typed as Enter and ends the renaming, after which the row itself has the
  // focus again.
  await page.keyboard.type("By hand\n");
  await chatRow(page, "By hand").and(page.locator(":focus")).waitFor();

  // The agent's edits wait for a decision, which the same key takes elsewhere.
  await reach(page, "Tab", "Drive");
  await page.keyboard.press("Enter");
  const tree = page.getByRole("tree", { name: "Drive" });
  await tree.getByText("Samples").waitFor();
  await reach(page, "Shift+Tab", "Drive");
  for (const name of ["Samples", "docs", "guide.md"]) {
    await tree.getByRole("treeitem", { name }).waitFor();
    // Only the row that the keys are on has an id.
    const isReached = () => tree.locator("[role=treeitem][id]", { hasText: name }).count();
    while (!(await isReached())) await page.keyboard.press("ArrowDown");
    // The two folders are opened so that the next name appears below them. The file stays as it
    // is, for the key that follows the loop.
    if (name !== "guide.md") await page.keyboard.press("ArrowRight");
  }
  await page.keyboard.press("Control+Enter");
  await tabNamed(page, "guide.md").waitFor();
  await page.getByText("2 files edited").waitFor();
  await reach(page, "F6", "Drive");
  await reach(page, "Tab", "Chats");
  await page.keyboard.press("Enter");

  // What the agent asks is not refused by the Escape that leads back.
  const request = { title: "Shall I?", elements: [{ id: "yes", type: "button", label: "Yes" }] };
  await messageBox(page).focus();
  await page.keyboard.type(`/play ${JSON.stringify([{ tool: "demo", ask: request }])}\n`);
  const question = page.getByRole("alert").getByText("Shall I?");
  await question.waitFor();
  // The question is left for the sidebar first, so that Escape has a way back to the message box
  // and could be mistaken for an answer.
  await reach(page, "F6", "By hand");
  await page.keyboard.press("Escape");
  expect(await focused(page)).toContain("Message");
  expect(await question.isVisible()).toBe(true);

  await reach(page, "F6", "By hand");
  await reach(page, "Tab", "Account");
  await page.keyboard.press("Enter");
  await choose(page, "Log out");
  await page.getByRole("dialog", { name: /Log out/ }).waitFor();
});

journey(
  "a notice is answered without a mouse, and the writing goes on",
  async ({ page, expect }) => {
    await openMainThread(page);
    const notice = page.getByRole("listitem").filter({ hasText: "Deleted" });
    await messageBox(page).focus();
    await page.keyboard.type("One");
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.toast.undo("Deleted", () => {}, 0));
    await notice.waitFor();
    await reach(page, "F6", "Deleted");
    // Typed while the notice has the focus, yet the letters belong in the message box. The focus
    // goes there with them, which is why F6 is needed again afterwards.
    await page.keyboard.type(", two");
    await reach(page, "F6", "Deleted");
    await reach(page, "Tab", "Undo");
    await page.keyboard.press("Enter");
    await notice.waitFor({ state: "detached" });
    await page.keyboard.type(", three");
    // The three parts were typed in the box, on the notice, and after the notice had gone.
    // Together they must give one text in the right order.
    expect(await messageBox(page).innerText()).toBe("One, two, three");
  },
);

journey("what the agent asks is read to its end before it is allowed", async ({ page, expect }) => {
  // So low a window that sixty lines do not fit into the question, while one line does.
  await page.setViewportSize({ width: 640, height: 400 });
  await openMainThread(page);
  const texts = page.getByRole("alert");
  // Hides the imported function of the same name within this journey.
  const ask = async (lineCount: number) => {
    const elements = [{ id: "yes", type: "button", label: "Allow" }];
    const description = "echo\n".repeat(lineCount);
    await play(page, { tool: "demo", ask: { title: "Run this?", description, elements } });
    await texts.getByText("Run this?").waitFor();
    // Waits until it can be pressed.
    await page.getByRole("button", { name: "Allow" }).click({ trial: true });
    await reach(page, "F6", "Messages");
    await page.keyboard.press("Tab");
  };
  // With one line there is nothing to scroll, so Tab goes straight to the first button.
  await ask(1);
  expect(await focused(page)).toContain("Cancel");
  await reach(page, "Tab", "Allow");
  await page.keyboard.press("Enter");
  await waitForSavedReply(page, 2);

  await ask(60);
  // The pixel of tolerance is for fractions: a box scrolled to 799.5 with a height of 400 and a
  // content of 1200 is at its end.
  const isAtEnd = () =>
    texts.evaluate((box) => box.scrollTop + box.clientHeight >= box.scrollHeight - 1);
  expect(await isAtEnd()).toBe(false);
  await expect
    .poll(async () => {
      // Every poll presses the key once more, so the text moves on until its end is reached. This
      // works only if Tab has put the focus on the text.
      await page.keyboard.press("ArrowDown");
      return isAtEnd();
    })
    .toBe(true);
  await reach(page, "Tab", "Allow");
  await page.keyboard.press("Enter");
  await waitForSavedReply(page, 4);
});

journey("nobody writes under the sidebar of a narrow window", async ({ page, expect }) => {
  await page.setViewportSize({ width: 640, height: 400 });
  await openMainThread(page);
  const isCovered = () =>
    page.evaluate(() => window.__TOVANE_RUNTIME__?.frame.overlaySidebar ?? null);
  await messageBox(page).focus();
  // The first of each pair is the key that makes the sidebar go, the second is the name that has
  // the focus while the sidebar lies over the page. F6 is pressed twice in its round: once to
  // enter the sidebar, once to leave it.
  for (const [leave, place] of [
    ["a", "Message"],
    ["Escape", "Message"],
    ["F6", "Tovane"],
  ] as const) {
    await page.keyboard.press("Control+e");
    if (leave === "F6") await page.keyboard.press("F6");
    expect([await isCovered(), await focused(page)]).toEqual([
      true,
      expect.stringContaining(place),
    ]);
    await page.keyboard.press(leave);
    // The sidebar has to be gone before the next round presses Control+e again.
    await expect.poll(isCovered, { message: leave }).toBe(false);
  }
});

journey("the next chat has the keyboard when one goes", async ({ page, expect }) => {
  await signIn(page);
  for (const title of ["One", "Two", "Three", "Four", "Five"]) {
    await newConversation(page);
    await send(page, title);
    await chatRow(page, title).waitFor();
  }
  const rows = chatRows(page);
  // The five new chats, and one that was there before.
  await expect.poll(() => rows.count()).toBe(6);

  // Who writes a message, and removes a chat with the mouse, goes on writing.
  await messageBox(page).focus();
  await page.keyboard.type("Dear");
  await chooseInChatMenu(page, "Four", "Delete");
  await chatRow(page, "Four").waitFor({ state: "detached" });
  await page.keyboard.type(" Ada");
  await expect.poll(() => messageBox(page).innerText()).toBe("Dear Ada");

  await page.setViewportSize({ width: 640, height: 400 });
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.frame.webNarrow);
  await page.keyboard.press("Control+e");
  await reach(page, "F6", "Five");
  await reach(page, "ArrowDown", "Three");
  // Four is gone already and the focus is on Three. Deleting Three leads to Two, archiving Two
  // leads to One, and when One goes, Five is the last of the titled chats.
  for (const [entry, next] of [
    ["Delete", "Two"],
    ["Archive", "One"],
    ["Delete", "Five"],
  ] as const) {
    await page.keyboard.press("Shift+F10");
    await choose(page, entry);
    await chatRow(page, next).and(page.locator(":focus")).waitFor();
  }
  await expect.poll(() => rows.count()).toBe(2);
});

journey("what a list has found is used without a mouse", async ({ desktop, expect }) => {
  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  const listed = () =>
    page.evaluate(() =>
      window.__TOVANE_RUNTIME__?.browser.downloads?.downloads.map(({ state }) => state),
    );
  for (const count of [1, 2, 3]) {
    // One small file, then the big one twice, so that a search for "big" leaves two entries.
    const file = `${siteOn(desktop.serviceUrl)}/files/${count === 1 ? "small.txt" : "big.bin?mb=1"}`;
    await page.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), file);
    // Each download is finished before the next begins, which keeps the count and the states
    // certain.
    await expect.poll(listed).toEqual(Array(count).fill("completed"));
  }
  await page.evaluate(() =>
    window.__TOVANE_RUNTIME__?.panes.navigation.openResource({
      config: { type: "browser-downloads" },
      target: "work",
    }),
  );
  await page.getByPlaceholder("Search downloads…").and(page.locator(":focus")).waitFor();
  await page.keyboard.type("big");
  // Shows that the search has taken effect, so that Tab does not come upon the small file.
  await page.getByRole("group", { name: "small.txt" }).waitFor({ state: "detached" });
  await reach(page, "Tab", "big");
  await reach(page, "Tab", "Remove from download history");
  // Enter is pressed twice without moving in between, so after the first removal the focus must be
  // on the same button of the next entry. Three downloads become two, then one: the small file,
  // which the search hides.
  for (const left of [2, 1]) {
    await page.keyboard.press("Enter");
    await expect.poll(async () => (await listed())?.length).toBe(left);
  }
  expect(await focused(page)).toBe("Open downloads folder");
});

/** As everything stands at the start: the last press may have hidden, closed or covered a part of it. */
function restoreWindow(page: Page) {
  return page.evaluate(() => {
    const { frame, panes } = window.__TOVANE_RUNTIME__ as NonNullable<
      typeof window.__TOVANE_RUNTIME__
    >;
    frame.showSidebar();
    panes.closeAppSurfaces();
    panes.setPaneMaximized("work", false);
    panes.setWorkVisible(true);
  });
}

/** Of the field in use. A menu has a use of its own for letters. */
const textAtHand = (page: Page) =>
  page.evaluate(() => {
    // In a menu the expected text is returned outright, so the check passes there. Elements
    // without a value, such as an editable box, give their text.
    const place = document.activeElement as HTMLInputElement;
    return place.closest("[role=menu]") ? "abc" : (place.value ?? place.textContent);
  });

journey("nothing that is typed after a press on a button is lost", async ({ page, expect }) => {
  await openMainThread(page);
  await send(page, "[mock:links]");
  await waitForSavedReply(page);
  // Opens a second pane, so that its buttons are tried as well. The exact name keeps "Link 70" and
  // the like out.
  await page.getByRole("link", { name: "Link 7", exact: true }).click();
  await tabNamed(page, "Vault").waitFor();

  const shown = page.locator("#root").getByRole("button").filter({ visible: true });
  // The names are taken as plain strings beforehand, since every press may change what is shown.
  // Buttons inside tabs are left out.
  const names = await shown.evaluateAll((all) =>
    all.filter((each) => !each.closest("[data-region=tab]")).map((each) => each.ariaLabel),
  );
  const buttons = new Set(names.filter((name) => name !== null));
  // Without this, a locator that finds nothing would let the loop pass without a single press.
  expect(buttons.size).toBeGreaterThan(12);
  for (const name of buttons) {
    await restoreWindow(page);
    await shown
      .and(page.getByRole("button", { name, exact: true }))
      .first()
      .click();
    await page.keyboard.type("abc");
    await expect.poll(() => textAtHand(page), { message: `after "${name}"` }).toMatch(/abc$/);
    // Empties the field and closes what was opened, so that the letters of one round cannot
    // satisfy the next.
    for (const key of ["Control+a", "Backspace", "Escape"]) await page.keyboard.press(key);
  }
});
