/*
 * Starts the desktop program in good and bad circumstances and checks what its windows, its output
 * and its neighbours on the network get to see. Some journeys start it through the launcher
 * script, others through the `desktop` fixture, and some do both against the same environment.
 * Several end a process on purpose, whether a renderer, the browser or the service, and then
 * expect the windows or the typed text back. Two put a plain HTTP server on the service's port and
 * record what is asked of it.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { join } from "node:path";
import { setTimeout } from "node:timers/promises";
import { promisify } from "node:util";
import type { Page } from "playwright-core";
import { attempt } from "#shared/attempt.ts";
import { proofPath } from "#shared/device/server-proof.ts";
import { computerPath } from "#shared/types/computer-line.ts";
import type { DesktopProgram } from "../../helpers/desktop-program.ts";
import { waitForSync } from "../../helpers/page/local-database.ts";
import { settings } from "../../helpers/page/settings-page.ts";
import { editorOf, emptyThread, messageBox, textIn } from "../../helpers/page/thread-pane.ts";
import { openAddresses } from "../../helpers/page/web-pages.ts";
import { startService } from "../../helpers/service-process.ts";
import { journey } from "../journey.ts";

/**
 * Resolves with `stdout` and `stderr`. When the program exits with another code than 0 it rejects,
 * with an error that has `code` as well, which the refusals below are matched against.
 */
const run = promisify(execFile);

/** What `npm run desktop` does; it is over when nothing holds its output open any more. */
function runLauncher(desktop: DesktopProgram, args: string[], variables = {}) {
  const launcher = ["--import", "tsx", "scripts/start.ts", "unpackaged", ...args];
  return run(process.execPath, launcher, { env: { ...desktop.env, ...variables } });
}

/**
 * Both conditions must hold for the same button, so this waits until the section is the current
 * one and not merely listed.
 */
const sectionInView = (page: Page, name: string) =>
  settings(page).getByRole("button", { name }).and(page.locator("[aria-current]")).waitFor();

journey("opens the link of a start, and that of a second start", async ({ desktop, expect }) => {
  await desktop.storeAccount();
  const page = await desktop.start("tovane-local://settings/members");
  await sectionInView(page, "Members");

  // The launcher ends by itself and prints nothing, while the page that is already open moves to
  // the section of the link.
  expect(await runLauncher(desktop, ["tovane-local://settings/api-keys"])).toEqual({
    stdout: "",
    stderr: "",
  });
  await sectionInView(page, "API keys");

  // The page itself tries to leave. The address has to turn up among the opened ones instead.
  await page.evaluate(() => {
    location.href = "http://localhost:1/";
  });
  await expect.poll(() => openAddresses(page)).toEqual(["http://localhost:1/"]);

  // An address of its own origin that leads on to a foreign one.
  const own = page.url();
  await page.evaluate(() => {
    location.href = `/auth/google-desktop?returnOrigin=${location.origin}&nonce=1&codeChallenge=1`;
  });
  await expect.poll(async () => (await openAddresses(page))[1]).toContain("/fake-providers/");
  // The way through its own origin must not take the page along either: it is still where it was.
  expect(await page.evaluate(() => location.href)).toBe(own);
});

journey(
  "all windows return, signed in, whenever their process ends",
  async ({ desktop, expect }) => {
    await desktop.storeAccount();
    const first = await desktop.start();
    await emptyThread(first).waitFor();
    await first.evaluate(() => window.tovane?.windowOps?.newWindow());
    const signedInWindows = async () => {
      const pages = await desktop.windows(2);
      for (const page of pages) await emptyThread(page).waitFor();
      return pages as [Page, Page];
    };

    // The round with all renderers comes twice, so that windows which have already returned once
    // must do so again.
    for (const end of [crashPage, killAllRenderers, killAllRenderers]) {
      const [page] = await signedInWindows();
      // Events from earlier rounds stay in the log, so the search starts behind them.
      const before = desktop.loggedEvents.length;
      await end(page);
      for (const name of ["render-process-gone", "did-start-loading"]) {
        const lines = () =>
          desktop.loggedEvents.slice(before).filter(({ event }) => event === name);
        // Two lines of each event are expected, one for each window, even in the round where a
        // single page is told to crash.
        await expect.poll(() => lines().length).toBeGreaterThanOrEqual(2);
      }
      await desktop.disconnect();
    }
    await signedInWindows();
  },
);

async function crashPage(page: Page) {
  // It is never answered.
  (await page.context().newCDPSession(page)).send("Page.crash").catch(() => {});
}

/** The renderer of the host page too, which takes the frames of its windows along. */
async function killAllRenderers(page: Page) {
  const browser = await page.context().browser()?.newBrowserCDPSession();
  const { processInfo = [] } = (await browser?.send("SystemInfo.getProcessInfo")) ?? {};
  for (const { id, type } of processInfo) {
    // A process from the list may have ended by now, in which case `kill` throws. That must not
    // spare the ones after it.
    if (type === "renderer") attempt(() => process.kill(id, "SIGKILL"));
  }
}

