/*
 * Edits a Markdown document in a browser page, and checks what the page shows and what lands in
 * the file on the disk. The journeys start with openGuide, which has the samples made, opens
 * guide.md and hands back a way to read it. The steps of a journey build on each other: the caret,
 * the selection and the saved state that one step leaves are where the next one begins. Many
 * expected files are the earlier text with a part replaced, so a stray change elsewhere fails too.
 * Waits for the mark of unsaved changes keep the keyboard from overtaking the page.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import type { TestAccount } from "../../helpers/page/sign-in.ts";
import { button, send, transcript, waitForSavedReply } from "../../helpers/page/thread-pane.ts";
import { threadJourney } from "../journey.ts";

const paper = (page: Page) => page.getByRole("textbox", { name: "guide.md" });
/**
 * Its coming shows that an edit has arrived, and its going that the text is again the same as the
 * saved one, be it by saving or by taking the edit back.
 */
const unsaved = (page: Page) => page.getByLabel("Unsaved changes");
const save = (page: Page) => page.keyboard.press("ControlOrMeta+s");

/** Has the agent make the samples, and opens the guide, which has one of everything. */
async function openGuide(page: Page, { spaceId, url }: TestAccount) {
  await send(page, "[mock:files]");
  await waitForSavedReply(page, 2);
  await transcript(page).getByText("guide.md", { exact: true }).click();
  const { body: drive } = await ask(url, "GET /dev/drive");
  // The name alone is not enough, as the answer can list storages of other spaces as well.
  const samples = drive.find((one: { spaceId: string; name: string }) => {
    return one.spaceId === spaceId && one.name === "Samples";
  });
  const path = join(samples.folder, "guide.md");
  await paper(page).waitFor();
  // The file is read anew at each call, so that the reader can be handed to expect.poll as it is.
  return { path, read: () => readFileSync(path, "utf8") };
}

threadJourney(
  "only what is edited in a document changes in its file",
  async ({ page, account, expect }) => {
    const { read, path } = await openGuide(page, account);
    const before = read();
    // An image has a natural width of 0 until it is loaded, and keeps it when loading fails. Being
    // in the document would prove nothing.
    await expect
      .poll(() =>
        paper(page)
          .getByRole("img", { name: "Hills in the evening" })
          .evaluate((img: HTMLImageElement) => img.naturalWidth),
      )
      .toBeGreaterThan(0);

    await paper(page).getByText("write down").click();
    await page.keyboard.type("x");
    await unsaved(page).waitFor();
    // Undo has to lead back to the saved state, not just to the same words: the mark must go
    // without a save.
    await page.keyboard.press("ControlOrMeta+z");
    await unsaved(page).waitFor({ state: "detached" });

    // What is moved is written as it was.
    await page.keyboard.press("ControlOrMeta+a");
    await paper(page).evaluate((text) => {
      // Both events share one DataTransfer, so the paste finds what the cut has put there, and the
      // system's clipboard is not needed. They bubble and can be cancelled as real ones do, for
      // handlers that sit further up or prevent the default.
      const clipboardData = new DataTransfer();
      for (const type of ["cut", "paste"]) {
        const event = new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true });
        text.dispatchEvent(event);
      }
    });
    // After the cut and the paste the mark may be gone already or not yet there. One more letter
    // makes it come for certain, and its going after Backspace then tells that the whole moved
    // text is written as before.
    await page.keyboard.type("x");
    await unsaved(page).waitFor();
    await page.keyboard.press("Backspace");
    await unsaved(page).waitFor({ state: "detached" });

    // So close to the upper left corner, the double click selects the first word, "Start", which
    // "Begin" replaces further down.
    await paper(page)
      .getByText("garden, and")
      .dblclick({ position: { x: 5, y: 5 } });
    // From the toolbar, Escape leads back to the selected word.
    await page.keyboard.press("Shift+Tab");
    // Without this wait, Escape could be pressed while the focus is still in the document.
    await page.getByRole("toolbar", { name: "Text formatting" }).locator(":focus").waitFor();
    await page.keyboard.press("Escape");
    await page.keyboard.type("Begin");
    await save(page);
    // The whole file is compared, and replace with a string changes the first match alone.
    const reworded = before.replace("Start with", "Begin with");
    await expect.poll(read).toBe(reworded);

    await paper(page).getByRole("checkbox", { name: "Draw the pond" }).check();
    await save(page);
    // The box had a mark of its own, "[~]", and checking it has to change that one character.
    const ticked = reworded.replace("[~]", "[x]");
    await expect.poll(read).toBe(ticked);

    // The keyboard alone makes a task list.
    await paper(page).getByText("What to bring").click();
    await page.keyboard.press("End");
    await page.keyboard.press("Enter");
    // A pointer would reach the button, too.
    await button(page, "Add block").click({ trial: true });
    // From the new empty line the focus goes back to the "Add block" button, and Enter opens its
    // menu.
    await page.keyboard.press("Shift+Tab");
    await page.keyboard.press("Enter");
    await page.getByRole("menuitem", { name: "Task list" }).press("Enter");
    await page.keyboard.type("Buy chalk");
    await save(page);
    // The file ends its lines with \r\n, and the new ones have to do the same. The task gets an
    // empty line above it, and the empty line that followed the heading now follows the task.
    const heading = "## What to bring\r\n";
    const listed = ticked.replace(heading, `${heading}\r\n- [ ] Buy chalk\r\n`);
    await expect.poll(read).toBe(listed);

    // The write below is meant for a document without open edits. With some left, it would be a
    // conflict instead.
    await unsaved(page).waitFor({ state: "detached" });
    // What is written by others comes, and leaves the caret at its place.
    writeFileSync(path, listed.replace("# Guide", "# The Guide"));
    await paper(page).getByText("The Guide").waitFor();
    // The heading above has grown by four characters, yet the letter has to land behind "chalk"
    // and make it "chalks".
    await page.keyboard.type("s");
    await unsaved(page).waitFor();
    await save(page);
    await expect
      .poll(read)
      .toBe(listed.replace("# Guide", "# The Guide").replace("chalk", "chalks"));

    // They can take it back, and the text is again as it was last written here.
    const written = read();
    writeFileSync(path, written.replace("The Guide", "Their Guide"));
    await paper(page).getByText("Their Guide").waitFor();
    // These are the very bytes that the page saved before. If it passed over them as its own, "The
    // Guide" would not come back.
    writeFileSync(path, written);
    await paper(page).getByText("The Guide").waitFor();
  },
);

