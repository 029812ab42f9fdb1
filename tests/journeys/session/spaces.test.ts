/*
 * Takes spaces through creation, renaming, switching, deletion and a failing first sync, as seen
 * in one or two browsers. Many journeys steer the service through failSync or another fault, to
 * show what the page does before an answer comes or when it is a failure. Such a fault has to be
 * set before the step that it should meet, and it is lifted when the journey wants the service to
 * answer again. The results are read from the page, from the local database or from the service
 * itself.
 */
import type { Page } from "playwright-core";
import { expect } from "vitest";
import { ask, signInByCode } from "#platform/service/test-requests.ts";
import { waitForRows } from "../../helpers/page/local-database.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import {
  chooseInAccountMenu,
  openSpace,
  openSpaceForm,
  switchSpace,
} from "../../helpers/page/sidebar.ts";
import { apiTokenOf, openSignedIn, signIn, storeAccount } from "../../helpers/page/sign-in.ts";
import { messageBox, textIn } from "../../helpers/page/thread-pane.ts";
import { copyingJourney, journey } from "../journey.ts";

const button = (page: Page, name: string) => page.getByRole("button", { name, exact: true });

async function renameOpenSpace(page: Page, name: string) {
  await openSettings(page);
  await page.getByLabel("Space name").fill(name);
  await page.keyboard.press("Enter");
}

async function deleteOpenSpace(page: Page, name: string) {
  await openSettings(page);
  await button(page, "Delete space").click();
  // The dialog wants the name of the space typed before Enter confirms, so the name passed in must
  // be the current one.
  await page.getByRole("dialog").getByRole("textbox").fill(name);
  await page.keyboard.press("Enter");
}

/**
 * Puts a fault on the connection that sync asks for. The caller's fields say which: status makes
 * it fail, delayMs holds its answer back, and times: 0 lifts the fault.
 */
const failSync = (url: string, fault: object) =>
  ask(url, "POST /dev/faults", { method: "GET", path: "/sync/connection", ...fault });

journey("a new space is there before its row", async ({ page, ownService: { url } }) => {
  const { email } = await signIn(page, { url });
  await openSpaceForm(page);
  await page.getByLabel("Space name").fill("Team Alpha 2!");
  // Holds sync back before the space is created, so its row cannot arrive while the page already
  // shows it.
  await failSync(url, { delayMs: 60_000 });
  await button(page, "Create space").click();
  await openSpace(page, "Team Alpha 2!").waitFor();
  // Still no row besides Home, so what the sidebar shows and the renaming below do not depend on
  // one.
  await waitForRows(page, 0, "SELECT id FROM spaces WHERE name != 'Home'");
  await renameOpenSpace(page, "Team Beta");
  // Keeps this very element. If the arriving row caused it to be built anew, isConnected would be
  // false below.
  const row = await openSpace(page, "Team Beta").elementHandle();

  await failSync(url, { times: 0 });
  await waitForRows(page, 1, "SELECT id FROM spaces WHERE name = 'Team Beta'");
  expect(await row?.evaluate((element) => element.isConnected)).toBe(true);
  const { user } = await signInByCode(url, email);
  // The identifier comes from the first name, "Team Alpha 2!", and the renaming to "Team Beta"
  // leaves it alone.
  expect(user.spaces.map(({ identifier }) => identifier)).toEqual(["home", "team-alpha-2"]);
});

