/*
 * Journeys around the message box and what is docked at it: questions, error banners, plan and
 * file chips, edits and toasts, and then how threads load and where links in replies lead. Turns
 * are scripted through play or a "[mock:...]" message, so the outcome of a turn is known
 * beforehand. A test acts as a user would, by mouse and keyboard, then waits for the saved reply
 * or polls the page, because rendering and saving lag behind the action. Where timing decides,
 * code runs inside the page.
 */
import type { Locator, Page } from "playwright-core";
import { connectionPath } from "#platform/service/sync/connection.ts";
import { ask } from "#platform/service/test-requests.ts";
import { newConversation } from "../../helpers/page/sidebar.ts";
import { apiTokenOf, signIn, storeAccount } from "../../helpers/page/sign-in.ts";
import {
  button,
  editBox,
  editMessage,
  editorOf,
  emptyThread,
  messageBox,
  play,
  send,
  shownPane,
  shownTexts,
  shownThread,
  textIn,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

/**
 * Without a text the filter matches whatever alert the shown pane has.
 */
const banner = (page: Page, text = "") =>
  shownPane(page).getByRole("alert").filter({ hasText: text });
const lastText = async (page: Page) => (await shownTexts(page)).at(-1);
const write = (path: string, content: string) => ({
  tool: "fs",
  input: { action: "write", path, content },
  ms: 0,
});

/** Plays a turn that ends in a text, and waits until that is saved. */
async function playThrough(page: Page, ...steps: object[]) {
  // A fresh mark for each turn, so that the wait can't be met by the text of an earlier one.
  const text = crypto.randomUUID().slice(0, 8);
  await play(page, ...steps, { text: `Done ${text}`, ms: 0 });
  await shownPane(page).locator("[data-row=assistant-segment]", { hasText: text }).waitFor();
  await waitForSavedReply(page);
}

threadJourney(
  "an answer by the mouse leaves the keyboard in the message box",
  async ({ page, expect }) => {
    const box = messageBox(page);
    await editorOf(box).fill("[mock:approval]");
    // The second click meets "Stop generating".
    await button(page, "Send").dblclick();
    await button(page, "Allow").waitFor();
    await page.keyboard.type("Not yet");
    // With text in the box this must leave the question open, since Allow is still there to be
    // clicked below.
    await page.keyboard.press("Control+Enter");
    // Three steps back from the end of "Not yet" put the caret before "yet", so "now, " makes it
    // "Not now, yet". A click on Allow that took the focus or moved the caret would give another
    // text.
    for (let step = 0; step < 3; step++) await page.keyboard.press("ArrowLeft");
    await button(page, "Allow").click();
    await button(page, "Allow").waitFor({ state: "detached" });
    await page.keyboard.type("now, ");
    expect(await textIn(box)).toBe("Not now, yet");
    await expect.poll(() => lastText(page)).toContain("The decision was approve.");
  },
);

threadJourney("what is typed right after a press on Send is kept", async ({ page, expect }) => {
  const box = messageBox(page);
  await editorOf(box).fill("First");
  // Takes the focus away from the box first, so that finding it there afterwards is the work of
  // the press on Send.
  await page.getByRole("log").focus();
  // In one step of the page: keys can come before the message has been stored.
  const send = await button(page, "Send").elementHandle();
  const hasKeyboard = await send?.evaluate((element) => {
    (element as HTMLButtonElement).click();
    return document.activeElement?.getAttribute("role") === "textbox";
  });
  expect(hasKeyboard).toBe(true);
});

threadJourney(
  "the keys answer the question of the thread in front, and no other",
  async ({ page, expect }) => {
    // Collects the decision from the body of each resume request, or an empty string if the body
    // has none.
    const decisions: string[] = [];
    page.on("request", (request) => {
      if (!request.url().endsWith("/chat/resume")) return;
      decisions.push(request.postData()?.match(/"decision":"(\w+)"/)?.[1] ?? "");
    });
    await send(page, "[mock:approval]");
    await button(page, "Allow").waitFor();
    await newConversation(page);
    await send(page, "[mock:approval]");
    await button(page, "Allow").waitFor();

    // Opens the menu for attachments. The first Escape may close just that menu, hence no decision
    // yet; the second one answers the question.
    await editorOf(messageBox(page)).press("@");
    await page.getByText("Attach files").waitFor();
    await page.keyboard.press("Escape");
    await page.getByText("Attach files").waitFor({ state: "detached" });
    expect(decisions).toEqual([]);
    await page.keyboard.press("Escape");
    await waitForSavedReply(page, 2);
    // Two threads have an open question by now, and a single decision has gone out.
    expect(decisions).toEqual(["cancel"]);

    // Back to the first thread, whose question must still be open and take the next key.
    await page.getByText("Tovane", { exact: true }).first().click();
    await shownThread(page, "Tovane").waitFor();
    await button(page, "Allow").waitFor();
    await page.keyboard.press("Control+Enter");
    await waitForSavedReply(page, 2);
    expect(decisions).toEqual(["cancel", "approve"]);
  },
);

threadJourney(
  "whoever presses twice answers one question, and not the next one unread",
  async ({ page, expect }) => {
    // Builds a step for play, and hides the imported function of the same name within this test.
    const ask = (title: string) => {
      const elements = [{ id: "yes", type: "button", label: "Allow" }];
      return { tool: "demo", ask: { title, elements }, ms: 0 };
    };
    const question = (name: string) => shownPane(page).getByRole("group", { name });
    // A trial click waits until the button could be clicked, but does not click it.
    const canAnswer = () => button(page, "Allow").click({ trial: true });
    await play(page, ask("First?"), ask("Second?"), ask("Third?"));
    await canAnswer();
    // In the page, since a busy machine may take a second for a click.
    await page.evaluate(() => {
      const pressAll = () => {
        const buttons = document.querySelectorAll<HTMLElement>("[aria-label='Second?'] button");
        if (buttons.length === 0) return;
        // Comes before the clicks, because what they change in the page would call this function
        // again.
        comes.disconnect();
        for (const element of buttons) element.click();
        const keys = { key: "Enter", ctrlKey: true, metaKey: false, bubbles: true };
        // The key follows a moment later, so that neither an instant click nor a quick key press
        // may answer the second question.
        setTimeout(() => document.body.dispatchEvent(new KeyboardEvent("keydown", keys)), 200);
      };
      const comes = new MutationObserver(pressAll);
      comes.observe(document.body, { childList: true, subtree: true });
    });
    await button(page, "Allow").click();
    await question("Second?").waitFor();
    // The second question has met both early presses by waiting, and now takes an answer.
    await canAnswer();

    await page.keyboard.down("Control");
    await page.keyboard.down("Enter");
    await question("Third?").waitFor();
    await canAnswer();
    // Enter has not been released, so this is a repeat of the held key. The press that answered
    // the second question must not answer the third.
    await page.keyboard.down("Enter");
    await page.keyboard.up("Enter");
    expect(await question("Third?").isVisible()).toBe(true);
    // A new press after the release does count, and ends the turn.
    await page.keyboard.press("Enter");
    await page.keyboard.up("Control");
    await waitForSavedReply(page);
  },
);

threadJourney(
  "a question ends when its time is over, also behind another chat",
  async ({ page, expect }) => {
    await send(page, "[mock:approval,5000]");
    // Reads the first thread by its status in the runtime, which works while another chat is in
    // front.
    const mainStatus = () => page.evaluate(() => window.__TOVANE_RUNTIME__?.thread.main.status);
    await expect.poll(mainStatus).toBe("awaiting_action");
    await newConversation(page);
    let answers = 0;
    page.on("request", (request) => {
      if (request.url().endsWith("/chat/resume")) answers++;
    });
    // The thread must come to rest while the other chat is still shown, before anyone returns to
    // it.
    await expect.poll(mainStatus).toBe("idle");
    await page.getByText("Tovane", { exact: true }).first().click();
    await expect.poll(() => lastText(page)).toContain("The decision was cancel.");
    // No resume request left the page, so the cancel did not come from here.
    expect(answers).toBe(0);
  },
);

threadJourney(
  "a failed turn says why and offers the next step, until it is dismissed",
  async ({ page, expect }) => {
    const tooLong = { fail: "prompt_too_long" };
    // The text after the failure is what Continue should bring.
    await play(page, { text: "First half." }, tooLong, { text: "Second half." });
    await banner(page, "Conversation too long").getByRole("button", { name: "Continue" }).click();
    await expect.poll(() => lastText(page)).toContain("Second half.");
    await waitForSavedReply(page);

    // This turn has the failure as its sole step, and its banner must come without Continue.
    await play(page, tooLong);
    await banner(page, "Conversation too long").waitFor();
    expect(await button(page, "Continue").count()).toBe(0);
    await button(page, "Dismiss error").click();
    await banner(page).waitFor({ state: "detached" });

    await send(page, "[mock:mid-disconnect,3]");
    await banner(page)
      .getByRole("button", { name: /Retry|Continue/ })
      .waitFor();
    await button(page, "Dismiss error").click();
    await waitForSavedReply(page);
    // Looked at after the reply has been saved, since saving must not bring the dismissed banner
    // back.
    expect(await banner(page).count()).toBe(0);
  },
);

threadJourney(
  "an open edit dims what it would replace, and Escape ends it",
  async ({ page, expect }) => {
    // One boolean for each user message, true where its opacity is below 1.
    const dimmed = () =>
      transcript(page)
        .locator("[data-role=user] > :first-child")
        .evaluateAll((rows) => rows.map((row) => Number(getComputedStyle(row).opacity) < 1));
    await page.setViewportSize({ width: 1280, height: 1000 });
    for (const [index, word] of ["one", "two", "three"].entries()) {
      await send(page, `${word} [mock:text-only,100]`);
      // Each round adds a message and its reply, so the counts are 2, 4 and 6.
      await waitForSavedReply(page, 2 * index + 2);
    }
    await editMessage(page, "two");
    // The message being edited stays clear; "three", which comes after it, is dimmed.
    await expect.poll(dimmed).toEqual([false, false, true]);
    await editBox(page).press("Escape");
    await expect.poll(dimmed).toEqual([false, false, false]);
    // Typed without a click, so Escape must have returned the focus to the message box.
    await page.keyboard.type("next");
    expect(await textIn(messageBox(page))).toBe("next");
  },
);

threadJourney("the last row can be read above all that is docked", async ({ page, expect }) => {
  // The gap between the bottom of the last row and the top of the docked element: a row at 200
  // with a height of 60 under a banner at 300 gives 40. Below zero they overlap. A missing box
  // gives NaN, which passes neither comparison.
  const roomAbove = async (docked: Locator) => {
    const row = await shownPane(page).locator("[data-row]").last().boundingBox();
    return Number((await docked.boundingBox())?.y) - Number(row?.y) - Number(row?.height);
  };
  // A low window, so that thirty paragraphs can't fit and the last row depends on scrolling.
  await page.setViewportSize({ width: 900, height: 460 });
  await playThrough(page, write("a.txt", "a"), { text: "A line.\n\n".repeat(30), ms: 0 });
  await play(page, { fail: "prompt_too_long" });
  await banner(page, "Conversation too long").waitFor();
  await page.getByRole("button", { name: /file edited/ }).click();
  await button(page, "Keep all").hover();
  await expect.poll(() => roomAbove(banner(page))).toBeGreaterThanOrEqual(0);
  // The upper limit catches a large empty space left below the last row.
  expect(await roomAbove(banner(page))).toBeLessThan(60);
});

threadJourney("chips show the plan and what the thread waits for", async ({ page, expect }) => {
  // One of three boxes is ticked, which the chip must show as "1 of 3".
  const content = "- [x] one\n- [ ] two\n- [ ] three\n";
  const row = { containerDriveItemId: "main", filePath: "work.plan.md", content };
  await playThrough(page, write(row.filePath, content), {
    tool: "plan",
    input: { action: "set" },
    result: { row },
  });
  await page.getByRole("progressbar", { name: "1 of 3" }).waitFor();
  await button(page, "Continue").click();
  await expect.poll(() => textIn(messageBox(page))).toMatch(/^Continue/);
  // Still the first message and its reply: Continue fills the box and sends nothing.
  expect(await shownTexts(page)).toHaveLength(2);

  await send(page, "[mock:subscriptions]");
  await button(page, "Watching 2").click();
  await button(page, "Weekly report").waitFor();
  await button(page, "Terminal").waitFor();
});

threadJourney(
  "edited files are kept and undone from their chip, which asks first",
  async ({ page, account, expect }) => {
    const rows = (name: string) => shownPane(page).getByRole("group", { name });
    const inRow = (file: string, name: string) =>
      rows(file).getByRole("button", { name, exact: true });
    const question = page.getByRole("dialog");
    await playThrough(page, write("a.txt", "a"), write("b.txt", "b"), write("c.txt", "c"));
    // A second turn changes b.txt again, so undoing its first change also touches what a later
    // turn did.
    await playThrough(page, write("b.txt", "b2"));
    await page.getByRole("button", { name: /files edited/ }).click();

    await inRow("a.txt", "Keep").click();
    await rows("a.txt").waitFor({ state: "detached" });
    // Counted before the dialog, because Cancel must leave the rows of b.txt as they are.
    const before = await rows("b.txt").count();
    await inRow("b.txt", "Undo").first().click();
    await question.getByText("This will discard changes from 1 later turn").waitFor();
    await question.getByRole("button", { name: "Cancel" }).click();
    expect(await rows("b.txt").count()).toBe(before);

    const { url, spaceId } = account;
    const place = { containerId: "main", path: "c.txt" };
    const token = await apiTokenOf(account);
    // Puts a folder where c.txt was, behind the page's back, so that undoing this file must fail.
    await ask(url, `POST /spaces/${spaceId}/fs/delete`, place, token);
    await ask(url, `POST /spaces/${spaceId}/fs/create`, { ...place, type: "dir" }, token);
    await button(page, "Undo all").click();
    // Two files remain, b.txt and c.txt, since a.txt was kept. The two changes to b.txt count as
    // one file.
    await question.getByText("Undo 2 files?").waitFor();
    await question.getByRole("button", { name: "Confirm" }).click();
    await page.getByText('"c.txt" is a folder').waitFor();
    // The failure at c.txt must not stop b.txt from being undone.
    await expect.poll(() => rows("b.txt").count()).toBe(0);
    await button(page, "Keep all").press("Control+Enter");
    await rows("c.txt").waitFor({ state: "detached" });
  },
);

journey(
  "a thread that is slow to come shows nothing at first, then that it loads; a quick one never does",
  async ({ page, otherPage, ownService: { url }, expect }) => {
    // Has to be in place before a page is opened, and runs again at each load.
    await page.addInitScript(noteLoading);
    await otherPage.addInitScript(noteLoading);
    const { email } = await signIn(page, { url });
    await emptyThread(page).waitFor();
    await playThrough(page);
    const openAgain = async () => {
      // The session storage outlives a reload, and noteLoading keeps a value that is already
      // there.
      await page.evaluate(() => sessionStorage.removeItem("blankMs"));
      await page.reload();
      await transcript(page).getByText(/^Done/).waitFor();
      // If "Loading" never came there is no value, and infinity passes the check below.
      return Number(
        (await page.evaluate(() => sessionStorage.blankMs)) ?? Number.POSITIVE_INFINITY,
      );
    };
    // A busy machine may make it a slow one.
    await expect.poll(openAgain).toBeGreaterThan(1000);

    await storeAccount(otherPage, { url, email });
    // Holds back the connection for five seconds, so that the other page, new to this account,
    // gets its thread late.
    await ask(url, "POST /dev/faults", { method: "GET", path: connectionPath, delayMs: 5000 });
    await otherPage.goto(url);
    await transcript(otherPage).getByText(/^Done/).waitFor();
    // Nothing stands in for a missing value here: it becomes NaN and fails, so "Loading" must have
    // been shown.
    expect(Number(await otherPage.evaluate(() => sessionStorage.blankMs))).toBeGreaterThan(1000);
  },
);

/** Runs in the page: how long the pane stood there before it said "Loading". */
function noteLoading() {
  // Both times are set once. A status first seen at 400 ms that says "Loading" at 1500 ms gives
  // 1100.
  let shownAt = 0;
  new MutationObserver(() => {
    const status = document.querySelector("[data-chat-pane] section > [role=status]");
    if (status) shownAt ||= performance.now();
    if (status?.textContent.includes("Loading"))
      sessionStorage.blankMs ??= performance.now() - shownAt;
  }).observe(document, { childList: true, subtree: true });
}

journey(
  "what is typed while the messages of a thread are being read is kept",
  async ({ page, expect }) => {
    await signIn(page);
    await playThrough(page);
    await page.evaluate(() => {
      const { db, panes } = window.__TOVANE_RUNTIME__ as NonNullable<Window["__TOVANE_RUNTIME__"]>;
      const engine = Reflect.get(db, "engine");
      const { getAll } = engine;
      // Adds a second to each read through the engine, which leaves time to type before the
      // messages are there.
      engine.getAll = async (...query) => {
        await new Promise((resolve) => setTimeout(resolve, 1000));
        return getAll.apply(engine, query);
      };
      const { tabs, threadId } = panes.chat;
      // Without its old tab the thread has to be opened anew, and its messages read again.
      tabs.detachTab(tabs.getThreadTab(threadId ?? "")?.id ?? "");
      panes.chat.open({ type: "thread", threadId: threadId ?? "" });
    });
    await page.keyboard.type("And then");
    await transcript(page).getByText(/^Done/).waitFor();
    expect(await messageBox(page).innerText()).toBe("And then");
  },
);

threadJourney(
  "a toast leaves the message box free, wherever that goes",
  async ({ page, expect }) => {
    await page.setViewportSize({ width: 960, height: 540 });
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.toast.undo("Deleted", () => {}, 0));
    const toast = page.getByRole("listitem").filter({ hasText: "Deleted" });
    const composer = shownPane(page).locator("form").last();
    // True when the toast ends above the message form. While either has no box the result is
    // falsy, and the poll goes on.
    const isFree = async () => {
      const [above, box] = [await toast.boundingBox(), await composer.boundingBox()];
      return above && box && above.y + above.height < box.y;
    };
    await send(page, "[mock:text-only,50]");
    await waitForSavedReply(page);
    await expect.poll(isFree).toBe(true);
    // Twelve lines make the box grow upwards, and the toast has to give way.
    await messageBox(page).fill("A line\n".repeat(12));
    await expect.poll(isFree).toBe(true);
  },
);