journey("shows nothing of another program on the service's port", async ({ desktop, expect }) => {
  const documents: string[] = [];
  const stranger = createServer(({ url = "", headers }, response) => {
    // Only requests for a document are noted, as they would put the stranger's page into a window.
    // Others may come, for instance to find out who answers.
    if (headers["sec-fetch-dest"] === "document") documents.push(url);
    response.end("<title>Stranger</title>");
  });
  // Port 0 lets the system choose a free port, which can be read only once the server listens.
  await once(stranger.listen(0, "127.0.0.1"), "listening");
  const { port } = stranger.address() as AddressInfo;
  const SERVICE_DATA = join(desktop.folder, "data");
  Object.assign(desktop.env, { DEV_SERVER_PORT: String(port), SERVICE_DATA });

  await expect(runLauncher(desktop, [], { SERVICE_PORT: String(port) })).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/^Port \d+ belongs to another program.*\n$/),
  });
  const page = await desktop.start();
  await page.getByText("Another program answers at http://localhost").waitFor();
  await expect.poll(() => desktop.output).toContain("WINDOW_SUPPRESSED] show");
  expect(documents).toEqual([]);

  // With the stranger gone nothing answers on the port, so the same button now leads to another
  // message. Only after the service has started there does it bring up the page.
  stranger.close();
  const retry = page.getByRole("button", { name: "Retry" });
  await retry.click();
  await page.getByText("Its page did not load from http://localhost").waitFor();
  const service = await startService({ data: SERVICE_DATA, port });
  await retry.click();
  await page.getByRole("textbox").waitFor();
  await service.stop();
});

journey(
  "tells nothing to another program that takes the port of the service while that is away",
  async ({ ownDesktop: desktop, ownService, expect }) => {
    await desktop.storeAccount();
    const page = await desktop.start();
    await emptyThread(page).waitFor();
    // Its code comes from the service.
    const box = editorOf(messageBox(page));
    await box.waitFor();
    await waitForSync(page);
    // The last of what the page fetches when it is idle. The browser repeats a request whose line breaks, and nobody is
    // asked about that.
    await page.waitForFunction(() =>
      performance.getEntriesByType("resource").some(({ name }) => name.includes("/settings-page-")),
    );

    // Starts out empty and is filled by the stranger alone, so it holds nothing that the real
    // service was asked.
    const asked: string[] = [];
    const stranger = createServer(({ url = "" }, response) => {
      asked.push(url);
      response.end("{}");
    });
    // The program of this device knows its own user's programs, and speaks with them.
    stranger.on("upgrade", ({ url = "" }, socket) => {
      if (url !== computerPath) asked.push(url);
      socket.destroy();
    });
    await ownService.stop();
    // On a busy machine the program notices the end a moment later.
    await setTimeout(1000);
    await once(stranger.listen(Number(new URL(ownService.url).port), "127.0.0.1"), "listening");
    await box.fill("For the service alone");
    await page.keyboard.press("Enter");
    // Waits for at least four requests, since the check below would also pass on an empty list.
    // Paths for the proof are allowed, being how the page finds out who answers.
    await expect.poll(() => asked.length).toBeGreaterThan(3);
    expect(asked.filter((path) => !path.startsWith(proofPath))).toEqual([]);

    stranger.close();
    // `close` only stops new connections. Those still open would go on leading to the stranger
    // after the service is back.
    stranger.closeAllConnections();
    await ownService.restart();
    await waitForSync(page);
    // The message was sent while the stranger held the port. A reply now shows that it was kept
    // and reached the service after all.
    await page.getByText("I got your message").waitFor();
  },
);

journey("what was typed outlasts the terminal of the program", async ({ desktop, expect }) => {
  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  await editorOf(messageBox(page)).fill("Not sent yet");
  // The text must have reached the storage before the program is ended, or the journey would
  // depend on timing.
  await expect.poll(() => page.evaluate(() => JSON.stringify(localStorage))).toContain("Not sent");
  await desktop.hangUp();
  const box = messageBox(await desktop.start());
  await expect.poll(() => textIn(box)).toBe("Not sent yet");
});

journey("a start that cannot work says why in one sentence", async ({ desktop, expect }) => {
  const cases = [
    [{ TOVANE_ENV: "" }, /^TOVANE_ENV is required\n$/],
    [{ ELECTRON_HEADLESS: "", DISPLAY: "" }, /^A display is missing: .*\.\n$/],
    [{ CHROMIUM_PATH: "/nowhere" }, /^Chromium is missing: .*\.\n$/],
  ] as const;
  // Three cases with two ways to start make six programs, which all run at the same time. Both
  // ways must fail with the same sentence.
  const starts = cases.flatMap(([variables, sentence], index) => {
    // Each has a folder of its own, or one would hand its start to the other.
    const own = (name: string) => ({
      ...variables,
      ELECTRON_USER_DATA_DIR: join(desktop.folder, `${name}-${index}`),
    });
    const env = { ...desktop.env, ...own("program") };
    const refusal = { code: 1, stdout: "", stderr: expect.stringMatching(sentence) };
    return [
      runLauncher(desktop, [], own("launcher")),
      run(process.execPath, [desktop.script], { env }),
    ].map((start) => expect(start).rejects.toMatchObject(refusal));
  });
  await Promise.all(starts);
});

journey("a text is there again after the browser was killed", async ({ desktop, expect }) => {
  await desktop.storeAccount();
  const page = await desktop.start();
  await emptyThread(page).waitFor();
  const text = "What is typed for seconds lies in the memory of the browser, and nowhere else.";
  // 78 characters at 40 ms each take about three seconds. The kill follows one second after the
  // last of them, and the whole text must be back, its end included.
  await messageBox(page).pressSequentially(text, { delay: 40 });
  await page.waitForTimeout(1_000);
  await desktop.killBrowser();
  expect(await textIn(messageBox(await desktop.start()))).toBe(text);
});