journey(
  "another browser follows a new name, a logo and a deletion",
  async ({ page, otherPage: other }) => {
    const { email, url } = await signIn(page, { spaces: ["Gamma", "Beta", "Alpha"] });
    await signIn(other, { email, url });
    for (const window of [page, other]) await switchSpace(window, "Gamma");

    await renameOpenSpace(page, "Delta");
    await openSpace(other, "Delta").waitFor();

    // The chooser is awaited before the click that opens it, or its event could pass unseen.
    const [chooser] = await Promise.all([
      page.waitForEvent("filechooser"),
      page.getByRole("button", { name: "Space logo" }).click(),
    ]);
    await chooser.setFiles("frontend/public/share.png");
    await page.getByRole("dialog").getByRole("button", { name: "Save" }).click();
    // The width is undefined without an image and 0 until it has loaded. Both count as false, so
    // the wait ends only with a logo that is really drawn.
    await other.waitForFunction(
      () => document.querySelector<HTMLImageElement>("nav img")?.naturalWidth,
    );

    // Else the answer to this question would delete the space that opens in its place.
    await openSettings(other);
    await button(other, "Delete space").click();
    await other.getByRole("dialog").waitFor();
    await deleteOpenSpace(page, "Delta");
    for (const window of [page, other]) await openSpace(window, "Alpha").waitFor();
    await other.getByRole("dialog").waitFor({ state: "detached" });
    await chooseInAccountMenu(other, "Switch account", "Manage accounts");
    await button(other, "Beta").waitFor();
    // The wait for "Beta" makes sure that the list is there, as count() would also give 0 for an
    // empty page.
    expect(await button(other, "Delta").count()).toBe(0);
  },
);

journey("a space that the service does not delete is back and open", async ({ page }) => {
  const { url, spaceId } = await signIn(page, { spaces: ["Only"] });
  // The fault covers one deletion of this space only, so the second attempt below goes through.
  const fault = { method: "DELETE", path: `/spaces/${spaceId}`, status: 500, times: 1 };
  await ask(url, "POST /dev/faults", fault);
  await deleteOpenSpace(page, "Only");
  await page.getByText("This failure was asked for.").waitFor();
  await openSpace(page, "Only").waitFor();

  await deleteOpenSpace(page, "Only");
  // Counts only rows without a deletion date, so a row that is kept but marked as deleted does not
  // hold this up.
  await waitForRows(page, 0, "SELECT id FROM spaces WHERE deleted_at IS NULL");
  await page.reload();
  await page.getByRole("heading", { name: "How did you hear about Tovane?" }).waitFor();
});

copyingJourney("a first sync that fails can be tried again", async ({ page, ownService }) => {
  const { url } = ownService;
  await failSync(url, { status: 503 });
  await storeAccount(page, { url });
  const card = page.getByRole("alert").filter({ hasText: "Something went wrong" });
  await page.goto(url);
  await button(page, "Copy error").click();
  const copied = await page.evaluate(() => navigator.clipboard.readText());
  // What was copied must be the very text that the card shows.
  expect(await card.getByRole("paragraph").textContent()).toBe(copied);
  await button(page, "More options").click();
  await page.getByRole("menuitem", { name: "Log out" }).waitFor();

  // Now the failure is held back, which leaves time to type while the page is still starting.
  await failSync(url, { status: 503, delayMs: 60_000 });
  await page.reload();
  await page.keyboard.type("Hello");
  // Ends the delay, then sets the failure again without one, so that the card comes soon.
  await failSync(url, { times: 0 });
  await failSync(url, { status: 503 });
  await card.waitFor();
  await page.locator("#boot-overlay").waitFor({ state: "detached" });
  // The engine also tries again by itself; while its answer is held back, only Retry ends the card.
  await failSync(url, { delayMs: 60_000 });
  await button(page, "Retry").click();
  await card.waitFor({ state: "detached" });
  await failSync(url, { times: 0 });
  await openSpace(page, "Home").waitFor();
  // The word was typed before the failure and has to outlast both the card and the retry.
  expect(await textIn(messageBox(page))).toBe("Hello");
});