threadJourney("a path in a reply leads to the file that it names", async ({ page }) => {
  // The first link gives just a file name and must find docs/plan.txt; the second names a file
  // that no step has written.
  const text = "I wrote [the plan](plan.txt#L2), but not [this](none.txt).";
  await play(page, write("docs/plan.txt", "one\ntwo"), { text, ms: 0 });
  await waitForSavedReply(page);
  const link = (name: string) => transcript(page).getByRole("link", { name }).last();
  await link("this").click();
  await page.getByText("File not found").waitFor();
  await link("the plan").click();
  await page.getByRole("tab", { name: "plan.txt" }).waitFor();

  // The next answer has written another file of that name.
  const others = [write("copied/plan.txt", "four"), write("other/plan.txt", "three")];
  // Two files of that name are written in this turn, and the link must open the later one,
  // other/plan.txt with "three".
  await play(page, ...others, { text: "Also [the next](plan.txt).", ms: 0 });
  await transcript(page).getByText(/^Also/).waitFor();
  await link("the next").click();
  await page.getByText("three", { exact: true }).waitFor();
  const paths = { source_path: "docs/plan.txt", target_path: "copied/plan.txt" };
  const copy = { tool: "fs", input: { action: "copy", ...paths }, ms: 0 };
  const elsewhere = { action: "copy", source_path: "docs/plan.txt", target_path: "no/plan.txt" };
  const refused = { tool: "fs", input: elsewhere, error: "No", ms: 0 };
  // The refused copy comes last but must not count, so the link leads to copied/plan.txt, where
  // "four" was written.
  await play(page, copy, refused, { text: "Then [the copy](plan.txt).", ms: 0 });
  await transcript(page).getByText(/^Then/).waitFor();
  await link("the copy").click();
  await page.getByText("four", { exact: true }).waitFor();
  // The link in the oldest reply must still open docs/plan.txt, whatever later turns have written
  // under that name.
  await link("the plan").click();
  await page.getByText("two", { exact: true }).waitFor();
});
