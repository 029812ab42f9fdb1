/*
 * Checks the list of chats, its pins and names, and how the sidebar itself is sized, hidden and
 * peeked at. Many journeys start from openWithChats, which stores numbered chats at the service
 * before the browser signs in, so the page meets them as existing data. Messages posted straight
 * to the service stand for events that no open page has caused. Where timing or drawing matters, a
 * script in the page takes notes on the window or in an array, and the test reads them afterwards.
 */
import type { Locator, Page, Route } from "playwright-core";
import { inject } from "vitest";
import { signIn as signInAtService } from "#platform/service/sync/testing.ts";
import { post } from "../../bench/meters/remote-threads.ts";
import type { Fiber } from "../../bench/meters/render-count.ts";
import { uploadChats } from "../../helpers/many-chats.ts";
import {
  chatRow,
  chatRows,
  chooseInAccountMenu,
  chooseInChatMenu,
  newConversation,
  sidebar,
  unreadMark,
} from "../../helpers/page/sidebar.ts";
import { signIn } from "../../helpers/page/sign-in.ts";
import {
  button,
  openMainThread,
  play,
  send,
  shownThread,
  transcript,
} from "../../helpers/page/thread-pane.ts";
import { journey, threadJourney } from "../journey.ts";

declare global {
  interface Window {
    /** The titles of the chats whose rows were drawn again. */
    redrawnChats: Set<unknown>;
  }
}

/**
 * The service that journeys share. A journey that stops its service takes ownService instead, so
 * that others keep theirs.
 */
const url = inject("serviceUrl");
const nameField = (page: Page) => page.getByRole("textbox", { name: "Chat name" });
/**
 * A row's text has further lines, such as its time: "Chat 4" over "now" gives "Chat 4".
 */
const firstLines = async (rows: Locator) =>
  (await rows.allInnerTexts()).map((text) => text.split("\n")[0]);

/**
 * The name given to the service and the email typed in the browser must belong together, or the
 * page would open another account without the chats. The ids follow the titles from zero: ids[2]
 * is "Chat 3".
 */
async function openWithChats(page: Page, count: number) {
  const name = crypto.randomUUID().slice(0, 13);
  const user = await signInAtService(url, name);
  const ids = await uploadChats(user, count);
  const email = `${name}@test.example`;
  await signIn(page, { email });
  await shownThread(page, "Tovane").waitFor();
  return { user, ids, email };
}

journey(
  "an answer marks its chat until it is read, in every browser",
  async ({ page, otherPage }) => {
    const { user, ids, email } = await openWithChats(page, 3);
    await signIn(otherPage, { email });
    // Posted past both browsers, so neither counts as the one that wrote it and both have to show
    // the mark.
    await post(url, user, String(ids[2]), "[mock:text-only,100]");
    for (const each of [page, otherPage]) await unreadMark(each, "Chat 3").waitFor();
    await chatRow(page, "Chat 3").click();
    await shownThread(page, "Chat 3").waitFor();
    // One browser opened the chat; the time in the row has to appear in the other as well.
    for (const each of [page, otherPage]) await chatRow(each, "Chat 3").getByText("now").waitFor();
  },
);

