/*
 * Leads an app through saving, publishing and sharing in two windows: a good release, one that
 * doesn't compile, and a good one again. `makeApp` supplies the source and the means to change it,
 * and the steps are told apart by the status shown in both windows. The failing release has to
 * follow a good one, or there would be nothing left to share.
 */
import type { Page } from "playwright-core";
import { appLink, makeApp } from "../../helpers/page/sample-app.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { button, openMainThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const status = (page: Page, name: string | RegExp) => page.getByRole("status", { name });

/**
 * The first button opens the dialog. The second has the same name, so it is looked up inside the
 * dialog.
 */
async function publish(page: Page) {
  await button(page, "Publish").click();
  await page.getByRole("dialog").getByRole("button", { name: "Publish" }).click();
}

journey(
  "an app goes from an edit to its users in front of all windows, and outlasts a release that fails",
  { timeout: 240_000 },
  async ({ page, otherPage, expect }) => {
    const account = await openMainThread(page, otherPage);
    const { source, write } = await makeApp(page, account);
    const windows = [page, otherPage];
    for (const window of windows) {
      await appLink(window).click();
      await button(window, "Publish").waitFor();
    }

    // The quotes are part of the search, so it is the string in the source that changes and not
    // some other mention of the word.
    await write(source.replace('"Board"', '"Ideas"'));
    for (const window of windows) await status(window, "Unsaved changes").waitFor();
    // By keys alone the next step, and what can be shared, is at hand too.
    await button(page, "Save").press("Enter");
    await page.locator(":focus").getByText("Publish").waitFor();
    await publish(otherPage);
    for (const window of windows) await status(window, "Publishing…").waitFor();
    await button(page, "View log").click();
    await page.locator("[data-app-logs] [data-stream]").first().waitFor();
    await tabNamed(page, "collects good ideas").click();
    for (const window of windows) await button(window, "Share").waitFor();
    await button(page, "Share").press("Enter");
    await page.locator(":focus[role=switch]").waitFor();
    await page.keyboard.press("Escape");

    // What the compiler says first names the place.
    await write(`${source}}`);
    // However narrow the tab is, the next step stays in reach.
    await otherPage.setViewportSize({ width: 800, height: 600 });
    // `boundingBox` gives null for a button that isn't visible. Then the value checked below is
    // null too, and the comparison fails as it should.
    const saveBox = await button(otherPage, "Save").boundingBox();
    expect(saveBox && saveBox.x + saveBox.width).toBeLessThan(800);
    await button(otherPage, "Save").click();
    await publish(otherPage);
    // The source now ends in one closing brace too many. Both windows must name file and line, in
    // the form main.ts:12.
    for (const window of windows) await status(window, /main\.ts:\d+/).waitFor();
    expect(await button(otherPage, "Share").isVisible()).toBe(true);

    await write(source);
    await button(otherPage, "Save").click();
    await publish(otherPage);
    // Waits for the publishing to begin before waiting for its end; otherwise the second wait
    // could pass before anything had started. No "Retry" button means that the release succeeded.
    const isReleased = async (window: Page) => {
      await status(window, "Publishing…").waitFor();
      await status(window, "Publishing…").waitFor({ state: "detached" });
      return (await button(window, "Retry").count()) === 0;
    };
    // The windows are watched side by side. One after the other, the second could miss
    // "Publishing…" and wait for it in vain.
    expect(await Promise.all(windows.map(isReleased))).toEqual([true, true]);
  },
);
