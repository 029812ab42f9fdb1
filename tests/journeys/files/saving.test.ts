/*
 * Edits files of the drive in the page and compares what the editor shows with what is on the
 * disk. The journeys share one way in: a file is written to the space's folder, opened from the
 * drive, and read back directly from the disk. From there they cover saving, merging with the
 * changes of others, unsaved words that outlast a reload or a lost service, and where the keys go
 * while the page loads or after a button was pressed. A mark for unsaved changes shows where the
 * words still have to be kept.
 */
import { readFileSync, writeFileSync } from "node:fs";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { openSpace, sidebar, switchSpace } from "../../helpers/page/sidebar.ts";
import { openSignedIn, signIn } from "../../helpers/page/sign-in.ts";
import { button, messageBox, textIn } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const editor = (page: Page) => page.locator(".cm-content");
const lines = (page: Page) => editor(page).locator(".cm-line").allTextContents();
const unsaved = (page: Page) => page.getByLabel("Unsaved changes");

const row = (page: Page, name: string) => page.getByRole("treeitem", { name });
const openDrive = (page: Page) => sidebar(page).getByRole("button", { name: "Drive" }).click();

/** Signs in to a space whose storage has this one file, and opens it from the drive. */
async function openFile(
  page: Page,
  name: string,
  text: string,
  url?: string,
  field = editor(page),
) {
  const account = await signIn(page, { url });
  const { body } = await ask(account.url, "GET /dev/drive");
  const { folder } = body.find((one: { spaceId: string }) => one.spaceId === account.spaceId);
  const path = `${folder}/${name}`;
  // Written before the drive is opened, so the row is there to be clicked.
  writeFileSync(path, text);
  await openDrive(page);
  await row(page, "Files").click();
  await row(page, name).click();
  // Other kinds of files show in something else than the code editor, and their journeys pass in
  // what to wait for.
  await field.waitFor();
  // The folder stays open.
  const openAgain = async () => {
    await openDrive(page);
    await row(page, name).click();
  };
  return { account, openAgain, read: () => readFileSync(path, "utf8"), path };
}

journey(
  "only an edited word changes on the disk, and an unsaved one outlasts the page",
  async ({ page, expect }) => {
    const edited = ["one", "2two", "three", ""];
    // A byte order mark and Windows line ends, neither of which shows in the editor. Saving has to
    // leave both as they were.
    const before = "\uFEFFone\r\ntwo\r\nthree\r\n";
    const { openAgain, path, read } = await openFile(page, "crlf.txt", before);
    // The double click selects the word, so the key replaces it.
    await editor(page).getByText("two").dblclick();
    await page.keyboard.type("2");
    await unsaved(page).waitFor();
    await page.keyboard.press("ControlOrMeta+s");
    await expect.poll(read).toBe(before.replace("two", "2"));
    await unsaved(page).waitFor({ state: "detached" });

    // The cursor still stands behind the "2", which makes the line "2two".
    await page.keyboard.type("two");
    await page.reload();
    await expect.poll(() => lines(page)).toEqual(edited);
    await unsaved(page).waitFor();
    await openAgain();
    writeFileSync(path, "theirs");
    // As long as it takes to come into a tab without edits.
    await page.waitForTimeout(1000);
    // A tab without edits would have taken over "theirs" by now, as the end of this journey shows.
    // Unsaved words hold it back.
    expect(await lines(page)).toEqual(edited);

    // The question waits until the user rests.
    await editor(page).press("ControlOrMeta+s");
    // Nine letters at 100 ms each keep the user busy for most of a second after the save. A
    // question that took the focus meanwhile would swallow some of them.
    await page.keyboard.type(" and more", { delay: 100 });
    await page.getByRole("dialog").getByRole("button", { name: "Cancel" }).click();
    expect((await lines(page)).join("\n")).toContain(" and more");
    // One press for each of the nine letters, which brings back the text from before.
    for (const _ of " and more") await page.keyboard.press("Backspace");

    const answer = async (name: string) => {
      await editor(page).press("ControlOrMeta+s");
      await page.getByRole("dialog").getByRole("button", { name }).click();
      // Without this wait the next call could press a button of the dialog that is just closing.
      await page.getByRole("dialog").waitFor({ state: "detached" });
    };
    await answer("Cancel");
    // Cancelling changes neither side: the disk keeps the other text and the edit stays unsaved.
    expect([read(), await unsaved(page).count()]).toEqual(["theirs", 1]);
    await answer("Replace");
    // The mark and the line ends are back as well, though the file on the disk had neither.
    await expect.poll(read).toBe(before.replace("two", "2two"));
    await unsaved(page).waitFor({ state: "detached" });
    // With nothing unsaved, the same kind of change now comes into the tab by itself.
    writeFileSync(path, "theirs again");
    await expect.poll(() => lines(page)).toEqual(["theirs again"]);
  },
);