threadJourney("a chat is renamed in its row", async ({ page, expect }) => {
  await newConversation(page);
  await send(page, "Plans");
  // The agent's question stays open throughout the renaming, so that a key meant for the name
  // could be seen to answer it by mistake.
  await button(page, "Cancel").waitFor();

  await chooseInChatMenu(page, "Plans", "Rename");
  await nameField(page).and(page.locator(":focus")).waitFor();
  await page.keyboard.type("Other");
  // The old name was selected when the field opened, so typing replaced it; otherwise the value
  // would hold "Plans" too.
  expect(await nameField(page).inputValue()).toBe("Other");
  await page.keyboard.press("Escape");

  await chooseInChatMenu(page, "Plans", "Rename");
  // A name of blanks counts as none, and the chat becomes "Untitled".
  await nameField(page).fill("   ");
  await page.keyboard.press("Enter");
  await chatRow(page, "Untitled").waitFor();
  await shownThread(page, "Untitled").waitFor();
  // The Escape was no answer to the agent's question.
  expect(await button(page, "Cancel").isVisible()).toBe(true);

  await chooseInChatMenu(page, "Untitled", "Rename");
  await nameField(page).and(page.locator(":focus")).waitFor();
  await page.keyboard.type("Half");
  // The window has lost the keyboard.
  await nameField(page).dispatchEvent("focusout");
  // The event is sent by hand and the focus is really still there, so these keys go on with the
  // same name.
  await page.keyboard.type(" a name");
  // Types across a reload. The early words go to a field that is there before the app has loaded,
  // the late ones to the name field once it has the keyboard again; both have to end up in one
  // name.
  const typeInNextPage = async (early: string, late: string) => {
    // The promise resolves with the route itself, which holds the request until continue is
    // called. It must be in place before the reload.
    const code = new Promise<Route>((hold) => page.route("**/assets/engine-*", hold, { times: 1 }));
    // The timer lets this call return before the page it runs in goes away.
    await page.evaluate(() => void setTimeout(() => location.reload()));
    await page.locator("textarea#first-words:focus").waitFor({ state: "attached" });
    await page.keyboard.type(early);
    await (await code).continue();
    await nameField(page).and(page.locator(":focus")).waitFor();
    await page.keyboard.type(late);
    await page.keyboard.press("Enter");
  };
  // "Half", " a name", ", the" and " other" come from two pages and make one name.
  await typeInNextPage(", the", " other");
  await chatRow(page, "Half a name, the other").waitFor();

  await chooseInChatMenu(page, "Half a name, the other", "Rename");
  await nameField(page).and(page.locator(":focus")).waitFor();
  // Here nothing was typed before the reload, so the old name is still selected and "A new"
  // replaces it instead of being added.
  await typeInNextPage("A new", " one");
  await chatRow(page, "A new one").waitFor();
});

journey(
  "a name can be typed in a peek, and is kept when its row is scrolled away",
  async ({ page }) => {
    await openWithChats(page, 40);
    // Hides the sidebar; once the main part starts at 0, the pointer at the left edge makes it
    // peek.
    await page.keyboard.press("Control+e");
    await page.waitForFunction(
      () => document.querySelector("main")?.getBoundingClientRect().x === 0,
    );
    await page.mouse.move(5, 300);
    // The word boundary keeps "Chat 2" from also matching "Chat 20" to "Chat 29".
    await chooseInChatMenu(page, "Chat 2\\b", "Rename");
    await nameField(page).and(page.locator(":focus")).waitFor();
    await page.mouse.move(800, 300);
    // For longer than a peek outlasts the pointer.
    await page.keyboard.type("Travel", { delay: 60 });
    // The wheel turns what lies under the pointer, so the pointer has to be over the list. Enter
    // is never pressed: scrolling the row away is what saves the name.
    await chatRow(page, "Chat 3\\b").hover();
    await page.mouse.wheel(0, 100_000);
    await chatRow(page, "Chat 40").waitFor();
    await page.mouse.wheel(0, -100_000);
    await chatRow(page, "Travel").waitFor();
  },
);

journey("pins are sorted by dragging, and outlast a reload", async ({ page, expect }) => {
  await openWithChats(page, 4);
  // A new pin goes to the top, so pinning 2, 3 and 4 in turn gives 4, 3, 2. Chat 1 stays unpinned
  // below them.
  for (const title of ["Chat 2", "Chat 3", "Chat 4"]) await chooseInChatMenu(page, title, "Pin");
  const chats = () => firstLines(chatRows(page));
  await expect.poll(chats).toEqual(["Tovane", "Chat 4", "Chat 3", "Chat 2", "Chat 1"]);
  const drag = async (title: string, distance: number) => {
    await chatRow(page, title).hover();
    const { y = 0, height = 0 } = (await chatRow(page, title).boundingBox()) ?? {};
    await page.mouse.down();
    await page.mouse.move(130, y + height / 2 + distance, { steps: 4 });
    await page.mouse.up();
  };
  // The distance reaches past the pins, yet the chat stops as the last of them, above the unpinned
  // one.
  await drag("Chat 4", 200);
  await expect.poll(chats).toEqual(["Tovane", "Chat 3", "Chat 2", "Chat 4", "Chat 1"]);
  // The drag must not also count as a click that opens the chat.
  expect(await shownThread(page, "Tovane").count()).toBe(1);
  // A movement of 5 pixels is still a click.
  await drag("Chat 2", 5);
  await shownThread(page, "Chat 2").waitFor();

  await page.evaluate(() => {
    const pins = window.__TOVANE_RUNTIME__?.panes.sidebarPins;
    pins?.pinConfig({ type: "vault" }, "Vault");
    pins?.pinConfig({ type: "skills" }, "Skills");
  });
  const pins = sidebar(page).getByRole("region", { name: "Pinned" }).getByRole("link");
  // Vault and Skills change places, and the reload follows at once, so the new order has to be
  // stored by then.
  await pins.last().dragTo(pins.first());
  await page.reload();
  await expect.poll(() => firstLines(pins)).toEqual(["Skills", "Vault"]);
  await expect.poll(chats).toEqual(["Tovane", "Chat 3", "Chat 2", "Chat 4", "Chat 1"]);
  await pins.last().click();
  await page.getByRole("tab", { name: "Vault", selected: true }).waitFor();
  await pins.first().hover();
  await button(page, "Unpin").click();
  await expect.poll(() => firstLines(pins)).toEqual(["Vault"]);
  // Unpinning has opened no tab for Skills; the one from the click on Vault is still alone.
  expect(await page.getByRole("tab").count()).toBe(1);
});

