/*
 * Follows released apps through their "Manage" page in two windows and over HTTP. The first two
 * tests begin with `openReleasedApp`, which leaves both windows at the activity of a live app and
 * hands back its id and a probe for status codes. Then one window makes a change, the other has to
 * show it, and the probe tells whether the address really behaves that way. The last test needs
 * one page and looks at the list of earlier releases.
 */
import type { Page } from "playwright-core";
import { ask } from "#platform/service/test-requests.ts";
import { appLink, askForApp } from "../../helpers/page/sample-app.ts";
import { apiTokenOf } from "../../helpers/page/sign-in.ts";
import { tabNamed } from "../../helpers/page/tab-strip.ts";
import { button, openMainThread, send } from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

/** Has the agent make an app, publishes it, and opens "Manage" on both devices. */
async function openReleasedApp(page: Page, otherPage: Page) {
  const account = await openMainThread(page, otherPage);
  const { url } = account;
  const appId = await askForApp(page);
  // Publishes by a request with the account's token, without the dialog. It has to be done before
  // the loop, which waits for "Live" in both windows.
  await ask(url, `POST /apps/${appId}/publish`, null, await apiTokenOf(account));
  for (const window of [page, otherPage]) {
    await appLink(window).click();
    await button(window, "Manage").click();
    await button(window, "Activity").click();
    await window.getByRole("group", { name: "Live" }).waitFor();
  }
  /** What a visitor gets at the address of an app. */
  const visitor = await page.context().newPage();
  // The host picks the app, while the port is that of the service. `goto` resolves for answers
  // such as 404 and 503 too, so their codes can be compared. One visitor page serves all calls, so
  // they must not overlap.
  const statusOf = async (host: string) =>
    (await visitor.goto(`http://${host}:${new URL(url).port}`))?.status();
  return { appId, statusOf };
}

journey(
  "the name, the address and the state of a released app are the same in all windows",
  async ({ page, otherPage, expect }) => {
    const { appId, statusOf } = await openReleasedApp(page, otherPage);
    // What the field should make of the text typed below: with an id that begins with 1a2b3c4d,
    // "My Shop 1a2b3c4d!" becomes "my-shop-1a2b3c4d". Capitals are lowered, spaces turn into
    // hyphens and the exclamation mark goes. The piece of the id keeps the address from clashing
    // with that of another app.
    const slug = `my-shop-${appId.slice(0, 8)}`;
    const host = `local--${slug}.apps.localhost`;

    await button(page, "Access").click();
    await button(otherPage, "Access").click();
    const address = page.getByRole("textbox", { name: "App URL" });
    await address.fill("");
    // Typed key by key, so the field meets the space and the exclamation mark as they come and not
    // as one finished text.
    await address.pressSequentially(`My Shop ${appId.slice(0, 8)}!`);
    await address.press("Enter");
    await page.getByText("App URL updated").waitFor();
    const otherAddress = otherPage.getByRole("textbox", { name: "App URL" });
    await expect.poll(() => otherAddress.inputValue()).toBe(slug);

    // The keyboard stays where it is while something is saved.
    const focused = page.locator(":focus");
    await page.getByRole("switch", { name: "Public" }).press("Space");
    await otherPage.getByRole("switch", { name: "Public", checked: true }).waitFor();
    expect(await focused.getAttribute("role")).toBe("switch");
    expect(await statusOf(host)).toBe(200);

    await button(page, "Activity").click();
    await button(otherPage, "Activity").click();
    await button(page, "Pause").press("Enter");
    await otherPage.getByRole("group", { name: "Paused" }).waitFor();
    // Pause was pressed by keyboard, and the element in focus must now read "Resume": the change
    // of state may not drop the focus.
    await focused.getByText("Resume").waitFor();
    expect(await statusOf(host)).toBe(503);
    await button(otherPage, "Resume").click();
    await page.getByRole("group", { name: "Live" }).waitFor();
    // Polled, unlike the 503 above, so the address may take a moment to answer again after the
    // window shows "Live".
    await expect.poll(() => statusOf(host)).toBe(200);

    await button(page, "General").click();
    // A slash isn't kept in the name. The tabs of both windows and the field itself have to end up
    // with "Shop-Ideas".
    await page.getByRole("textbox", { name: "App name" }).fill("Shop/Ideas");
    await page.keyboard.press("Enter");
    for (const window of [page, otherPage]) await tabNamed(window, "Shop-Ideas").waitFor();
    await expect.poll(() => focused.inputValue()).toBe("Shop-Ideas");
  },
);

