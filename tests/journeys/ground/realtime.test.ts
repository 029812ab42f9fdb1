import type { Page } from "playwright-core";
import { registerDevice } from "#platform/service/computers/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { openSignedIn, signIn } from "../../helpers/page/sign-in.ts";
import { journey } from "../journey.ts";

declare global {
  interface Window {
    /** How long after the end of a socket each next one was opened. */
    socketPauses: number[];
    streams: EventSource[];
  }
}

const toolAnswer = { status: 200, body: { content: "Unknown tab action: ", isError: true } };

async function openSocket(page: Page, spaceId: string, computerId: string) {
  await page.evaluate((ids) => window.__TOVANE_RUNTIME__?.mux.connect(...ids), [
    spaceId,
    computerId,
  ] as const);
  await page.waitForFunction(() => window.__TOVANE_RUNTIME__?.mux.isReady);
}

/** From now on the page's time passes only when the journey says so. */
async function stopClock(page: Page) {
  await page.clock.install();
  await page.clock.pauseAt(Date.now() + 20_000);
}

journey(
  "one page of a computer answers a tool call, also after its line was cut",
  async ({ context, page, expect, ownService: { url } }) => {
    const { spaceId } = await signIn(page, { url });
    const token = await page.evaluate(() => window.__TOVANE_RUNTIME__?.auth.getAuthToken());
    const { id: computerId } = await registerDevice(url, { spaceId, token: token ?? "" });
    const callTool = () => ask(url, "POST /dev/tool", { spaceId, computerId, toolName: "tab" });
    const second = await context.newPage();
    await openSignedIn(second, url);

    const answers: Page[] = [];
    for (const open of [page, second]) {
      open.on("websocket", (socket) =>
        socket.on("framesent", ({ payload }) => {
          if (payload.includes('"response"')) answers.push(open);
        }),
      );
      await openSocket(open, spaceId, computerId);
      expect(await callTool()).toEqual(toolAnswer);
    }
    await expect.poll(() => answers.map((open) => open === page)).toEqual([true, false]);
    await second.close();

    await stopClock(page);
    await page.evaluate(() => {
      const { mux } = window.__TOVANE_RUNTIME__ ?? {};
      let closedAt: number | null = null;
      window.socketPauses = [];
      mux?.stop();
      window.WebSocket = class extends WebSocket {
        constructor(address: string | URL) {
          super(address);
          if (closedAt) window.socketPauses.push(Date.now() - closedAt);
          this.addEventListener("close", () => {
            closedAt = Date.now();
          });
        }
      };
      mux?.resume();
    });
    const isReady = () => page.evaluate(() => window.__TOVANE_RUNTIME__?.mux.isReady);
    await expect.poll(isReady).toBe(true);
    await ask(url, "POST /dev/faults", { method: "GET", path: "/ws/mux", status: 503, times: 2 });
    await expect.poll(isReady).toBe(false);
    expect((await callTool()).status).toBe(409);
    while (!(await isReady())) await page.clock.runFor(200);

    const pauses = await page.evaluate(() => window.socketPauses);
    const deviations = pauses.map((ms, attempt) => Math.abs(ms / (1_000 * 2 ** attempt) - 1));
    expect(deviations).toHaveLength(3);
    expect(Math.max(...deviations)).toBeLessThan(0.31);
    expect(await callTool()).toEqual(toolAnswer);
  },
);

journey(
  "a page knows of a change before sync brings it, and for 30 s",
  async ({ page, otherPage, expect, ownService: { url } }) => {
    const listening = page.waitForResponse(/\/broadcast\/subscribe/);
    const { email, spaceId } = await signIn(page, { url });
    await Promise.all([listening, signIn(otherPage, { url, email })]);
    await stopClock(page);
    await ask(url, "POST /dev/faults", { method: "GET", path: "/sync/connection", delayMs: 1e6 });

    await otherPage.evaluate(
      (id) => window.__TOVANE_RUNTIME__?.space.renameSpace(id, "Renamed"),
      spaceId,
    );
    const names = () =>
      page.evaluate(async (id) => {
        const { db, instant } = window.__TOVANE_RUNTIME__ ?? {};
        const [row] = (await db?.getAll("SELECT name FROM spaces")) ?? [];
        return { pushed: instant?.getOverlay("spaces", id, "name"), synced: row?.name };
      }, spaceId);
    await expect.poll(names).toEqual({ pushed: "Renamed", synced: "Home" });
    await page.clock.runFor(29_000);
    expect((await names()).pushed).toBe("Renamed");
    await page.clock.runFor(1_000);
    expect((await names()).pushed).toBeUndefined();
  },
);

journey(
  "the tabs of a browser share three streams, and the one in view has one",
  async ({ context, page, expect }) => {
    await context.addInitScript(() => {
      window.streams = [];
      window.EventSource = class extends EventSource {
        constructor(address: string | URL) {
          super(address);
          window.streams.push(this);
        }
      };
    });
    const show = (tab: Page, visibilityState: DocumentVisibilityState) =>
      tab.evaluate((value) => {
        Object.defineProperty(document, "visibilityState", { value, configurable: true });
        document.dispatchEvent(new Event("visibilitychange"));
      }, visibilityState);
    const isListening = () => window.streams.some(({ readyState }) => readyState === 1);
    const tabs = [page];
    const listening = () => Promise.all(tabs.map((tab) => tab.evaluate(isListening)));
    const expectListening = (...expected: boolean[]) => expect.poll(listening).toEqual(expected);

    await signIn(page);
    await page.waitForFunction(isListening);
    while (tabs.length < 4) {
      const tab = await context.newPage();
      tabs.push(tab);
      await openSignedIn(tab);
      await tab.waitForFunction(isListening);
    }
    // All are in view: each has moved up a seat, and the last of them stays without.
    await expectListening(true, true, false, true);

    for (const tab of tabs) await show(tab, "hidden");
    await show(tabs[2] as Page, "visible");
    await expectListening(true, true, true, false);

    await tabs.shift()?.close();
    await expectListening(true, true, true);
  },
);

journey(
  "however many replies run, in however many tabs, no other request waits for one",
  async ({ context, page, expect }) => {
    const { spaceId } = await signIn(page);
    const second = await context.newPage();
    await openSignedIn(second);
    const startReplies = async (id: string) => {
      const { signal } = new AbortController();
      const headers = { Accept: "text/event-stream" };
      for (let count = 0; count < 4; count++) {
        const content = "[mock:text-only,60000]";
        const json = { threadId: crypto.randomUUID(), spaceId: id, content };
        const { api } = window.__TOVANE_RUNTIME__ ?? {};
        const answer = await api?.rpc.post("/chat/stream", { json }, { headers, signal });
        await answer?.body?.getReader().read();
      }
    };
    for (const tab of [page, second]) await tab.evaluate(startReplies, spaceId);
    expect(await page.evaluate(async () => (await fetch("/dev/inbox")).status)).toBe(200);
    await openSignedIn(await context.newPage());
  },
);