journey(
  "a long list draws the rows in view, and again only what changes",
  async ({ page, expect }) => {
    // React looks for the hook while it loads, so the hook has to be there before the page's own
    // code.
    await page.addInitScript(noteRedrawnChats);
    const { user, ids } = await openWithChats(page, 120);
    const redrawn = () =>
      page.evaluate(() => {
        // Copied and cleared in one go, so no drawing between two reads is lost or counted twice.
        const titles = [...window.redrawnChats];
        window.redrawnChats.clear();
        return titles;
      });
    await chatRow(page, "Chat 3\\b").hover();
    await page.mouse.wheel(0, 100_000);
    await chatRow(page, "Chat 120").waitFor();
    // The bound is 11 + 20 = 31 rows, well below the 120 chats.
    expect(await chatRows(page).count()).toBeLessThanOrEqual(Math.floor(620 / 56) + 20);
    await page.mouse.wheel(0, -100_000);
    await chatRow(page, "Chat 3\\b").click();
    await shownThread(page, "Chat 3").waitFor();

    // Throws away what scrolling and opening the chat have drawn.
    await redrawn();
    await post(url, user, String(ids[4]), "[mock:text-only,100]");
    await unreadMark(page, "Chat 5").waitFor();
    await send(page, "[mock:text-only,600000]");
    const answerLength = async () => (await transcript(page).innerText()).length;
    const changed = new Set<unknown>();
    // The service tells in steps that the chat is at work. From then on the answer alone grows.
    await expect
      .poll(async () => {
        // A round counts only after the answer has grown by more than 100 characters, so an empty
        // list means that no row was drawn while text came in. Titles from earlier rounds are
        // kept, for the check that no third chat was touched.
        const length = await answerLength();
        await expect.poll(answerLength).toBeGreaterThan(length + 100);
        const titles = await redrawn();
        for (const title of titles) changed.add(title);
        return titles;
      })
      .toEqual([]);
    expect([...changed].sort()).toEqual(["Chat 3", "Chat 5"]);
  },
);

/** Runs in the page: stands where developer tools would listen to React. */
function noteRedrawnChats() {
  window.redrawnChats = new Set();
  const performedWork = 1;
  // Walks the tree and hands the nearest row's chat down, so that work in any part of a row counts
  // for its chat.
  const visit = (first: Fiber | null, outer?: { title: string }) => {
    for (let fiber = first; fiber; fiber = fiber.sibling) {
      // Object turns missing props into an empty object, on which "in" does not throw.
      const props = Object(fiber.memoizedProps);
      const chat = "pinId" in props ? props.node : outer;
      // A fiber without an alternate is drawn for the first time, which is not drawing again. The
      // flag tells that the component really ran.
      if (chat && fiber.alternate && fiber.flags & performedWork)
        window.redrawnChats.add(chat.title);
      // When both versions share their child, React has skipped what lies below, and flags found
      // there would be from an earlier commit.
      if (fiber.child !== fiber.alternate?.child) visit(fiber.child, chat);
    }
  };
  Object.assign(window, {
    __REACT_DEVTOOLS_GLOBAL_HOOK__: {
      supportsFiber: true,
      inject: () => 1,
      onCommitFiberRoot: (_id: number, root: { current: Fiber }) => visit(root.current),
    },
  });
}