journey("a change of the space waits for nothing, and lasts", async ({ context, page }) => {
  await signIn(page, { spaces: ["Alpha", "Beta"] });
  await switchSpace(page, "Alpha");
  // Otherwise the observer below could note the loading screen of the start as one of the switch.
  await page.locator(".boot-gate-layer").waitFor({ state: "detached" });
  // Until the other space shows, nothing that is asked for gets an answer.
  const loadingScreens = await page.evaluateHandle(() => {
    // The handle refers to this same array, so jsonValue() below also reads what the observer adds
    // later.
    const seen: string[] = [];
    const runtime = window.__TOVANE_RUNTIME__ as NonNullable<Window["__TOVANE_RUNTIME__"]>;
    const send = runtime.fetch;
    const isShown = () => document.querySelector('[aria-description="Beta"]') !== null;
    let answer = () => {};
    const shown = new Promise<void>((resolve) => {
      answer = resolve;
    });
    // Every request through the runtime now waits for "Beta" to show. If the switch itself needed
    // an answer, neither could go first and the journey would run out of time. Object() returns
    // the same object, only without the type that guards its fields.
    Object(runtime).fetch = (url: string, init: RequestInit) => shown.then(() => send(url, init));
    // Attributes are observed too, since the mark of the open space can change on an element that
    // is already there.
    new MutationObserver(() => {
      if (document.querySelector(".boot-gate-layer")) seen.push("loading screen");
      if (isShown()) answer();
    }).observe(document.body, { attributes: true, childList: true, subtree: true });
    return seen;
  });
  await switchSpace(page, "Beta");
  expect(await loadingScreens.jsonValue()).toEqual([]);

  await page.reload();
  await openSpace(page, "Beta").waitFor();
  const second = await context.newPage();
  await openSignedIn(second);
  await openSpace(second, "Beta").waitFor();
});

journey("the window's own buttons cover none of the page's", async ({ page, ownService }) => {
  const { url } = ownService;
  await page.addInitScript(() => {
    // Marks the runtime as that of the desktop program at the moment it is assigned, before the
    // page can read its platform from the window. The accessor then gives way to an ordinary
    // property, which configurable permits.
    const asDesktop = (runtime: object) => {
      const value = Object.assign(runtime, { platform: "desktop" });
      Object.defineProperty(window, "__TOVANE_RUNTIME__", { value, writable: true });
    };
    Object.defineProperty(window, "__TOVANE_RUNTIME__", { set: asDesktop, configurable: true });
  });
  // A failing sync keeps the page at its error card, whose menu is the first one to test.
  await failSync(url, { status: 503 });
  await storeAccount(page, { url });
  await page.goto(url);
  await page.locator("#window-controls .tv-window-controls--linux").waitFor();
  // The click is the check: Playwright does not click a button that another element covers, so
  // window controls lying above it would make this time out.
  await button(page, "More options").click();
  await page.getByRole("menuitem", { name: "Check for updates" }).click();
  const dialog = page.getByRole("dialog").filter({ hasText: "App updates" });
  await dialog.getByText("App is up to date").waitFor();

  await failSync(url, { times: 0 });
  await page.reload();
  await openSpace(page, "Home").waitFor();
  // Settings are the second place where a button could lie beneath the window's own.
  await page.evaluate(() => window.__TOVANE_RUNTIME__?.settings.open());
  await button(page, "Close").click();
  await page.locator("[data-app-surface]").waitFor({ state: "detached" });
});

journey("who loses their only space while writing finds the text in the next", async ({ page }) => {
  const account = await signIn(page);
  await messageBox(page).click();
  await page.keyboard.type("Half a thought");
  const token = await apiTokenOf(account);
  // Deletes the space behind the page's back, as another device would, while the text is still
  // unsent.
  await ask(account.url, `DELETE /spaces/${account.spaceId}`, null, token);
  await button(page, "Skip").waitFor();
  // The text must not depend on the memory of the running page.
  await page.reload();
  await button(page, "Skip").click();
  await button(page, "Skip for now").click();
  await button(page, "Chat here in Tovane").click();
  await messageBox(page).getByText("Half a thought").waitFor();
});
