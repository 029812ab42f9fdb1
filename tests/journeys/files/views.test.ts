/*
 * Opens files of many kinds in tabs and checks how they are shown, searched, edited and kept up to
 * date. Most journeys take write and follow from useFiles: the one changes a file on disk behind
 * the page's back, the other opens it by link. What shows is then read through shownFile, which
 * looks for the visible tab. Some journeys hold back a script or a file with a route, to type
 * while the page still waits for it.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { Page, Route } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { send, waitForSavedReply } from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

/**
 * A locator is looked up anew at each use, so one made here follows whichever tab shows at that
 * moment, even if it was made before the file was opened.
 */
const shownFile = (page: Page) => page.locator('[data-tab-content][aria-hidden="false"]').last();
/** While the keyboard is elsewhere. */
const selected = (page: Page) => shownFile(page).locator(".cm-restingSelection").allTextContents();

/** Signs in; answers what writes a file as any program may, and what follows a link to one. */
async function useFiles(page: Page) {
  const { url, spaceId } = await signIn(page);
  const { body } = await ask(url, "GET /dev/drive");
  const { containerId, folder } = body.find((one: { spaceId: string }) => one.spaceId === spaceId);
  return {
    write(name: string, text: string) {
      // A name may contain folders; those that are missing are made, and those that exist are no
      // error.
      mkdirSync(dirname(`${folder}/${name}`), { recursive: true });
      writeFileSync(`${folder}/${name}`, text);
    },
    // The function runs in the browser and can't see variables of the test, so the link is handed
    // over as an argument. If the runtime is not there, nothing happens here, and the next wait
    // fails instead.
    follow: (place: string) =>
      page.evaluate(
        (link) => window.__TOVANE_RUNTIME__?.panes.navigation.smartOpenUrl(link),
        `tovane://file/${containerId}/${place}`,
      ),
  };
}

/** Each key already waits while the page handles the one before, as on a busy machine. */
async function pressAtOnce(page: Page, ...keys: string[]) {
  const devtools = await page.context().newCDPSession(page);
  const press = (key: string) => {
    // A single character carries its text and so gets typed. A longer name such as "Escape" is
    // sent as a key without text.
    const text = key.length === 1 ? key : undefined;
    return devtools.send("Input.dispatchKeyEvent", { type: "keyDown", key, text });
  };
  // All keys are sent, in the order given, before any answer is awaited. Awaiting them one by one
  // would give the page time to settle in between.
  await Promise.all(keys.map(press));
  await devtools.detach();
}

const numbered = (count: number) =>
  Array.from({ length: count }, (_, index) => `Line ${index + 1}.`).join("\n");

journey(
  "a link selects its lines in the newest text, and the reader stays there",
  async ({ page, expect }) => {
    const { write, follow } = await useFiles(page);
    write("notes.txt", numbered(300));
    write("other.txt", "Other");
    await follow("notes.txt#L12-L14");
    await expect.poll(() => selected(page)).toEqual(["Line 12.", "Line 13.", "Line 14."]);
    // Another file is brought to the front and the page reloaded, so that notes.txt is out of
    // sight when it changes on disk.
    await follow("other.txt");
    await shownFile(page).getByText("Other", { exact: true }).waitFor();
    await page.reload();
    await shownFile(page).getByText("Other", { exact: true }).waitFor();

    // What is kept of the file is two lines behind.
    write("notes.txt", `New.\nNewer.\n${numbered(300)}`);
    await follow("notes.txt#L202");
    await expect.poll(() => selected(page)).toEqual(["Line 200."]);

    const place = () =>
      shownFile(page)
        .getByText("Line 200.")
        .evaluate((line) => line.getBoundingClientRect().y);
    const before = await place();
    write("notes.txt", `Newest.\nNew.\nNewer.\n${numbered(300)}`);
    await shownFile(page).getByText("203", { exact: true }).waitFor();
    // A scrolled place is a whole number of pixels.
    await expect.poll(async () => Math.abs((await place()) - before)).toBeLessThan(1);
  },
);

