/*
 * Lets the agent use the desktop program's browser and checks what it can reach and when it is
 * refused. A scripted conversation comes first, then tool calls sent straight to the service,
 * which finds the browser by the computer's id; hence the wait for `onlineDevice` before anything
 * is sent. Refusals come back as text that the agent can read. The second test covers a stopped
 * run, a window at another space and a closed program.
 */
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { switchSpace } from "../../helpers/page/sidebar.ts";
import { signIn as signInPage } from "../../helpers/page/sign-in.ts";
import {
  button,
  emptyThread,
  openActivity,
  pressStop,
  send,
  shownTexts,
  transcript,
  waitForSavedReply,
} from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

/** The computer that the service knows this device as, once its program answers. */
function onlineDevice(page: Page) {
  return page.evaluate(() => {
    const { currentDeviceComputer, deviceComputerId } = window.__TOVANE_RUNTIME__?.computer ?? {};
    // Null also while the runtime isn't there yet, so callers can poll until they get an id.
    return currentDeviceComputer?.connection_state === "online" ? deviceComputerId : null;
  });
}

journey("the agent signs a guest book while the user watches", async ({ desktop, expect }) => {
  const email = await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  await expect.poll(() => onlineDevice(page)).not.toBe(null);
  await send(page, "[mock:browse]");
  await waitForSavedReply(page, 2);
  expect((await shownTexts(page)).at(-1)).toMatch(/Sent by Ada$/);
  const site = await desktop.view();
  // The form's choice has ended up in the address, which shows that the agent's input was really
  // sent.
  expect(new URL(site.url()).searchParams.get("way")).toBe("by bus");
  // The site can tell that the tab is being automated.
  expect(await site.evaluate(() => navigator.webdriver)).toBe(true);
  await openActivity(page);
  await button(page, "Take screenshot").click();
  // The screenshot may be shown from memory or from its upload. A natural width above 0 proves
  // that it can be drawn, whichever it is.
  const picture = transcript(page).locator("img[src^='blob:'], img[src*=uploads]");
  await expect
    .poll(() =>
      picture.evaluateAll((all) => all.map((one) => (one as HTMLImageElement).naturalWidth > 0)),
    )
    .toContain(true);

  const computerId = await onlineDevice(page);
  // Signs in to the service as the same user, by the part of the email before the @, to learn the
  // space that the tool calls must name.
  const { spaceId } = await signIn(desktop.serviceUrl, email.replace(/@.*/, ""));
  // Runs the browser tool without a conversation, so the exact answer to each action can be
  // checked.
  const call = async (input: object) => {
    const request = { spaceId, computerId, toolName: "browser", input };
    return (await ask(desktop.serviceUrl, "POST /dev/tool", request)).body;
  };
  const { content: listed } = await call({ action: "sessions" });
  // The listing begins with the id of the tab, followed by a space.
  const [browserTabId] = listed.split(" ");
  const nameInSettings = await page.evaluate(
    (id) => window.__TOVANE_RUNTIME__?.computerSettings.computerMap.get(String(id))?.label,
    computerId,
  );
  expect(listed).toContain(`(on ${nameInSettings})`);
  expect(await call({ action: "click", browserTabId, ref: "nothing" })).toMatchObject({
    isError: true,
    content: expect.stringContaining('There is no element "nothing"'),
  });

  const incognitoId = await page.evaluate(
    (url) => window.__TOVANE_RUNTIME__?.browser.openUrl({ url, incognito: true }),
    site.url(),
  );
  // The private tab must be live before the agent asks for it. Otherwise "no browser tab" would be
  // true just because it hadn't opened yet.
  await expect
    .poll(() =>
      page.evaluate(
        (id) => window.__TOVANE_RUNTIME__?.browser.hasLiveView(String(id)),
        incognitoId,
      ),
    )
    .toBe(true);
  expect(await call({ action: "snapshot", browserTabId: incognitoId })).toMatchObject({
    isError: true,
    content: expect.stringContaining(`There is no browser tab ${incognitoId}`),
  });
  expect((await call({ action: "sessions" })).content).not.toContain(incognitoId);

  // On the program's own pages the agent could sign in as the user, wherever they are open.
  const inbox = `${desktop.serviceUrl}/dev/inbox`;
  for (const way of [{ action: "nav", browserTabId }, { action: "tab_open" }]) {
    expect(await call({ ...way, url: inbox })).toMatchObject({ isError: true });
  }
  await call({ action: "network", browserTabId });
  // Here the page goes to the inbox by itself and not through the tool. As long as it is there,
  // the agent can neither read the tab nor find it in the list.
  await site.goto(inbox);
  expect(await call({ action: "content", browserTabId })).toMatchObject({ isError: true });
  expect((await call({ action: "sessions" })).content).not.toContain(browserTabId);
  await site.goBack();
  // Back on the site the tab can be used again, but the visit to the inbox must not show up among
  // its requests.
  expect(await call({ action: "network", browserTabId, filter: "inbox" })).toMatchObject({
    content: expect.stringContaining("nothing of that kind"),
  });

  // A hidden tab is used as well, and what is closed is gone for the user too, unless they open it again.
  expect((await call({ action: "content", browserTabId })).content).toContain("Sent by Ada");
  const url = new URL("/asks", site.url()).href;
  await call({ action: "nav", browserTabId, url });
  // Text in a form would be lost with the tab, so closing is refused until the call says
  // `discard`.
  await site.getByRole("textbox").evaluate((text: HTMLTextAreaElement) => {
    text.value = "Dear";
  });
  expect(await call({ action: "tab_close", browserTabId })).toMatchObject({
    isError: true,
    content: expect.stringContaining("typed text"),
  });
  expect((await call({ action: "tab_close", browserTabId, discard: true })).isError).toBe(false);
  // Gives the address once the view is gone and the newest closed entry is a tab with a URL. Until
  // then the result is something else, and the poll goes on.
  const closedPage = () =>
    page.evaluate((id) => {
      const { browser, recentlyClosed } = window.__TOVANE_RUNTIME__ ?? {};
      const [entry] = recentlyClosed?.entries ?? [];
      const config = entry?.kind === "tab" && entry.tabConfig;
      return !browser?.viewTabs.has(id) && config && "url" in config && config.url;
    }, browserTabId);
  await expect.poll(closedPage).toBe(url);
});

journey(
  "the agent can be stopped, and has no browser while the program is closed or shows another space",
  async ({ desktop, page: other, expect }) => {
    const email = await desktop.storeAccount({ spaces: ["Home", "Work"] });
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    await expect.poll(() => onlineDevice(page)).not.toBe(null);
    await send(page, "[mock:browse]");
    // Stopping still leaves a saved reply, but the guest book must not have been signed.
    await pressStop(page);
    await waitForSavedReply(page, 2);
    expect((await shownTexts(page)).at(-1)).not.toContain("Sent by");

    // The second page belongs to the same user and writes from "Home", while the desktop window
    // turns to "Work".
    await signInPage(other, { email });
    await switchSpace(page, "Work");
    await send(other, "[mock:browse]");
    // The count goes up by two with each message sent: 2, then 4, then 6.
    await waitForSavedReply(other, 4);
    expect((await shownTexts(other)).at(-1)).toContain(
      'no window of the user shows the space "Home"',
    );
    // With the program closed the agent must be given this reason and no longer the one about the
    // space.
    await desktop.quit();
    await send(other, "[mock:browse]");
    await waitForSavedReply(other, 6);
    expect((await shownTexts(other)).at(-1)).toContain("the desktop program is not open");
  },
);