journey("the header tells when the service is gone", async ({ page, expect, ownService }) => {
  await signIn(page, { url: ownService.url });
  const title = sidebar(page).getByRole("heading", { name: "Chats" });
  await title.waitFor();
  const changes = await sidebar(page).evaluateHandle((aside) => {
    // A text is drawn in the task that chooses it, however long a busy page takes over that.
    const tabs = window.__TOVANE_RUNTIME__?.panes.sidebarPins.tabs;
    // The method is bound before the property is replaced, as the replacement calls it.
    const choose = tabs?.showConnectionState.bind(tabs);
    let chosenAt = Number.NaN;
    Object.defineProperty(tabs, "showConnectionState", {
      value() {
        // The time is taken before the choice, and kept only if the label has changed. A call that
        // chooses the same text again does not move it.
        const [now, before] = [performance.now(), tabs?.connectionLabel];
        choose?.();
        if (tabs?.connectionLabel !== before) chosenAt = now;
      },
    });
    const seen: { text: unknown; chosenAt: number; drawnAt: number }[] = [];
    new MutationObserver(() => {
      const text = aside.querySelector(
        ":not([aria-hidden]) > * > :is([role=status], h2)",
      )?.textContent;
      // The header starts as "Chats", so that text is noted only when it returns after another.
      // Changes elsewhere in the sidebar leave the text equal and are passed over.
      if (text === (seen.at(-1)?.text ?? "Chats")) return;
      seen.push({ text, chosenAt, drawnAt: performance.now() });
    }).observe(aside, { subtree: true, childList: true });
    // The handle refers to this very array, which the observer goes on filling while the service
    // is down.
    return seen;
  });

  await ownService.stop("SIGKILL");
  await sidebar(page).getByRole("status").waitFor();
  await ownService.restart();
  await title.waitFor();
  const seen = await changes.jsonValue();
  expect(seen.length).toBeGreaterThan(1);
  // The last entry is the title's return and has no successor. For the others, a text chosen at
  // 1000 ms may be followed by the next one at 4000 ms at the earliest, so none just flickers by.
  for (const [index, { text, chosenAt }] of seen.slice(0, -1).entries()) {
    expect(text).toMatch(/^(Offline|Connecting\.\.\.)$/);
    expect(Number(seen[index + 1]?.drawnAt) - chosenAt).toBeGreaterThanOrEqual(3000);
  }
});

journey("the sidebar is resized, hidden and peeked at", async ({ page, expect }) => {
  await openMainThread(page);
  // The left edge of the main part is the sidebar's width. It is 0 when the sidebar is hidden, and
  // also when it peeks, as it then lies over the page.
  const edge = () => page.locator("main").evaluate((main) => main.getBoundingClientRect().left);
  // A hidden sidebar stays in the document inside an inert element, so its presence alone tells
  // nothing.
  const isShown = () => page.locator("aside").evaluate((aside) => !aside.closest("[inert]"));
  const dragEdgeTo = async (x: number) => {
    // The grip is held 2 pixels left of the edge, and the target is moved by as much, so the edge
    // itself lands on x.
    await page.mouse.move((await edge()) - 2, 300);
    await page.mouse.down();
    await page.mouse.move(x - 2, 300, { steps: 4 });
    await page.mouse.up();
  };
  // Pairs of where the edge is dragged and the width that follows: 600 stops at 400, 150 is held
  // at 260, 330 is taken as it is, and 100 hides the sidebar.
  for (const [x, width] of [
    [600, 400],
    [150, 260],
    [330, 330],
    [100, 0],
  ] as const) {
    await dragEdgeTo(x);
    await expect.poll(edge).toBe(width);
  }

  await page.mouse.move(5, 300);
  await expect.poll(isShown).toBe(true);
  expect(await edge()).toBe(0);
  // An open menu or dialog keeps the peek although the pointer has left. After Escape the pointer
  // goes back over the sidebar, so the peek lasts into the next round.
  for (const name of ["Developers' menu", "Account"]) {
    await page.locator("aside").getByRole("button", { name, exact: true }).click();
    await page.locator("[role=dialog], [role=menu]").waitFor();
    await page.mouse.move(800, 300, { steps: 4 });
    // For longer than a peek outlasts the pointer.
    await page.waitForTimeout(500);
    expect(await isShown(), name).toBe(true);
    await page.keyboard.press("Escape");
    await page.mouse.move(100, 300, { steps: 4 });
  }
  await page.mouse.move(800, 300, { steps: 4 });
  await expect.poll(isShown).toBe(false);
  await button(page, "Home").last().click();
  await page.getByRole("menuitem", { name: "Settings" }).waitFor();
  await page.keyboard.press("Escape");
  await page.getByRole("menu").waitFor({ state: "detached" });
  await page.keyboard.press("Control+e");
  // The width from before the hiding drag returns.
  await expect.poll(edge).toBe(330);

  // In a narrow window the sidebar lies over the page when shown, so the edge stays at 0.
  await page.setViewportSize({ width: 700, height: 720 });
  await page.reload();
  const show = page.locator("main").getByRole("button", { name: "Show sidebar" });
  const hideByPress = [
    () => page.mouse.click(600, 300),
    // Who opens a chat wants to see it.
    () => chatRow(page, "Tovane").click(),
  ];
  for (const hide of hideByPress) {
    await show.click();
    await expect.poll(isShown).toBe(true);
    expect(await edge()).toBe(0);
    await hide();
    await expect.poll(isShown).toBe(false);
  }
});

