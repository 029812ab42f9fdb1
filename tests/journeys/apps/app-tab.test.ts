/*
 * Follows one app through two pages while its tab is moved and covered and its source is
 * rewritten. A text left in the app's field shows whether the frame has lived through all that.
 * After that the source is changed, broken and mended with the function that came with the app,
 * and both pages have to follow. The steps build on each other: the preview is stopped before the
 * broken source is written, so that the next start is the one that fails.
 */
import type { Page } from "playwright-core";
import { openDrive, row } from "../../helpers/page/drive-tab.ts";
import { appLink, makeApp } from "../../helpers/page/sample-app.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { middleOfTab, openBoxes, tabNamed } from "../../helpers/page/tab-strip.ts";
import { openMainThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

const appPage = (page: Page) => page.frameLocator("iframe[title='App preview']");

journey(
  "an app runs in its tab while it is being built, and in all windows alike",
  async ({ page, otherPage, expect }) => {
    const { source, write } = await makeApp(page, await openMainThread(page, otherPage));
    await appLink(page).click();
    const field = appPage(page).getByRole("textbox");
    await field.fill("Write it down");
    await field.press("Enter");
    await appPage(page).getByText("Write it down").waitFor();

    // What was typed stays, whatever is opened, moved or shown meanwhile.
    await field.press("H");
    // This text is filled in but not sent with Enter, and it is read again after the tabs have
    // been moved about. A frame that had lost its page on the way would not hold it.
    await field.fill("Half an id");
    await appLink(page).click();
    await openBoxes(page, 1);
    await tabNamed(page, "collects good ideas").hover();
    await page.mouse.down();
    // Four steps send four moves of the mouse between press and release, so the tab is dragged
    // across and doesn't jump.
    await page.mouse.move(...(await middleOfTab(page, "Box 1")), { steps: 4 });
    await page.mouse.up();
    await openSettings(page);
    await page.keyboard.press("Escape");
    await tabNamed(page, "collects good ideas").click();
    // The program's keys work in the page too.
    await field.press("Control+k");
    // The key is pressed inside the frame, but the dialog belongs to the page around it, so the
    // key has to get from one document to the other.
    await page.getByRole("dialog").getByRole("listbox").waitFor();
    await page.keyboard.press("Control+k");
    expect(await field.inputValue()).toBe("Half an id");
    // They lead out of it, and back.
    await field.press("F6");
    await page.locator("[aria-label='Maximize work area']:focus").waitFor();
    await page.keyboard.press("Shift+F6");
    // Presses Tab once and tells where the focus is then. While the focus is inside a frame, the
    // outer document names the frame as its active element, hence "IFRAME". The poll calls this
    // again and again, so it goes on pressing Tab until the app is reached.
    const goOn = async () => {
      await page.keyboard.press("Tab");
      return page.evaluate(() => document.activeElement?.tagName);
    };
    await expect.poll(goOn).toBe("IFRAME");

    await write(source.replace('"Board"', '"Ideas"'));
    await appPage(page).getByRole("heading", { name: "Ideas" }).waitFor();

    await appLink(otherPage).click();
    await appPage(otherPage).getByRole("heading", { name: "Ideas" }).waitFor();
    await page.getByRole("button", { name: "Stop", exact: true }).click();
    await otherPage.getByText("Draft preview is not running for this app").waitFor();

    // A part that can't be built starts once it is mended.
    await write(`${source}}`);
    // The source written just above has one closing brace too many. The start is pressed in the
    // other window, and the failure has to show in this one.
    await otherPage.getByRole("button", { name: "Start preview" }).click();
    await page.getByText("Draft preview stopped unexpectedly").waitFor();
    await write(source);
    // The button may be there before it can be pressed, so each window is polled until Stop is
    // enabled as well.
    for (const window of [page, otherPage]) {
      await appPage(window).getByRole("heading", { name: "Board" }).waitFor();
      await expect
        .poll(() => window.getByRole("button", { name: "Stop", exact: true }).isEnabled())
        .toBe(true);
    }

    await openDrive(page);
    await row(page, "collects good ideas").hover();
    await page.getByRole("button", { name: "App options" }).click();
    await page.getByRole("menuitem", { name: "Browse files" }).click();
    await row(page, "tovane.config.ts").click();
    await tabNamed(page, "tovane.config.ts").waitFor();
  },
);
