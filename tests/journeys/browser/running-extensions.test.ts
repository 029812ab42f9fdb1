import { readdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { switchSpace } from "../../helpers/page/sidebar.ts";
import { emptyThread, messageBox, send } from "../../helpers/page/thread-pane.ts";
import { siteOn, webPage } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey("a space has its extensions in all of its pages", async ({ ownDesktop, expect }) => {
  const { serviceUrl, userData } = ownDesktop;
  const email = await ownDesktop.storeAccount();
  await ask(serviceUrl, "POST /dev/spaces", { email, name: "Work" });
  let page = await ownDesktop.start();
  await emptyThread(page).waitFor();
  const one = siteOn(serviceUrl);
  const open = (client: Page, path: string) =>
    client.evaluate((url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url }), one + path);
  /** What the extension "Reader" has written on top of the page, with the words of all pages so far. */
  const lineOn = async (path: string) => {
    const site = await webPage(page, one + path);
    return (await site.locator("#reader-line").allTextContents()).join();
  };
  const wordsOn = async (path: string) => {
    const line = /^Good reading · (\d+) words · 1 min · (\d+) words in all$/;
    await expect.poll(() => lineOn(path)).toMatch(line);
    return (line.exec(await lineOn(path)) ?? []).slice(1).map(Number) as [number, number];
  };

  await send(page, "[mock:extensions]");
  await page.getByText("The browser has extensions now.").waitFor();
  await open(page, "/");
  await open(page, "/form");
  const [first] = await wordsOn("/");
  const [second] = await wordsOn("/form");
  const site = await webPage(page, `${one}/form`);
  expect(await site.evaluate(() => typeof Object(window).chrome?.runtime)).toBe("undefined");

  // All that it needs lies on this device.
  const failure = { method: "GET", path: "/service/update2/crx", status: 500, times: 100 };
  await ask(serviceUrl, "POST /dev/faults", failure);
  await ownDesktop.quit();
  page = await ownDesktop.start();
  await messageBox(page).waitFor();
  const [, before] = await wordsOn("/form");
  expect(before).toBeGreaterThanOrEqual(first + second * 2);

  await page.evaluate(() => window.tovane?.windowOps?.newWindow());
  const other = (await ownDesktop.windows(2)).find((each) => each !== page) as Page;
  await messageBox(other).waitFor();
  await switchSpace(page, "Work");
  await open(page, "/dark");
  await (await webPage(page, `${one}/dark`)).getByRole("heading").waitFor();
  expect(await lineOn("/dark")).toBe("");
  await open(other, "/clock");
  expect((await wordsOn("/clock"))[1]).toBeGreaterThan(before);

  await send(other, "[mock:extensions,none]");
  const copies = () =>
    readdirSync(join(userData, "partitions")).flatMap((name) =>
      readdirSync(join(userData, "partitions", name, "extension-runtime")),
    );
  await expect.poll(copies).toEqual([]);
  await open(other, "/asks");
  await (await webPage(page, `${one}/asks`)).getByRole("heading").waitFor();
  expect(await lineOn("/asks")).toBe("");
});