journey(
  "home leads to what waits, and the account menu to the download",
  async ({ page, context, expect }) => {
    await openMainThread(page);
    await newConversation(page);
    await send(page, "Plans");
    await button(page, "Cancel").waitFor();
    // Leaves the chat with its question open, so that Home has something to lead back to.
    await chatRow(page, "Tovane").click();
    await button(page, "Home").click();
    await sidebar(page).getByRole("button", { name: "1 thing needs you Plans" }).click();
    await shownThread(page, "Plans").waitFor();

    const step = { tool: "fs", input: { action: "list" }, ask: { title: "Look?", elements: [] } };
    // The question now comes from a child thread, and the button has to name and open that one.
    await play(page, { child: "Its part", steps: [step] });
    await sidebar(page).getByRole("button", { name: "1 thing needs you Its part" }).click();
    await shownThread(page, "Its part").waitFor();
    await button(page, "Cancel").click();
    await page.getByText("needs you").waitFor({ state: "detached" });

    await chooseInAccountMenu(page, "Download the app");
    await page.getByText("and hosts it online for you").waitFor();
    // Answers the request within the test, so nothing goes out to the network. The route is on the
    // context and so holds for a newly opened page too.
    await context.route("https://tovane.example/**", (route) => route.fulfill({ body: "" }));
    // The wait begins before the click, as the request might otherwise pass unseen.
    const [opened] = await Promise.all([
      context.waitForEvent("request", (request) => request.isNavigationRequest()),
      button(page, "Download for Linux").click(),
    ]);
    expect(opened.url()).toMatch(/\/download$/);
    await page.getByRole("dialog").waitFor({ state: "detached" });
  },
);

journey("a visitor of the desktop program is offered to sign in", async ({ page, expect }) => {
  // Catches the moment when the app sets its runtime: the setter adds the flag first and then
  // turns the property into a plain value. That second definition is possible because the first is
  // configurable.
  await page.addInitScript(() => {
    const letVisitorsIn = (runtime: object) => {
      const value = Object.assign(runtime, { hasSignedOutShell: true });
      Object.defineProperty(window, "__TOVANE_RUNTIME__", { value, writable: true });
    };
    Object.defineProperty(window, "__TOVANE_RUNTIME__", { set: letVisitorsIn, configurable: true });
  });
  await page.goto("/");
  await button(page, "Hide sidebar").click();
  await page.getByRole("main").getByRole("button", { name: "Show sidebar" }).click();
  await sidebar(page).getByRole("button", { name: "Sign in" }).click();
  await page.getByRole("dialog").getByLabel("Email").waitFor();
  // A visitor has no account, so its button must be missing and not just be hidden.
  expect(await page.locator("[aria-label=Account]").count()).toBe(0);
});
