// @vitest-environment happy-dom

import { expect, test, vi } from "vitest";
import type { WindowOptions } from "#platform/desktop/contract.ts";
import { noLosses } from "#shared/types/shell-dialogs.ts";
import { pagesOf } from "../browser/testing.ts";
import type { Shell } from "../shell.ts";
import { argumentsOf, printedLines, servingShell, settle } from "../testing.ts";

type Opened = Awaited<ReturnType<ReturnType<typeof servingShell>["openWindow"]>>;

/** Two windows whose pages can ask, of which the second has the keyboard. */
async function start() {
  const onExit = vi.fn();
  const serving = servingShell({ onExit });
  const [first, second] = [await serving.openWindow(), await serving.openWindow()];
  const asked = [first, second].map(({ window, tovane }) => {
    window.show();
    // Reports the question as drawn as soon as it is heard. Tests about a page that is slow to
    // draw replace this implementation.
    const listener = vi.fn(() => tovane.quit.noteDrawn());
    tovane.quit.onShow(listener);
    return listener;
  });
  const confirmQuit = async () => {
    serving.shell.quitConfirmation.confirmQuit();
    await settle();
  };
  const timesAsked = () => asked.map((listener) => listener.mock.calls.length);
  return { ...serving, first, second, asked, timesAsked, confirmQuit, onExit };
}

test("the page whose close button was pressed asks, and its answer counts", async () => {
  const { host, first, second, asked, timesAsked, confirmQuit, onExit } = await start();
  // The keyboard is in the second window, yet the first is asked, because the button pressed was
  // its own. The count of 2 includes the window that asks.
  first.tovane.window.close();
  await settle();
  expect(asked[0]?.mock.calls).toEqual([[{ windowCount: 2, ...noLosses }]]);
  host.clock.advance(3000);
  first.tovane.quit.cancel();
  second.window.focus();
  await confirmQuit();
  expect(timesAsked()).toEqual([1, 1]);

  // This answer closes the second window alone. The request after it merely asks again, and the
  // program ends only with quitApp from the page that is left.
  second.tovane.quit.closeWindow();
  expect([first.window.isDestroyed(), second.window.isDestroyed()]).toEqual([false, true]);
  await confirmQuit();
  expect(onExit).not.toHaveBeenCalled();
  first.tovane.quit.quitApp();
  expect(onExit).toHaveBeenCalledWith(0);
});

test.each([
  ["its key", "a web page"],
  ["the system", "a web page"],
  ["its key", "an app"],
])("a window closes by %s at once, unless %s holds typed text", async (way, kind) => {
  const { host, first, second, asked } = await start();
  // Closing by the system takes the callback that each window was created with. The calls are in
  // the order of creation, so an index here matches the one in the loop below.
  const requests = argumentsOf(host, "create").map(
    ([options]) => (options as WindowOptions).onCloseRequest,
  );
  if (kind === "a web page") await pagesOf(first).open("form");
  else {
    const { app } = first.tovane;
    await app.createView({ tabId: "form", url: "https://app.example/?token=secret" });
    // The address of the app does not contain "form.example", so the expectation below can only be
    // met by this name.
    await app.setName({ tabId: "form", name: "The form.example" });
  }
  // Every page that is asked reports typed text. What sets the two windows apart is that only the
  // first has a page or an app open in it.
  host.answers.script = () => true;
  for (const [index, { tovane, window }] of [first, second].entries()) {
    window.focus();
    if (way === "its key") tovane.windowOps.closeFocused();
    else requests[index]?.();
    await settle();
  }
  expect([first.window.isDestroyed(), second.window.isDestroyed()]).toEqual([false, true]);
  const typedPages = [expect.stringContaining("form.example")];
  expect(asked[0]).toHaveBeenCalledWith({ windowCount: 2, ...noLosses, typedPages });
});

test("of windows that close at the same time, the last one asks for what ends with the program", async () => {
  const { shell, first, second, timesAsked } = await start();
  vi.spyOn(shell.daemon, "listEndingShells").mockResolvedValue(["vim"]);
  // Both requests are made before either has settled. If each counted the other as still open,
  // both would close and nobody would be told of the shell that ends.
  for (const { window } of [first, second]) void shell.quitConfirmation.closeWindow(window);
  await settle();
  expect([first, second].map(({ window }) => window.isDestroyed())).toEqual([true, false]);
  expect(timesAsked()).toEqual([0, 1]);
});

