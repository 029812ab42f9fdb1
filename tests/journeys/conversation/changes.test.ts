/*
 * Drives a page through the list of changed files, the undoing and redoing of those changes, long
 * file edits shown in a reply, and a poster that opens into a live view. A reply is scripted by
 * the message that asks for it: a [mock:…] text, or a /play line built from play and write. Most
 * checks read what the page shows; some ask the runtime object on window or the service itself.
 * Within a journey the steps build on the state left by earlier ones, so their order matters.
 */
import type { Page } from "playwright-core";
import { chatRows, newConversation } from "../../helpers/page/sidebar.ts";
import {
  button,
  openActivity,
  openMainThread,
  send,
  shownPane,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/**
 * The steps travel as JSON inside the text of an ordinary message, so they may hold nothing that
 * JSON.stringify would drop.
 */
const play = (...steps: object[]) => `/play ${JSON.stringify(steps)}`;
const write = (path: string, content: string, place?: object) => ({
  tool: "fs",
  input: { action: "write", path, content, ...place },
  ms: 0,
});

const changesOf = (page: Page) => page.getByRole("dialog", { name: "Changed files" });

/** Each file of the list that waits for a decision, with its line counts. */
function undecided(page: Page): Promise<string[]> {
  // A row counts as undecided for as long as it has a Keep button. The texts are read at once,
  // without waiting for rows to come or go, so callers poll.
  const rows = changesOf(page)
    .getByRole("group")
    .filter({ has: button(page, "Keep") });
  return rows.allTextContents();
}

/** The scripts that the page has loaded and that hold a text. */
function scriptsWith(page: Page, text: string): Promise<number> {
  // The text is handed over as an argument, since the function runs in the page and can't reach
  // variables of the test.
  return page.evaluate(async (needle) => {
    // The resource timings name the scripts fetched so far, so a script that loads on demand is
    // missing until its first use. The fetches below add entries of their own, so a script found
    // by one call can count more than once in the next.
    const loaded = performance
      .getEntriesByType("resource")
      .filter(({ name }) => name.endsWith(".js"));
    const codes = await Promise.all(loaded.map(async ({ name }) => (await fetch(name)).text()));
    return codes.filter((code) => code.includes(needle)).length;
  }, text);
}

journey(
  "changed files are kept and undone, one by one and with their reply",
  async ({ page, expect }) => {
    const [created, changed, deleted] = [
      "Files/new-1.txt+3",
      "Files/changed-2.txt+1-1",
      "Files/deleted-3.txt(deleted)-3",
    ];
    // The group is found by a part of its name, so the bare file name is enough, while the button
    // has to match in full.
    const inRow = (file: string, name: string) =>
      changesOf(page).getByRole("group", { name: file }).getByRole("button", { name, exact: true });
    await openMainThread(page);
    await send(page, "[mock:changes,3]");
    await waitForSavedReply(page);
    await button(page, "Changed 3 files").click();
    await expect.poll(() => undecided(page)).toEqual([created, changed, deleted]);

    // The route stays for the rest of the journey, also over the reload, so the later steps run
    // against a slow sync as well.
    await page.route("**/sync", async (route) => {
      await new Promise((r) => setTimeout(r, 3000));
      await route.continue();
    });
    await inRow("new-1.txt", "Keep").click();
    await expect.poll(() => undecided(page)).toEqual([changed, deleted]);

    await button(page, "Undo").first().click();
    await button(page, "Redo").waitFor();
    // The undone state has to outlive the page: Redo is still offered afterwards, and it brings
    // back the two undecided files but not the one that was kept.
    await page.reload();
    await button(page, "Changed 3 files").click();
    await button(page, "Redo").click();
    await expect.poll(() => undecided(page)).toEqual([changed, deleted]);

    await inRow("deleted-3.txt", "Undo").click();
    await expect.poll(() => undecided(page)).toEqual([changed]);
    // A slow double click ends on the file that has moved up, and that one can still be kept.
    const restores: string[] = [];
    // Listening starts after the undos that are meant, so an empty list at the end shows that the
    // click below restored nothing.
    page.on(
      "request",
      (request) => request.url().endsWith("/restore") && restores.push(request.url()),
    );
    // A detail of 2 marks the second click of a double click. It goes straight to the row that has
    // taken the place of deleted-3.txt.
    await inRow("changed-2.txt", "Undo").dispatchEvent("click", { detail: 2 });
    await inRow("changed-2.txt", "Keep").click();
    await expect.poll(() => undecided(page)).toEqual([]);
    expect(restores).toEqual([]);

    await page.keyboard.press("Escape");
    await send(page, play(write("notes/a.txt", "a"), { text: "Done." }));
    await button(page, "Changed 1 file").click();
    await changesOf(page).getByText("Files/notes/").click();
    await changesOf(page).waitFor({ state: "detached" });
    const opened = await page.evaluate(
      () => window.__TOVANE_RUNTIME__?.panes.work.tabs.activeTab?.config,
    );
    expect(opened).toMatchObject({ type: "file", filePath: "notes/a.txt" });
  },
);

journey("an undo asks before it takes what another chat has written", async ({ page, expect }) => {
  // Asks the service instead of the screen. An answer that is not ok, as for a file that is gone,
  // gives null, which keeps it apart from an empty file.
  const file = () =>
    page.evaluate(async () => {
      const { api, space } = window.__TOVANE_RUNTIME__ ?? {};
      const answer = await api?.fetch(`/spaces/${space?.currentSpaceId}/fs/main/plan.txt`);
      return answer?.ok ? answer.text() : null;
    });
  await openMainThread(page);
  await send(page, play(write("plan.txt", "first"), { text: "Written." }));
  await waitForSavedReply(page);
  await newConversation(page);
  await send(page, play(write("plan.txt", "second"), { text: "Improved." }));
  await shownPane(page).getByText("Improved.").waitFor();
  await button(page, "Changed 1 file").last().waitFor();
  await chatRows(page).first().click();

  const changed = shownPane(page).getByRole("button", { name: "Changed 1 file" });
  await changed.click();
  await button(page, "Undo").first().click();
  await page.getByText("Undoing plan.txt will discard changes in").waitFor();
  // While the question stands, the text of the other chat is untouched.
  expect(await file()).toBe("second");
  await button(page, "Undo anyway").click();
  // This chat's write had created the file, so undoing it removes the file and doesn't go back to
  // an earlier text.
  await expect.poll(file).toBeNull();
  if (!(await changesOf(page).isVisible())) await changed.click();
  await button(page, "Redo").click();
  // Redo returns what the undo took away, which is "second", and not the "first" that this chat
  // had written.
  await expect.poll(file).toBe("second");
});

journey("a long file edit shows its start, and the rest on demand", async ({ page, expect }) => {
  const parserText = "TemplateString";
  const content = Array.from({ length: 200 }, (_, line) => `const line${line} = 0;\n`).join("");
  await openMainThread(page);
  expect(await scriptsWith(page, parserText)).toBe(0);
  await send(
    page,
    play(write("long.ts", content), write("short.ts", "let a;\n"), { text: "Done." }),
  );
  await waitForSavedReply(page);
  await openActivity(page);
  for (const name of ["Wrote long.ts", "Wrote short.ts"])
    await page.getByRole("button", { name }).press("Enter");
  // An exact match needs the name in an element of its own, so waiting for line0 also waits until
  // the code has been split into its highlighted parts.
  const line = (name: string) => transcript(page).getByText(name, { exact: true });
  await line("line0").waitFor();
  expect(await scriptsWith(page, parserText)).toBe(1);
  // That is a class name of CodeMirror: showing an edit must not load the editor.
  expect(await scriptsWith(page, "cm-scroller")).toBe(0);

  await button(page, "Show more").click();
  // The wheel acts on what lies under the mouse, so the mouse has to be over the code first.
  await line("line0").hover();
  await page.mouse.wheel(0, 10_000);
  await line("line199").waitFor();
  await button(page, "Show less").click();
  await line("line199").waitFor({ state: "detached" });
});

journey(
  "a poster opens into a live view, which closes without ending its session",
  async ({ page }) => {
    await openMainThread(page);
    await send(page, "[mock:poster]");
    await waitForSavedReply(page);
    await transcript(page).getByText("Live view", { exact: true }).click();
    const screen = page.frameLocator('iframe[title="Live view"]').locator("body *").first();
    // The second round is the one that shows whether the session has outlived the closing of its
    // view.
    for (let times = 0; times < 2; times++) {
      await page.getByRole("button", { name: "Tap to interact" }).click();
      await screen.waitFor();
      await button(page, "Close live view").click();
      await screen.waitFor({ state: "detached" });
    }
  },
);
