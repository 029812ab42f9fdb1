/*
 * Checks through the store how a stream is shared, reconnected and refused, without a network.
 * startStore() puts a fake in place of the runtime's socket factory and collects the sockets
 * handed out. The tests open, feed and close these by hand, move the fake clock on, and compare
 * the stream's fields and what was sent.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { LiveSessionInput, LiveSessionNews } from "../../../types/live-session.ts";
import { replaceMembers, testRuntime } from "../../testing.ts";
import { LiveSessionStream } from "./live-session-stream.ts";

const url = "ws://127.0.0.1:4680/ws/screen/secret";

/**
 * Uses the numbers of WebSocket: 0 connecting, 1 open, 3 closed. OPEN must be on the instance,
 * because the stream compares readyState with it there.
 */
class FakeSocket {
  readonly OPEN = 1;
  readyState = 0;
  readonly sent: { type: string; visible?: boolean; input?: LiveSessionInput }[] = [];
  onopen = () => {};
  onclose = () => {};
  onerror = () => {};
  onmessage = (_event: { data: unknown }) => {};

  open() {
    this.readyState = 1;
    this.onopen();
  }

  send(text: string) {
    this.sent.push(JSON.parse(text));
  }

  close() {
    this.readyState = 3;
    this.onclose();
  }

  bring(news: LiveSessionNews) {
    this.onmessage({ data: JSON.stringify(news) });
  }
}

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function startStore() {
  const sockets: FakeSocket[] = [];
  const runtime = testRuntime();
  replaceMembers(runtime, {
    // push() returns the new length, so one less is the index of the socket just added.
    createLiveSessionSocket: () => sockets[sockets.push(new FakeSocket()) - 1],
  });
  return { store: runtime.liveSession, sockets };
}

const frame = { type: "frame", frameId: 7, image: "AAAA", width: 1280, height: 800 } as const;

test("the views of a screen share one stream, which sends while one of them is seen and ends with the last", () => {
  const { store, sockets } = startStore();
  const [tab, card] = [
    store.openView(LiveSessionStream, url),
    store.openView(LiveSessionStream, url),
  ];
  const [socket] = sockets as [FakeSocket];
  socket.open();
  tab.setVisible(false);
  card.setVisible(false);
  card.setVisible(true);
  tab.close();
  // The second close must not take the stream from the card, which still holds it.
  tab.close();
  socket.bring(frame);
  expect(card.stream.frame).toMatchObject({ id: 7, src: "data:image/jpeg;base64,AAAA" });
  card.close();
  expect([socket.readyState, sockets.length]).toEqual([3, 1]);
  // True on opening, false when the card is hidden too, true when it is back, false when it closes
  // as the last. Hiding or closing the tab alone sends nothing.
  expect(socket.sent.map(({ visible }) => visible)).toEqual([true, false, true, false]);

  store.openView(LiveSessionStream, url);
  store.close();
  // Far beyond the 750 ms after which a broken line is tried again: a closed stream must open no
  // third socket.
  vi.advanceTimersByTime(10_000);
  expect(sockets.map(({ readyState }) => readyState)).toEqual([3, 3]);
});

test("what is done on a screen while its line is broken follows, without the ways of the pointer", () => {
  const { store, sockets } = startStore();
  const { stream } = store.openView(LiveSessionStream, url);
  sockets[0]?.open();
  sockets[0]?.bring(frame);
  sockets[0]?.close();
  const move = (x: number) => stream.sendInput({ kind: "mouse", action: "move", x, y: 0 });
  for (let x = 0; x < 10; x++) move(x);
  stream.sendInput({ kind: "key", keys: ["a"] });
  for (const x of [20, 21]) move(x);
  vi.advanceTimersByTime(749);
  expect([sockets.length, stream.isCutOff]).toEqual([1, true]);
  vi.advanceTimersByTime(1);
  sockets[1]?.open();
  // Visibility goes first, then what was kept. Each move removes the one before it: 0 to 9 leave
  // 9, which 20 replaces, and 21 replaces that. The key keeps its place.
  expect(sockets[1]?.sent).toEqual([
    { type: "visibility", visible: true },
    { type: "input", input: { kind: "key", keys: ["a"] } },
    { type: "input", input: { kind: "mouse", action: "move", x: 21, y: 0 } },
  ]);
  expect([stream.connected, stream.isCutOff]).toEqual([true, false]);
});

test("a stream tells why there is no picture, and opens no other address than that of a socket", () => {
  const { store, sockets } = startStore();
  const { stream } = store.openView(LiveSessionStream, url);
  sockets[0]?.onerror();
  expect(stream.error).toBe("Live session failed");
  sockets[0]?.bring({ ...frame, image: "" });
  expect(stream.connected).toBe(false);
  // This first picture clears the error, and its width of 0 falls back to 1, as there is no
  // earlier frame to take it from.
  sockets[0]?.bring({ ...frame, width: 0 });
  expect([stream.error, stream.frame?.width]).toEqual([null, 1]);
  sockets[0]?.bring({ type: "error", message: "The screen has ended." });
  expect(stream.error).toBe("The screen has ended.");
  expect(store.openView(LiveSessionStream, "https://evil.test/").stream.error).toBe(
    "Live session failed",
  );
  expect(sockets).toHaveLength(1);
});