journey(
  "who ticks tasks while others tick and add some is asked nothing",
  async ({ page, expect }) => {
    // Numbers such as "01." are easily rewritten when Markdown is read and written again. They
    // have to come through unchanged.
    const rules = "01. Close the gate\n02. Lock it\n\n## Tasks\n\n";
    const tasks = `${rules}1. [ ] Dig\n2. [ ] Plant\n3. [ ] Water\n`;
    const paper = page.getByRole("textbox", { name: "garden.md" });
    const { path, read } = await openFile(page, "garden.md", tasks, undefined, paper);
    const tick = (name: string) => paper.getByRole("checkbox", { name }).click();
    await tick("Dig");
    await tick("Water");
    // The others tick Plant and add a line before Water, whose number goes from 3 to 4. The tick
    // on Water made here has to follow it there, not stay with the third line.
    writeFileSync(path, `${rules}1. [ ] Dig\n2. [x] Plant\n3. [ ] Buy a hose\n4. [ ] Water\n`);
    await paper.press("ControlOrMeta+s");
    const merged = `${rules}1. [x] Dig\n2. [x] Plant\n3. [ ] Buy a hose\n4. [x] Water\n`;
    await expect.poll(read).toBe(merged);
    await paper.getByText("Buy a hose").waitFor();
    await unsaved(page).waitFor({ state: "detached" });
  },
);

journey(
  "who writes on at the end of a document is asked nothing when a section comes below it",
  async ({ page, otherPage, expect }) => {
    const paper = (window: Page) => window.getByRole("textbox", { name: "news.md" });
    const { account, read } = await openFile(page, "news.md", "Good.\n", undefined, paper(page));
    // The same account in a second window, where the first window's unsaved words don't show.
    await signIn(otherPage, { email: account.email });
    await openDrive(otherPage);
    await row(otherPage, "Files").click();
    await row(otherPage, "news.md").click();
    // Both windows write on from the same line, which is where a merge by whole lines would see a
    // conflict.
    const writeOn = async (window: Page, words: string) => {
      await paper(window).getByText("Good.").click();
      await window.keyboard.press("End");
      await window.keyboard.type(words);
      await unsaved(window).waitFor();
    };
    await writeOn(page, " Mine.");
    await writeOn(otherPage, "\n## Tasks\nDig.");
    await otherPage.keyboard.press("ControlOrMeta+s");
    // The document editor sets the blank lines around the heading and the line end itself.
    await expect.poll(read).toBe("Good.\n\n## Tasks\n\nDig.\n");
    await page.keyboard.press("ControlOrMeta+s");
    // The first window began from the text without the section, yet its save keeps both additions.
    await expect.poll(read).toBe("Good. Mine.\n\n## Tasks\n\nDig.\n");
    await paper(page).getByText("Dig.").waitFor();
  },
);

journey(
  "who is sent away while writing in a file has the words at hand, and there once back",
  async ({ page, expect }) => {
    const { account } = await openFile(page, "plan.txt", "one\ntwo\n");
    const { email, spaceId, url } = account;
    // A second space, so that there is somewhere to go once the first is taken away.
    await ask(url, "POST /dev/spaces", { email, name: "Own" });
    await editor(page).getByText("two").click();
    await page.keyboard.press("End");
    await page.keyboard.type(" and a half");
    await ask(url, "DELETE /dev/spaces", { email, spaceId });
    await openSpace(page, "Own").waitFor();
    // The message box gets the line that was being written, not the whole file: "one" is missing.
    await expect.poll(() => textIn(messageBox(page))).toBe("two and a half");

    await ask(url, "POST /dev/spaces", { email, spaceId });
    await switchSpace(page, "Home");
    // The edit was never saved to the disk, so it comes back from what was kept for this space.
    await expect.poll(() => lines(page)).toEqual(["one", "two and a half", ""]);
  },
);

journey("a text of 6 MB is kept unsaved too", async ({ page, expect }) => {
  // A line has 20 characters with its line end, so 300,000 of them make 6,000,000.
  await openFile(page, "long.txt", "A line of the text.\n".repeat(300_000));
  await editor(page).click();
  await page.keyboard.press("ControlOrMeta+Home");
  await page.keyboard.type("Begun. ");
  await page.reload();
  const text = () => editor(page).innerText();
  await expect.poll(text).toMatch(/^Begun. A line of the text.\n/);
  await unsaved(page).waitFor();
});

journey(
  "an edit too long for local storage shows in other windows",
  async ({ context, page, expect }) => {
    // 30,000 lines of 20 characters make 600,000.
    await openFile(page, "long.txt", "A line of the text.\n".repeat(30_000));
    // Pages of one context share their storage, as two windows of one browser do.
    const other = await context.newPage();
    await openSignedIn(other);
    await editor(other).waitFor();
    // It is one piece, from the first to the last change.
    await editor(page).click();
    // With changes at both ends, the piece between the first and the last spans nearly the whole
    // text.
    await page.keyboard.press("ControlOrMeta+End");
    await page.keyboard.type("Ended");
    await page.keyboard.press("ControlOrMeta+Home");
    await page.keyboard.type("Begun. ");
    const text = () => editor(other).innerText();
    await expect.poll(text).toMatch(/^Begun. A line of the text.\n/);
    await unsaved(other).waitFor();
  },
);

