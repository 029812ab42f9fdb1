import type { Page } from "playwright-core";
import { panelsOf } from "../../helpers/page/panels.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { buttonOfTab, tabNamed } from "../../helpers/page/tab-strip.ts";
import { button, emptyThread, play } from "../../helpers/page/thread-pane.ts";
import { siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

const address = (page: Page) => page.getByRole("textbox", { name: "Address" });
async function open(page: Page, url: string) {
  // The web page may have the keyboard.
  await address(page).click();
  await address(page).fill(url);
  await address(page).press("Enter");
}
const visit = (site: Page) => site.locator(".lead").textContent();

journey(
  "a link opens a web page in a tab, where it stays as it is whatever becomes of the window's own page",
  async ({ desktop, expect }) => {
    const site = siteOn(desktop.serviceUrl);
    await desktop.storeAccount();
    const page = await desktop.start();
    await play(page, { text: `[One](${site}/)` });
    await page.getByRole("link", { name: "One" }).last().click();
    await tabNamed(page, "Welcome – One").waitFor();

    const first = await webPage(page, `${site}/`);
    await first.getByRole("link", { name: "Two in a new tab" }).click({ button: "middle" });
    await tabNamed(page, "Welcome – Two").waitFor();
    await expect.poll(() => address(page).inputValue()).toBe(new URL(site).host);
    await first.getByRole("link", { name: "Guest book" }).click();
    await tabNamed(page, "Guest book – One").waitFor();
    await button(page, "Back").click();
    await tabNamed(page, "Welcome – One").waitFor();
    await button(page, "Forward").click();
    await tabNamed(page, "Guest book – One").waitFor();

    const form = await webPage(page, `${site}/form`);
    const field = form.getByLabel("Name");
    const isSeen = () => form.evaluate(() => document.visibilityState === "visible");
    await field.evaluate((input: HTMLInputElement) => {
      input.value = "Half a name";
    });
    await tabNamed(page, "Welcome – Two").click();
    await expect.poll(isSeen).toBe(false);
    await tabNamed(page, "Guest book – One").click();
    await expect.poll(isSeen).toBe(true);
    await openSettings(page);
    await expect.poll(isSeen).toBe(false);
    await page.evaluate(() => location.reload()).catch(() => {});
    await expect.poll(isSeen).toBe(true);
    expect(await field.inputValue()).toBe("Half a name");

    await open(page, "village film");
    await tabNamed(page, "village film – Search").waitFor();
    await button(page, "Back").click();
    await tabNamed(page, "Guest book – One").waitFor();
    const visits = Number((await visit(form))?.replace("Visit ", ""));

    await desktop.quit();
    const again = await desktop.start();
    await tabNamed(again, "Guest book – One").waitFor();
    await expect
      .poll(async () => visit(await webPage(again, `${site}/form`)))
      .toBe(`Visit ${visits + 1}`);
    await tabNamed(again, "Welcome – Two").waitFor();
    const listed = await again.evaluate(() => {
      return window.tovane?.browser?.engineInvoke?.("browser.engine.lifecycle.list");
    });
    expect(listed).toMatchObject({ value: [{ url: `${site}/form` }] });
  },
);

journey(
  "a page comes back after its server or its process has gone, asks before a text is lost, and moves to another window, which knows when it wants a person",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    const site = siteOn(ownService.url);
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    await page.keyboard.press("Control+l");
    await open(page, `${site}/`);
    await tabNamed(page, "Welcome – One").waitFor();

    await ownService.stop();
    await (await webPage(page, `${site}/`)).getByRole("link", { name: "Guest book" }).click();
    await page.getByText("Can't Find the Server").waitFor();
    await ownService.restart();
    await button(page, "Reload Page").click();
    await tabNamed(page, "Guest book – One").waitFor();
    await open(page, `${site}/asks`);
    await tabNamed(page, "Questions to our visitors – One").waitFor();
    expect(await page.getByRole("tab").count()).toBe(1);

    const asking = await webPage(page, `${site}/asks`);
    await asking.getByRole("textbox").evaluate((text: HTMLTextAreaElement) => {
      text.value = "Dear";
    });
    await buttonOfTab(page, "Questions to our visitors – One").click({ force: true });
    const question = (await panelsOf(page)).getByRole("dialog", { name: "Leave this page?" });
    await question.getByRole("button", { name: "Cancel" }).click();
    const session = await asking.context().newCDPSession(asking);
    session.send("Page.crash").catch(() => {});
    await page.getByText("Aw, Snap!").waitFor();
    await button(page, "Back").click();
    await tabNamed(page, "Guest book – One").waitFor();

    await tabNamed(page, "Guest book – One").click({ button: "right" });
    await desktop.chooseFromMenu("Move tab to new window");
    const other = (await desktop.windows(2)).find((each) => each !== page) as Page;
    await tabNamed(other, "Guest book – One").waitFor();
    await tabNamed(page, "Guest book – One").waitFor({ state: "detached" });
    await expect.poll(async () => visit(await webPage(other, `${site}/form`))).toBe("Visit 3");
    await button(other, "Back").click();
    await tabNamed(other, "Welcome – One").waitFor();

    await open(other, `${site}/challenge`);
    const banner = other.getByText("Complete verification on the page.");
    await banner.waitFor();
    const challenge = await webPage(other, `${site}/challenge`);
    await challenge.frameLocator("form iframe").getByRole("button").click();
    await banner.waitFor({ state: "detached" });
  },
);
