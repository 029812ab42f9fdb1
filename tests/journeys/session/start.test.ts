/*
 * Watches the first moments of the program: which address, language, code and workers it starts
 * with, and where early keys and links go. Many journeys hold back a script by keeping its route
 * unanswered, act while the page is half there, then let the script go and see what became of the
 * input. The rule they test is that early words reach the message box only if they were meant for
 * it. The last two journeys look at Tab and at web links in the running page.
 */
import type { Route } from "playwright-core";
import { expect } from "vitest";
import { waitForSync } from "../../helpers/page/local-database.ts";
import { openSettings } from "../../helpers/page/settings-page.ts";
import { accountButton, openSpace } from "../../helpers/page/sidebar.ts";
import {
  askForCode,
  enterCode,
  openSignedIn,
  signIn,
  storeAccount,
} from "../../helpers/page/sign-in.ts";
import { noteStartRequests, startRequests } from "../../helpers/page/start-requests.ts";
import { editorOf, messageBox, textIn } from "../../helpers/page/thread-pane.ts";
import { siteOn } from "../../helpers/page/web-pages.ts";
import { journey } from "../journey.ts";

journey("opens at any address, and takes an in-app link out of it", async ({ page }) => {
  // The second address carries a path, a query and a fragment, and all three have to survive.
  for (const address of ["/", "/ref/threads/7?tab=files#end"]) {
    await page.goto(address);
    await page.getByLabel("Email").waitFor();
    await page.locator("#boot-overlay").waitFor({ state: "detached" });
  }
  // The address bar is back at the program's own path, while the link waits in the tab's session
  // storage.
  expect(new URL(page.url()).pathname).toBe("/app/");
  expect(await page.evaluate(() => sessionStorage.getItem("tovane:launch-url"))).toMatch(
    /\/ref\/threads\/7\?tab=files#end$/,
  );
});

journey("speaks the stored language from its first view on", async ({ context, page }) => {
  // Runs before the page's own scripts in every new document. The assignment with ??= keeps the
  // first text that is not empty, so a wrong language that is corrected at once would still be
  // caught.
  await context.addInitScript(() => {
    new MutationObserver(() => {
      const text = document.querySelector("#root")?.textContent;
      if (text) document.documentElement.dataset.firstText ??= text;
    }).observe(document, { childList: true, subtree: true });
  });
  await page.goto("/");
  // "xx" is no language, so the page has to fall back to English. The stored value counts from the
  // next load on, hence the reload in each round.
  for (const [locale, text] of Object.entries({ xx: "Continue", de: "Weiter" })) {
    await page.evaluate((value) => localStorage.setItem("tovane:local:locale", value), locale);
    await page.reload();
    await page.locator("#root button").first().waitFor();
    expect(await page.locator("html").getAttribute("data-first-text")).toContain(text);
  }
});

journey("asks at once for all the code that its start needs", async ({ page }) => {
  // Has to come before goto, or the first requests would go unnoticed.
  await noteStartRequests(page);
  await page.addInitScript(() => localStorage.setItem("tovane:local:locale", "de"));
  await page.goto("/");
  await page.getByRole("button", { name: "Weiter", exact: true }).waitFor();
  const signedOut = await startRequests(page);
  // Someone who is signed out should not wait for code that only the signed-in program uses.
  expect(signedOut.first.join()).not.toMatch(/thread|conversation|workspace|kit-/);
  expect(signedOut.late).toEqual([]);

  await signIn(page);
  await page.getByRole("main").getByRole("textbox").waitFor();
  // Nothing may be asked for late with an account either, where the start needs more code.
  expect((await startRequests(page)).late).toEqual([]);
});

