/*
 * Runs one list of cases against two desktop hosts, one in memory and one driving Chromium, so
 * that both have to give the same answers. A stage builds the host and plays the user's part,
 * while the cases talk to the host and look at the pages through scripts. Both hosts are set up
 * once and serve their whole list, so window, handlers and sessions carry over from case to case.
 * A case that changes a rule of the host therefore puts it back, and the order counts at the end,
 * where quitting uses the host up.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test, vi } from "vitest";
import { schemeUrl } from "#shared/url/scheme-url.ts";
import type { HostOptions, PageOptions, Window } from "./contract.ts";
import { busyMs, chromiumStage, memoryStage, type Stage } from "./contract-stages.ts";

/**
 * Source text, not code of this module: it is run for a shell page with `transport` and `expose`
 * in reach, and what it exposes becomes the global `shell`. `told` keeps the values of a message
 * as one list, so sending 0 and `{ i: 0 }` is kept as `[0, { i: 0 }]`.
 */
const bridge = `
  const told = [];
  transport.listen("tell", (event, ...values) => told.push(values));
  expose("shell", {
    told: () => told,
    ask: (...values) => transport.request("ask", ...values),
    wait: (value) => transport.request("wait", value),
    read: async (path) => (await transport.requestFile("file", path)).text(),
    say: (value) => transport.message("say", value),
    askNow: () => transport.requestSync(["ask-now"])[0],
  });
`;

/**
 * Counted in characters, but good as a `Content-Length` too, since the text is made of "x", which
 * takes one byte.
 */
const largeLength = 3_000_000;

/**
 * Repeats the check until it stops throwing, and fails with its last error after `busyMs`. An
 * async check works as well, because `waitFor` awaits the promise it returns.
 */
const eventually = (check: () => void) => vi.waitFor(check, busyMs);

/**
 * Names no partition, unlike `guestPage`, which is why the setup handles the scheme in the default
 * session and in "guests".
 */
const shellPage: PageOptions = { role: "shell", bridge };
const guestPage: PageOptions = { role: "guest", partition: "guests" };

