/*
 * Drives the mux client of a test runtime through a fake socket, and checks what it sends, hands
 * on and reports. `connected` leaves the handshake open; a test settles it with `answerHandshake`,
 * plays the service with `receive`, and reads the frames from `sent`. Timers are faked, so
 * retries, late closes and slow tools come as the clock is advanced. The length of
 * `FakeSocket.all` shows whether a new connection was made.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type FakeStores, testAuth, testRuntime } from "../../testing.ts";

class FakeSocket {
  static readonly OPEN = 1;
  static all: FakeSocket[] = [];

  readyState = 0;
  /** Text frames as objects, binary ones as lists of bytes. */
  readonly sent: unknown[] = [];
  onopen?: () => void;
  onclose?: () => void;
  onmessage?: (event: { data: unknown }) => void;

  constructor(readonly url: string) {
    FakeSocket.all.push(this);
  }

  send(frame: string | Uint8Array) {
    // The bytes are copied now, so a buffer that the sender fills again later cannot change the
    // record.
    this.sent.push(typeof frame === "string" ? JSON.parse(frame) : [...frame]);
  }

  close() {
    this.readyState = 3;
    // As with a real socket, `onclose` comes later than the call. Under fake timers it waits until
    // the clock moves.
    setTimeout(() => this.onclose?.());
  }

  answerHandshake(ok: boolean) {
    this.readyState = FakeSocket.OPEN;
    this.onopen?.();
    this.receive({ ch: "_auth", ok });
  }

  receive(frame: object | string) {
    if (Array.isArray(frame)) this.onmessage?.({ data: Uint8Array.from(frame).buffer });
    else this.onmessage?.({ data: typeof frame === "string" ? frame : JSON.stringify(frame) });
  }
}

const socket = () => FakeSocket.all.at(-1) as FakeSocket;

