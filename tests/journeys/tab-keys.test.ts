/*
 * Drives the tab strip of a signed-in page: closing tabs and bringing them back, the tab that
 * becomes active after a close, pins kept in local storage, and the size of stored pictures. Each
 * journey signs in and opens its own boxes, so none relies on the tabs of another. The page reacts
 * to a key some time after the press returns, which is why titles are polled before the next step
 * builds on them.
 */
import type { Page } from "playwright-core";
import { journey } from "./journey.ts";
import { signIn } from "./sign-in.ts";
import { chooseInTabMenu, openBoxes, tabNamed } from "./tab-strip.ts";
import { button, messageBox, send, shownThread, waitForSavedReply } from "./thread-pane.ts";

const titles = (page: Page) => page.getByRole("tab").allTextContents();
const activeTitle = (page: Page) => page.getByRole("tab", { selected: true }).textContent();

journey("brings back the 25 tabs closed last, each at its place", async ({ page, expect }) => {
  await signIn(page);
  await shownThread(page, "Tovane").waitFor();
  await openBoxes(page, 30);
  await messageBox(page).click();
  // The closes start inside the strip and not at its end, where the place of a returning tab would
  // prove little.
  await page.keyboard.press("Control+8");
  await expect.poll(() => page.title()).toBe("Box 8 - Home | Tovane");

  // The strip before each close, the latest first: `strips[0]` has one tab and `strips[24]` has
  // 25, which is the order in which reopening must pass through them.
  const strips: string[][] = [];
  for (let left = 30; left > 0; left--) {
    // Without waiting for the exact count, a strip could be noted before the last close has shown,
    // and the next key would come too early.
    await expect.poll(() => titles(page), { interval: 10 }).toHaveLength(left);
    strips.unshift(await titles(page));
    await page.keyboard.press("Control+w");
  }
  await expect.poll(() => titles(page)).toEqual([]);
  for (const strip of strips.slice(0, 25)) {
    await page.keyboard.press("Control+Shift+t");
    await expect.poll(() => titles(page), { interval: 10 }).toEqual(strip);
  }
  // A 26th press must bring nothing back, so the strip is compared with the one of 25 tabs below.
  await page.keyboard.press("Control+Shift+t");
  // Goes to the last tab and not to the ninth, and the next tab after the last one is the first
  // again.
  await page.keyboard.press("Control+9");
  await expect.poll(() => activeTitle(page)).toBe("Box 30");
  expect(await titles(page)).toEqual(strips[24]);
  await page.keyboard.press("Control+Shift+BracketRight");
  await expect.poll(() => activeTitle(page)).toBe("Box 1");
});

journey("returns to the tab that a link was opened from", async ({ page, expect }) => {
  await signIn(page);
  await shownThread(page, "Tovane").waitFor();
  await send(page, "[mock:links]");
  await waitForSavedReply(page);
  await openBoxes(page, 5);
  // Not the last box, so a return to whichever tab ends the strip would fail the check below.
  await tabNamed(page, "Box 3").click();
  await page.getByRole("link", { name: "Link 7", exact: true }).click();
  await expect.poll(() => activeTitle(page)).toBe("vault");
  await page.keyboard.press("Control+w");
  await expect.poll(() => activeTitle(page)).toBe("Box 3");

  await chooseInTabMenu(page, "Box 3", "Discuss with AI");
  await expect.poll(() => messageBox(page).innerText()).toContain("Box 3");
  await page.locator("[data-chat-pane] [role=textbox]:focus").waitFor();
});

journey("starts without pins that it cannot read, and as it was left", async ({ page, expect }) => {
  const { userId, spaceId } = await signIn(page);
  const key = `pane-pins:tabs:user:${userId}:${spaceId}:work`;
  const storedPins = () => page.evaluate((name) => localStorage.getItem(name), key);
  const left = async () => (await page.getByRole("main").boundingBox())?.x;
  await openBoxes(page, 3);
  await chooseInTabMenu(page, "Box 3", "Pin tab");
  // The pin has to be stored before the value is broken, or its late write could replace the
  // broken one.
  await expect.poll(storedPins).toContain("Box 3");
  await page.keyboard.press("Control+e");
  // A lone brace is unfinished JSON, so parsing it throws. The three tabs must still be there
  // after the reload, and a new pin must be stored again.
  await page.evaluate((name) => localStorage.setItem(name, "{"), key);
  await page.reload();
  await expect.poll(() => titles(page)).toEqual(["Box 1", "Box 2", "Box 3"]);
  await chooseInTabMenu(page, "Box 2", "Pin tab");
  await expect.poll(storedPins).toContain("Box 2");

  // With the sidebar hidden, the main area starts at the left edge. The reload must have kept it
  // so.
  expect(await left()).toBe(0);
  await button(page, "Show sidebar").click();
  await expect.poll(left).toBeGreaterThan(100);
});

journey("keeps the picture of a tab at the size of a card", async ({ page, expect }) => {
  await signIn(page);
  await openBoxes(page, 1);
  const size = await page.evaluate(async () => {
    const { panes, tabs } = window.__TOVANE_RUNTIME__ ?? {};
    const [width, height] = [3200, 2000];
    const uri = Object.assign(document.createElement("canvas"), { width, height }).toDataURL();
    if (tabs) tabs.takeScreenshot = async () => ({ uri, width, height, capturedAt: Date.now() });
    const key = panes?.work.activeTab?.id ?? "";
    await tabs?.snapshots.refresh(key);
    const kept = Object.assign(new Image(), { src: tabs?.snapshots.get(key)?.uri });
    // An image has no width or height until it has loaded, so they are read after decoding.
    await kept.decode();
    return [kept.width, kept.height];
  });
  // Both sides shrink by five, from 3200 × 2000, so the picture keeps its proportions.
  expect(size).toEqual([640, 400]);
});
