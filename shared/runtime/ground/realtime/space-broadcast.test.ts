/*
 * Follows pushed events to the caches, the instant overlay and the listeners, with a fake
 * EventSource that opens no connection. Events are dispatched by hand into the first open source,
 * and the list of open sources shows which stream lives and with which token. Clock and randomness
 * are fixed, so delays and time stamps come out as exact numbers.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testAuth, testRuntime } from "../../testing.ts";

class FakeSource extends EventTarget {
  static open: FakeSource[] = [];

  constructor(readonly url: string) {
    super();
    FakeSource.open.push(this);
  }

  close() {
    FakeSource.open = FakeSource.open.filter((source) => source !== this);
  }
}

const openUrls = () => FakeSource.open.map(({ url }) => url.replace("https://api.test", ""));

/**
 * The payload is encoded twice, since the data of an event is a JSON string that itself holds
 * JSON. Passing `data` replaces this, which lets a test send a malformed event.
 */
function emit(event: string, payload = {}, data = JSON.stringify(JSON.stringify(payload))) {
  FakeSource.open[0]?.dispatchEvent(new MessageEvent(event, { data }));
}

beforeEach(() => {
  FakeSource.open = [];
  vi.stubGlobal("EventSource", FakeSource);
  // At 0.5 the jitter of ReconnectBackoff is 2 * 0.5 - 1 = 0, which leaves a delay at its plain
  // base.
  vi.spyOn(Math, "random").mockReturnValue(0.5);
  vi.useFakeTimers({ now: 5 });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

async function subscribed() {
  const runtime = testRuntime({}, { auth: testAuth("a+b") });
  const cancel = runtime.broadcast.subscribe("s/1");
  // Moves the clock by nothing, but lets pending promises settle, after which the source is open.
  await vi.advanceTimersByTimeAsync(0);
  return Object.assign(runtime, { cancel });
}

test("keeps one stream open: of the last space, with the newest token", async () => {
  const { auth, broadcast, cancel } = await subscribed();
  const [first] = FakeSource.open;
  expect(openUrls()).toEqual(["/spaces/s%2F1/broadcast/subscribe?token=a%2Bb"]);
  await auth.refreshToken();
  expect(FakeSource.open[0]).toBe(first);
  auth.configureTokenFetcher(async () => ({ ok: true, token: "new" }));
  await auth.refreshToken();
  expect(openUrls()).toEqual(["/spaces/s%2F1/broadcast/subscribe?token=new"]);

  broadcast.subscribe("s2");
  broadcast.subscribe("s3");
  // This disposer belongs to the first subscription, which has been replaced twice, so it must
  // leave the stream of s3 alone.
  cancel();
  await vi.advanceTimersByTimeAsync(0);
  expect(openUrls()).toEqual(["/spaces/s3/broadcast/subscribe?token=new"]);
  // After an error a next try is due; unsubscribing has to cancel it, or a stream would be open
  // again within the minute.
  emit("error");
  broadcast.unsubscribe();
  await vi.advanceTimersByTimeAsync(60_000);
  expect(openUrls()).toEqual([]);
});

test("waits longer after each error, until it is connected again", async () => {
  await subscribed();
  const secondsToNextTry = async () => {
    emit("error");
    let seconds = 0;
    // Each pass is one second, so the count is that of the seconds until a new source is open.
    for (; FakeSource.open.length === 0; seconds++) await vi.advanceTimersByTimeAsync(1_000);
    return seconds;
  };
  expect([await secondsToNextTry(), await secondsToNextTry()]).toEqual([2, 4]);
  emit("connected");
  expect(await secondsToNextTry()).toBe(2);
});

test("hands each event to whom it concerns, and drops malformed ones", async () => {
  const heard = vi.fn();
  const { broadcast, drive, instant } = await subscribed();
  const applyDelta = vi.fn(async () => true);
  const invalidateContainer = vi.fn(async () => {});
  // The rejection must stay within the broadcast, and listeners still hear of the change.
  const invalidate = vi.fn().mockRejectedValue(new Error());
  Object.assign(drive.cache.fs, { applyDelta, invalidateContainer });
  Object.assign(drive.cache.file, { invalidate });
  broadcast.onFsChanges(heard);
  broadcast.onFsInvalidated(heard);
  broadcast.onFileContentChanged(heard);
  const stopHearing = broadcast.onInfraEvent(heard);
  const file = { containerId: "c", path: "a" };

  emit("fs:changes", file);
  emit("fs:invalidate", file);
  emit("file:content-changed", file);
  emit("infra:ui-status", { id: 1 });
  emit("infra:computer-ready", { ts: 1 });
  // Encoded only once, so it is dropped: applyDelta stays at one call, and `heard` gets nothing
  // from it.
  emit("fs:changes", {}, JSON.stringify(file));
  stopHearing();
  emit("infra:ui-status");
  expect(heard.mock.calls.flat()).toEqual([
    file,
    "c",
    file,
    { type: "infra:ui-status", id: 1, ts: 5 },
    { type: "infra:computer-ready", ts: 1 },
  ]);
  expect(applyDelta).toHaveBeenCalledExactlyOnceWith({ ...file, added: [], deleted: [] });
  expect(invalidateContainer).toHaveBeenCalledWith("c");
  expect(invalidate).toHaveBeenCalledWith({ ...file, type: "container", spaceId: "s/1" });

  emit("db:update", { table: "apps", id: "a", changes: { name: "New" }, updatedAt: 1 });
  emit("db:update", { table: "apps", id: "a" });
  emit("db:changes", { ops: [{ op: "delete", table: "apps", id: "b" }] });
  expect(instant.getOverlay("apps", "a", "name")).toBe("New");
  expect(instant.deletedAt("apps", "b")).toBe(5);
  // It may be back, which was told while no stream was open.
  emit("connected");
  expect(instant.deletedAt("apps", "b")).toBe(null);
});