journey("opens a database in the worker that was started ahead", async ({ page }) => {
  await signIn(page, { spaces: ["Work"] });
  // Stores a second account beside the one with "Work", so that the page can change between two
  // databases.
  await storeAccount(page);
  // Counting begins after both accounts are in place and sees only the workers of the start below.
  let workers = 0;
  page.on("worker", () => workers++);
  const hasSpare = () => window.__TOVANE_SPARE_WORKER__ !== undefined;
  await openSignedIn(page);
  // One worker in all: the database was opened in the one started ahead. A database that started
  // its own would make two.
  expect(workers).toBe(1);

  await page.evaluate(() => window.__TOVANE_RUNTIME__?.accountGate.show());
  // Showing the choice of accounts starts the next spare. Waiting for it makes sure that the click
  // finds it ready.
  await page.waitForFunction(hasSpare);
  await page.locator(".is-blocking").getByRole("button", { name: "Work" }).click();
  await openSpace(page, "Work").waitFor();
  await waitForSync(page);
  // The second database took over the spare, which is the second worker. Had it been passed over,
  // there would be three.
  expect(workers).toBe(2);
});

journey("does not keep a worker that could not load its SQLite", async ({ context, page }) => {
  await context.route("**/*.wasm", (route) => route.abort());
  // Both listeners are in place before goto, since the worker may come and go quickly.
  const ended = new Promise((resolve) => page.once("worker", (one) => one.once("close", resolve)));
  await page.goto("/");
  await ended;

  // The file can be had again, but the failed worker is gone. The sign-in therefore succeeds only
  // with a new one.
  await context.unroute("**/*.wasm");
  await enterCode(page, await askForCode(page, `${crypto.randomUUID()}@test.example`));
  await waitForSync(page);
});

journey("keeps what is typed before there is a message box", async ({ page }) => {
  const openWithoutBox = async () => {
    // The promise hands over the first matching request, which stays open until someone continues
    // it. The pattern asks for exactly eight characters after "thread-", the hash in the name of a
    // built file.
    const held = new Promise<Route>((resolve) => page.route(/\/thread-[\w-]{8}\.js$/, resolve));
    // A goto that waited for the load event could hang on the held script, so it returns once the
    // navigation is committed.
    await page.goto("/", { waitUntil: "commit" });
    return held;
  };
  // Types all but the last character before the box exists and the last one after: "mornin", then
  // "g". This shows that early and late keys join in order.
  const writeEarly = async (text: string) => {
    const route = await openWithoutBox();
    await page.keyboard.type(text.slice(0, -1));
    await page.unroute(/\/thread-/);
    await route.continue();
    await messageBox(page).waitFor();
    await page.keyboard.type(text.slice(-1));
  };
  await storeAccount(page);
  // This load never gets its box. "Good " has to outlive it and stand before the words of the next
  // load.
  await openWithoutBox();
  await page.keyboard.type("Good ");
  await writeEarly("morning");
  expect(await textIn(messageBox(page))).toBe("Good morning");
  // The line break is typed as Enter while there is no box, and must stay a line break in the
  // text.
  await writeEarly(", all\nof you");
  expect(await textIn(messageBox(page))).toBe("Good morning, all\nof you");
});

journey(
  "hands no message what is typed for the site that has opened it",
  async ({ page, expect }) => {
    const { url } = await storeAccount(page);
    await page.goto(siteOn(url));
    const written = async (text: string) => {
      await editorOf(messageBox(page)).waitFor();
      await page.keyboard.type(text);
      return textIn(messageBox(page));
    };
    // The page goes to the program from the other site, which thereby becomes its referrer. The
    // timer lets evaluate return before its document is gone.
    await page.evaluate((url) => void setTimeout(() => location.assign(url)), url);
    // Words typed right after such an opening may have been meant for the other site, so they must
    // reach no message.
    expect(await written("the rest of a password")).toBe("");
    // After Escape, the keys are taken as meant for the program.
    await page.keyboard.press("Escape");
    expect(await written("Good ")).toBe("Good ");
    // The browser still names that site.
    await page.reload({ waitUntil: "commit" });
    expect(await written("morning")).toBe("Good morning");
  },
);