test("a file that a page saves is named with the last window, one that a window uploads with that", async () => {
  const { host, shell, first, second, asked } = await start();
  const third = await shell.openWindow();
  const download = host.download(first.window.page, "https://a.test/film", "film.mkv");
  const close = async ({ window }: Pick<Opened, "window">) => {
    void shell.quitConfirmation.closeWindow(window);
    await settle();
    return window.isDestroyed();
  };
  // A download of the first window's page doesn't hold up the third, as other windows remain.
  expect(await close(third)).toBe(true);
  host.answers.script = (page, script) =>
    page === second.window.page && script.includes("uploads") ? ["plan.pdf"] : null;
  expect(await close(second)).toBe(false);
  // The upload is what makes the second window ask, but its question then lists the running
  // download too, although the first window is still open.
  const losses = { ...noLosses, downloads: ["film.mkv"] };
  expect(asked[1]).toHaveBeenCalledWith({
    ...losses,
    windowCount: 2,
    uploads: ["plan.pdf"],
  });

  // With the second window its upload goes as well, so the last question names the download alone
  // and counts one window.
  second.tovane.quit.closeWindow();
  expect(await close(first)).toBe(false);
  expect(asked[0]).toHaveBeenCalledWith({ ...losses, windowCount: 1 });
  first.tovane.quit.cancel();
  await download.end(true);
  // Being the last window is no reason to ask: once the download has ended, nothing would be lost
  // and it closes unasked.
  expect(await close(first)).toBe(true);
});

test("a window asks before a password is lost that the program has made up, or that is being edited", async () => {
  const { host, shell, first, asked } = await start();
  host.answers.script = (page, script) =>
    page === first.window.page && script.includes("unstoredWork") ? ["Vault"] : null;
  // Only the entry marked as suggested may be named. The array is compared as a whole, so a
  // question that listed a.test as well would fail.
  const entries = [
    { isSuggested: true, site: { host: "shop.test" } },
    { site: { host: "a.test" } },
  ];
  const offers = entries.map((entry) => ({ tabId: null, entry }));
  first.tovane.browser.setOffers({ userId: "ada", offers });
  void shell.quitConfirmation.closeWindow(first.window);
  await settle();
  const typedPages = ["Vault", "shop.test"];
  expect(asked[0]).toHaveBeenCalledWith({ windowCount: 2, ...noLosses, typedPages });
});

test.each(["has stored what was typed last", "has hung for a second"])(
  "a window closes once its page %s",
  async (end) => {
    const { host, shell, first } = await start();
    let finish = () => {};
    // The page's script stays unanswered until finish is called. The hung case never calls it, and
    // only the second that passes on the clock lets the window close.
    const keeping = new Promise<void>((resolve) => {
      finish = resolve;
    });
    host.answers.script = () => keeping;
    void shell.quitConfirmation.closeWindow(first.window);
    await settle();
    expect(first.window.isDestroyed()).toBe(false);
    if (end.includes("hung")) host.clock.advance(1000);
    else finish();
    await settle();
    expect(first.window.isDestroyed()).toBe(true);
  },
);

test("the close button of a second window asks there, though the first one still asks", async () => {
  const { host, first, second, timesAsked, onExit } = await start();
  for (const { tovane } of [first, second]) {
    tovane.window.close();
    await settle();
  }
  expect([timesAsked(), onExit.mock.calls]).toEqual([[1, 1], []]);
  // The question was drawn 700 ms ago, so another press of the same button confirms it. That ends
  // the program, not just this window, without waiting for the first page's answer.
  host.clock.advance(700);
  second.tovane.window.close();
  expect(onExit).toHaveBeenCalledWith(0);
});

test.each([
  ["its close button", ({ tovane }: Opened) => tovane.window.close()],
  ["its key", ({ tovane }: Opened) => tovane.windowOps.closeFocused()],
  ["the menu", (_: Opened, shell: Shell) => shell.quitConfirmation.confirmQuit()],
])("%s ends no shell before the question can have been read", async (_, press) => {
  const { host, shell, first, second, asked } = await start();
  second.window.close();
  vi.spyOn(shell.daemon, "listEndingShells").mockResolvedValue(["vim"]);
  const draw = asked[0]?.getMockImplementation();
  // The page now hears the question without reporting it as drawn. The original implementation is
  // kept, to be called by hand once the early presses are over.
  asked[0]?.mockImplementation(() => {});
  const pressAfter = async (ms: number) => {
    host.clock.advance(ms);
    press(first, shell);
    await settle();
    return first.window.isDestroyed();
  };
  // However often it is pressed, an undrawn question confirms nothing. The 9000 ms stay below the
  // 10,000 after which a question that is never drawn gives way.
  expect([await pressAfter(0), await pressAfter(0), await pressAfter(9000)]).not.toContain(true);
  draw?.();
  // A press that comes too early starts the wait anew: the second one is 1398 ms after the drawing
  // but only 699 after the press before it, and still closes nothing. The third has its full 700.
  expect([await pressAfter(699), await pressAfter(699), await pressAfter(700)]).toEqual([
    false,
    false,
    true,
  ]);
  const losses = { ...noLosses, endingShells: ["vim"] };
  expect(asked[0]?.mock.calls).toEqual([[{ windowCount: 1, ...losses }]]);
});

