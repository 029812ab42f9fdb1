/*
 * Exercises the message composer: its keys, input methods, mention chips, pasted markup,
 * attachments, the lists above a field, and typing before the editor's script is there. Some
 * journeys use the gallery, whose composers write what they submit to a log that logOf reads; the
 * others sign in and look at the thread or at the messages held by the runtime. Keys go to
 * whatever has the focus, so many steps rely on the focus and the caret that the step before has
 * left.
 */
import type { Locator, Page, Route } from "playwright-core";
import { newConversation } from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import {
  button,
  editBox,
  editMessage,
  editorOf,
  emptyThread,
  messageBox,
  openMainThread,
  send,
  textIn,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { copyingJourney, journey } from "../journey.ts";

journey.override({ gallerySections: ["Composers"] });

const menu = (page: Page) => page.getByRole("listbox", { name: "Mentions" });
const chipsIn = (box: Locator) => box.locator(".chat-mention-badge").allTextContents();
const field = (gallery: Page, name: string) => editorOf(gallery.getByRole("textbox", { name }));
const logOf = (gallery: Page) =>
  gallery.getByRole("log", { name: "Log" }).locator("div").allTextContents();

/** The texts that the user has sent, as the agent gets them. */
function sentTexts(page: Page): Promise<unknown[] | undefined> {
  // Gives undefined while no chat tab has its content, so a poll can wait that out. The text is
  // taken from the first segment of a message; Object() allows reading content even where that
  // segment is missing.
  return page.evaluate(() =>
    window.__TOVANE_RUNTIME__?.panes.chat.tab?.content?.view.messages
      .filter(({ role }) => role === "user")
      .map(({ segments }) => Object(segments[0]).content),
  );
}

journey(
  "the keys of a composer send, break the line or do nothing",
  async ({ gallery, expect }) => {
    const { keyboard } = gallery;
    const box = field(gallery, "Upper composer");
    await box.pressSequentially("one");
    const text = await box.boundingBox();
    // The click lands 4 pixels to the left of the field, at half its height. The caret must still
    // be behind "one" afterwards, or the line break that follows would come elsewhere.
    if (text) await gallery.mouse.click(text.x - 4, text.y + text.height / 2);
    // Control+Enter, Tab and Shift+Tab stand between the letters of "two" and must leave no trace.
    // The log has to show "one\ntwo", broken by Shift+Enter and sent by the last Enter.
    for (const key of [
      "Shift+Enter",
      "t",
      "Control+Enter",
      "Tab",
      "w",
      "Shift+Tab",
      "o",
      "Enter",
    ]) {
      await keyboard.press(key);
    }
    expect(await textIn(box)).toBe("");

    const browser = await gallery.context().newCDPSession(gallery);
    // The composition goes through the DevTools protocol, because Playwright's keyboard doesn't
    // act as an input method.
    await browser.send("Input.imeSetComposition", {
      text: "に",
      selectionStart: 1,
      selectionEnd: 1,
    });
    // Browsers report key code 229 for a key that an input method is handling, so this Enter
    // confirms the composed text and must not send it.
    const enter = { key: "Enter", code: "Enter", windowsVirtualKeyCode: 229 };
    await browser.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...enter });
    await browser.send("Input.insertText", { text: "日本" });
    // Some systems report that key after the composition has ended.
    await browser.send("Input.dispatchKeyEvent", { type: "rawKeyDown", ...enter });
    // Had one of the two Enter keys sent the text, the log would show it without this "!".
    await keyboard.type("!");
    await gallery.getByRole("form", { name: "Upper composer" }).getByLabel("Send").click();

    // An "@" with a space behind it must not open a mention that would take the Enter, which the
    // "\n" presses.
    await keyboard.type("lunch @ noon\n");
    await expect
      .poll(() => logOf(gallery))
      .toEqual(["submit: one\ntwo", "submit: 日本!", "submit: lunch @ noon"]);
  },
);

