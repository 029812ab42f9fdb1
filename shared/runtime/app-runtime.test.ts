import { expect, onTestFinished, test, vi } from "vitest";
import { AuthClient } from "./session/auth/auth-client.ts";
import type { AuthTokenResult } from "./session/auth/auth-token.ts";
import { testRuntime as makeRuntime } from "./testing.ts";

/** Ends with its test: the timers of a started runtime would run on in the tests after it. */
function testRuntime(...given: Parameters<typeof makeRuntime>) {
  const runtime = makeRuntime(...given);
  onTestFinished(() => runtime.close());
  return runtime;
}

test("starts once for all callers, and anew after a failure", async () => {
  // Only the first call fails; later ones return undefined, which counts as a good start.
  const init = vi.fn().mockRejectedValueOnce(new Error("no storage"));
  const closeTheme = vi.fn();
  const runtime = testRuntime({ session: { init }, theme: { close: closeTheme } });

  await expect(runtime.init()).rejects.toThrow("no storage");
  // The failed start closes nothing by itself; that waits for the next `init`.
  expect([runtime.initialized, closeTheme.mock.calls.length]).toEqual([false, 0]);
  // Two calls at once share one run and the call after them returns at once, so with the failed
  // one `init` of the session runs twice in all.
  await Promise.all([runtime.init(), runtime.init()]);
  await runtime.init();
  expect(runtime.initialized).toBe(true);
  expect(init).toHaveBeenCalledTimes(2);
  // What the failed start had begun was ended before the next.
  expect(closeTheme).toHaveBeenCalledTimes(1);
});

test("ends with close what init has started", async () => {
  // Holds what is subscribed at the moment: `listen` adds a listener, and the function it returns
  // takes it out again.
  const listeners = new Set<unknown>();
  const listen = (listener: unknown) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };
  const resetEngine = vi.fn(async () => {});
  const runtime = testRuntime({
    db: {
      async init() {},
      onSyncError: listen,
      resetEngine,
      // A new object for each call, as the set would count the same one only once.
      watchRows: () => listen({}),
      watchQuery: () => listen({}),
    },
  });
  // Replaced before `init`, because the start is what subscribes to them.
  runtime.onBecameVisible = listen;
  runtime.addColorSchemeListener = listen;

  await runtime.init();
  const started = listeners.size;
  // Without this the comparisons below would also pass if nothing had been subscribed at all.
  expect(started).toBeGreaterThan(4);
  runtime.close();
  expect(listeners.size).toBe(0);
  expect(resetEngine).toHaveBeenCalled();
  await runtime.init();
  // The same number as after the first start: nothing is lost and nothing is subscribed twice.
  expect(listeners.size).toBe(started);
});

test("what the browser refuses to copy is told, and passes for copied nowhere", async () => {
  const runtime = testRuntime();
  const told = [vi.spyOn(runtime.toast, "success"), vi.spyOn(runtime.toast, "error")];
  // The numbers of success and error toasts so far, in this order.
  const calls = () => told.map(({ mock }) => mock.calls.length);
  expect([await runtime.copyToClipboard("text", "Copied"), calls()]).toEqual([true, [1, 0]]);
  runtime.utils.writeToClipboard = () => Promise.reject(new Error("NotAllowedError"));
  expect([await runtime.copyToClipboard("text", "Copied"), calls()]).toEqual([false, [1, 1]]);
  // The clipboard still refuses here, yet the caller must get the error of the text and no further
  // toast.
  const unread = Promise.reject(new Error("No such key"));
  await expect(runtime.copyToClipboard(unread)).rejects.toThrow("No such key");
  expect(calls()).toEqual([1, 1]);
});

test("reports how long the stores took, the slowest first", async () => {
  // Time stands still except in `busy`, so the 3 ms can only belong to the store named "computer".
  let now = 0;
  const clock = vi.spyOn(performance, "now").mockImplementation(() => now);
  // `performance` is shared by all tests, so the real clock has to come back.
  onTestFinished(() => clock.mockRestore());
  const busy = () => {
    now += 3;
  };
  const capture = vi.fn();
  const analytics = { identify() {}, capture, captureException() {}, reset() {} };
  const computer = { init: busy, computerSpaces: [], findMachineToken: async () => {} };
  await testRuntime({ computer }, { analytics }).init();

  const [event, figures] = capture.mock.lastCall as [string, Record<string, unknown>];
  expect(event).toBe("boot_perf:runtime.init.stores");
  expect(figures).toMatchObject({ slowest: "computer", slowestMs: 3 });
  expect(figures.topJson).toContain("await:session.init");
  // The second report isn't there yet when `init` resolves, so it is waited for.
  await vi.waitFor(() =>
    expect(capture).toHaveBeenLastCalledWith(
      "boot_perf:runtime.init.microtasks",
      expect.objectContaining({ firstHopJson: expect.any(String) }),
    ),
  );
});