test.each([
  ["heard", 3000, false],
  ["drawn", 10_000, true],
])("a window whose question is never %s closes with the next request", async (_, ms, hears) => {
  const { host, shell, openWindow, onExit } = await start();
  const { window, tovane } = await openWindow();
  if (hears) tovane.quit.onShow(() => {});
  // Requests come at 0, ms - 1 and ms. Here an early request does not restart the wait, unlike
  // with a drawn question. Time alone closes nothing either: the window is still there just before
  // the last request.
  for (const waited of [0, ms - 1, 1]) {
    host.clock.advance(waited);
    expect(window.isDestroyed()).toBe(false);
    shell.quitConfirmation.confirmQuit(window);
    await settle();
  }
  expect([window.isDestroyed(), onExit.mock.calls]).toEqual([true, []]);
});

test("asked for once more, the program quits; a question that nobody hears is forgotten", async () => {
  const { host, shell, second, timesAsked, confirmQuit, onExit } = await start();
  // Opened without a listener for the question, so after 3000 ms the request counts as cancelled
  // and the next one can go to another window.
  const deaf = shell.openWindow();
  await settle();
  deaf.window.show();
  const onCancel = vi.fn();
  shell.quitConfirmation.confirmQuit(null, { onCancel });
  await settle();
  host.clock.advance(3000);
  expect(onCancel).toHaveBeenCalledOnce();
  second.window.focus();
  await confirmQuit();
  expect([timesAsked(), onExit.mock.calls]).toEqual([[0, 1], []]);
  // The same time does not end a question that was heard and drawn, so this request confirms it.
  host.clock.advance(3000);
  await confirmQuit();
  expect(onExit).toHaveBeenCalledWith(0);
});

test("the close button of a page that can't ask closes its window", async () => {
  const { shell, openWindow, onExit } = await start();
  const { window, tovane } = await openWindow();
  // The listener is removed again at once. Such a window closes with the first press, with no wait
  // as for a page that has not listened yet.
  tovane.quit.onShow(() => {})();
  tovane.window.close();
  await settle();
  expect([window.isDestroyed(), shell.registry.getAll().length]).toEqual([true, 2]);
  expect(onExit).not.toHaveBeenCalled();
});

test("a page that has crashed is not asked, and a question goes with its window", async () => {
  printedLines();
  const { host, first, second, timesAsked, confirmQuit, onExit } = await start();
  // The second window has the keyboard and would be asked, had its process not gone.
  host.fire(second.window.page, "render-process-gone", { reason: "crashed", exitCode: 5 });
  await confirmQuit();
  expect(timesAsked()).toEqual([1, 0]);
  first.window.close();
  await confirmQuit();
  expect(onExit).not.toHaveBeenCalled();
});

test.each([true, false])("a question goes with its document (drawn: %s)", async (isDrawn) => {
  const { host, first, asked, bridgeOf, onExit } = await start();
  if (!isDrawn) asked[0]?.mockImplementation(() => {});
  first.tovane.window.close();
  await settle();
  // Past both waits: in the old document another press would confirm a drawn question and close
  // the window over an undrawn one. After the navigation it has to ask afresh.
  host.clock.advance(10_000);
  host.fire(first.window.page, "did-navigate", "http://localhost/", 200, "OK");

  const { tovane } = bridgeOf(first.window.page);
  const askedAgain = vi.fn();
  tovane.quit.onShow(askedAgain);
  tovane.window.close();
  await settle();
  expect([first.window.isDestroyed(), askedAgain.mock.calls.length]).toEqual([false, 1]);
  expect(onExit).not.toHaveBeenCalled();
});

test("where no page has loaded nobody is asked", async () => {
  const { first, second, timesAsked, confirmQuit, onExit } = await start();
  // Stands in for a window whose page never loaded. With one such window the other is asked,
  // though it lacks the keyboard; with two, the program exits at once.
  const fail = ({ shellWindow }: typeof first) =>
    vi.spyOn(shellWindow, "hasFailed", "get").mockReturnValue(true);
  fail(second);
  await confirmQuit();
  expect(timesAsked()).toEqual([1, 0]);
  first.tovane.quit.cancel();
  fail(first);
  await confirmQuit();
  expect([timesAsked(), onExit.mock.calls]).toEqual([[1, 0], [[0]]]);
});

test("without a window nobody is asked", async () => {
  const onExit = vi.fn();
  // The exit is expected without any settling, so it has to happen within the call itself.
  servingShell({ onExit }).shell.quitConfirmation.confirmQuit();
  expect(onExit).toHaveBeenCalledWith(0);
});
