/*
 * Drives the model menu in a real page, once in a chat thread and once in a gallery with a long
 * list. The first journey picks an effort and then a model, and reads both back from the request
 * that the message posts. The second checks where the side card lands, whether it renders anew,
 * and how the keys move through the rows. Rows are found by their role and the card by its data
 * attribute.
 */
import type { Page } from "playwright-core";
import { countRenders, rendersOf } from "../bench/render-count.ts";
import { journey } from "./journey.ts";
import { button, messageBox, openMainThread, patiently } from "./thread-pane.ts";

/**
 * `exact` counts for a string only, where it keeps "Model 1" from matching "Model 10"; Playwright
 * ignores it for a pattern.
 */
const option = (page: Page, name: string | RegExp) =>
  page.getByRole("menuitemradio", { name, exact: true });
const sideCard = (page: Page) => page.locator("[data-model-info-card]");

journey(
  "the next message has the model and the effort that were picked",
  async ({ page, expect }) => {
    await openMainThread(page);
    await messageBox(page).fill("hello");
    await page.locator("[data-model-switcher]").click();
    const opus = option(page, /Opus/);
    const openOptions = () => opus.locator("..").getByLabel("Model options").hover();
    await openOptions();
    await option(page, /^Low/).click();
    await sideCard(page).getByText("200K context window").waitFor();
    await openOptions();
    await expect
      .poll(() => page.getByRole("menuitemradio", { checked: true }).allInnerTexts(), patiently)
      .toEqual([expect.stringContaining("Opus"), expect.stringMatching(/^Low/)]);

    await page.keyboard.type("sonnet");
    await option(page, /Sonnet/).hover();
    await sideCard(page)
      .getByText("A good all-rounder for everyday work.", { exact: true })
      .waitFor();
    await option(page, /Sonnet/).click();
    await page.getByRole("menu").waitFor({ state: "detached" });
    // The wait starts before Enter is pressed, as a request that goes out earlier would be missed.
    // The keys go to whatever has the focus, so "hello there" also proves that the closed menu
    // gave it back to the message box.
    const posted = page.waitForRequest("**/chat/stream");
    await page.keyboard.type(" there");
    await page.keyboard.press("Enter");
    expect((await posted).postDataJSON()).toMatchObject({
      content: "hello there",
      modelId: "anthropic/claude-sonnet-4.6",
      effort: "low",
    });
  },
);

journey("a long list of models at the window's edge", async ({ gallery, expect }) => {
  // An init script runs when a document loads, so the reload is what puts the counter in place.
  await gallery.addInitScript(countRenders, ["ModelSideCard"]);
  await gallery.reload();
  await button(gallery, "Many models").evaluate((trigger) => {
    trigger.style.cssText = "position: fixed; right: 0; bottom: 0; z-index: 100";
  });
  await button(gallery, "Many models").click();
  await option(gallery, "Model 1").hover();
  const row = await option(gallery, "Model 1").boundingBox();
  const card = await sideCard(gallery).boundingBox();
  // The card's right edge lies left of the row. A missing box gives NaN, which fails the
  // comparison too.
  expect(Number(card?.x) + Number(card?.width)).toBeLessThan(Number(row?.x));

  const renders = await rendersOf(gallery, async () => {
    await option(gallery, "Model 2").hover();
    await sideCard(gallery).getByText("Number 2 of").waitFor();
  });
  expect(renders).toBe(0);

  // The keys reach rows that are not drawn, and go round.
  for (const key of ["ArrowUp", "ArrowDown", "ArrowUp", "ArrowUp"])
    await gallery.keyboard.press(key);
  expect(await gallery.getByRole("menuitemradio").count()).toBeLessThanOrEqual(9 + 16);
  // From "Model 2" the keys lead to 1, 2, 1 and then round to the last row, whose id is model-299.
  await gallery.keyboard.press("Enter");
  await gallery.getByText("model: model-299 high").waitFor();
});