journey("hands no message what is typed after a reload for another field", async ({ page }) => {
  const writeThroughReload = async (text: string) => {
    const held = new Promise<Route>((resolve) => page.route(/\/page-[\w-]{8}\.js$/, resolve));
    await page.reload({ waitUntil: "commit" });
    const route = await held;
    // Waits for the field that takes early keys. It need not be visible, so being attached is
    // enough.
    await page.locator("textarea:focus").waitFor({ state: "attached" });
    await page.keyboard.type(text);
    await page.unroute(/\/page-/);
    await route.continue();
  };
  await signIn(page);
  await page.evaluate(() =>
    window.__TOVANE_RUNTIME__?.panes.navigation.openResource({ config: { type: "skills" } }),
  );
  const search = page.getByPlaceholder("Search skills").and(page.locator(":focus"));
  await search.waitFor();
  await page.keyboard.type("let");
  await writeThroughReload("ter");
  await search.waitFor();
  // "let" was typed before the reload and "ter" during it. The search field comes back with the
  // focus and receives both.
  await expect.poll(() => search.inputValue()).toBe("letter");

  // Its field does not come back.
  await openSettings(page);
  await page.keyboard.type("let");
  await writeThroughReload("ter");
  await editorOf(messageBox(page)).and(page.locator(":focus")).waitFor();
  // Settings are not open after the reload, so "ter" has lost its field. It must be dropped and
  // not end up in the message.
  expect(await textIn(messageBox(page))).toBe("");
});

journey("opens the palette that was asked for before there was one", async ({ page }) => {
  await storeAccount(page);
  const held = new Promise<Route>((resolve) => page.route(/\/page-[\w-]{8}\.js$/, resolve));
  await page.goto("/", { waitUntil: "commit" });
  const route = await held;
  await page.locator("textarea:focus").waitFor({ state: "attached" });
  await page.keyboard.type("Good morning");
  // The shortcut divides what is typed early: "Good morning" belongs to the message and "new conv"
  // to the palette, though neither exists yet.
  await page.keyboard.press("Control+K");
  await page.keyboard.type("new conv");
  await route.continue();
  const search = page.getByRole("combobox").and(page.locator(":focus"));
  await search.waitFor();
  expect(await search.inputValue()).toBe("new conv");

  await page.keyboard.press("Escape");
  await editorOf(messageBox(page)).and(page.locator(":focus")).waitFor();
  expect(await textIn(messageBox(page))).toBe("Good morning");
});

journey(
  "keeps early words for a message box that comes late, beneath a palette",
  async ({ page }) => {
    const held = new Promise<Route>((resolve) => page.route(/\/thread-[\w-]{8}\.js$/, resolve));
    await storeAccount(page);
    // The page's clock is replaced before the page loads, so that its timers can be moved on at
    // will.
    await page.clock.install();
    await page.goto("/", { waitUntil: "commit" });
    const route = await held;
    await page.keyboard.type("Good morn");
    await accountButton(page).waitFor();
    // Ten seconds pass for the page in an instant. The words typed before and after them, "Good
    // morn" and "ing", must still come together.
    await page.clock.fastForward(10_000);
    await page.keyboard.type("ing");
    await page.keyboard.press("Control+K");
    await page.getByRole("combobox").and(page.locator(":focus")).waitFor();

    await route.continue();
    // The box arrives beneath the open palette. The focus should reach it only after Escape.
    await page.locator("[data-chat-pane] [contenteditable]").waitFor();
    await page.keyboard.press("Escape");
    await editorOf(messageBox(page)).and(page.locator(":focus")).waitFor();
    expect(await textIn(messageBox(page))).toBe("Good morning");
  },
);

journey(
  "leaves the keyboard to a menu that was opened before the thread came",
  async ({ page }) => {
    const held = new Promise<Route>((resolve) => page.route(/\/thread-[\w-]{8}\.js$/, resolve));
    await storeAccount(page);
    await page.goto("/", { waitUntil: "commit" });
    // The thread's code is still held, so the menu is opened while no message box exists.
    await accountButton(page).click();
    await page.getByRole("menu").waitFor();

    await (await held).continue();
    // The arriving box must not take the focus. If it did, End and Enter would go to the message
    // and no dialog would open.
    await messageBox(page).waitFor();
    await page.keyboard.press("End");
    await page.keyboard.press("Enter");
    await page.getByRole("dialog").getByRole("button", { name: "Log out" }).waitFor();
  },
);