// The body runs once for each host while the tests are collected, so each has its own `exits`,
// user data folder and variables. `stage`, `host` and `window` are still unset then; use them
// inside hooks, cases and helpers called from there.
describe.each([
  ["in memory", memoryStage],
  ["in Chromium", chromiumStage],
])("%s", (_name, createStage) => {
  // Collects exit codes in place of ending the test process. The quitting case expects exactly
  // one, 0.
  const exits: number[] = [];
  const options: HostOptions = {
    name: "Contract",
    version: "1.2.3",
    isPackaged: true,
    appPath: import.meta.dirname,
    resourcesPath: import.meta.dirname,
    argv: ["program", "first"],
    headless: !process.env.DESKTOP_TEST_WINDOW,
    onExit: (code) => exits.push(code),
  };
  // The second host in the case about a second start gets this same path, which is how the two
  // come to be one program.
  const userData = mkdtempSync(join(tmpdir(), "contract-"));
  let stage: Stage;
  let host: Stage["host"];
  /** Each case has pages of its own in it. */
  let window: Window;

  // The order matters: the path is set before the lock is asked for, the scheme is declared before
  // the host is ready, and its handlers are in place before the first page loads an address of it.
  beforeAll(async () => {
    stage = createStage(options);
    host = stage.host;
    host.app.setUserDataPath(userData);
    host.sessions.declareSchemes([
      { scheme: "app", standard: true, secure: true, fetch: true, stream: true },
    ]);
    await host.app.requestSingleInstanceLock({});
    await host.app.whenReady();
    for (const session of [host.sessions.default, host.sessions.fromPartition("guests")]) {
      session.handleScheme("app", ({ url }) => {
        // Makes the load fail, which the case about loading expects as `ERR_FAILED`.
        if (url.endsWith("/broken")) throw new Error("no such document");
        // Never settles, so the load stays open until another one replaces it.
        if (url.endsWith("/slow")) return new Promise(() => {});
        const headers = { "Content-Type": "text/html" };
        if (url.endsWith("/large")) {
          const text = "x".repeat(largeLength);
          return new Response(text, {
            headers: { ...headers, "Content-Length": `${largeLength}` },
          });
        }
        return new Response(`<title>${new URL(url).pathname}</title>`, { headers });
      });
    }
    // The synchronous counterpart of a handler: the answer is what stands in `returnValue` when
    // the listener ends. The bridge reads it as the first item of what `requestSync` returns.
    host.ipc.on("ask-now", (event) => {
      event.returnValue = { id: event.sender.id };
    });
    window = openWindow(true);
    await window.page.loadURL("app://tovane/shell");
  });

  // Chromium may still be writing while it ends.
  afterAll(() => rm(userData, { recursive: true, force: true, maxRetries: 20 }));

  // Prepares the page before handing it out, since in memory the script world is built on
  // `did-navigate` and a load started earlier would have none. The least height of 300 is relied
  // on by the case that asks for 100.
  function openWindow(show: boolean): Window {
    const options = { width: 800, height: 600, minHeight: 300, show, page: shellPage };
    const opened = host.windows.create(options);
    stage.prepare(opened.page, shellPage);
    return opened;
  }

  // The default window is looked up at the call, so it is the one opened in the setup. As in
  // `openWindow`, the page is prepared before the caller can load anything.
  function openView(page: PageOptions, inWindow = window) {
    const view = host.windows.createView(inWindow, page);
    stage.prepare(view.page, page);
    inWindow.content.add(view);
    view.setBounds({ x: 100, y: 100, width: 200, height: 150 });
    return view;
  }

  test("a page reaches the shell through its bridge alone", async () => {
    const { page } = openView(shellPage);
    // The role comes first in the answer, so the first value asked with is at index 1, where
    // `isWhole` looks for it.
    host.ipc.handle("ask", ({ sender }, ...values) => {
      if (values.length === 0) throw new Error("nothing was asked");
      return [sender.role, ...values];
    });
    const said: unknown[] = [];
    host.ipc.on("say", (_event, value) => said.push(value));
    await page.loadURL("app://tovane/shell");
    const run = (code: string) => page.executeJavaScript(code);

    const bytes = "new Uint8Array([1, 255])";
    // An object, a null inside a list and raw bytes must come back as they were, which a plain
    // JSON text would not manage for the bytes.
    expect(await run(`shell.ask({ a: [1, null] }, ${bytes})`)).toEqual([
      "shell",
      { a: [1, null] },
      new Uint8Array([1, 255]),
    ]);
    // An error thrown by the handler rejects the request in the page and keeps its message.
    expect(await run("shell.ask().catch(({ message }) => message)")).toBe("nothing was asked");
    expect(await run("shell.askNow()")).toEqual({ id: page.id });
    // Long texts may go in pieces, which must not cut a sign wherever it stands.
    const isWhole = (text: string) =>
      run(`(async (text) => (await shell.ask(text))[1] === text)(${text})`);
    // The globe takes two UTF-16 units, so the text has 400,000 of them. A cut after 1,000 units
    // falls between two signs without the prefix, but inside one when "x" shifts them by one.
    // Between them the two runs cover cuts at even and at odd places.
    for (const start of ["", "x"]) {
      expect(await isWhole(`"${start}" + "🌍".repeat(200_000)`)).toBe(true);
    }

    const path = join(userData, "für alle.txt");
    writeFileSync(path, "From the disk");
    // The handler gives back a path, and `requestFile` turns it into the content of that file. The
    // name has an umlaut and a space, so it must survive being passed on.
    host.ipc.handle("file", (_event, given) => given);
    expect(await run(`shell.read(${JSON.stringify(path)})`)).toBe("From the disk");

    // Messages have no answer to wait for. The request behind them is awaited as the script's
    // result, so the check on the next line holds only if messages and requests keep their order.
    await run("for (let i = 0; i < 5; i++) shell.say(i); shell.ask('after')");
    expect(said).toEqual([0, 1, 2, 3, 4]);

    // The same in the other direction: the script must run after the five messages have arrived,
    // as nothing else waits for them.
    for (let i = 0; i < 5; i++) page.send("tell", i, { i });
    expect(await run("shell.told()")).toEqual([0, 1, 2, 3, 4].map((i) => [i, { i }]));

    const guest = openView(guestPage).page;
    await guest.loadURL("app://tovane/guest");
    // `guestPage` has no bridge, so nothing exposes `shell` there.
    expect(await guest.executeJavaScript("typeof shell")).toBe("undefined");
  });

  test("a late answer reaches no document but the one that asked", async () => {
    const { page } = openView(shellPage);
    const answers: (() => void)[] = [];
    host.ipc.handle(
      "wait",
      (_event, value) => new Promise((resolve) => answers.push(() => resolve(value))),
    );
    for (const question of ["old", "new"]) {
      await page.loadURL("app://tovane/shell");
      // The closing `0` is the script's result. Ending with the promise would make the call wait
      // for an answer that is held back until both documents have asked.
      await page.executeJavaScript(`globalThis.answer = shell.wait("${question}"); 0`);
    }
    await eventually(() => expect(answers).toHaveLength(2));
    // The older question is answered first, when its document is gone. Were answers matched to the
    // page alone, "old" would settle the promise of the new document.
    for (const answer of answers) answer();
    expect(await page.executeJavaScript("answer")).toBe("new");
  });

  test("a load tells its steps, and why it failed", async () => {
    const { page } = openView(guestPage);
    const steps: string[] = [];
    const names = [
      "did-start-loading",
      "did-start-navigation",
      "did-navigate",
      "dom-ready",
    ] as const;
    for (const name of [...names, "did-finish-load", "did-stop-loading"] as const) {
      page.on(name, () => steps.push(name));
    }
    await page.loadURL("app://tovane/one");
    // The load's promise is not taken as a sign that `did-stop-loading` has been told too, hence
    // the wait before comparing the steps.
    await eventually(() => expect(page.isLoading()).toBe(false));
    expect(steps).toEqual([...names, "did-finish-load", "did-stop-loading"]);
    expect([page.getURL(), page.getTitle()]).toEqual(["app://tovane/one", "/one"]);

    // Not awaited: the next load has to begin while this one is still open, and it ends it with
    // `ERR_ABORTED`.
    const slow = page.loadURL("app://tovane/slow");
    const next = page.loadURL("app://tovane/two");
    await expect(slow).rejects.toMatchObject({ errno: -3, code: "ERR_ABORTED" });
    await next;
    await page.loadURL("app://tovane/three");
    page.goBack();
    await eventually(() => expect(page.getURL()).toBe("app://tovane/two"));
    // The page stands at "/two" with "/one" behind it and "/three" ahead, so both directions are
    // open.
    expect([page.canGoBack(), page.canGoForward()]).toEqual([true, true]);

    const broken = page.loadURL("app://tovane/broken");
    await expect(broken).rejects.toMatchObject({ errno: -2, code: "ERR_FAILED" });
    expect(page.isErrorPage()).toBe(true);
    // A failed load still counts as the page's address, although an error page is shown.
    expect(page.getURL()).toBe("app://tovane/broken");
    page.session.onBeforeDocument(["app://tovane/one"], async () => false);
    const blocked = page.loadURL("app://tovane/one");
    await expect(blocked).rejects.toMatchObject({ errno: -20, code: "ERR_BLOCKED_BY_CLIENT" });
    // An empty list lifts the block. The session belongs to the partition and outlives this page,
    // and the next case loads "/one" in it.
    page.session.onBeforeDocument([], async () => false);
    const foreign = page.loadURL("mailto:somebody@example.com");
    await expect(foreign).rejects.toMatchObject({ code: "ERR_UNKNOWN_URL_SCHEME" });
  });

  test("a page that is opened anew leads through the addresses of the one before", async () => {
    const { page } = openView(guestPage);
    const names = ["/one", "/two", "/three"].map((path) => `app://tovane${path}`);
    for (const name of names) await page.loadURL(name);
    const history = await page.readHistory();
    // Positions count from zero, so the last of three addresses is 2.
    expect(history).toEqual({ addresses: names, position: 2 });

    const view = openView(guestPage);
    // Waits for address, end of loading and history before asking about the directions. Position 0
    // gives `[false, true]`, 1 gives `[true, true]` and 2 gives `[true, false]`.
    const isAt = async (position: number) => {
      await eventually(() => expect(view.page.getURL()).toBe(names[position]));
      await eventually(() => expect(view.page.isLoading()).toBe(false));
      await eventually(async () =>
        expect(await view.page.readHistory()).toEqual({ addresses: names, position }),
      );
      expect([view.page.canGoBack(), view.page.canGoForward()]).toEqual([
        position > 0,
        position < 2,
      ]);
    };
    await view.page.restoreHistory({ ...history, position: 1 });
    await isAt(1);
    view.page.goBack();
    await isAt(0);
    view.page.goForward();
    await isAt(1);
    const other = openWindow(false);
    other.content.add(view);
    // A page that is just being opened goes nowhere else.
    await eventually(() => {
      // Called again on each attempt until the address has changed. "/three" is the last entry, so
      // a surplus call has nowhere further to go.
      view.page.goForward();
      expect(view.page.getURL()).toBe(names[2]);
    });
    await isAt(2);
    view.page.goBack();
    await isAt(1);
    // Loading from the middle drops what lay ahead: at position 1, "/three" gives way to "/four",
    // which gets position 2.
    await view.page.loadURL("app://tovane/four");
    expect(await view.page.readHistory()).toEqual({
      addresses: [...names.slice(0, 2), "app://tovane/four"],
      position: 2,
    });
    other.close();
  });

  test.each(["its first", "another", "a restored"])(
    "a view that moves before %s document has come shows it in the other window",
    async (which) => {
      const view = openView(shellPage);
      if (which === "another") await view.page.loadURL("about:blank");
      const other = openWindow(false);
      // Listens before the load begins, so the event cannot be missed, but after "about:blank", so
      // that navigation does not count.
      const started = new Promise<void>((resolve) => {
        view.page.on("did-start-navigation", () => resolve());
      });
      const history = { addresses: ["app://tovane/one", "app://tovane/two"], position: 0 };
      const isRestored = which === "a restored";
      const loading = isRestored
        ? view.page.restoreHistory(history)
        : view.page.loadURL("app://tovane/one");
      // The move may break off the load's promise. A rejection is ignored here, since the case
      // judges by what the view shows in the end.
      loading.catch(() => {});
      await started;
      other.content.add(view);
      await eventually(() => expect(view.page.getURL()).toBe("app://tovane/one"));
      await eventually(() => expect(view.page.isLoading()).toBe(false));
      if (isRestored) expect(await view.page.readHistory()).toEqual(history);
      other.close();
    },
  );

  test("an answer of a private scheme may have any length", async () => {
    const { page } = openView(shellPage);
    await page.loadURL("app://tovane/one");
    // `schemeUrl` gives the address in the form in which a page can fetch it.
    const read = (path: string) =>
      page.executeJavaScript(
        `fetch("${schemeUrl("app", "tovane", path)}").then((answer) => answer.text())`,
      );
    expect(await read("/one")).toBe("<title>/one</title>");
    expect(String(await read("/large"))).toHaveLength(largeLength);
  });

  test("a page asks before it leaves, and one that may not has not begun to", async () => {
    const { page } = openView(shellPage);
    await page.loadURL("app://tovane/one");
    // Waits for the first load to end, so that the counter below starts with nothing under way.
    await eventually(() => expect(page.isLoading()).toBe(false));
    const asked: string[] = [];
    const loads = vi.fn();
    page.on("did-start-loading", loads);
    page.on("will-navigate", (url, prevent) => {
      asked.push(url);
      if (!url.endsWith("/allowed")) prevent();
    });
    for (const url of ["tovane://thread/1", "app://tovane/refused"]) {
      await stage.leave(page, url);
      await eventually(() => expect(asked).toContain(url));
    }
    // No load may have started for the two refused addresses, one of a foreign scheme and one of
    // the page's own.
    expect([page.getURL(), loads.mock.calls.length]).toEqual(["app://tovane/one", 0]);

    await stage.leave(page, "app://tovane/allowed");
    await eventually(() => expect(page.getURL()).toBe("app://tovane/allowed"));
    await page.loadURL("app://tovane/two");
    // "/two" is absent: a load that the host orders itself does not ask the page's listener.
    expect(asked).toEqual(["tovane://thread/1", "app://tovane/refused", "app://tovane/allowed"]);
  });

  test("a view keeps its document wherever it lies, and while the window's page reloads", async () => {
    const [first, second] = [openView(guestPage), openView(guestPage)];
    await first.page.loadURL("app://tovane/guest");
    // A global lives as long as its document, so finding it later proves that the view was not
    // loaded anew.
    await first.page.executeJavaScript("globalThis.typed = 'kept'");

    window.content.add(first);
    // Adding a view that is already there moves it to the end instead of listing it twice.
    expect(window.content.children.slice(-2)).toEqual([second, first]);
    window.content.remove(first);
    window.content.add(first);
    first.setBounds({ x: -100_000, y: 0, width: 200, height: 150 });
    first.setBounds({ x: 0, y: 0, width: 200, height: 150 });

    await window.page.executeJavaScript("globalThis.typed = 'lost'");
    const reloaded = vi.fn();
    window.page.on("did-finish-load", reloaded);
    window.page.reload();
    await eventually(() => expect(reloaded).toHaveBeenCalled());
    // Shows that the window's page really got a new document; otherwise the next check would prove
    // nothing.
    expect(await window.page.executeJavaScript("typeof typed")).toBe("undefined");
    expect(await first.page.executeJavaScript("typed")).toBe("kept");
    const image = await first.page.capturePage();
    expect(image.getSize()).toEqual({ width: 200, height: 150 });
  });

  test("a window answers from the call on, and takes its views along when it closes", async () => {
    const opened = openWindow(false);
    const view = openView(guestPage, opened);
    const events: string[] = [];
    for (const name of ["show", "resize", "close", "closed", "hide"] as const) {
      // Notes with each event whether the host still lists the window, so "closed false" means it
      // was off the list by then.
      opened.on(name, () => events.push(`${name} ${host.windows.all().includes(opened)}`));
    }
    view.page.on("destroyed", () => events.push("view destroyed"));

    // These answers are read straight after the calls, before waiting for any event. The height of
    // 100 is raised to the least height, 300.
    expect(opened.isVisible()).toBe(false);
    opened.show();
    opened.setBounds({ x: 40, y: 30, width: 500, height: 100 });
    expect(opened.isVisible()).toBe(true);
    expect(opened.getBounds()).toEqual({ x: 40, y: 30, width: 500, height: 300 });
    expect(host.windows.of(view.page)).toBe(opened);
    await eventually(() => expect(events).toEqual(["show true", "resize true"]));

    opened.close();
    await eventually(() => expect(events).toContain("closed false"));
    // The first two entries are the show and the resize from before. No "hide" may appear, though
    // it is listened for.
    expect(events.slice(2)).toEqual(["close true", "view destroyed", "closed false"]);
    // After the end, asking for bounds or a reload throws, while sending a message, destroying
    // again and `isDestroyed` are still allowed.
    expect(() => opened.getBounds()).toThrow("destroyed");
    expect(() => view.page.reload()).toThrow("destroyed");
    view.page.send("tell", "nobody");
    opened.destroy();
    expect([opened.isDestroyed(), view.page.isDestroyed()]).toEqual([true, true]);
  });

  test("a window tells how it stands, and comes back as it was before it was minimised and hidden", async () => {
    const opened = openWindow(true);
    const events: string[] = [];
    // Waits until the window has settled before listening, so that its opening is not recorded.
    await eventually(() => expect(opened.isFocused()).toBe(true));
    for (const name of ["maximize", "unmaximize", "hide", "show"] as const) {
      opened.on(name, () => events.push(name));
    }
    opened.maximize();
    await eventually(() => expect(events).toEqual(["maximize"]));
    opened.unmaximize();
    await eventually(() => expect(events).toEqual(["maximize", "unmaximize"]));
    events.length = 0;
    opened.minimize();
    await eventually(() => expect(opened.isFocused()).toBe(false));
    opened.hide();
    await eventually(() => expect(events).toEqual(["hide"]));
    opened.show();
    await eventually(() => expect(opened.isFocused()).toBe(true));
    // Minimising must not be told as a second "hide", and one `show` undoes both states.
    expect([events, opened.isMinimized()]).toEqual([["hide", "show"], false]);
    opened.close();
  });

  test("the keyboard moves between a window's pages without an event of the window", async () => {
    const view = openView(guestPage);
    await view.page.loadURL("app://tovane/guest");
    window.focus();
    window.page.focus();
    // The focus has to rest on the window's page first, or its late arrival would be recorded
    // among the events.
    await eventually(() => expect(host.windows.focusedPage()).toBe(window.page));

    const events: string[] = [];
    window.on("focus", () => events.push("window focus"));
    window.on("blur", () => events.push("window blur"));
    window.page.on("blur", () => events.push("page blur"));
    view.page.on("focus", () => events.push("view focus"));
    view.page.focus();
    // The order is part of the contract: the old page loses the keyboard before the new one gets
    // it, and the window tells of neither.
    await eventually(() => expect(events).toEqual(["page blur", "view focus"]));
    expect([view.page.isFocused(), window.page.isFocused()]).toEqual([true, false]);
    expect(host.windows.focused()).toBe(window);
  });

  test("a page whose process was ended returns with its bridge", async () => {
    // Pages of one site and partition share a process, and the others are still needed.
    const { page } = openView({ ...shellPage, partition: "guests" });
    await page.loadURL("app://tovane/shell");
    const gone = vi.fn();
    const stop = host.app.on("render-process-gone", (gonePage, { reason }) =>
      gone(gonePage.id, reason),
    );
    await stage.kill(page);
    await eventually(() => expect(page.isCrashed()).toBe(true));

    page.reload();
    await eventually(() => expect(page.isCrashed() || page.isLoading()).toBe(false));
    expect(await page.executeJavaScript("shell.askNow()")).toEqual({ id: page.id });
    // Filtered by page, as the host tells of every page that loses its process; this one must be
    // reported once.
    expect(gone.mock.calls.filter(([id]) => id === page.id)).toEqual([[page.id, "killed"]]);
    stop();
  });

  test("a key is decided about before the page gets it", async () => {
    const { page } = openView(shellPage);
    const told: unknown[] = [];
    const stop = host.keys.on((from, { key }, decision) =>
      told.push([from.id, key, decision.action]),
    );
    // The rule sees the host's state and the page's state together, so "k" is withheld only when
    // both flags are set. Releases return early, which leaves one entry in `told` for each press.
    host.keys.setRule(({ type, key }, { isShared, isOwn }) => {
      if (type === "keyUp") return { prevent: false };
      const action = key === "k" || key === "l" ? "act" : undefined;
      return { prevent: key === "k" && isShared === true && isOwn === true, action };
    });
    host.keys.setState({ isShared: true });
    host.keys.setPageState(page, { isOwn: true });
    const click = () => told.push("menu");
    host.menus.setApplicationMenu([
      {
        label: "Edit",
        items: [
          { accelerator: "Alt+Shift+2", click },
          { accelerator: "CmdOrCtrl+Z", click },
        ],
      },
    ]);

    await page.loadURL("app://tovane/shell");
    // The world in memory has no `addEventListener`; there the stage itself adds to `seen`. Names
    // longer than one sign, such as "Shift", are left out, because real modifier keys arrive as
    // presses of their own.
    await page.executeJavaScript(`
      globalThis.seen = [];
      globalThis.addEventListener?.("keydown", ({ key }) => key.length > 1 || seen.push(key));
      0`);

    const none = { meta: false, control: false, alt: false, shift: false };
    const letter = (key: string) => ({ key, code: `Key${key.toUpperCase()}`, ...none });
    for (const key of ["j", "k", "l"]) await stage.press(page, letter(key));
    await stage.press(page, { ...letter("z"), control: true });
    // With these modifiers the key is "@", yet the accelerator names 2, so it has to be found by
    // the code `Digit2`.
    await stage.press(page, { key: "@", code: "Digit2", ...none, alt: true, shift: true });
    await eventually(() =>
      expect(told).toEqual([[page.id, "k", "act"], [page.id, "l", "act"], "menu"]),
    );
    // "k" was prevented and "@" went to the menu. "l" had an action without being prevented, and
    // Ctrl+Z reached the page without a click in the menu, which is why "menu" is told just once.
    expect(await page.executeJavaScript("seen")).toEqual(["j", "l", "z"]);

    // Rule, menu and listener belong to the shared host and would otherwise act on keys in later
    // cases.
    host.keys.setRule(() => ({ prevent: false }));
    host.menus.setApplicationMenu([]);
    stop();
  });

  test("a menu answers after it has closed", async () => {
    const events: string[] = [];
    const items = ["One", "Two"].map((label) => ({ label, click: () => events.push(label) }));
    for (const label of ["Two", null]) {
      // Not awaited until the menu is open: in Chromium the choice waits for its items to appear,
      // in memory the answer must be set beforehand.
      const chosen = stage.choose(window, label);
      host.menus.popup({ items, window, x: 10, y: 10, onClose: () => events.push("closed") });
      await chosen;
    }
    // The click follows the closing, and a menu closed without a choice gives "closed" alone.
    await eventually(() => expect(events).toEqual(["closed", "Two", "closed"]));
  });

  test("dialogs answer with a path, or that the user cancelled", async () => {
    const { dialogs } = host;
    const folder = { kind: "folder" } as const;
    // One after another, because `pick` changes what the next dialog answers with, and dialogs at
    // the same time would mix up their answers.
    expect([
      await stage.pick("/home/a b", () => dialogs.open(null, folder)),
      await stage.pick(null, () => dialogs.open(null, folder)),
      await stage.pick("/home/a.pdf", () => dialogs.save(null, { defaultPath: "/home/b.pdf" })),
      await stage.pick(null, () => dialogs.save(null, {})),
    ]).toEqual([
      { canceled: false, filePaths: ["/home/a b"] },
      { canceled: true, filePaths: [] },
      { canceled: false, filePath: "/home/a.pdf" },
      { canceled: true },
    ]);
  });

  test("a document is printed as a PDF", async () => {
    const options = { printBackground: true, preferCSSPageSize: true, readyWithinMs: 60_000 };
    const pdf = await host.system.printToPdf("<h1>Report</h1>", options);
    // Decoding as Latin-1 makes one character of each byte, so binary parts cannot spoil the text.
    // The `s` flag lets the dot run across line breaks from the header to the end mark.
    expect(new TextDecoder("latin1").decode(pdf)).toMatch(/^%PDF-.*%%EOF\s*$/s);
  });

  test("a second start hands over its arguments", async () => {
    const second = createStage({ ...options, argv: ["program", "second"] }).host.app;
    second.setUserDataPath(userData);
    const started = vi.fn();
    host.app.on("second-instance", started);
    // False means that the first host holds the lock, which then gets the arguments and the data
    // of the second.
    expect(await second.requestSingleInstanceLock({ from: "second" })).toBe(false);
    await eventually(() => expect(started).toHaveBeenCalled());
    expect(started).toHaveBeenCalledWith(["program", "second"], { from: "second" });
  });

  // The last one: there is no host afterwards.
  test("quitting closes the windows before the program ends", async () => {
    const events: string[] = [];
    const other = openWindow(false);
    // The other window goes while the program is quitting, so the list of windows shrinks under
    // the host's hands.
    window.on("closed", () => other.destroy());
    host.app.on("before-quit", () => events.push(`before-quit ${window.isDestroyed()}`));
    window.on("close", () => events.push("close"));
    window.on("closed", () => events.push("closed"));
    host.app.on("window-all-closed", () => events.push("window-all-closed"));
    host.app.on("will-quit", () => events.push("will-quit"));
    host.app.quit();
    await eventually(() => expect(exits).toEqual([0]));
    // `window-all-closed` is listened for but must not come, as the program is already quitting.
    // The window still exists at `before-quit`, and `will-quit` waits for it to close.
    expect(events).toEqual(["before-quit false", "close", "closed", "will-quit"]);
  });
});
