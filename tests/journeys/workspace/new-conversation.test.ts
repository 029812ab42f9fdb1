/*
 * Checks the page of a new conversation: where its message box stands, how it grows, and what text
 * and files it holds on to. The first journey works on one draft through undo, closing and a
 * reload, and its final message has to carry the files attached long before. The second starts
 * signed out, keeps a message and a file on the device, and expects them to be sent a single time
 * after the sign-in.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { countRenders, rendersOf } from "../../bench/meters/render-count.ts";
import { attachFiles, chips, dropFiles, readyChips } from "../../helpers/page/pictures.ts";
import { askForCode, enterCode } from "../../helpers/page/sign-in.ts";
import {
  emptyThread,
  messageBox,
  openMainThread,
  shownTexts,
  textIn,
  transcript,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const heading = (page: Page) => page.getByRole("heading", { name: "What can I do for you today?" });
/**
 * The name serves as the content too, so no file is empty.
 */
const textFile = (name: string) => ({ name, mimeType: "text/plain", buffer: Buffer.from(name) });
/**
 * The void drops the promise inside the page, so this returns before the conversation is open.
 * Callers wait for the heading themselves.
 */
const openNew = (page: Page) =>
  page.evaluate(() => void window.__TOVANE_RUNTIME__?.panes.chat.openNew());

/**
 * Without a box both edges become NaN, which fails the check against the middle instead of passing
 * as zero.
 */
async function composerEdges(page: Page) {
  const box = await page.locator("[data-composer-area]").boundingBox();
  return { top: Number(box?.y), bottom: Number(box?.y) + Number(box?.height) };
}

journey(
  "a new conversation stands in the middle, grows downwards and keeps what was not sent",
  async ({ page, expect, onTestFinished }) => {
    const folder = mkdtempSync(join(tmpdir(), "dropped-"));
    onTestFinished(() => rmSync(folder, { recursive: true }));
    const dropped = [..."1234567"].map((name) => join(folder, `${name}.txt`));
    for (const file of dropped) writeFileSync(file, file);
    // Init scripts run before the page's own, so the counter has to be added before the first page
    // is opened.
    await page.addInitScript(countRenders);
    await openMainThread(page);

    await page.keyboard.press("Control+i");
    await page.locator("[data-new-tab-page]").waitFor();
    const offered = "Improve yourself so that you:\n- ";
    expect(await textIn(messageBox(page))).toBe(offered);
    await page.keyboard.type("sing");
    await page.keyboard.press("Escape");
    await heading(page).waitFor();
    // Escape emptied the box, and one undo brings back the offered text together with what was
    // typed after it.
    await page.keyboard.press("Control+z");
    expect(await textIn(messageBox(page))).toBe(`${offered}sing`);
    await page.keyboard.press("Escape");
    await heading(page).waitFor();
    // Measured while the box is empty, and used twice: for the middle here and for the growth
    // further down.
    const empty = await composerEdges(page);
    const area = await page.locator("[data-new-tab-page]").boundingBox();
    const middle = Number(area?.y) + Number(area?.height) / 2;
    expect(Math.abs((empty.top + empty.bottom) / 2 - middle)).toBeLessThanOrEqual(1);

    // The poll below types one more "e" at each try, so this first line may end in several.
    await page.keyboard.type("on");
    await heading(page).waitFor({ state: "detached" });
    // The five views of the text field. Sync may draw others meanwhile, but not at every key.
    await expect.poll(() => rendersOf(page, () => page.keyboard.type("e"))).toBe(5);
    for (const line of ["two", "three"]) {
      await page.keyboard.press("Shift+Enter");
      await page.keyboard.type(line);
    }
    // Two more lines add 48 pixels, 24 each, and all of it at the bottom. The top edge must not
    // move.
    expect(await composerEdges(page)).toEqual({ top: empty.top, bottom: empty.bottom + 48 });

    await attachFiles(page, [textFile("a.txt"), textFile("b.txt")]);
    await expect.poll(() => readyChips(page).count()).toBe(2);
    // Two files are attached and seven dropped, but five is the limit. So 1.txt, 2.txt and 3.txt
    // still fit, and 3.txt is the last chip.
    await dropFiles(page, dropped);
    await expect.poll(() => readyChips(page).count()).toBe(5);
    expect(await chips(page).last().innerText()).toContain("3.txt");
    await page.getByText("Maximum 5 files allowed per message").waitFor();
    // The first Escape clears the text and the second leaves the page. The five files stay and go
    // out with the message sent at the end.
    await messageBox(page).press("Escape");
    await page.keyboard.press("Escape");
    await emptyThread(page).waitFor();

    await openNew(page);
    await heading(page).waitFor();
    await messageBox(page).fill("look at ");
    // The timer lets the evaluate call return first. A direct reload could tear down the page
    // under it and make it reject.
    await page.evaluate(() => void setTimeout(() => location.reload()));
    // This field takes the keys pressed before the real message box is there. They have to end up
    // behind the stored text.
    await page.locator("textarea#first-words:focus").waitFor({ state: "attached" });
    await page.keyboard.type("these");
    await page.locator("[data-new-tab-page]").waitFor();
    await expect.poll(() => textIn(messageBox(page))).toBe("look at these");
    await messageBox(page).press("Enter");
    await transcript(page)
      .getByText(/I got your message with a\.txt.*3\.txt/)
      .waitFor();
    await transcript(page).getByText("look at these", { exact: true }).waitFor();

    // The browser lists resources per document, so this covers what was loaded since the last
    // reload.
    const fetched = await page.evaluate(() =>
      performance.getEntriesByType("resource").map(({ name }) => name),
    );
    expect(fetched.filter((url) => /starter|example-gallery|hero-examples/.test(url))).toEqual([]);
  },
);

journey(
  "a visitor's message outlasts a restart, and goes once after the sign-in",
  async ({ page, expect }) => {
    // As in the desktop program.
    await page.addInitScript(() => {
      let runtime: object;
      // The accessor catches the moment the app stores its runtime and adds the flag before anyone
      // can read it from the window. The object stays the same one, only with a property more.
      Object.defineProperty(window, "__TOVANE_RUNTIME__", {
        get: () => runtime,
        set: (made) => {
          runtime = Object.assign(made, { hasSignedOutShell: true });
        },
      });
    });
    await page.goto("/");
    const email = `${crypto.randomUUID().slice(0, 13)}@test.example`;
    await ask(new URL(page.url()).origin, "POST /dev/spaces", { email, name: "Home" });
    await messageBox(page).fill("read this");
    await attachFiles(page, [textFile("notes.txt")]);
    // The file has to be stored on the device before the reload, or there would be nothing to
    // bring back.
    await expect
      .poll(() => page.evaluate(() => window.__TOVANE_RUNTIME__?.files.listLocalFileIds()))
      .toHaveLength(1);

    await page.reload();
    await chips(page).waitFor();
    await messageBox(page).press("Enter");
    await enterCode(page, await askForCode(page, email));
    const answer = transcript(page).getByText("I got your message with notes.txt");
    await answer.waitFor();
    await page.reload();
    await answer.waitFor();
    // One question and one answer, even after another reload. A message sent twice would show up
    // as further texts.
    expect(await shownTexts(page)).toEqual(["read this", expect.any(String)]);
    await openNew(page);
    await heading(page).waitFor();
    expect(await chips(page).count()).toBe(0);
  },
);
