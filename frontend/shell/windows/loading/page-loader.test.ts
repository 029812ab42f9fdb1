/*
 * Drives the page of a shell window through its first load and through crashes, failures, hangs
 * and empty documents, on a test host. The tests swap what the `app` scheme answers or fire page
 * events, then judge by the addresses loaded, the events logged and whether the window is visible.
 * The clock moves only in `pass`, so an answer has to be swapped before the stretch of time in
 * which it should count.
 */
import { mkdirSync, readFileSync } from "node:fs";
import { expect, test, vi } from "vitest";
import { argumentsOf, printedLines, settle, testShell } from "../../testing.ts";

const crash = { reason: "crashed", exitCode: 5 } as const;

function setUp(isPackaged: boolean) {
  printedLines();
  const { host, shell } = testShell({ isPackaged });
  mkdirSync(host.app.getPath("userData"), { recursive: true });
  const serve = (answer: () => Response | Promise<Response>) =>
    host.sessions.default.handleScheme("app", answer);
  serve(() => new Response(""));
  const shellWindow = shell.openWindow();
  return {
    host,
    shell,
    shellWindow,
    serve,
    page: shellWindow.window.page,
    // Schemes suffice to tell the loads apart: "app" is the window's own page, "data" the error
    // document put in its place.
    loads: () => argumentsOf(host, "loadURL").map(([url]) => String(url).split(":")[0]),
    logged: () =>
      (readFileSync(shell.eventLog.resolveLogPath(), "utf8").match(/.+/g) ?? [])
        .map((line) => JSON.parse(line).event)
        .filter((event) => event !== "did-start-loading"),
    // Goes in steps of 250 ms and settles after each, so that a timer set by a promise starts near
    // its due time; one long advance would set it too late. With zero it only settles.
    async pass(ms: number) {
      await settle();
      for (let passed = 0; passed < ms; passed += 250) {
        host.clock.advance(250);
        await settle();
      }
    },
  };
}

test("a page that crashes comes back each time, unless it has ended by itself", async () => {
  const { host, page, loads, logged, pass } = setUp(true);
  for (let count = 0; count < 5; count++) {
    await pass(250);
    host.fire(page, "render-process-gone", crash);
  }
  await pass(250);
  expect(page.isCrashed()).toBe(false);
  // A clean exit is logged like the crashes but brings no load: the count stays at one first load
  // and five returns.
  host.fire(page, "render-process-gone", { reason: "clean-exit", exitCode: 0 });
  await pass(2000);
  expect(loads()).toHaveLength(6);
  expect(logged()).toEqual(Array(6).fill("render-process-gone"));
});

test("a page that crashes whenever it loads gets three more tries", async () => {
  const { host, page, serve, loads, pass } = setUp(true);
  await pass(0);
  serve(() => {
    // The crash comes after the handler has returned its promise, which stays open, so the load is
    // cut off by the crash and not by an answer.
    queueMicrotask(() => host.fire(page, "render-process-gone", crash));
    return new Promise(() => {});
  });
  host.fire(page, "render-process-gone", crash);
  await pass(5000);
  // The first load succeeded; the crash after it leads to three more, each of which crashes, and
  // then to the error document.
  expect(loads()).toEqual(["app", "app", "app", "app", "data"]);
});

test("after the last failed load the window shows an error, whose Retry begins anew", async () => {
  const { host, shellWindow, page, serve, loads, pass } = setUp(true);
  serve(() => Response.error());
  await pass(0);
  expect(shellWindow.window.isVisible()).toBe(false);
  await pass(60_000);
  expect(loads()).toEqual(["app", "app", "app", "data"]);
  expect(shellWindow.window.isVisible()).toBe(true);
  expect(decodeURIComponent(page.getURL())).toContain("Tovane could not start");

  const url = "app://tovane/index.html?boot=1";
  // Fails the test if the handler calls it, as Retry must be let through.
  host.fire(page, "will-navigate", url, expect.unreachable);
  // The scheme still answers with an error here, so this load fails too. That the page arrives
  // afterwards, without the `boot` query, shows that the tries have begun again.
  await page.loadURL(url).catch(() => {});
  serve(() => new Response(""));
  await pass(250);
  expect(page.getURL()).toBe("app://tovane/index.html");
});