journey(
  "an app gets a domain of its own, and all windows close it once it is deleted",
  async ({ page, otherPage, expect }) => {
    const { appId, statusOf } = await openReleasedApp(page, otherPage);
    // Playwright answers in place of the service, which never hears of the pause. The page must
    // report the failure and still show the app as live.
    await page.route("**/production-lifecycle", (route) => route.fulfill({ status: 500 }));
    await button(page, "Pause").click();
    await page.getByText("Failed to update production").waitFor();
    await page.getByRole("group", { name: "Live" }).waitFor();

    await button(page, "Access").click();
    await button(otherPage, "Access").click();
    await page.getByRole("switch", { name: "Public" }).click();
    await button(page, "Expand domains").click();
    // Browsers take names under `localhost` to the own machine, so this domain needs no DNS
    // record. The app's id makes it unique.
    const hostname = `${appId}.shop.localhost`;
    await page.getByRole("textbox", { name: "Custom domain" }).fill(hostname);
    await page.keyboard.press("Enter");
    const card = otherPage.getByRole("group", { name: hostname });
    await card.getByText("Live", { exact: true }).waitFor();
    expect(await statusOf(hostname)).toBe(200);
    // Without a listener Playwright dismisses dialogs, which would call off whatever asks for
    // confirmation. From here on this page agrees to them.
    page.on("dialog", (question) => question.accept());
    await page.getByRole("switch", { name: "Public" }).click();
    await button(page, "Disconnect domain").click();
    await card.waitFor({ state: "detached" });
    // Makes the app public again before the probe, so that the 404 below comes from the
    // disconnected domain and not from a private app.
    await page.getByRole("switch", { name: "Public" }).click();
    await otherPage.getByText("Add a custom domain").waitFor();
    expect(await statusOf(hostname)).toBe(404);

    await button(page, "Settings").click();
    // Fails just the first request. The second click reaches the service, and by then the page
    // must have recovered from the error.
    await page.route("**/delete", (route) => route.fulfill({ status: 500 }), { times: 1 });
    await button(page, "Delete app").click();
    await page.getByText("Failed to delete app").waitFor();
    await button(page, "Delete app").click();
    for (const window of [page, otherPage]) {
      await tabNamed(window, "collects good ideas").waitFor({ state: "detached" });
    }
    expect(await statusOf(`tovane-${appId}.apps.localhost`)).toBe(404);
  },
);

threadJourney(
  "the earlier releases of an app show ten at a time, each with its output",
  async ({ page, expect }) => {
    await send(page, "[mock:app,25]");
    await page.getByRole("link", { name: "App", exact: true }).click();
    await button(page, "Manage").click();
    await button(page, "Activity").click();
    const earlier = page.getByRole("group", { name: /^Deploy / });
    // The newest has the card above them.
    for (const count of [9, 19, 24]) {
      // Of 25 releases the newest is in the card, which leaves 24. Steps of ten that count the
      // newest show 9, then 19, then the last 5 more. The button is pressed after 9 and 19 and has
      // to be gone at 24.
      await expect.poll(() => earlier.count()).toBe(count);
      if (count < 24) await button(page, "Show 10 more").click();
    }
    expect(await button(page, "Show 10 more").count()).toBe(0);
    // `last` takes the failed release furthest down the list, and its output must hold error lines
    // and the mark of the failure.
    await earlier.filter({ hasText: "Failed" }).last().getByText("Open output").click();
    await page.locator("[data-stream=stderr]").first().waitFor();
    await page.locator("[data-app-logs]").getByRole("img", { name: "Failed" }).waitFor();
  },
);
