import { describe, expect, onTestFinished, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";
import { SocketRequests } from "../realtime/socket-requests.ts";
import type { ApiClient } from "./api-client.ts";
import { AppsApi } from "./apps-api.ts";
import { DriveApi } from "./drive-api.ts";
import { GitApi } from "./git-api.ts";
import { AuthRequiredError } from "./responses.ts";

/** A signed-in page whose requests all get the same answer. */
function setUp(
  answer: (request: Request) => Response = () => Response.json({}),
  apiUrl = "https://api.test",
) {
  const requests: Request[] = [];
  const session = {
    user: { id: "anna", email: "anna@test.example" },
    signOutInvalidSession: vi.fn(async () => {}),
  };
  const fetch: typeof globalThis.fetch = async (url, init) => {
    const request = new Request(url, init);
    requests.push(request);
    return answer(request);
  };
  const { api, auth, server } = testRuntime({ session }, { fetch, apiUrl });
  const nextToken = vi.spyOn(auth, "initTokenResult").mockResolvedValue({ ok: true, token: "t" });
  vi.spyOn(auth, "getAuthHeaders").mockReturnValue({ Authorization: "Bearer t" });
  return { api, auth, server, session, requests, nextToken };
}

test("a named route gets its values encoded, and always the page's token", async () => {
  const { api, requests } = setUp();
  const headers = { authorization: "Bearer other" };
  const request = { param: { id: "a/b" }, query: { q: "x&y", none: undefined }, json: { n: 1 } };
  await api.rpc.patch("/spaces/:id/name", request, { headers });
  await api.fetch("/raw", { headers });

  const [named, raw] = requests as [Request, Request];
  expect(`${named.method} ${named.url}`).toBe("PATCH https://api.test/spaces/a%2Fb/name?q=x%26y");
  expect(Object.fromEntries(named.headers)).toEqual({
    authorization: "Bearer t",
    "accept-language": "en",
    "content-type": "application/json",
  });
  expect(await named.json()).toEqual({ n: 1 });
  expect(raw.headers.get("Authorization")).toBe("Bearer other");
});

test.each(["", ".."])("the id %j never leads to another route", async (id) => {
  const { api, requests } = setUp();
  await expect(api.rpc.delete("/spaces/:id", { param: { id } })).rejects.toThrow();
  expect(requests).toEqual([]);
});

test.each([
  ["http://localhost:1", true],
  ["http://127.0.0.1:1", true],
  ["http://[::1]:1", true],
  ["https://api.test", false],
])("without a network, whether %s can be reached is %j", (apiUrl, isReached) => {
  vi.stubGlobal("navigator", { onLine: false });
  onTestFinished(() => void vi.unstubAllGlobals());
  expect(setUp(undefined, apiUrl).api.hasNetwork).toBe(isReached);
});

test("a session that the service has ended is left, and the service counts as reachable", async () => {
  const { api, server, session, nextToken } = setUp();
  nextToken.mockResolvedValue({ ok: false, reason: "unauthenticated" });
  await expect(api.fetch("/a")).rejects.toThrow(AuthRequiredError);
  expect(session.signOutInvalidSession).toHaveBeenCalled();
  expect(server.consecutiveFailures).toBe(0);
});

test("an answer of 401 has the token of its request replaced", async () => {
  const { api, auth } = setUp(() => new Response("", { status: 401 }));
  const replaceToken = vi.spyOn(auth, "replaceToken");
  await api.fetch("/a");
  expect(replaceToken).toHaveBeenCalledWith("t");
});

test.each([
  { ok: true, token: "t" },
  { ok: false, reason: "unauthenticated" },
] as const)(
  "a request that waited through a change of account leaves the new one alone: %j",
  async (result) => {
    const { api, session, requests, nextToken } = setUp();
    nextToken.mockResolvedValue(result);
    const pending = api.fetch("/account", { method: "DELETE" });
    session.user = { id: "ben", email: "ben@test.example" };
    await expect(pending).rejects.toThrow(AuthRequiredError);
    expect(requests).toEqual([]);
    expect(session.signOutInvalidSession).not.toHaveBeenCalled();
  },
);

test.each([
  ["anna", 2, undefined],
  ["ben", 1, "AuthRequiredError"],
])(
  "a deletion without an answer, after which %s is there, is sent so often: %d",
  async (next, tries, outcome) => {
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    const { api, session, requests } = setUp(() => {
      if (requests.length === 1) throw new TypeError("Failed to fetch");
      return Response.json({});
    });
    const deletion = new DriveApi(api).driveDeletePermanently("s", "i").catch(({ name }) => name);
    await vi.advanceTimersByTimeAsync(100);
    session.user = { id: next, email: `${next}@test.example` };
    await vi.advanceTimersByTimeAsync(100);
    expect([requests.length, await deletion]).toEqual([tries, outcome]);
  },
);

test("two lost requests make the service unreachable, and any answer brings it back", async () => {
  const { api, server, session, nextToken } = setUp(() => new Response("", { status: 500 }));
  const reachableAfterRequest = async () => {
    await api.fetch("/a").catch((error) => expect(error.message).toBe("Failed to fetch"));
    return server.reachable;
  };
  nextToken.mockResolvedValue({ ok: false, reason: "transient-error" });
  expect(await reachableAfterRequest()).toBe(true);
  expect(await reachableAfterRequest()).toBe(false);
  nextToken.mockResolvedValue({ ok: true, token: "t" });
  expect(await reachableAfterRequest()).toBe(true);
  expect(session.signOutInvalidSession).not.toHaveBeenCalled();
});

test("the page of a proxy that doesn't reach the service counts as a lost connection", async () => {
  const status = { now: 502 };
  const { api, server } = setUp(() => new Response("<html>", { status: status.now }));
  for (status.now of [502, 503]) await expect(api.fetch("/a")).rejects.toThrow("Failed to fetch");
  expect(server.reachable).toBe(false);
  status.now = 504;
  expect((await api.fetch("/a")).status).toBe(504);
  expect(server.reachable).toBe(true);
});

test("what the service refuses over the socket is no lost connection", async () => {
  const { api, server } = setUp();
  // Another reply has the connection.
  const locks = {
    request: async (_name: string, _: object, hold: (lock: null) => void) => hold(null),
  };
  vi.stubGlobal("navigator", { locks });
  onTestFinished(() => void vi.unstubAllGlobals());
  const refusal = new Response('{"message": "Not yet"}', { status: 503 });
  vi.spyOn(SocketRequests.prototype, "fetch").mockResolvedValue(refusal);
  const init = { headers: { Accept: "text/event-stream" }, signal: new AbortController().signal };
  expect(await api.fetch("/a", init)).toBe(refusal);
  expect(server.consecutiveFailures).toBe(0);
});

test.each([
  ["https://user:word@api.test:8443/v1?x", "wss://api.test:8443"],
  ["http://api.test", "ws://api.test"],
  ["", ""],
])("the sockets of %j lie at %j", (apiUrl, expected) => {
  expect(setUp(undefined, apiUrl).api.wsBaseUrl).toBe(expected);
});

type Call = (api: ApiClient) => Promise<unknown>;
const start: Call = (api) => new AppsApi(api.rpc).callComponentAction("a", "start");
const run: Call = (api) => new AppsApi(api.rpc).callProcessAction("a", "run");
const push: Call = (api) => new GitApi(api.rpc).gitPush("s", "i");

test.each<[string, Call, number, string]>([
  ["Component start failed", start, 504, "<html>"],
  ["No port is free", start, 200, '{"ok": false, "error": "No port is free"}'],
  ["Process run failed (200)", run, 200, '{"ok": false}'],
  [
    "Clone failed (HTTP 500)",
    (api) => new DriveApi(api).driveCloneToComputer("s", "i", "c"),
    500,
    "",
  ],
  ["Rejected", push, 409, '{"error": "Rejected"}'],
  ["HTTP 503", push, 503, '{"error": ""}'],
])("an operation fails with %j", async (message, call, status, body) => {
  const headers = { "Content-Type": body.startsWith("{") ? "application/json" : "text/html" };
  const { api } = setUp(() => new Response(body, { status, headers }));
  await expect(call(api)).rejects.toThrow(message);
});

test.each<[string, string, Call]>([
  ["/apps/a/process/run", "{}", run],
  [
    "/apps/a/component/stop",
    "",
    (api) => new AppsApi(api.rpc).callProcessAction("a", "stop", { x: 1 }),
  ],
  ["/apps/a/process/enable", "", (api) => new AppsApi(api.rpc).callProcessAction("a", "enable")],
  [
    "/spaces/s/git/i/commit",
    '{"message":"m"}',
    (api) => new GitApi(api.rpc).gitCommit("s", "i", "m"),
  ],
])("an operation posts to %s", async (path, body, call) => {
  const { api, requests } = setUp();
  await call(api);
  expect([requests[0]?.url, await requests[0]?.text()]).toEqual([`https://api.test${path}`, body]);
});

describe("a log", () => {
  /** Follows a log whose bytes come one by one, and answers all that its reader was told. */
  async function follow(text: string, closeAfter = Infinity) {
    const bytes = [...new TextEncoder().encode(text)];
    const body = new ReadableStream({
      start(stream) {
        for (const byte of bytes) stream.enqueue(Uint8Array.of(byte));
        stream.close();
      },
    });
    const { api } = setUp(() => new Response(body));
    const told: unknown[] = [];
    await new Promise<void>((resolve) => {
      const finish = () => setImmediate(resolve);
      const log = new AppsApi(api.rpc).streamDeployLogs("a", "j", {
        onLines(lines) {
          told.push(...lines);
          if (told.length < closeAfter) return;
          log.close();
          finish();
        },
        onEnd(failure) {
          told.push(failure ?? "end");
          finish();
        },
      });
    });
    return told;
  }

  test.each([
    ['data: "ü"\n\nevent: done\n\ndata: 2\n\n', ["ü", "end"]],
    [": hello\n\ndata: {\n\nid: 1\ndata: 1\ndata: 2\n\ndata: 3", [1, "end"]],
  ])("%j gives its records and ends once", async (text, expected) => {
    expect(await follow(text)).toEqual(expected);
  });

  test("is silent once it is closed", async () => {
    expect(await follow("data: 1\n\ndata: 2\n\n", 1)).toEqual([1]);
  });

  test("that is refused tells why", async () => {
    const { api } = setUp(() => Response.json({ error: "There is no such log." }, { status: 404 }));
    const failure = await new Promise((onEnd) => {
      new AppsApi(api.rpc).streamLogSource("a", "l", true, { onLines() {}, onEnd });
    });
    expect(failure).toBe("There is no such log.");
  });
});