beforeEach(() => {
  FakeSocket.all = [];
  vi.stubGlobal("WebSocket", FakeSocket);
  vi.spyOn(Math, "random").mockReturnValue(0.5);
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

async function connected(fakes: FakeStores = {}) {
  const runtime = testRuntime(fakes, { auth: testAuth("token") });
  // With the token at hand, `connect` has made its socket by the time a test asks for it.
  await runtime.auth.initToken();
  runtime.mux.connect("space", "pc");
  return runtime;
}

test("holds frames back until the handshake is accepted, then tells the channels", async () => {
  const { mux } = await connected();
  mux.registerChannel("a", { onReconnect: () => mux.sendJson("a", { state: 1 }) });
  mux.sendBinary("ä", Uint8Array.of(7));
  mux.sendJson("a", { n: 1 });
  // These are 128 characters but 256 bytes in UTF-8, and the length of the name has to fit the one
  // byte in front of it.
  expect(() => mux.sendBinary("ä".repeat(128), Uint8Array.of())).toThrow("max 255 bytes");
  socket().answerHandshake(true);
  expect(socket().url).toBe("wss://api.test/ws/mux");
  // The handshake goes first, then the held frames in the order they were sent, then what
  // `onReconnect` sends. The binary frame is the length of the name in bytes, 2, then the name,
  // then the payload 7.
  expect(socket().sent).toEqual([
    { ch: "_auth", token: "token", spaceId: "space", computerId: "pc" },
    { ch: "a", n: 1 },
    [2, 0xc3, 0xa4, 7],
    { ch: "a", state: 1 },
  ]);
  // The sizes fall, so bytes left over from a longer frame would show in a shorter one.
  for (const size of [20_000, 2, 0]) mux.sendBinary("b", new Uint8Array(size).fill(9));
  expect(socket().sent.slice(4)).toEqual([
    [1, 98, ...Array(20_000).fill(9)],
    [1, 98, 9, 9],
    [1, 98],
  ]);
  const onReconnect = vi.fn();
  mux.registerChannel("late", { onReconnect });
  expect(onReconnect).toHaveBeenCalledOnce();
});

// What follows a colon in `ch` does not change the channel, and `ch` itself is not handed on. A
// binary frame begins with the length of its name: [1, 0x74, 8, 9] is "t" with 8 and 9, [0] the
// empty name without payload. [10, 0x74] promises ten bytes, has one, and is dropped.
test.each<[object | string, unknown[]]>([
  [{ ch: "t", n: 1 }, [{ n: 1 }]],
  [{ ch: "t:1:2", n: 1 }, [{ n: 1 }]],
  [{ ch: ":t" }, []],
  [{ ch: "tt" }, []],
  [{ ch: 1 }, []],
  ["null", []],
  ["{", []],
  [[1, 0x74, 8, 9], [[8, 9]]],
  [[0], [[]]],
  [[10, 0x74], []],
  [[], []],
])("hands on the frame %j as %j", async (frame, expected) => {
  const { mux } = await connected();
  const received: unknown[] = [];
  for (const name of ["t", ""]) {
    mux.registerChannel(name, {
      onJson: (message) => received.push(message),
      onBinary: (payload) => received.push([...payload]),
    });
  }
  socket().receive(frame);
  expect(received).toEqual(expected);
});

test("waits longer after each refusal, and begins anew once it is accepted", async () => {
  const setStatus = vi.fn();
  const { mux, server } = await connected({ computer: { setStatus } });
  // Steps by whole seconds until another socket shows up, so a wait is rounded up to the next
  // second.
  const secondsToNextTry = () => {
    const [last, start] = [socket(), Date.now()];
    while (socket() === last) vi.advanceTimersByTime(1_000);
    return (Date.now() - start) / 1_000;
  };
  mux.sendJson("a", {});
  const waits = Array.from({ length: 7 }, () => {
    socket().answerHandshake(false);
    return secondsToNextTry();
  });
  // The wait doubles from 1 to 16, and 32 is cut to 30. Refusals leave the count of server
  // failures at 0, while the loss of an accepted connection below counts as one.
  expect(waits).toEqual([1, 2, 4, 8, 16, 30, 30]);
  expect(server.consecutiveFailures).toBe(0);

  socket().answerHandshake(true);
  expect(socket().sent).toContainEqual({ ch: "a" });
  socket().close();
  expect(secondsToNextTry()).toBe(1);
  expect(server.consecutiveFailures).toBe(1);
  expect(setStatus.mock.calls).toEqual([["connected"], ["connecting"]]);
});

test("takes the place of a socket that was silent since the network was lost, and of no other", async () => {
  const { api, mux } = await connected();
  const onDisconnect = vi.fn();
  mux.registerChannel("a", { onDisconnect });
  const first = socket();
  first.answerHandshake(true);
  vi.advanceTimersByTime(60_000);
  const lostAt = Date.now();
  vi.advanceTimersByTime(25_000);
  mux.retryNow();
  // After a sleep of the machine on which the service runs too.
  vi.spyOn(api, "isOnThisMachine", "get").mockReturnValueOnce(true);
  mux.retryNow(lostAt);
  // Neither a call without a time nor one with the service on this machine replaces the socket.
  // The mock answers just once, so the next call does.
  expect(socket()).toBe(first);
  mux.retryNow(lostAt);
  expect(onDisconnect).toHaveBeenCalledOnce();
  expect([FakeSocket.all.length, first.readyState]).toEqual([2, 3]);
  mux.sendJson("a", { n: 1 });
  socket().answerHandshake(true);
  mux.retryNow(lostAt);
  // Gives the late `onclose` of the first socket time to come, which must not lead to a third
  // connection.
  vi.advanceTimersByTime(60_000);
  expect([FakeSocket.all.length, mux.isReady]).toEqual([2, true]);
  expect(socket().sent).toContainEqual({ ch: "a", n: 1 });
});

test("leaves a socket and what waits for it behind when the target changes", async () => {
  const { mux } = await connected();
  const first = socket();
  mux.connect("space");
  mux.sendJson("a", {});
  mux.setComputerId("laptop");
  first.receive({ ch: "_auth", ok: true });
  vi.advanceTimersByTime(60_000);
  expect([FakeSocket.all.length, mux.isConnected]).toEqual([2, false]);
  socket().answerHandshake(true);
  // The handshake is the one frame here: what was sent to "a" before the change of computer is not
  // passed on.
  expect(socket().sent).toMatchObject([{ computerId: "laptop" }]);

  mux.disconnect();
  mux.resume();
  vi.advanceTimersByTime(60_000);
  expect(FakeSocket.all).toHaveLength(2);
});

test("fetches a token when it has none", async () => {
  testRuntime({}, { auth: testAuth("token") }).mux.connect("space");
  // The token comes by a promise, so the clock is advanced in the async way, which lets promises
  // settle.
  await vi.advanceTimersByTimeAsync(1_000);
  socket().answerHandshake(true);
  expect(socket().sent).toEqual([{ ch: "_auth", token: "token", spaceId: "space" }]);
});

test("answers each whole tool call as it finishes, also one that fails", async () => {
  const { toolMux } = await connected({
    toolExecutor: {
      async execute({ toolName }) {
        if (toolName === "broken") throw new Error("No tab");
        await new Promise((resolve) => setTimeout(resolve, 5));
        return { content: "Done", isError: false };
      },
    },
  });
  toolMux.init();
  socket().answerHandshake(true);
  // The third call has no `toolName`, so it is not whole and gets no answer.
  for (const [toolCallId, toolName] of [["1", "slow"], ["2", "broken"], ["3"]]) {
    socket().receive({ ch: "tool", type: "exec", request: { toolCallId, toolName } });
  }
  await vi.advanceTimersByTimeAsync(5);
  // The failed call overtakes the slow one, which takes 5 ms. The length of the list is compared
  // too, so a third answer would fail the test.
  expect(socket().sent.slice(1)).toMatchObject([
    { toolCallId: "2", response: { content: "Client executor error: No tab", isError: true } },
    { ch: "tool", type: "response", toolCallId: "1", response: { content: "Done" } },
  ]);
});
