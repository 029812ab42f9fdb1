/*
 * Tries the new tab page in the component gallery. showPage opens one variant and hands back its
 * parts, among them a wait for a line in the gallery's log, where threads, addresses and downloads
 * asked for by the page turn up as text. The first journey goes through the examples and also
 * records requests, to see that pictures are not loaded early. The second uses only keys on the
 * suggestions.
 */
import type { Page } from "playwright-core";
import { button, textIn } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey.override({ gallerySections: ["New tab"] });

/**
 * The parts are locators, looked up anew at each use, so they stay good while the page changes.
 * The log is searched for in the gallery, not inside the page element.
 */
async function showPage(gallery: Page, variant: string) {
  await button(gallery, variant).click();
  const page = gallery.locator("[data-new-tab-page]");
  return {
    page,
    box: page.getByRole("textbox"),
    press: (name: string | RegExp) => page.getByRole("button", { name }).click(),
    logged: (line: string) => gallery.getByRole("log").getByText(line).waitFor(),
  };
}

journey(
  "an example fills the box, and comes only when it is shown",
  async ({ gallery, expect }) => {
    // Listening starts before the variant opens, so that requests made by the opening itself are
    // seen as well.
    const fetched: string[] = [];
    gallery.on("request", (request) => fetched.push(request.url()));
    const { page, box, press, logged } = await showPage(gallery, "Of a user");
    await press("Automation");
    await page.getByText("Inbox triage").waitFor();
    await press("Inbox triage");
    expect(await textIn(box)).toMatch(/^Every morning, /);
    expect(fetched.filter((url) => /example-gallery|hero-examples/.test(url))).toEqual([]);
    await box.press("Escape");

    for (const name of ["Image", "Video", "Slides"]) {
      await press("More");
      await gallery.getByRole("menu").getByText(name).click();
      // Index 3 is the fourth picture, so each kind has to show at least four. The wait is needed
      // because evaluateAll takes whatever is there at that moment, even nothing.
      await page.locator(`img[src*="/${name.toLowerCase()}-"]`).nth(3).waitFor();
      await page
        .locator("img[src*=hero-examples]")
        .evaluateAll((pictures: HTMLImageElement[]) =>
          Promise.all(pictures.map((picture) => picture.decode())),
        );
    }
    // The gallery has no computer to use, so the page offers the download instead.
    await press("More");
    await gallery.getByRole("menu").getByText("Use computer").click();
    await logged("offer download");

    const dialog = gallery.getByRole("dialog");
    // The patterns are tied to the start, as a chip's name may go on after these words.
    for (const [chip, title] of [
      [/^App/, "Build an app"],
      [/^AI agent/, "Create an AI agent"],
    ] as const) {
      await press(chip);
      await dialog.getByText(title).waitFor();
      await dialog.getByLabel("Close").click();
    }
    await press("Website");
    await dialog.locator("img").first().waitFor();
    // Decoding rejects for a broken picture, so this shows more than that the elements exist.
    await dialog
      .locator("img")
      .evaluateAll((pictures: HTMLImageElement[]) =>
        Promise.all(pictures.map((picture) => picture.decode())),
      );
    // Choosing an example closes the dialog, fills the box and puts the cursor in it. The log line
    // at the end shows the text that was filled in.
    await dialog.getByRole("button", { name: "Florist" }).click();
    await dialog.waitFor({ state: "detached" });
    await box.and(gallery.locator(":focus")).waitFor();

    await press("Incognito");
    await page.getByText("Incognito is on").waitFor();
    await box.press("Enter");
    await logged("incognito thread: Build a website for Posy Lane");
  },
);

journey("the keys go through the suggestions of a new tab", async ({ gallery, expect }) => {
  const { page, box, logged } = await showPage(gallery, "With proposals");
  const selected = () => page.getByRole("option", { selected: true }).innerText();
  await textIn(box);
  await box.pressSequentially("tra");
  await box.getByText("ins.test").waitFor();
  // The box offers "ins.test" behind the typed "tra", and the right arrow accepts it as
  // "trains.test".
  await box.press("ArrowRight");
  await box.press("Tab");
  await expect.poll(selected).toMatch(/^trains\.test/);
  await page.getByRole("status").getByText("trains.test, Search").waitFor();
  // Two rows below the search is the one that asks in a private thread.
  await box.press("ArrowDown");
  await box.press("ArrowDown");
  await box.press("Enter");
  await logged("private thread: trains.test");
  // Escape gives up the chosen row, so Enter now takes the text in the box as an address.
  await box.press("Escape");
  await box.press("Enter");
  await logged("open: https://trains.test/");
});
