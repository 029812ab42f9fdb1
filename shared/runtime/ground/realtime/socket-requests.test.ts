/*
 * Sends replies through SocketRequests and MuxClient over real sockets to a test service. A fake
 * of the browser's locks refuses the seat for event streams, so a reply has to travel over the mux
 * socket, and a mocked fetch shows whether one went round it. Each test opens its page with
 * openPage, which starts to connect but does not wait for the socket; where a test needs it, it
 * waits for isReady itself.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { WebSocket } from "ws";
import type { TestService } from "#platform/service/contract.ts";
import { TestLine, TestThread } from "#platform/service/conversation/testing.ts";
import { signIn, type TestUser } from "#platform/service/sync/testing.ts";
import { ask } from "#platform/service/test-requests.ts";
import { startTestService } from "#platform/service/testing.ts";
import { until } from "#platform/sync-engine/testing.ts";
import { testAuth, testRuntime } from "../../testing.ts";

let service: TestService;
let user: TestUser;

beforeEach(async () => {
  // MuxClient takes WebSocket from the global scope, so the class has to be there before a page
  // connects.
  vi.stubGlobal("WebSocket", WebSocket);
  service = await startTestService({ timers: "manual" });
  service.clock.time = Date.now();
  user = await signIn(service.url, "anna");
});
afterEach(async () => {
  await service.close();
  vi.unstubAllGlobals();
});

/** A page of a browser in which another reply has the connection for event streams. */
async function openPage({ isSpareSeatFree = false } = {}) {
  // A null lock means that the seat is taken. Of the two reply seats only the spare one has
  // "spare" in its name, so the flag frees that one alone.
  const locks = {
    request: async (name: string, _: object, hold: (lock: object | null) => void) =>
      hold(isSpareSeatFree && name.includes("spare") ? {} : null),
  };
  vi.stubGlobal("navigator", { locks });
  const fetch = vi.fn<typeof globalThis.fetch>();
  const { api, auth, mux } = testRuntime(
    {},
    { auth: testAuth(user.token), apiUrl: service.url, fetch },
  );
  await auth.initToken();
  mux.connect(user.spaceId);
  onTestFinished(() => mux.disconnect());
  const thread = new TestThread(service, user);
  const stream = (content: string, signal = new AbortController().signal) => {
    const json = { threadId: crypto.randomUUID(), spaceId: user.spaceId, content };
    const headers = { Accept: "text/event-stream" };
    return api.rpc.post("/chat/stream", { json }, { headers, signal });
  };
  return { fetch, mux, stream, thread };
}

test("a reply comes whole over the socket, also one that waited for it", async () => {
  const { fetch, stream, thread } = await openPage();
  // This is asked before the handshake is through, so the question stays with SocketRequests until
  // onReconnect sends it.
  const line = await thread.finish(
    stream("[mock:text-only,1000]").then((answer) => new TestLine(answer)),
  );
  expect(line.text.trim().split(" ")).toHaveLength(20);
  expect(line.names.at(-1)).toBe("done");
  expect(fetch).not.toHaveBeenCalled();
});

test("no reply waits for a socket that is away, or for the pause before its next try", async () => {
  const { fetch, mux, stream } = await openPage({ isSpareSeatFree: true });
  fetch.mockImplementation(globalThis.fetch);
  // The socket is not ready yet, so this reply takes the spare seat and goes by fetch. Once the
  // socket is ready that seat is left alone, and the count stays at 1.
  expect((await stream("[mock:text-only,1000]")).ok).toBe(true);
  expect(fetch).toHaveBeenCalledTimes(1);
  await until(() => mux.isReady);
  expect((await stream("[mock:text-only,1000]")).ok).toBe(true);
  expect(fetch).toHaveBeenCalledTimes(1);

  mux.disconnect();

  const second = await openPage();
  await until(() => second.mux.isReady);
  const sockets = vi.fn();
  // Put in place after the second page has connected, so it counts only later tries. A try counts
  // once it is constructed, whether or not the service accepts it.
  vi.stubGlobal(
    "WebSocket",
    class extends WebSocket {
      constructor(url: string) {
        super(url);
        sockets();
      }
    },
  );
  const fault = { method: "GET", path: "/ws/mux", status: 503, times: 1 };
  await ask(service.url, "POST /dev/faults", fault);
  await until(() => !second.mux.isConnected);
  void second.stream("[mock:text-only,1000]").catch(() => {});
  // The pause would be 0.7 s at least.
  await vi.waitFor(() => expect(sockets).toHaveBeenCalled(), { timeout: 500, interval: 10 });
});

test("a refusal keeps its status and its words", async () => {
  const { stream } = await openPage();
  const refusal = await stream("");
  expect([refusal.status, await refusal.json()]).toMatchObject([400, { code: "invalid_request" }]);
});

test("a line that is cut, a socket that ends and a reader who leaves end the answer", async () => {
  const { mux, stream, thread } = await openPage();
  const cut = new TestLine(await stream("[mock:text-only,1000] [mock:cut,5]"));
  expect((await thread.finish(cut)).isCut).toBe(true);

  // Its question has been sent, so the end of the socket fails it instead of leaving it for the
  // next one.
  const lost = new TestLine(await stream("[mock:text-only,1000]"));
  await ask(service.url, "POST /dev/faults", {
    method: "GET",
    path: "/ws/mux",
    status: 503,
    times: 1,
  });
  expect((await lost.read()).isCut).toBe(true);

  const leaving = new AbortController();
  await until(() => mux.isReady);
  const left = await stream("[mock:text-only,1000]", leaving.signal);
  // The abort puts its reason into the body's stream, so reading the rest rejects.
  leaving.abort();
  await expect(left.text()).rejects.toThrow();
});