journey(
  "find walks through a text in a circle, in the tab that shows",
  async ({ page, expect }) => {
    const { write, follow } = await useFiles(page);
    write("one.txt", "plan\nPlan b\nno\nPLANS");
    await follow("one.txt");
    await shownFile(page).getByText("Plan b").click();
    // What is typed before the bar has come is part of the query, and not of the text.
    let bringBar = () => {};
    // The function given to a Promise runs at once, so bringBar is already the real resolve when
    // it is called below.
    const typed = new Promise<void>((resolve) => {
      bringBar = resolve;
    });
    await page.route("**/assets/find-bar*", (route) => typed.then(() => route.continue()));
    await page.keyboard.press("ControlOrMeta+f");
    await page.keyboard.type("pla");
    bringBar();
    const bar = page.getByRole("textbox", { name: "Find" });
    // Completes the query to "plan", if the "pla" typed early was kept.
    await bar.pressSequentially("n");
    await page.getByText("3 of 3").waitFor();
    expect(await selected(page)).toEqual(["PLAN"]);
    // From the last match Enter goes round to the first, and Shift+Enter goes back round to the
    // last.
    await bar.press("Enter");
    await page.getByText("1 of 3").waitFor();
    await bar.press("Shift+Enter");
    await page.getByText("3 of 3").waitFor();
    // The keyboard is back in the text, at what was found.
    await pressAtOnce(page, "Escape", ..."Trip");
    await shownFile(page).getByText("TripS").waitFor();

    // So is it in a file that nobody has pressed on.
    write("two.txt", "Next");
    await follow("two.txt");
    await shownFile(page).getByText("Next").waitFor();
    await page.keyboard.press("ControlOrMeta+f");
    await bar.press("Escape");
    await page.keyboard.type("The ");
    await shownFile(page).getByText("The Next").waitFor();
  },
);

journey(
  "a plain text wraps its lines in Hebrew, and else keeps its columns",
  async ({ page, expect }) => {
    const { write, follow } = await useFiles(page);
    // A hundred columns are far wider than the tab, so without wrapping the text has to scroll
    // sideways.
    write("table.txt", "Column\t".repeat(100));
    // The Hebrew comes after lines of digits and has Latin words in it, so neither may decide
    // against wrapping.
    write(
      "film.srt",
      `1\n00:00:01,000 --> 00:00:02,000\n${"העברנו ל-John Smith 500 ש״ח. ".repeat(30)}`,
    );
    for (const [name, isWrapped] of [
      ["table.txt", false],
      ["film.srt", true],
    ] as const) {
      await follow(name);
      await tabNamed(page, name).waitFor();
      const text = shownFile(page).locator(".cm-scroller");
      const fits = () => text.evaluate((box) => box.scrollWidth <= box.clientWidth);
      // An editor that has no lines yet would fit in any width, so the measuring waits for the
      // text.
      await text.locator(".cm-line").last().waitFor();
      expect(await fits()).toBe(isWrapped);
    }
  },
);

threadJourney("each file shows as what it is", async ({ page, expect }) => {
  await send(page, "[mock:files]");
  await waitForSavedReply(page);
  const open = async (name: string) => {
    await page.getByRole("log").getByRole("link", { name }).click();
    await tabNamed(page, name).waitFor();
    return shownFile(page);
  };
  const photo = (await open("photo.jpg")).getByRole("img", { name: "photo.jpg" });
  await photo.waitFor();
  const width = () => photo.evaluate((picture) => picture.getBoundingClientRect().width);
  const unzoomed = await width();
  await photo.dblclick();
  await expect.poll(width).toBeGreaterThan(unzoomed);

  for (const [name, player] of [
    ["clip.webm", "video"],
    ["tone.wav", "audio"],
  ] as const) {
    const medium = (await open(name)).locator(player);
    await medium.evaluate((element: HTMLMediaElement) => {
      element.currentTime = 9;
    });
    // Gives false while the seek is under way, so the poll ends when the medium has come to rest
    // at 9 seconds.
    const state = () =>
      medium.evaluate(({ currentTime, seeking }: HTMLMediaElement) => !seeking && currentTime);
    await expect.poll(state).toBe(9);
  }
  await (await open("broken.mp4")).getByText("This format can't be previewed here").waitFor();
  await (await open("program")).getByText("program", { exact: true }).last().waitFor();

  const latin = (await open("latin1.txt")).locator(".cm-line").first();
  await latin.click();
  await page.keyboard.type("x");
  // The x goes in where the click put the caret, so just the start of the line is compared. Bytes
  // of another encoding read as UTF-8 would show replacement characters for ü and ß.
  expect(await latin.textContent()).toMatch(/^Grüße/);

  const deck = await open("deck.html");
  // The page lies two frames deep, so the text has to be looked up through both.
  const slide = (text: string) =>
    deck.frameLocator("iframe").frameLocator("iframe").getByText(text);
  await slide("What it is").waitFor();
  await deck.getByRole("button", { name: "Source" }).click();
  await deck.getByRole("textbox").press("ControlOrMeta+a");
  await page.keyboard.type("Now");
  await page.keyboard.press("ControlOrMeta+s");
  // The button goes away once the text is saved; the preview after it must show the new text.
  await deck.getByRole("button", { name: "Save" }).waitFor({ state: "detached" });
  await deck.getByRole("button", { name: "Preview" }).click();
  // The click puts the keyboard inside the inner frame. F6 must still get from there to the work
  // area around it.
  await slide("Now").click();
  await page.keyboard.press("F6");
  await page.locator("[aria-label='Maximize work area']:focus").waitFor();
});

