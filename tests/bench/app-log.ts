/*
 * Feeds the log view of an app's release from a small local server, so that the measurement
 * decides when each line comes. It first sends 5000 lines at once and takes the longest task that
 * this causes. Then it starts a search, sends 50 more lines one by one and counts the lines whose
 * text the search looks at. The stream stays open throughout and ends when the server is closed.
 */
import { once } from "node:events";
import { createServer, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import type { Page } from "playwright-core";
import { signIn } from "#platform/service/sync/testing.ts";
import { askForApp } from "../helpers/page/sample-app.ts";
import type { Figure } from "./bench.ts";
import { watchLongTasks } from "./drawn-reply.ts";
import { openProfile } from "./meters/browser-profile.ts";

const lineCount = 5000;
const laterLines = 50;

declare global {
  interface Window {
    searchedLines: number;
  }
}

/** The log of a release that has printed all that a page keeps, and goes on while somebody searches it. */
export async function measureAppLog(url: string): Promise<Figure[]> {
  await signIn(url, "release-reader");
  const log = await serveLog();
  const profile = await openProfile(url);
  try {
    const page = await profile.openAs("release-reader");
    const appId = await askForApp(page);
    // The page asks for its usual address and doesn't notice that another server answers.
    await page.route("**/deploy-jobs/*/logs", (route) => route.continue({ url: log.url }));
    await page.waitForFunction(isSeatFree);
    await openReleaseLog(page, appId);
    // Resolves with the response to the log's request, into which the lines are written from here
    // on.
    const stream = await log.opened;

    const longestTask = await watchLongTasks(page);
    stream.write(linesFrom(0, lineCount));
    await waitForLine(page, lineCount - 1);
    await page.waitForTimeout(500);
    const taskMs = await longestTask();
    if ((await page.locator("[data-stream]").count()) !== lineCount)
      throw new Error("Lines are missing");

    await page.keyboard.press("Control+f");
    await page.keyboard.type("line 7");
    await page.locator("[data-find-match=active]").waitFor();
    // Comes after the first match, so that the search through the 5000 lines at hand isn't
    // counted.
    await page.evaluate(countSearchedLines);
    for (let number = lineCount; number < lineCount + laterLines; number++) {
      stream.write(linesFrom(number, number + 1));
      // Waiting for each line keeps the page from taking several at once. A search of the new line
      // alone gives 50 / 50 = 1, one of the whole log more than 5000.
      await waitForLine(page, number);
    }
    const searched = await page.evaluate(() => window.searchedLines);
    return [
      { name: "Longest task, if one took 50 ms", value: taskMs, limit: 50, unit: " ms" },
      { name: "Lines searched for each that comes", value: searched / laterLines, limit: 1 },
    ];
  } finally {
    await profile.close();
    log.close();
  }
}

async function serveLog() {
  const server = createServer().listen(0, "127.0.0.1");
  await once(server, "listening");
  // Listens before the page asks, so the request can't be missed. The headers go out at once, so
  // that the page has its stream before there is any line.
  const opened = once(server, "request").then(([, response]: ServerResponse[]) => {
    response?.writeHead(200, { "Content-Type": "text/event-stream" }).flushHeaders();
    return response as ServerResponse;
  });
  const close = () => {
    // The log's response is never ended, and `close` alone would leave its connection open.
    server.closeAllConnections();
    server.close();
  };
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, opened, close };
}

function linesFrom(first: number, end: number): string {
  const numbers = Array.from({ length: end - first }, (_, index) => first + index);
  return numbers
    .map((number) => ({
      timestamp: 1_700_000_000_000 + number,
      message: `Line ${number} of what a compiler says about a file with a rather long name`,
      stream: number % 9 ? "stdout" : "stderr",
    }))
    .map((line) => `data: ${JSON.stringify(line)}\n\n`)
    .join("");
}

/** Beside a running reply the log would come over the page's socket. */
async function isSeatFree() {
  const { held = [] } = await navigator.locks.query();
  return !held.some(({ name }) => name === "tovane-reply-stream");
}

function openReleaseLog(page: Page, appId: string) {
  return page.evaluate((appId) => {
    const source = { logSourceId: "deploy:sample", runId: "sample", deployJobId: "sample" };
    window.__TOVANE_RUNTIME__?.panes.navigation.openResource({
      config: { type: "app-logs", appId, appName: "Ideas", follow: false, ...source },
    });
  }, appId);
}

/** Looks at the newest alone, since looking at all would be a long task itself. */
function waitForLine(page: Page, number: number) {
  return page.waitForFunction((text) => {
    const lines = document.querySelector("[data-app-logs]")?.lastElementChild;
    return lines?.lastElementChild?.lastElementChild?.textContent?.includes(text);
  }, `Line ${number} `);
}

/** In the page: a search has to lower the case of each text that it looks at. */
function countSearchedLines() {
  window.searchedLines = 0;
  const { toLowerCase } = String.prototype;
  // Calls the method it replaces, so the page's own results stay as they are.
  String.prototype.toLowerCase = function (this: string) {
    if (this.startsWith("Line ")) window.searchedLines++;
    return toLowerCase.call(this);
  };
}