threadJourney(
  "an edit goes along from the text to the document and back",
  async ({ page, account, expect }) => {
    const { read } = await openGuide(page, account);
    const before = read();
    await button(page, "Source").click();
    await page.locator(".cm-content").getByText("# Guide").click();
    await page.keyboard.press("End");
    // This makes the heading "# Guide book" and puts "Gone" on a line of its own, where the caret
    // stays for the shortcut that deletes it.
    await page.keyboard.type(" book\nGone");
    // It deletes the line, and elsewhere opens the vault.
    await page.keyboard.press("ControlOrMeta+Shift+K");
    await button(page, "Editor").click();
    await paper(page).getByRole("heading", { name: "Guide book" }).click();
    await page.keyboard.press("End");
    await page.keyboard.press("Enter");
    // Typed like this in the document, the characters become a task, and are written as one below
    // an empty line.
    await page.keyboard.type("- [ ] Pack");
    await button(page, "Source").click();
    await page.locator(".cm-content").getByText("# Guide book").waitFor();
    await page.keyboard.press("Control+f");
    // The text is found although its case differs, and once, as the heading is the one place that
    // has it.
    await page.getByRole("textbox", { name: "Find in page" }).fill("guide book");
    await page.getByRole("search").getByText("1 of 1").waitFor();
    await page.keyboard.press("Escape");
    await button(page, "Save").click();
    // "Gone" is missing here on purpose: its line must leave nothing behind, not even an empty
    // line.
    const edited = before.replace("# Guide", "# Guide book\r\n\r\n- [ ] Pack");
    await expect.poll(read).toBe(edited);
    await unsaved(page).waitFor({ state: "detached" });
  },
);

threadJourney(
  "the caret stays at its word from the document to the text and back",
  async ({ page, account }) => {
    await openGuide(page, account);
    await paper(page)
      .getByText("write down")
      .dblclick({ position: { x: 5, y: 5 } });
    // The arrow drops the selection and leaves the caret at its end, so that "1" follows "Start"
    // and does not replace it.
    await page.keyboard.press("ArrowRight");
    await page.keyboard.type("1");
    await button(page, "Source").click();
    await page.locator(".cm-content").waitFor();
    // Nothing is clicked before typing, here and after the way back. The digits join up to "123"
    // only if both the focus and the caret come along.
    await page.keyboard.type("2");
    await page.locator(".cm-line", { hasText: "Start12" }).waitFor();
    await button(page, "Editor").click();
    await paper(page).waitFor();
    await page.keyboard.type("3");
    await paper(page).getByText("123").waitFor();
  },
);

threadJourney(
  "the writing goes on where both versions of a paragraph show",
  async ({ page, account, expect }) => {
    const { read, path } = await openGuide(page, account);
    const before = read();
    await transcript(page).getByRole("link", { name: "guide.ts" }).click();
    await page.locator(".cm-content").click();
    // The space leaves an unsaved edit in the tab of another file.
    await page.keyboard.type(" ");
    await transcript(page).getByRole("link", { name: "guide.md" }).click();
    await paper(page).getByText("write down").click();
    await page.keyboard.press("End");
    await page.keyboard.type(" Mine");
    // The dot matches neither \r nor \n, so the paragraph is replaced and its line ending stays.
    // The page has an unsaved " Mine" in the same paragraph, which is why saving leads to a
    // question.
    writeFileSync(path, before.replace(/.*write down.*/, "Theirs."));
    await save(page);
    await button(page, "Show both versions").waitFor();
    // The document stays in view below the question, whatever other tabs hold.
    await page.locator("p", { hasText: "Mine" }).waitFor();
    // The button is matched only while it has the focus, which shows that the question takes the
    // focus by itself.
    await button(page, "Show both versions").and(page.locator(":focus")).press("Enter");
    await paper(page).getByText("Theirs").waitFor();
    // Without a click, the sign has to follow " Mine" directly: the caret is back where the
    // writing stopped.
    await page.keyboard.type("!");
    await save(page);
    await expect.poll(read).toContain(" Mine!");
    expect(read()).toContain("\r\n\r\nTheirs.");
  },
);