journey(
  "a page and a document show a picture that they name as it is now",
  async ({ page, expect }) => {
    const { write, follow } = await useFiles(page);
    const draw = (width: number) =>
      write("hills.svg", `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="9"/>`);
    write("page.html", '<img alt="Hills" src="hills.svg">');
    write("notes.md", "![Hills](hills.svg)");
    draw(10);
    const inPage = shownFile(page).frameLocator("iframe").frameLocator("iframe");
    // The order matters, as the picture is shared: page.html finds it 10 wide and has it drawn 20
    // wide, then notes.md starts from those 20 and ends at 30.
    for (const [name, place, width] of [
      ["page.html", inPage, 20],
      ["notes.md", shownFile(page), 30],
    ] as const) {
      await follow(name);
      const picture = place.getByRole("img", { name: "Hills" });
      const shownWidth = () => picture.evaluate((one: HTMLImageElement) => one.naturalWidth);
      await expect.poll(shownWidth).toBe(width - 10);
      draw(width);
      await expect.poll(shownWidth).toBe(width);
    }
  },
);

journey(
  "who writes in a file that has just opened goes on in it, however late its editor comes",
  async ({ page, expect }) => {
    const { write, follow } = await useFiles(page);
    // Answers the first matching request, which hangs until the test continues or fulfills it.
    // Later ones pass freely, which is what lets Retry succeed below. It must be set before the
    // request is made.
    const hold = (address: RegExp) =>
      new Promise<Route>((resolve) => page.route(address, resolve, { times: 1 }));
    const text = () => shownFile(page).locator("[contenteditable=true]").innerText();
    write("notes.txt", "");
    write("guide.md", "");
    const heldCode = hold(/file-viewer-/);
    await follow("notes.txt");
    // The text has loaded while the code is still held, so what is typed next comes before the
    // editor.
    await page.waitForFunction(() => {
      const tab = window.__TOVANE_RUNTIME__?.panes.work.tabs.activeTab;
      return tab?.type === "file" && tab.content.loadState === "loaded";
    });
    await shownFile(page).click();
    await page.keyboard.type("one");
    await (await heldCode).continue();
    await expect.poll(text).toBe("one");

    // Now the text itself is late. Keys pressed before and after the click must both be kept, in
    // their order.
    const heldText = hold(/guide\.md/);
    await follow("guide.md");
    const route = await heldText;
    await page.keyboard.type("two");
    await shownFile(page).click();
    await page.keyboard.type(" three");
    await route.fulfill({ status: 500 });
    const retry = shownFile(page).getByRole("button", { name: "Retry" });
    await retry.waitFor();
    // Typed while the error shows, this must go nowhere: the text after Retry is "two three".
    await page.keyboard.type("none");
    await retry.click();
    await expect.poll(text).toBe("two three");
    // Nothing is clicked after Retry, so the keyboard has to be in the editor by itself.
    await page.keyboard.type(" four");
    await expect.poll(text).toBe("two three four");
  },
);