journey(
  "what can't be saved without the service is saved once that is back",
  async ({ page, expect, ownService }) => {
    // A service of this journey's own, as stopping the shared one would break the others.
    const { url } = ownService;
    const { read } = await openFile(page, "a.txt", "one", url);
    await editor(page).click();
    await page.keyboard.type("two ");
    await ownService.stop();
    await page.keyboard.press("ControlOrMeta+s");
    await page.getByText("Couldn't save a.txt: Connection failed").waitFor();
    await unsaved(page).waitFor();
    await ownService.restart();
    // Save isn't pressed again: the failed attempt is made up for once the service answers. The
    // click may have put the cursor at either end of "one", so only the new word is looked for.
    await expect.poll(read).toContain("two ");
    await unsaved(page).waitFor({ state: "detached" });
  },
);

journey(
  "who goes on writing after a press on a button writes in the file",
  async ({ page, expect }) => {
    const { openAgain, read } = await openFile(page, "notes.txt", "");
    await editor(page).click();
    await page.keyboard.type("one");
    // A click on a button normally takes the focus along, and the next keys would then be lost to
    // the file.
    await button(page, "Save").click();
    await page.keyboard.type(" two");
    await page.keyboard.press("Enter");
    await page.keyboard.type("three");
    await expect.poll(() => lines(page)).toEqual(["one two", "three"]);
    await page.keyboard.press("ControlOrMeta+s");
    await expect.poll(read).toBe("one two\nthree");

    // Also from the strip of tabs, and in what shows once that file has gone.
    await openAgain();
    await page.getByRole("tab", { selected: true }).click();
    await page.keyboard.type("!");
    await expect.poll(() => lines(page)).toEqual(["one two", "three!"]);

    // Also beside a conversation without a message box.
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.panes.chat.openHome());
    // With the message box gone, the focus can't fall back to it after the press on the button.
    await messageBox(page).waitFor({ state: "detached" });
    await editor(page).press("End");
    await button(page, "Save").click();
    await page.keyboard.type("?");
    await expect.poll(() => lines(page)).toEqual(["one two", "three!?"]);
  },
);

// The two kinds of text load different editors, each from a script of its own that can be held
// back by name.
for (const [name, editorCode] of [
  ["notes.txt", /\/code-editor-[\w-]{8}\.js$/],
  ["notes.md", /\/document-editor-[\w-]{8}\.js$/],
] as const) {
  journey(`who writes in ${name} goes on there after a reload`, async ({ page, expect }) => {
    const text = page.locator("[data-region=tab] [contenteditable]");
    // Reloads and types before the editor's code has arrived. The first round of words is typed as
    // soon as some hidden field has the focus, the second once the message box is there but the
    // editor is still held back. Both rounds must end up where the user was writing before.
    const writeEarly = async (words: string) => {
      let goOn = () => {};
      const typed = new Promise<void>((resolve) => (goOn = resolve));
      await page.route(editorCode, (route) => typed.then(() => route.fallback()));
      // Goes on as soon as the new page begins, since a wait for the whole load would leave no
      // early moment to type in.
      await page.reload({ waitUntil: "commit" });
      await page.locator("textarea:focus").waitFor({ state: "attached" });
      await page.keyboard.type(words);
      await messageBox(page).waitFor();
      await page.keyboard.type(words);
      goOn();
      await text.waitFor();
      // The next call holds the code back with a handler of its own.
      await page.unroute(editorCode);
    };
    await openFile(page, name, "three", undefined, text);
    // The left edge of the word, so the cursor stands before "three".
    await text.getByText("three").click({ position: { x: 1, y: 5 } });
    await page.keyboard.type("one ");
    await writeEarly("two\n");
    await text.and(page.locator(":focus")).waitFor();
    await page.keyboard.type("!");
    // "one " is followed by "two" and a line break from each round, then by the "!" before
    // "three". The pattern takes any space between them, because the two editors show a line break
    // differently.
    await expect.poll(() => text.innerText()).toMatch(/^one two\s+two\s+!three\s*$/);
    expect(await textIn(messageBox(page))).toBe("");

    await messageBox(page).click();
    await writeEarly("Hi");
    // The focus was in the message box this time, so both rounds go there and the file stays as it
    // was.
    expect(await textIn(messageBox(page))).toBe("HiHi");
    await expect.poll(() => text.innerText()).toMatch(/^one two\s+two\s+!three\s*$/);
  });
}

journey(
  "a page that shows in place of its source takes no words after a reload",
  async ({ page }) => {
    // A page opens as a preview, so there is a frame to wait for and no editor.
    await openFile(page, "page.html", "<p>A page", undefined, page.locator("iframe"));
    const show = (mode: string) => button(page, mode).click();
    await show("Source");
    await editor(page).click();
    await page.keyboard.type("x");
    // The file has an unsaved edit, but what shows at the time of the reload is the preview.
    await show("Preview");
    await page.reload({ waitUntil: "commit" });
    await page.keyboard.type("y");
    await page.locator("iframe").waitFor();
    // No field may go on catching the keys, as there is no editor on its way that could take them.
    await page.locator("textarea:focus").waitFor({ state: "detached" });
  },
);