journey("keeps Tab from walking through the chrome", async ({ page }) => {
  await signIn(page);
  await editorOf(messageBox(page)).and(page.locator(":focus")).waitFor();
  const focused = () => page.evaluate(() => document.activeElement?.tagName);
  await page.getByRole("button", { name: "Hide sidebar" }).focus();
  await page.keyboard.press("Tab");
  // Tab from a sidebar button ends at the body instead of moving on to the next button.
  expect(await focused()).toBe("BODY");

  await page.evaluate(() =>
    document.querySelector("main")?.append(document.createElement("textarea")),
  );
  await page.locator("main > textarea").focus();
  await page.keyboard.press("Tab");
  // Within main, Tab leaves the focus in the field too.
  expect(await focused()).toBe("TEXTAREA");

  // Sets data-allow-shell-tab-focus on main, which lifts the rule, so Shift+Tab now reaches a
  // button.
  await page.locator("main").evaluate((main) => {
    main.dataset.allowShellTabFocus = "true";
  });
  await page.keyboard.press("Shift+Tab");
  expect(await focused()).toBe("BUTTON");
});

journey("opens web links beside the program, never in its place", async ({ context, page }) => {
  // The route belongs to the context, so it also answers for the pages that the links open.
  await context.route("http://localhost:9/*", (route) => route.fulfill({ body: "elsewhere" }));
  await signIn(page);
  await page.locator("main").evaluate((main) => {
    main.insertAdjacentHTML("beforeend", '<a href="http://localhost:9/link">link</a>');
  });
  const openedBy = async (act: () => Promise<unknown>) => {
    // Waits for the new page before acting, so that one that opens at once is not missed.
    const [opened] = await Promise.all([context.waitForEvent("page"), act()]);
    return opened.url();
  };
  expect(await openedBy(() => page.getByRole("link", { name: "link" }).click())).toBe(
    "http://localhost:9/link",
  );

  // A preview frame reports its links. Only a press in it opens one; a script, or a message from anywhere
  // else, opens nothing.
  const pressPreviewLink = async (pressed: string) => {
    await page.evaluate((url) => {
      const message = (url: string) => ({ type: "tovane-preview-link", url, meta: false });
      const say = (url: string) =>
        `parent.postMessage(${JSON.stringify(message(url))}, { targetOrigin: "*", includeUserActivation: true });`;
      // Comes from the page's own window instead of a frame, so it must open nothing.
      window.postMessage(message("http://localhost:9/forged"));
      const frame = document.createElement("iframe");
      // Scripts may run, but without allow-same-origin the frame has an origin of its own and can
      // reach the page only through messages.
      frame.setAttribute("sandbox", "allow-scripts");
      // One press sends two messages, of which only the first may open a page.
      const twice = say(url) + say("http://localhost:9/second");
      frame.srcdoc = `<button>press</button><script>
        ${say("http://localhost:9/unasked")} onclick = () => { ${twice} }</script>`;
      frame.style.cssText = "position: fixed; inset: 0; z-index: 1000";
      document.querySelector("main")?.append(frame);
    }, pressed);
    await page.frameLocator("main > iframe").getByRole("button").click();
  };
  // Even a real press must not open an address that is not a web link.
  await pressPreviewLink("vbscript:x");
  // Opens the program anew, which removes the first frame; with two of them, the locator for the
  // button would be ambiguous.
  await openSignedIn(page);
  const preview = "http://localhost:9/preview";
  expect(await openedBy(() => pressPreviewLink(preview))).toBe(preview);
  // The program, the link and the preview make three. A page for the forged, unasked or second
  // address, or for the script address, would raise the number.
  expect(context.pages()).toHaveLength(3);
  // The program is still in its own tab, so no link has replaced it.
  expect(await page.locator("main").count()).toBe(1);
});
