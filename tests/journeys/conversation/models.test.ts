import type { Page } from "playwright-core";
import { inject } from "vitest";
import { countRenders } from "../../bench/meters/render-count.ts";
import { offerModels } from "../../helpers/page/offered-models.ts";
import { button, messageBox, openMainThread, textIn } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const option = (page: Page, name: string | RegExp) =>
  page.getByRole("menuitemradio", { name, exact: true });
const sideCard = (page: Page) => page.locator("[data-model-info-card]");

journey(
  "who has picked a model goes on writing, also when the editor came meanwhile",
  async ({ page, expect }) => {
    let sendEditor = () => {};
    const isAsked = new Promise<void>((resolve) => {
      sendEditor = resolve;
    });
    await page.route("**/message-field-*.js", async (route) => {
      await isAsked;
      await route.continue();
    });
    await offerModels(page);
    await openMainThread(page);
    await messageBox(page).fill("hello");
    await page.locator("[data-model-switcher]").click();
    await option(page, /Sonnet/).waitFor();
    sendEditor();
    await page.locator("[data-chat-pane] [contenteditable]").waitFor();
    await option(page, /Sonnet/).click();
    await page.getByRole("menu").waitFor({ state: "detached" });
    await page.keyboard.type(" there");
    expect(await textIn(messageBox(page))).toBe("hello there");
  },
);

journey(
  "the next message has the model and the effort that were picked",
  async ({ page, expect }) => {
    await offerModels(page);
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
      .poll(() => page.getByRole("menuitemradio", { checked: true }).allInnerTexts())
      .toEqual([expect.stringContaining("Opus"), expect.stringMatching(/^Low/)]);

    await page.keyboard.type("sonnet");
    await option(page, /Sonnet/).hover();
    await sideCard(page)
      .getByText("A good all-rounder for everyday work.", { exact: true })
      .waitFor();
    await option(page, /Sonnet/).click();
    await page.getByRole("menu").waitFor({ state: "detached" });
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

journey("a long list of models at the window's edge", async ({ page, expect }) => {
  await page.addInitScript(countRenders);
  await page.goto(inject("galleryUrl"));
  await button(page, "Many models").evaluate((trigger) => {
    trigger.style.cssText = "position: fixed; right: 0; bottom: 0; z-index: 100";
  });
  await button(page, "Many models").click();
  await option(page, "Model 1").hover();
  const row = await option(page, "Model 1").boundingBox();
  const card = await sideCard(page).boundingBox();
  expect(Number(card?.x) + Number(card?.width)).toBeLessThan(Number(row?.x));

  await page.evaluate(() => window.drawnViews.clear());
  await option(page, "Model 2").hover();
  await sideCard(page).getByText("Number 2 of").waitFor();
  const drawn = await page.evaluate(() => [...window.drawnViews]);
  expect(drawn.filter((name) => /^Model/.test(name)).sort()).toEqual([
    "ModelInfoCard",
    "ModelSideCard",
  ]);

  // The keys reach rows that are not drawn, and go round.
  for (const key of ["ArrowUp", "ArrowDown", "ArrowUp", "ArrowUp"]) await page.keyboard.press(key);
  expect(await page.getByRole("menuitemradio").count()).toBeLessThanOrEqual(9 + 16);
  await page.keyboard.press("Enter");
  await page.getByText("model: model-299 high").waitFor();
});

journey("an effort is chosen with the keys alone", async ({ page, expect }) => {
  const press = async (...keys: string[]) => {
    for (const key of keys) await page.keyboard.press(key);
  };
  await offerModels(page);
  await openMainThread(page);
  await messageBox(page).fill("hello");
  await press("Control+Shift+E");
  await page.getByPlaceholder("Select model to use...").pressSequentially("opus");
  await press("ArrowDown", "ArrowRight", "ArrowLeft", "ArrowRight", "ArrowDown", "Enter");
  await page.locator("[data-model-switcher]", { hasText: /Opus.*Medium/ }).waitFor();
  await press("ArrowRight", "ArrowUp", "Enter");
  await page.locator("[data-model-switcher]", { hasText: /Opus.*Low/ }).waitFor();
  await press("Enter");
  await page.getByRole("menu").waitFor({ state: "detached" });

  const posted = page.waitForRequest("**/chat/stream");
  await press("Enter");
  expect((await posted).postDataJSON()).toMatchObject({ content: "hello", effort: "low" });
});