/**
 * Dispatches a paste event with both formats, so that the field chooses between them as it would
 * for a real one. evaluate passes on a single argument, hence the array.
 */
async function paste(page: Page, markup: string, text: string) {
  await paper(page).evaluate(
    (field, [html = "", plain = ""]) => {
      const clipboardData = new DataTransfer();
      clipboardData.setData("text/html", html);
      clipboardData.setData("text/plain", plain);
      const event = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      field.dispatchEvent(event);
    },
    [markup, text],
  );
}

/** Tables place the parts of a mail, and one of them is seen as such. */
const mail = `<table><tr><td></td><td><table><tr><td><h1>Your order</h1><p>On its <b>way</b>.</p></td></tr>
  <tr><td><table><tr><th>Article</th><th colspan="2">Price</th></tr>
  <tr><td><a href="https://shop.example/1"><div>Chair</div><div>blue</div></a>new</td><td align="right">1.234,56</td><td>€</td></tr>
  </table></td></tr><tr><td>Shipping 5,00 €</td></tr></table></td></tr></table>`;

threadJourney(
  "what is pasted from a mail is shown and written alike",
  async ({ page, account, expect }) => {
    const { read } = await openGuide(page, account);
    await paper(page).click();
    await page.keyboard.press("ControlOrMeta+a");
    await page.keyboard.press("Backspace");
    await paste(page, mail, "Your order\n…");
    // Taken before saving, so that after the reload it can be compared with what is read back from
    // the file.
    const shown = await paper(page).innerText();
    await save(page);
    // The tables that merely place things dissolve into paragraphs, and the one with header cells
    // remains. "Price" spans two columns, so an empty header follows it; the right alignment
    // becomes "--:", and the blocks in the first cell are parted by <br>, as a row must stay on
    // one line.
    const lines = [
      "# Your order",
      "On its **way**.",
      "| Article | Price |  |\r\n| --- | --: | --- |\r\n| [Chair<br>blue](https://shop.example/1)<br>new | 1.234,56 | € |",
      "Shipping 5,00 €",
    ];
    await expect.poll(read).toBe(`${lines.join("\r\n\r\n")}\r\n`);
    await page.reload();
    await expect.poll(() => paper(page).innerText()).toBe(shown);
  },
);

const codeLine = (words: string) => `<div><span style="color: #00f">${words}</span></div>`;

threadJourney(
  "a table stays whole while people paste into it, and delete below it",
  async ({ page, account, expect }) => {
    const { read, path } = await openGuide(page, account);
    const text = "| One | Two | Three |\n| --- | --- | --- |\n| Ann | Bob | Eve |\n\nbelow\n";
    // This text ends its lines with \n, unlike the guide before it, and the expected files below
    // keep to that.
    writeFileSync(path, text);
    const cell = (words: string) => paper(page).getByRole("cell", { name: words });
    const colour = () =>
      cell("Bob").evaluate((element) => getComputedStyle(element).backgroundColor);
    await cell("Ann").waitFor();
    const plain = await colour();

    await cell("Ann").hover();
    await page.mouse.down();
    await cell("Eve").hover();
    // "Bob" lies between the two cells, so its colour tells that the selection spans them while
    // the button is still down.
    expect(await colour()).not.toBe(plain);
    await page.mouse.up();

    await paper(page).getByText("below").click();
    await page.keyboard.press("Home");
    // Many more presses than there is space above "below": those left over must not eat into the
    // table.
    for (let count = 0; count < 10; count++) await page.keyboard.press("Backspace");
    await page.keyboard.type("Far ");
    await save(page);
    await expect.poll(read).toBe(text.replace("below", "Far below"));

    await cell("Ann").click();
    await page.keyboard.press("End");
    // Each paste goes on where the last one ended. The first block joins the text at the caret and
    // the others follow after <br>: "Ann" and ", she" share a line, "too" and "!" the next, and
    // "one" runs into the first line of code.
    await paste(page, "<p>, <b>she</b></p><p>too</p>", ", she\n\ntoo");
    await paste(page, "<ul><li>!</li><li>one</li></ul>", "!\none");
    const code = ["if (a_b) {", "  c();", "}"];
    const markup = `<div style="white-space: pre">${code.map(codeLine).join("")}</div>`;
    await paste(page, markup, code.join("\n"));
    const shown = await paper(page).innerText();
    await save(page);
    const lines = "Ann, **she**<br>too!<br>one`if (a_b) {`<br>`  c();`<br>`}`";
    await expect.poll(read).toBe(text.replace("below", "Far below").replace("Ann", lines));
    await page.reload();
    await expect.poll(() => paper(page).innerText()).toBe(shown);
  },
);