test("a Chromium that takes its time to start is not asked again, and not given up", async () => {
  const { page, pass } = setUp(true);
  // Here the call itself stays open, whereas in the next test the request reaches the scheme and
  // gets no answer.
  const load = vi.spyOn(page, "loadURL").mockReturnValue(new Promise(() => {}));
  await pass(60_000);
  expect(load).toHaveBeenCalledOnce();
});

test("a load that never ends does not keep the window hidden", async () => {
  const { shellWindow, serve, pass } = setUp(true);
  serve(() => new Promise(() => {}));
  await pass(35_000);
  expect(shellWindow.window.isVisible()).toBe(true);
});

test("what is typed while the page loads anew waits for the next document", async () => {
  const { host, shellWindow, page, pass } = setUp(true);
  shellWindow.window.show();
  await pass(250);
  // The system has yet to tell that the window has the keyboard.
  shellWindow.window.blur();
  const steps: string[] = [];
  vi.spyOn(shellWindow.window, "keepKeysInHostPage").mockImplementation(
    () => void steps.push("keep"),
  );
  vi.spyOn(page, "focus").mockImplementation(() => void steps.push("return"));
  const start = (isSameDocument: boolean) =>
    host.fire(page, "did-start-navigation", { isMainFrame: true, isSameDocument });
  // A move within the same document leaves the keyboard alone; only the second start records a
  // "keep".
  start(true);
  start(false);
  expect(steps).toEqual(["keep"]);
  host.fire(page, "did-stop-loading");
  expect(steps).toEqual(["keep"]);
  host.fire(page, "dom-ready");
  start(false);
  // This time no `dom-ready` follows, and the keyboard must still be back within two seconds.
  host.fire(page, "did-stop-loading");
  await pass(2000);
  expect(steps).toEqual(["keep", "return", "keep", "return"]);
});

test("a page that hangs is reloaded after five seconds, and no closed one", async () => {
  const { host, shellWindow, page, loads, logged, pass } = setUp(true);
  await pass(0);
  host.fire(page, "unresponsive");
  await pass(4000);
  host.fire(page, "responsive");
  host.fire(page, "unresponsive");
  // 8750 ms after the first hang, but only 4750 after the second: `responsive` has ended the first
  // wait, and the next counts from zero.
  await pass(4750);
  expect(loads()).toHaveLength(1);
  await pass(500);
  host.fire(page, "unresponsive");
  shellWindow.close();
  await pass(40_000);
  expect(loads()).toHaveLength(2);
  expect(logged().join()).toBe(
    "unresponsive,responsive-recovered,unresponsive,unresponsive-reload,render-process-gone,unresponsive",
  );
});

test("a local page that draws nothing is reloaded once its server answers, and then shows an error", async () => {
  const { host, shell, shellWindow, pass } = setUp(false);
  const server = vi.spyOn(shell.pageServer, "isOwn").mockResolvedValue(false);
  const reloads = () => argumentsOf(host, "reloadIgnoringCache").length;
  await pass(12_000);
  server.mockResolvedValue(true);
  // One check a second finds the server answering, and the supervisor wants two in a row, so the
  // reload comes a second later.
  await pass(1000);
  expect(reloads()).toBe(0);
  await pass(1000);
  expect(reloads()).toBe(1);
  expect(shellWindow.window.isVisible()).toBe(false);

  // Ten seconds until the reloaded document is checked and one for the second answer make 25 since
  // the first load. That is short of the 30-second deadline, so the error comes from the spent
  // reload.
  await pass(11_000);
  expect(reloads()).toBe(1);
  expect(argumentsOf(host, "executeJavaScript").at(-1)?.[0]).toContain("did not finish loading");
  expect(shellWindow.window.isVisible()).toBe(true);
});