test("shows a batch of sync errors as one toast", async () => {
  // Does nothing until the runtime subscribes and its own listener takes this place.
  let report = (_: { message?: string }[]) => {};
  const onSyncError = (listener: typeof report) => {
    report = listener;
    return () => {};
  };
  const runtime = testRuntime({
    db: {
      onSyncError,
      watchRows: () => () => {},
      watchQuery: () => () => {},
      resetEngine: async () => {},
    },
  });
  await runtime.init();
  // Neither an empty message nor a missing one gives text, so no toast appears.
  report([{ message: "" }, {}]);
  expect(runtime.toast.messages).toHaveLength(0);
  report([{ message: "No access" }, {}, { message: "Too large" }]);
  expect(runtime.toast.messages).toMatchObject([
    { type: "error", message: "No access, Too large" },
  ]);
});

test("tells the service's own addresses from others", () => {
  const runtime = testRuntime();
  expect(runtime.isApiUrl("https://api.test/files/a?b=c")).toBe(true);
  // Starts with the same characters as the service's address but has another host, which a
  // comparison of prefixes would miss.
  expect(runtime.isApiUrl("https://api.test.evil.example/")).toBe(false);
  expect(runtime.isApiUrl("not an address")).toBe(false);
  expect(runtime.apiPathFromUrl("https://api.test/files/a?b=c")).toBe("/files/a?b=c");
});

test("fails a preview with the service's own words", async () => {
  // Each request takes the next answer: first one with an error text of its own, then one that
  // isn't JSON and falls back to the status.
  const answers = [
    Response.json({ error: "File is gone" }, { status: 404 }),
    new Response("<html>", { status: 500 }),
  ];
  const runtime = testRuntime({}, { fetch: async () => answers.shift() as Response });
  vi.spyOn(runtime.api, "getHeadersForRequest").mockResolvedValue({});
  const preview = () => runtime.downloadFileForPreview("https://api.test/files/a");
  await expect(preview()).rejects.toThrow("File is gone");
  await expect(preview()).rejects.toThrow("Server error (500)");
});

/** A signed-in page whose sync connection is down and whose token comes as the test says. */
async function hiddenPage(answer: AuthTokenResult) {
  class Auth extends AuthClient {
    token: string | null = null;
    /**
     * Holds the listener while there is a subscription and does nothing before and after it, so a
     * test can call it at any time.
     */
    notify = () => {};
    override getAuthToken = () => this.token;
    override initTokenResult = async () => answer;
    override subscribe(listener: () => void) {
      this.notify = listener;
      return () => {
        this.notify = () => {};
      };
    }
  }
  const auth = new Auth();
  const connect = vi.fn(async () => {});
  const signOut = vi.fn(async () => {});
  const runtime = testRuntime(
    {
      db: {
        connect,
        onSyncError: () => () => {},
        watchRows: () => () => {},
        watchQuery: () => () => {},
        resetEngine: async () => {},
      },
      syncStatus: { connected: false, connecting: false },
      session: { user: { id: "anna" }, signOutInvalidSession: signOut },
    },
    { auth },
  );
  let show = () => {};
  // Has to be in place before `init`, which registers the listener that `show` then calls.
  runtime.onBecameVisible = (listener) => {
    show = listener;
    return () => {};
  };
  await runtime.init();
  return { auth, connect, signOut, show: () => show() };
}

test("connects sync again when the page becomes visible", async () => {
  const { connect, show } = await hiddenPage({ ok: true, token: "t" });
  // Shown twice before the token has come, which must still lead to one connection.
  show();
  show();
  await vi.waitFor(() => expect(connect).toHaveBeenCalledTimes(1));
});

test("waits for the next token when the service could not give one", async () => {
  const { auth, connect, show } = await hiddenPage({ ok: false, reason: "transient-error" });
  show();
  // Lets the pending answer be dealt with first, so that the notification below finds a listener.
  await new Promise((resolve) => setTimeout(resolve));
  auth.notify();
  // The first notification came while the token was still null, so there was nothing to connect
  // with.
  expect(connect).not.toHaveBeenCalled();
  auth.token = "t";
  auth.notify();
  // Once connected, a further notification must not connect again.
  auth.notify();
  expect(connect).toHaveBeenCalledTimes(1);
});

test("ends a session that the service no longer knows", async () => {
  const { connect, signOut, show } = await hiddenPage({ ok: false, reason: "unauthenticated" });
  show();
  await vi.waitFor(() => expect(signOut).toHaveBeenCalled());
  expect(connect).not.toHaveBeenCalled();
});
