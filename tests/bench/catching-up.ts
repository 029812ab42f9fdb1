/*
 * Measures how a page that was cut off gets 50,000 rows from the service, and how many rows a
 * later single change brings. The page is opened first and then disconnected, so the upload goes
 * to the service behind its back and connecting again has to fetch everything. The same rows then
 * go through a plain insert in a worker of the same page, which gives the time to compare with.
 * Row counts come from inside the page's workers: a wrapper put around their sockets before the
 * page opens posts them on a broadcast channel, and the last measurement listens there.
 */
import type { BrowserContext, Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import type { SqlRow } from "#shared/sync/engine.ts";
import { emptyThread } from "../helpers/page/thread-pane.ts";
import type { Figure } from "./bench.ts";
import { bookmarkRows, uploadBookmarks } from "./meters/bookmark-rows.ts";
import { openProfile } from "./meters/browser-profile.ts";
import { buildPageScript } from "./meters/page-script.ts";

/** What it costs to get many rows from the service, and what the page feels of it. */
export async function measureCatchingUp(url: string): Promise<Figure[]> {
  const profile = await openProfile(url);
  try {
    const user = await signIn(url, "far-behind");
    // Has to come before the page is opened, since an init script only takes effect in documents
    // loaded after it was added.
    await reportReceivedRows(profile.context);
    const page = await profile.openAs("far-behind");
    await emptyThread(page).waitFor();
    // A device that is away hears no pushes either.
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.broadcast.unsubscribe());
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.db.disconnect());
    const rows = bookmarkRows(user, 0, 50_000);
    await uploadBookmarks(user, rows);
    const { caughtUpMs, readMs, droppedFrames } = await catchUp(page, rows.length);
    const plainMs = await insertPlainly(page, rows);

    // Cut off once more, so that the next row is missing when the page connects and the count
    // starts from nothing.
    await page.evaluate(() => window.__TOVANE_RUNTIME__?.db.disconnect());
    await uploadBookmarks(user, bookmarkRows(user, 50_000, 50_001));
    const received = await countReceivedRows(page);
    return [
      { name: "Catching up 50,000 rows to plain inserts", value: caughtUpMs / plainMs, limit: 1.5 },
      { name: "Reading meanwhile, 95th percentile", value: readMs, limit: 150, unit: " ms" },
      { name: "Frames dropped meanwhile", value: droppedFrames, limit: 0 },
      { name: "Rows sent after one change elsewhere", value: received, limit: 1 },
    ];
  } finally {
    await profile.close();
  }
}

