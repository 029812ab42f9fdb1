/*
 * Starts a service for each test and talks to it over real web sockets, as pages do, while tool
 * calls enter by `POST /dev/tool`. With a page connected, that request stays open until the page
 * answers or time runs out, so tests keep its promise, read the `exec` frame from the page, and
 * await the promise last. Time moves by hand: the service's clock for call timeouts, vitest's
 * interval for heartbeats.
 */
import { once } from "node:events";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import WebSocket from "ws";
import { registerDevice } from "../computers/testing.ts";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";
import { openTestPage } from "./testing.ts";

let service: TestService;
let anna: TestUser;
/** Anna's computer. */
let computerId: string;

beforeEach(async () => {
  // Has to precede the start of the service, because the heartbeat takes its interval when it is
  // constructed. Only intervals are faked; other timers keep running for real.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  service = await startTestService();
  anna = await signIn(service.url, "anna");
  computerId = (await registerDevice(service.url, anna)).id;
});
afterEach(async () => {
  await service.close();
  vi.useRealTimers();
});

function openPage(handshake = {}, options?: WebSocket.ClientOptions) {
  return openTestPage(service.url, { ...anna, computerId, ...handshake }, options);
}

function callTool(id = computerId) {
  const call = { spaceId: anna.spaceId, computerId: id, toolName: "tab", input: { id: 1 } };
  return ask(service.url, "POST /dev/tool", call);
}

test("accepts members only, and calls nobody who has left", async () => {
  const ben = await signIn(service.url, "ben");
  expect((await openPage({ token: "false" })).ok).toBe(false);
  expect((await openPage({ token: ben.token })).ok).toBe(false);
  // A valid token does not help when the first frame names another channel.
  expect((await openPage({ ch: "tool" })).ok).toBe(false);
  expect((await callTool()).status).toBe(409);

  expect((await openPage()).ok).toBe(true);
  expect((await callTool("other")).status).toBe(409);
  await ask(service.url, "DELETE /dev/spaces", { email: anna.email, spaceId: anna.spaceId });
  expect((await callTool()).status).toBe(409);
});

test("calls the newest page of a computer, which may answer on its next socket", async () => {
  await openPage();
  const newest = await openPage();
  const stranger = await openPage({ computerId: "other" });
  const call = callTool();
  const { request } = await newest.next();
  expect(request).toMatchObject({ toolName: "tab", input: { id: 1 }, context: { source: "api" } });

  // A waiting call is found by identity, space, computer and call id. The stranger names another
  // computer, so its answer meets no call; the page opened below matches in all four.
  stranger.answer(request.toolCallId, "forged");
  newest.socket.terminate();
  (await openPage()).answer(request.toolCallId, "done");
  expect(await call).toEqual({ status: 200, body: { content: "done", isError: false } });
});

test("lets no other member catch the calls of a computer", async () => {
  const ben = await signIn(service.url, "ben");
  await ask(service.url, "POST /dev/spaces", { email: ben.email, spaceId: anna.spaceId });
  const annas = await openPage();
  // He knows the id of her device too.
  expect((await registerDevice(service.url, { ...anna, token: ben.token })).id).not.toBe(
    computerId,
  );
  // His page is the newer one, but the device is not registered to him, so the call passes it
  // over.
  await openPage({ token: ben.token });
  const call = callTool();
  annas.answer((await annas.next()).request.toolCallId, "done");
  expect((await call).body.content).toBe("done");

  await ask(service.url, "DELETE /dev/spaces", { email: anna.email, spaceId: anna.spaceId });
  expect((await callTool()).status).toBe(409);
});

test("answers what a page asks for to read it as it comes, and says so where it does not", async () => {
  const page = await openPage();
  const headers = { Authorization: `Bearer ${anna.token}` };
  const answerTo = async (path: string) => {
    page.send({ ch: "request", type: "ask", id: path, method: "GET", path, headers });
    // With the path as id, text that still arrives for an earlier question is skipped. A cut has
    // no status, so its type is returned.
    for (let frame = await page.next(); ; frame = await page.next())
      if (frame.id === path) return frame.status ?? frame.type;
  };
  expect(await answerTo("/chat/models")).toBe(200);
  expect(await answerTo("/apps/unknown/logs/board?follow=true")).toBe(404);
  expect(await answerTo("/apps/unknown/deploy-jobs/one/logs")).toBe(404);
  expect(await answerTo("/apps/unknown/delete")).toBe("cut");
  // The address resolves to `/spaces`, which is not a streamed path.
  expect(await answerTo("/chat/../spaces")).toBe("cut");
});

test("gives up a call after a minute", async () => {
  const page = await openPage();
  const call = callTool();
  // The call sets its timer before it sends `exec`, so once this frame is here the clock may move.
  await page.next();
  service.clock.advance(60_000);
  expect((await call).status).toBe(504);
});

test("closes a socket that has answered no ping for a minute in which the machine was awake", async () => {
  const silent = await openPage({}, { autoPong: false });
  const alive = await openPage();
  const closed = once(silent.socket, "close");
  // An hour passes on the clock without a single beat, as in sleep. Silence is counted in beats,
  // so this closes nobody.
  service.clock.time += 3_600_000;
  // The silent page reaches 15, 30 and 45 seconds and is ended at 60, on the fourth beat. The
  // other's pong must be read within each round, or its count would grow too.
  for (let beat = 0; beat < 4; beat++) {
    expect(silent.socket.readyState).toBe(WebSocket.OPEN);
    vi.advanceTimersByTime(15_000);
    await once(alive.socket, "ping");
    await alive.wasHeard();
  }
  await closed;
  expect(alive.socket.readyState).toBe(WebSocket.OPEN);
});