copyingJourney("a chip stays one when cut, pasted, sent and edited", async ({ page, expect }) => {
  const { keyboard } = page;
  const box = editorOf(messageBox(page));
  await openMainThread(page);
  await send(page, "[mock:drive]");
  await waitForSavedReply(page, 2);
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.drive.data.activeRawRows.length);

  // Both names hold characters that have a meaning in a Markdown link, round brackets and a square
  // one. The first is chosen with Tab, the second with Enter.
  for (const [typed, name, key] of [
    ["@repo", "report (1).pdf", "Tab"],
    ["and @a]", "a]b.txt", "Enter"],
  ] as const) {
    await box.pressSequentially(typed);
    // The key takes the option that is marked, so the right one has to be marked before it is
    // pressed.
    await menu(page).getByRole("option", { name, selected: true }).waitFor();
    await keyboard.press(key);
    await menu(page).waitFor({ state: "detached" });
  }
  // This link has a path like that of a file reference, yet it has to remain text: the chips
  // counted below stay two.
  const rest = "[site](https://example.com/ref/file/c/a.txt) [mock:text-only,100]";
  await keyboard.insertText(rest);
  await keyboard.press("Shift+Enter");
  await keyboard.type("end");
  await keyboard.press("Control+a");
  await keyboard.press("Control+x");
  expect(await textIn(box)).toBe("");
  // The whole draft has gone through the clipboard here, and the chips must come back as chips,
  // not as bare names.
  await keyboard.press("Control+v");
  const names = ["report (1).pdf", "a]b.txt"];
  await expect.poll(() => chipsIn(box)).toEqual(names);

  await page.reload();
  await expect.poll(() => chipsIn(box)).toEqual(names);
  await box.press("Enter");
  await waitForSavedReply(page, 4);
  // A chip is sent as a link whose address holds an id of 36 characters, which the test can't
  // know, so such addresses are blanked. The example.com link has just "c" in that place, doesn't
  // match and stays whole.
  const withoutAddresses = String((await sentTexts(page))?.[1]).replace(
    /\(https:\S+\/ref\/file\/[\w-]{36}\S+\)/g,
    "()",
  );
  // The square bracket within the name is escaped, since a bare one would end the link's text too
  // early.
  expect(withoutAddresses).toBe(`[report (1).pdf]() and [a\\]b.txt]() ${rest}\nend`);

  await editMessage(page, "site");
  await expect.poll(() => chipsIn(editBox(page))).toEqual(names);
  // The first Escape is the menu's, the second the edit's.
  await keyboard.type(" @old");
  await menu(page).getByRole("option", { name: "old" }).waitFor();
  await keyboard.press("Escape");
  await menu(page).waitFor({ state: "detached" });
  // Closing the menu must neither take the typed text away nor end the edit.
  expect(await textIn(editBox(page))).toMatch(/end @old$/);
  await keyboard.press("Escape");
  await editBox(page).waitFor({ state: "detached" });
});

copyingJourney(
  "a pasted text keeps its raised digits, and no other look",
  async ({ gallery, expect }) => {
    await gallery.evaluate(() => {
      const article = document.createElement("article");
      // The browser itself copies the article, so the clipboard gets the markup it would get from
      // a web page. Selecting needs the article in the document, which is why it is put in first
      // and removed after the copy.
      article.innerHTML = `<p><b>24</b><sup>3</sup>⁄<sub>4</sub>",
      2 m2 or 10<sup style="font-size: 9px">-6</sup></p><ol><li>2,5<sup>1,2</sup> mg</li></ol>
      <table><tr><td>2</td><td><p>m<sup>2</sup></p></td></tr></table>
      <table><tr><td>3</td><td>km<sup>2</sup></td></tr></table>5 m2<br>5 m<sup>2</sup>`;
      document.body.prepend(article);
      getSelection()?.selectAllChildren(article);
      document.execCommand("copy");
      article.remove();
    });
    const box = field(gallery, "Upper composer");
    await box.press("Control+v");
    // Raised and lowered digits become characters of their own, as <sup>-6</sup> becomes ⁻⁶, while
    // bold type leaves nothing behind. Plain cells of a row are joined by a tab, but a cell with a
    // paragraph begins a new line.
    const lines = ['24³⁄₄", 2 m2 or 10⁻⁶', "2,5¹,² mg", "2", "m²", "3\tkm²", "5 m2", "5 m2"];
    // Blanks around a line break are split away with it, so the number of empty lines between
    // blocks doesn't matter.
    await expect.poll(async () => (await box.innerText()).split(/\s*\n\s*/)).toEqual(lines);
  },
);

journey(
  "what is typed before the editor has come is sent or kept, with its caret",
  async ({ page, expect }) => {
    const { keyboard } = page;
    // Resolves with the request for the editor's script and leaves it hanging. Until it is
    // continued below, the typing goes to the field that is there before the editor.
    const held = new Promise<Route>((resolve) => page.route("**/message-field-*.js", resolve));
    await signIn(page);
    await emptyThread(page).waitFor();
    await send(page, "early [mock:text-only,100]");
    await waitForSavedReply(page, 2);
    await keyboard.type("one");
    await keyboard.press("Shift+Enter");
    await keyboard.type("tw!");
    await keyboard.press("ArrowLeft");

    await (await held).continue();
    await editorOf(messageBox(page)).waitFor();
    // The caret stood before the "!" when the editor came, so this gives "two!". A caret that had
    // moved to the end would give "tw!o".
    await keyboard.type("o");
    expect(await textIn(messageBox(page))).toBe("one\ntwo!");

    await page.evaluate(() => window.__TOVANE_RUNTIME__?.locale.setLocale("de"));
    await page.locator('html[lang="de"]').waitFor();
    // The field is looked up by its role alone, as its name may change with the language.
    const translated = page.getByRole("main").getByRole("textbox");
    await expect.poll(() => textIn(translated)).toBe("one\ntwo!");
  },
);

