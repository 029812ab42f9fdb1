/*
 * Checks how the desktop program keeps an app in a view apart from the client's page. The first
 * journey leaves a text in the app and reads it again after the client has been reloaded and has
 * changed spaces; only then does it crash the app, hang it and close it, since these end the page
 * that holds the text. Whether the view shows is asked of the program's debug interface
 * throughout. The second journey cuts an installed app off from the network and lets it recover.
 */
import { ask } from "#platform/service/test-requests.ts";
import { panelsOf } from "../../helpers/page/panels.ts";
import { startWithApp } from "../../helpers/page/sample-app.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { switchSpace } from "../../helpers/page/sidebar.ts";
import { buttonOfTab, tabNamed } from "../../helpers/page/tab-strip.ts";
import { emptyThread } from "../../helpers/page/thread-pane.ts";
import { journey } from "../journey.ts";

journey(
  "in the desktop program an app has a view of its own, which goes on whatever becomes of the client's page",
  async ({ desktop, expect }) => {
    const started = await startWithApp(desktop);
    const { app } = started;
    let { page } = started;
    const field = app.getByRole("textbox");
    // What the driver types goes to the page that has the keyboard.
    await field.evaluate((input: HTMLInputElement) => {
      // Setting the value from a script fires no event, so the input event is sent by hand for the
      // app to notice the text.
      input.value = "Half an idea";
      input.dispatchEvent(new Event("input", { bubbles: true }));
    });
    // The app counts as shown if a view outside "/overlay/" has a left edge of 0 or more. One at x
    // = -2000 would still be in the stack, but count as put away. The variable for the page is
    // read at each call, so this goes on working after that is replaced further down.
    const isShown = () =>
      page.evaluate(async () => {
        const views = await window.tovane?.debug?.childViewStack();
        const { stack } = views as { stack: { url: string; bounds: { x: number } }[] };
        return stack.some(({ url, bounds }) => !url.includes("/overlay/") && bounds.x >= 0);
      });
    await expect.poll(isShown).toBe(true);

    // The program's keys work in the app too, and what they open lies above it.
    await field.press("Control+k");
    const palette = (await panelsOf(page)).getByRole("dialog");
    await palette.getByRole("listbox").waitFor();
    expect(await isShown()).toBe(true);
    await palette.press("Escape");
    await palette.waitFor({ state: "detached" });
    // The palette lies above the app and leaves it showing, while the settings have to put it away
    // until they are closed.
    await openSettings(page);
    await expect.poll(isShown).toBe(false);
    await page.keyboard.press("Escape");
    await expect.poll(isShown).toBe(true);

    // The reload can end the page's script context before the call has answered, so its error is
    // dropped. The Refresh button tells that the client is back.
    await page.evaluate(() => location.reload()).catch(() => {});
    await page.getByRole("button", { name: "Refresh" }).waitFor();
    await expect.poll(isShown).toBe(true);
    expect(await field.inputValue()).toBe("Half an idea");
    const email = await page.evaluate(() => window.__TOVANE_RUNTIME__?.session.user?.email);
    // The second space is made through the service for the email of the signed-in user, so that
    // there is one to switch to.
    await ask(desktop.serviceUrl, "POST /dev/spaces", { email, name: "Work" });
    await switchSpace(page, "Work");
    await expect.poll(isShown).toBe(false);
    await switchSpace(page, "Home");
    await expect.poll(isShown).toBe(true);
    expect(await field.inputValue()).toBe("Half an idea");
    const close = async () => {
      await tabNamed(page, "collects good ideas").hover();
      await buttonOfTab(page, "collects good ideas").click();
    };
    // This first close is called off, which must leave the view where it is. The one at the end
    // has to remove it.
    await close();
    const panels = await panelsOf(page);
    await panels.getByText("Leave this page?").waitFor();
    await panels.getByRole("button", { name: "Cancel" }).click();
    await expect.poll(isShown).toBe(true);

    // Being in fullscreen is not enough: the view must also be as wide as the screen, so an app
    // that merely fills its own pane doesn't pass.
    const isAlone = () =>
      app.evaluate(() => document.fullscreenElement !== null && innerWidth === screen.width);
    await field.click();
    await app.evaluate(() => document.documentElement.requestFullscreen());
    await expect.poll(isAlone).toBe(true);
    // What lies above it takes its own Escape.
    await field.press("Control+k");
    await palette.getByRole("listbox").waitFor();
    await palette.press("Escape");
    await palette.waitFor({ state: "detached" });
    expect(await isAlone()).toBe(true);
    await field.press("Escape");
    await expect.poll(isAlone).toBe(false);
    await tabNamed(page, "collects good ideas").hover();

    // One whose process ends comes back by itself.
    const session = await app.context().newCDPSession(app);
    // The crash takes away the process that would answer, so the call is not waited for and its
    // failure is ignored.
    session.send("Page.crash").catch(() => {});
    await page.getByText("Opening preview…").waitFor();
    await page.getByRole("button", { name: "Refresh" }).waitFor();
    await expect.poll(isShown).toBe(true);
    // Exactly one view may be left, so the new one has to replace the crashed one and not stand
    // beside it.
    expect(await page.evaluate(() => window.tovane?.debug?.listViews())).toHaveLength(1);

    // A page that hangs is given up when it is refreshed.
    await desktop.disconnect();
    // The page from before the disconnect is exchanged for the first window found now, and kept
    // only if the list is empty. The helpers above use the same variable and so follow along.
    [page = started.page] = await desktop.windows(1);
    const next = await desktop.view();
    // The loop never returns, so waiting for it would hang the test too. The error that comes when
    // the view is given up is dropped.
    next.evaluate("for (;;);").catch(() => {});
    // A null from reading the active tab's page is taken to mean that the app doesn't answer.
    const answers = () =>
      page.evaluate(async () => {
        const tabId = window.__TOVANE_RUNTIME__?.panes.work.tabs.activeTabId ?? "";
        return (await window.tovane?.app?.readPage({ tabId })) !== null;
      });
    await expect.poll(answers).toBe(false);
    await page.getByRole("button", { name: "Refresh" }).click();
    await expect.poll(answers).toBe(true);

    await close();
    const left = () => page.evaluate(() => window.tovane?.debug?.listViews());
    await expect.poll(left).toEqual([]);
  },
);

journey(
  "an installed app that can't be loaded says so, and can be tried again",
  async ({ desktop }) => {
    // The account is stored before the program starts, so the journey needs no steps for signing
    // in.
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.customize.open("apps"));
    const recipes = page.getByRole("group", { name: "Recipe box" });
    await recipes.getByRole("button", { name: "Install" }).click();
    await recipes.getByRole("img", { name: "Installed" }).waitFor();
    await recipes.click();
    await page.getByRole("button", { name: "Open", exact: true }).click();
    const app = await desktop.view();
    const content = app.getByText("uses it in Home.");
    await content.waitFor();

    // Every request of the view is refused, so the reload fails as if no server were there. The
    // route has to be removed before Retry is pressed, or the second try would fail the same way.
    await app.route("**/*", (route) => route.abort("connectionrefused"));
    await app.evaluate(() => location.reload()).catch(() => {});
    await page.getByText("Couldn't load Recipe box").waitFor();
    await app.unroute("**/*");
    await page.getByRole("button", { name: "Retry" }).click();
    await content.waitFor();
  },
);
