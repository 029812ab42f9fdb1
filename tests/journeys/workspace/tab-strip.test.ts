import type { Page, Route } from "playwright-core";
import { panelsOf } from "../../helpers/page/panels.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import {
  buttonOfTab,
  chooseInTabMenu,
  middleOfTab,
  openBoxes,
  tabNamed,
} from "../../helpers/page/tab-strip.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

/** The numbers of the boxes, as in "3 1 2". */
const boxes = async (page: Page, options: { selected?: boolean } = {}) =>
  (await page.getByRole("tab", options).allTextContents()).join(" ").replaceAll("Box ", "");

const marked = (page: Page) =>
  page.locator("[data-selected=true]").getByRole("tab").allTextContents();

const card = (page: Page) => page.getByRole("group", { name: /^Box/ });

async function openWithBoxes(page: Page, count: number, spaces?: string[]) {
  await page.setViewportSize({ width: 2200, height: 600 });
  const account = await signIn(page, { spaces });
  await openBoxes(page, count);
  return account;
}

/** So that the pointer is quick on a slow machine too. */
async function stopClock(page: Page) {
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 60_000);
}

async function carry(page: Page, tab: string, target: string) {
  await tabNamed(page, tab).hover();
  const end = await middleOfTab(page, target);
  await page.mouse.down();
  await page.mouse.move(...end, { steps: 4 });
}

async function drag(page: Page, tab: string, target: string) {
  await carry(page, tab, target);
  await page.mouse.up();
}

journey("shows the numbers of the tabs while Control is held", async ({ page, expect }) => {
  await openWithBoxes(page, 12);
  const numbered = () =>
    page
      .getByRole("tablist")
      .getByText(/^\d$/)
      .filter({ visible: true })
      .evaluateAll((numbers) => numbers.map((number) => number.parentElement?.textContent));
  expect(await numbered()).toEqual([]);

  await tabNamed(page, "Box 2").click();
  await page.keyboard.down("Control");
  const firstEight = [1, 2, 3, 4, 5, 6, 7, 8].map((number) => `Box ${number}${number}`);
  await expect.poll(numbered).toEqual([...firstEight, "Box 129"]);
  await page.keyboard.press("9");
  await expect.poll(() => boxes(page, { selected: true })).toBe("12");
  await page.keyboard.press("F9");
  await expect.poll(numbered).toEqual([]);

  await page.keyboard.up("Control");
  await page.keyboard.down("Control");
  await expect.poll(numbered).toHaveLength(9);
});

journey("keeps a pin in front, closed too, and only in its space", async ({ page, expect }) => {
  const { spaces } = await openWithBoxes(page, 12, ["Home", "Work"]);
  await chooseInTabMenu(page, "Box 9", "Pin tab");
  await chooseInTabMenu(page, "Box 5", "Close to the right");
  await expect.poll(() => boxes(page)).toBe("9 1 2 3 4 5");

  const openCount = () => page.evaluate(() => window.__TOVANE_RUNTIME__?.panes.work.tabs.tabCount);
  await tabNamed(page, "Box 9").hover();
  await card(page).getByRole("button", { name: "Close" }).click();
  await expect.poll(openCount).toBe(5);
  await page.reload();
  await tabNamed(page, "Box 9").waitFor();
  await expect.poll(() => boxes(page)).toBe("9 1 2 3 4 5");
  await tabNamed(page, "Box 9").click();
  await expect.poll(() => boxes(page, { selected: true })).toBe("9");
  expect(await openCount()).toBe(6);

  const changeSpace = () =>
    page.evaluate(
      async (ids) => {
        const space = window.__TOVANE_RUNTIME__?.space;
        await space?.setCurrentSpace(ids.find((id) => id !== space.currentSpaceId) ?? null);
      },
      spaces.map(({ id }) => id),
    );
  await changeSpace();
  await openBoxes(page, 1);
  await expect.poll(() => boxes(page)).toBe("1");
  await changeSpace();
  await expect.poll(() => boxes(page)).toBe("9 1 2 3 4 5");

  await chooseInTabMenu(page, "Box 2", "Pin tab");
  await drag(page, "Box 2", "Box 9");
  await expect.poll(() => boxes(page)).toBe("2 9 1 3 4 5");
  await drag(page, "Box 2", "Box 3");
  await drag(page, "Box 4", "Box 9");
  expect(await boxes(page)).toBe("2 9 1 3 4 5");
  await chooseInTabMenu(page, "Box 9", "Unpin");
  await buttonOfTab(page, "Box 2").click();
  await expect.poll(() => boxes(page)).toBe("1 2 3 4 5 9");
});

journey("selects, drags and closes several tabs at once", async ({ page, expect }) => {
  await openWithBoxes(page, 8);
  await drag(page, "Box 1", "Box 3");
  await expect.poll(() => boxes(page)).toBe("2 3 1 4 5 6 7 8");
  await carry(page, "Box 1", "Box 6");
  await page.keyboard.press("Escape");
  await page.mouse.up();
  expect(await boxes(page)).toBe("2 3 1 4 5 6 7 8");
  expect(await boxes(page, { selected: true })).toBe("8");
  // A page of the desktop program that lies above this one may get the release.
  await carry(page, "Box 1", "Box 6");
  await page.evaluate(() => dispatchEvent(new PointerEvent("pointermove")));
  await page.mouse.up();
  expect(await boxes(page)).toBe("2 3 1 4 5 6 7 8");

  await tabNamed(page, "Box 3").click();
  await tabNamed(page, "Box 4").click({ modifiers: ["Shift"] });
  expect(await marked(page)).toEqual(["Box 3", "Box 1", "Box 4"]);
  await page.keyboard.press("Escape");
  await expect.poll(() => marked(page)).toEqual([]);

  for (const name of ["Box 2", "Box 1", "Box 5"]) {
    await tabNamed(page, name).click({ modifiers: ["Control"] });
  }
  await drag(page, "Box 1", "Box 7");
  await expect.poll(() => boxes(page)).toBe("3 4 6 7 2 1 5 8");
  await tabNamed(page, "Box 5").hover();
  await card(page).getByRole("button", { name: "Close" }).click();
  await expect.poll(() => boxes(page)).toBe("3 4 6 7 2 1 8");
  await page.keyboard.press("Control+w");
  await expect.poll(() => boxes(page)).toBe("3 4 6 7 8");
});