/** Connects, and reads and draws all the time until the rows are there. */
function catchUp(page: Page, rows: number) {
  // The frame counter and the reading loop share isRunning: the read that finds the full count
  // ends both. Only the exact count ends them, so the user must have no other bookmarks without a
  // root_kind.
  return page.evaluate(async (expected) => {
    const { db } = window.__TOVANE_RUNTIME__ ?? {};
    if (!db) throw new Error("The page has no runtime");
    const frameMs = 1000 / 60;
    let isRunning = true;
    let droppedFrames = 0;
    let lastFrame = performance.now();
    requestAnimationFrame(function next(time) {
      // A gap of 50 ms is three frames of 16.7 ms, so two were dropped. The lower bound of 0 keeps
      // a short or negative first gap from lowering the sum.
      droppedFrames += Math.max(0, Math.round((time - lastFrame) / frameMs) - 1);
      lastFrame = time;
      if (isRunning) requestAnimationFrame(next);
    });

    const startedAt = performance.now();
    await db.connect();
    const reads: number[] = [];
    while (isRunning) {
      const readAt = performance.now();
      const [row] = await db.getAll(
        "SELECT count(*) AS count FROM bookmarks WHERE root_kind IS NULL",
      );
      reads.push(performance.now() - readAt);
      isRunning = row?.count !== expected;
      // Leaves the page time between reads. It also follows the last read, so caughtUpMs includes
      // one pause of some 20 ms.
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    const caughtUpMs = performance.now() - startedAt;
    reads.sort((a, b) => a - b);
    // Of 100 sorted reads this takes index 95. The loop reads at least once, so there is always an
    // element.
    return { caughtUpMs, readMs: reads[Math.floor(reads.length * 0.95)] as number, droppedFrames };
  }, rows);
}

/**
 * Both the script in the workers and the page open the channel by this name.
 */
const rowsChannel = "bench: rows received";

/** Has every worker of the page tell how many rows each message of the service brings. */
async function reportReceivedRows(context: BrowserContext) {
  // Source text, not a function, because it is loaded as a module of its own in each worker. The
  // class extends the WebSocket that was there before the assignment. A message without streams
  // still posts a 0, and countReceivedRows relies on that.
  const reportRows = `
    const receivedRows = new BroadcastChannel("${rowsChannel}");
    self.WebSocket = class extends WebSocket {
      constructor(url) {
        super(url);
        this.addEventListener("message", ({ data }) => {
          const batches = (JSON.parse(data).streams ?? []).flatMap(({ puts }) => puts);
          receivedRows.postMessage(batches.reduce((sum, { rows }) => sum + rows.length, 0));
        });
      }
    };`;
  await context.addInitScript((first) => {
    window.Worker = class extends Worker {
      constructor(script: string | URL, options?: WorkerOptions) {
        // Imports run in order, so the socket is wrapped before the worker's own script can open
        // one. The script's address is made absolute because a relative one does not resolve from
        // within a blob.
        const modules = [
          `data:text/javascript,${encodeURIComponent(first)}`,
          new URL(script, location.href),
        ];
        const imports = modules.map((module) => `import ${JSON.stringify(module)};`);
        // The blob consists of import statements, so the options have to ask for a module worker.
        super(URL.createObjectURL(new Blob(imports, { type: "text/javascript" })), options);
      }
    };
  }, reportRows);
}

/** Connects, and counts what comes until the next sign of life after the missing row. */
function countReceivedRows(page: Page): Promise<number> {
  // Listens before it connects, so that no early message is missed. Messages of 0, 1 and 0 rows
  // answer 1: the first 0 does not end the wait, as nothing has come yet. Rows sent needlessly
  // before the closing 0 raise the sum.
  return page.evaluate(async (name) => {
    let received = 0;
    const channel = new BroadcastChannel(name);
    const wasQuiet = new Promise<void>((resolve) => {
      channel.onmessage = ({ data }) => {
        received += data;
        if (received > 0 && data === 0) resolve();
      };
    });
    await window.__TOVANE_RUNTIME__?.db.connect();
    await wasQuiet;
    return received;
  }, rowsChannel);
}

/** The time that SQLite itself takes for the same rows in the same browser. */
async function insertPlainly(page: Page, rows: SqlRow[]): Promise<number> {
  const output = await buildPageScript("tests/bench/pages/plain-inserts.ts");
  // Serves the built files from memory under the page's own origin, from which a worker's script
  // has to come.
  await page.route("/bench/**", async (route) => {
    const path = new URL(route.request().url()).pathname.replace("/bench/", "");
    const file = output.find(({ fileName }) => fileName === path);
    if (!file) return route.fulfill({ status: 404 });
    // Browsers refuse module scripts without a JavaScript type, and compile WebAssembly from a
    // stream only with this one.
    const contentType = path.endsWith(".wasm") ? "application/wasm" : "text/javascript";
    const body = file.type === "chunk" ? file.code : Buffer.from(file.source);
    return route.fulfill({ contentType, body });
  });
  return page.evaluate(
    ([script, given]) =>
      new Promise<number>((resolve, reject) => {
        // The first message from the worker is taken as its time in milliseconds; an error in it
        // rejects instead of leaving the benchmark waiting.
        const worker = new Worker(`/bench/${script}`, { type: "module" });
        worker.onmessage = ({ data }) => resolve(data);
        worker.onerror = ({ message }) => reject(new Error(message));
        worker.postMessage(given);
      }),
    [output[0].fileName, rows] as const,
  );
}