journey("a file goes to the composer in which it was asked for", async ({ gallery, expect }) => {
  const attached = (name: string) =>
    gallery
      .getByRole("form", { name })
      .getByText(/\.txt$/)
      .allTextContents();
  // With a listener from the start, no chooser opens before the browser hands them over.
  gallery.on("filechooser", () => {});
  const pick = async (name: string, choose: () => Promise<void>) => {
    await menu(gallery).getByText("Attach files").waitFor();
    // The wait for the chooser begins together with the act that opens it; begun afterwards, it
    // could miss the event.
    const [picker] = await Promise.all([gallery.waitForEvent("filechooser"), choose()]);
    await picker.setFiles({ name, mimeType: "text/plain", buffer: Buffer.from(name) });
  };

  await field(gallery, "Upper composer").pressSequentially("see @att");
  await pick("upper.txt", () => gallery.keyboard.press("Enter"));
  await field(gallery, "Lower composer").pressSequentially("see");
  // What the main window announces for Control+Shift+2.
  await gallery.evaluate(() => window.dispatchEvent(new Event("open-composer-add")));
  await pick("lower.txt", () => menu(gallery).getByText("Attach files").click());
  await gallery.getByRole("form", { name: "Upper composer" }).getByLabel("Add").click();
  await pick("upper.txt", () => gallery.keyboard.press("Tab"));
  // Add is clicked twice in a row, with the menu showing after either click, and a single Escape
  // then closes it.
  for (const _time of [1, 2]) {
    await gallery.getByRole("form", { name: "Upper composer" }).getByLabel("Add").click();
    await menu(gallery).waitFor();
  }
  await gallery.keyboard.press("Escape");
  await menu(gallery).waitFor({ state: "detached" });

  await expect.poll(() => attached("Upper composer")).toEqual(["upper.txt", "upper.txt"]);
  expect(await attached("Lower composer")).toEqual(["lower.txt"]);
  expect(await textIn(field(gallery, "Upper composer"))).toBe("see ");
});

journey(
  "lists above a field follow its keys, and leave it the caret",
  async ({ gallery, expect }) => {
    const { keyboard } = gallery;
    const list = field(gallery, "Mention list");
    await list.pressSequentially("@");
    await menu(gallery).waitFor();
    // ArrowUp in the freshly opened menu leads to Candidate 40, as the text read below shows.
    await keyboard.press("ArrowUp");
    await keyboard.press("Enter");
    // Rows of an earlier query are not chosen, and nothing is sent while an answer is missing.
    await keyboard.type("@");
    await menu(gallery).waitFor();
    await Promise.all([keyboard.insertText("slow"), keyboard.press("Enter")]);
    expect(await textIn(list)).toBe("Candidate 40 @slow");
    await keyboard.press("Escape");

    const suggestions = gallery.getByRole("listbox", { name: "Suggestions" });
    const selected = suggestions.getByRole("option", { selected: true });
    await field(gallery, "Suggesting composer").pressSequentially("a");
    // The first arrow has a line to go to.
    for (const key of ["Shift+Enter", "b", "ArrowUp", "ArrowUp", "Tab", "Tab"])
      await keyboard.press(key);
    expect(await selected.textContent()).toBe("Timetables – example.com/trains");
    await suggestions.getByText("42").click();
    // The first ArrowUp went from "b" to the line of "a", and the second into the list. The "!"
    // landing behind "a" shows that the list used the keys without moving the caret.
    await keyboard.type("!\n");
    expect(await logOf(gallery)).toEqual(["suggestion: answer", "submit: a!\nb"]);

    await button(gallery, "New-tab page").click();
    await field(gallery, "Upper composer").pressSequentially("loc");
    // This is the rest of a completion of "loc". Enter has to submit what was typed and not the
    // completed address.
    await gallery.getByText("alhost:3000").waitFor();
    await keyboard.press("Enter");
    expect((await logOf(gallery)).at(-1)).toBe("submit: loc");
  },
);

journey(
  "on a phone Enter begins a line, and a chat leaves the keyboard down",
  async ({ page, expect }) => {
    const device = await page.context().newCDPSession(page);
    // Touch is switched on before the sign-in, so the app meets a touch device from its start.
    await device.send("Emulation.setTouchEmulationEnabled", { enabled: true });
    await signIn(page);
    await openMainThread(page);
    await newConversation(page);
    const box = messageBox(page);
    await box.waitFor();
    // A focused field would bring up the phone's keyboard, so neither a textarea nor an editable
    // element may have the focus.
    expect(await page.locator("textarea:focus, [contenteditable]:focus").count()).toBe(0);
    await box.click();
    // Each "\n" is typed as an Enter. If that sent the text, "Milk" would be a message by itself.
    await page.keyboard.type("Milk\nBread\nTea");
    await button(page, "Send").click();
    await expect.poll(() => sentTexts(page)).toEqual(["Milk\nBread\nTea"]);
  },
);
