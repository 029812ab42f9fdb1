import type { Page, Route } from "playwright-core";
import { signIn } from "../../helpers/page/sign-in.ts";
import { chooseInTabMenu, openBoxes, tabNamed } from "../../helpers/page/tab-strip.ts";
import {
  messageBox,
  send,
  shownThread,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const titles = (page: Page) => page.getByRole("tab").allTextContents();
const activeTab = (page: Page, name: string) =>
  page.getByRole("tab", { name, exact: true, selected: true });
const boxes = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => `Box ${first + index}`);

journey("brings back the 25 tabs closed last, each at its place", async ({ page, expect }) => {
  const editor = new Promise<Route>((hold) => page.route("**/message-field-*.js", hold));
  await signIn(page);
  await shownThread(page, "Tovane").waitFor();
  await openBoxes(page, 30);
  await messageBox(page).click();
  await page.keyboard.press("Control+8");
  await expect.poll(() => page.title()).toBe("Box 8 - Home | Tovane");
  // It takes over the caret, which must not take the keys from the strip.
  await (await editor).continue();
  await page.locator("[contenteditable]:focus").waitFor();

  const press = async (key: string, times: number) => {
    for (let time = 0; time < times; time++) await page.keyboard.press(key);
  };
  // From 8 to the right, then from 7 to the left.
  await press("Control+w", 30);
  await expect.poll(() => titles(page)).toEqual([]);
  await press("Control+Shift+t", 9);
  await activeTab(page, "Box 29").waitFor();
  expect(await titles(page)).toEqual([...boxes(1, 7), ...boxes(29, 30)]);
  await press("Control+Shift+t", 17);
  await page.keyboard.press("Control+9");
  await activeTab(page, "Box 30").waitFor();
  expect(await titles(page)).toEqual([...boxes(1, 7), ...boxes(13, 30)]);
  await page.keyboard.press("Control+Shift+BracketRight");
  await activeTab(page, "Box 1").waitFor();
});

journey("returns to the tab that a link was opened from", async ({ page, expect }) => {
  await signIn(page);
  await shownThread(page, "Tovane").waitFor();
  await send(page, "[mock:links]");
  await waitForSavedReply(page);
  await openBoxes(page, 5);
  await tabNamed(page, "Box 3").click();
  await page.getByRole("link", { name: "Link 7", exact: true }).click();
  await activeTab(page, "Vault").waitFor();
  await page.keyboard.press("Control+w");
  await activeTab(page, "Box 3").waitFor();

  const code = new Promise<Route>((hold) => page.route("**/discuss-tab-*.js", hold));
  await chooseInTabMenu(page, "Box 3", "Discuss with AI");
  await page.keyboard.type("is full");
  await (await code).continue();
  await expect.poll(() => messageBox(page).innerText()).toMatch(/Box 3\s+is full/);
  await page.locator("[data-chat-pane] [role=textbox]:focus").waitFor();
  await page.keyboard.press("Control+Shift+2");
  await page.getByRole("listbox", { name: "Mentions" }).waitFor();
});

journey("starts without pins that it cannot read, and as it was left", async ({ page, expect }) => {
  const { userId, spaceId } = await signIn(page);
  const key = `pane-pins:tabs:user:${userId}:${spaceId}:work`;
  const storedPins = () => page.evaluate((name) => localStorage.getItem(name), key);
  const left = async () => (await page.getByRole("main").boundingBox())?.x;
  await openBoxes(page, 3);
  await chooseInTabMenu(page, "Box 3", "Pin tab");
  await expect.poll(storedPins).toContain("Box 3");
  await page.keyboard.press("Control+e");
  await page.evaluate((name) => localStorage.setItem(name, "{"), key);
  await page.reload();
  await activeTab(page, "Box 3").waitFor();
  expect(await titles(page)).toEqual(boxes(1, 3));
  await chooseInTabMenu(page, "Box 2", "Pin tab");
  await expect.poll(storedPins).toContain("Box 2");

  expect(await left()).toBe(0);
  await page.getByRole("main").getByRole("button", { name: "Show sidebar" }).click();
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
    await kept.decode();
    return [kept.width, kept.height];
  });
  expect(size).toEqual([640, 400]);
});