journey("closes one tab after the other under a resting pointer", async ({ page, expect }) => {
  await openWithBoxes(page, 10);
  await buttonOfTab(page, "Box 6").hover();
  await stopClock(page);
  for (const _click of [1, 2]) {
    await page.mouse.down();
    await page.mouse.up();
  }
  await expect.poll(() => boxes(page)).toBe("1 2 3 4 5 8 9 10");
});

journey(
  "opens one card where the pointer rests, and none after a right click",
  async ({ page, expect }) => {
    await openWithBoxes(page, 6);
    const places = [];
    for (const name of ["Box 1", "Box 2", "Box 3"]) places.push(await middleOfTab(page, name));
    await stopClock(page);
    for (const place of places) {
      await page.mouse.move(...place);
      await page.clock.runFor(150);
    }
    expect(await card(page).count()).toBe(0);
    await page.clock.resume();
    await expect.poll(() => card(page).allTextContents()).toEqual(["Box 3PinClose"]);
    await tabNamed(page, "Box 4").hover();
    await expect.poll(() => card(page).allTextContents()).toEqual(["Box 4PinClose"]);
    await card(page).hover();
    await page.clock.runFor(500);
    expect(await card(page).count()).toBe(1);
    await page.mouse.move(1500, 400);
    await card(page).waitFor({ state: "detached" });
    await tabNamed(page, "Box 6").hover();
    await card(page).waitFor();
    // On the empty part of the bar it would lie over the menus of the bar's buttons.
    await page.mouse.move(2100, 20);
    await card(page).waitFor({ state: "detached" });

    await tabNamed(page, "Box 4").click({ button: "right" });
    await page.getByRole("menu").waitFor();
    await page.keyboard.press("Escape");
    await page.getByRole("menu").waitFor({ state: "detached" });
    await tabNamed(page, "Box 4").hover({ position: { x: 5, y: 5 } });
    await page.clock.runFor(500);
    expect(await card(page).count()).toBe(0);

    await page.mouse.move(1500, 400);
    await tabNamed(page, "Box 4").hover();
    await card(page).getByRole("button", { name: "Pin" }).click();
    await expect.poll(() => boxes(page)).toBe("4 1 2 3 5 6");
  },
);

journey("keeps the active tab in view among more tabs than fit", async ({ page, expect }) => {
  await page.emulateMedia({ reducedMotion: "no-preference" });
  await openWithBoxes(page, 30);
  const isInView = async (name: string) => {
    const tab = await tabNamed(page, name).boundingBox();
    const strip = await page.getByRole("tablist").boundingBox();
    if (!tab || !strip) return false;
    return tab.x >= strip.x && tab.x + tab.width <= strip.x + strip.width;
  };
  await expect.poll(() => isInView("Box 30")).toBe(true);
  expect(await isInView("Box 1")).toBe(false);
  await page.keyboard.press("Control+1");
  await expect.poll(() => isInView("Box 1")).toBe(true);

  await tabNamed(page, "Box 3").hover();
  await page.mouse.down();
  await page.mouse.move(2190, 20, { steps: 2 });
  await expect.poll(async () => (await middleOfTab(page, "Box 30"))[0]).toBeLessThan(2000);
  await page.mouse.up();
  await expect.poll(() => boxes(page)).toMatch(/^1 2 4 .* 30 3$/);
});

journey("tells what the shell knows of a web page", async ({ desktop }) => {
  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  const url = `${siteOn(desktop.serviceUrl)}/dark`;
  await page.evaluate((url) => {
    const { browser } = window.__TOVANE_RUNTIME__ ?? {};
    void browser?.openUrl({ url, browserTabId: "page" });
    browser?.viewTabs.get("page")?.update({ memoryKB: 1536 });
  }, url);
  const name = "One at night – One";
  await tabNamed(page, name).hover();
  const panels = await panelsOf(page);
  await panels
    .getByRole("group", { name })
    .getByText(/ MB memory$/)
    .waitFor();
});

journey("gets its code late, and marks a file that fails or has edits", async ({ page }) => {
  const code = new Promise<Route>((hold) => page.route("**/tab-strip-*.js", hold, { times: 1 }));
  await signIn(page);
  await page.evaluate(() => {
    const { panes, space } = window.__TOVANE_RUNTIME__ ?? {};
    const spaceId = space?.currentSpaceId ?? "";
    const file = { type: "file", spaceId, containerId: "none" } as const;
    panes?.work.open({ ...file, filePath: "a.md" });
    const edited = panes?.work.open({ ...file, filePath: "b.md", text: "1" });
    if (edited?.type === "file") edited.content.setText("2");
  });
  await (await code).abort();
  await tabNamed(page, "a.md Error").waitFor();
  await tabNamed(page, "b.md Unsaved changes").waitFor();
});
