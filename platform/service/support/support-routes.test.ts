/*
 * Runs a service for each test and talks to it over HTTP, as the client and the messenger do.
 * `ask` reaches the service under its usual name, `askMessenger` under the messenger's host name,
 * and each side needs a token of its own kind. Reports enter on the one side and are read back on
 * the other.
 */
import { once } from "node:events";
import { request } from "node:http";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

/**
 * Shared by all tests of this file, so a test that looks at its calls has to clear it first.
 */
const print = vi.fn();
let service: TestService;
let anna: TestUser;

beforeEach(async () => {
  service = await startTestService({ print });
  anna = await signIn(service.url, "anna");
});
afterEach(() => service.close());

/**
 * An empty token can be passed to ask as someone who is not signed in.
 */
const report = (message: string, token = anna.token) =>
  ask(service.url, "POST /support/report", { message }, token);

const messengerToken = async ({ token }: TestUser): Promise<string> =>
  (await ask(service.url, "GET /support/messenger-jwt", null, token)).body.token;

/** Names below `localhost` lead to this machine in browsers only. */
async function askMessenger(route: string, token = "", body?: object) {
  // A route is written as method and path with one space between them, such as "GET
  // /conversations".
  const [method, path] = route.split(" ");
  const { port } = new URL(service.url);
  const headers = { Host: `support.localhost:${port}`, Authorization: `Bearer ${token}` };
  const content = JSON.stringify(body ?? {});
  // The header counts bytes and `length` counts UTF-16 units. Both agree as long as the texts sent
  // here are plain ASCII.
  const length = { "Content-Length": String(content.length) };
  const outgoing = request({
    host: "127.0.0.1",
    port,
    path,
    method,
    headers: { ...headers, ...length },
  });
  const [answer] = await once(outgoing.end(content), "response");
  return { status: answer.statusCode, body: JSON.parse(await text(answer)) };
}

/**
 * Gives only the texts, as one list for each conversation, in the order in which the service sends
 * them.
 */
const textsFor = async (token: string, query = "") => {
  const { body } = await askMessenger(`GET /conversations${query}`, token);
  return body.conversations.map(({ messages }: { messages: { text: string }[] }) =>
    messages.map((message) => message.text),
  );
};

test("prints a user's report on one line, and refuses a blank one", async () => {
  print.mockClear();
  expect((await report(" \n")).status).toBe(400);
  expect((await report("Help", "")).status).toBe(401);
  expect((await report("It is\nbroken")).body).toEqual({
    conversationId: expect.stringMatching(/^\d+$/),
  });
  // Exactly one call is expected, which also shows that the two refused reports printed nothing.
  expect(print.mock.calls).toEqual([
    [expect.stringMatching(/^report from anna\S+: It is broken$/)],
  ]);
});

test("a report goes on in the messenger, which hears at once what the team answers", async () => {
  const { conversationId } = (await report("It is broken")).body;
  const token = await messengerToken(anna);
  expect(await textsFor(token)).toEqual([["It is broken"]]);
  // Not awaited yet: the report is message 1, so this request has to wait until the team's answer
  // arrives as message 2. The numbers rely on ids starting anew with each service.
  const later = textsFor(token, "?after=1");
  await ask(service.url, "POST /dev/support", { conversationId, text: "Since when?" });
  expect(await later).toEqual([["It is broken", "Since when?"]]);

  await askMessenger(`POST /conversations/${conversationId}`, token, { text: "Today" });
  await askMessenger("POST /conversations", token, { text: "Thanks" });
  // The conversation begun last has the newest message and comes first, while the messages within
  // each run from old to new.
  const all = [["Thanks"], ["It is broken", "Since when?", "Today"]];
  expect(await textsFor(token)).toEqual(all);
});

test("the messenger opens by its own token alone, and shows each user only their own", async () => {
  const { conversationId } = (await report("Mine")).body;
  const ben = await messengerToken(await signIn(service.url, "ben"));
  // This request names no last known message, so it is answered at once although ben has no
  // conversations.
  expect(await textsFor(ben)).toEqual([]);
  const intrusion = await askMessenger(`POST /conversations/${conversationId}`, ben, { text: "!" });
  expect(intrusion.status).toBe(404);

  // The two kinds of token are tried crosswise: the sign-in token at the messenger, then the
  // messenger token at the service.
  expect((await askMessenger("GET /conversations", anna.token)).status).toBe(401);
  expect((await ask(service.url, "GET /support/messenger-jwt", null, ben)).status).toBe(401);
  // Moves the service's clock by 3600 seconds, the whole life of a messenger token.
  service.clock.time += 3_600_000;
  expect((await askMessenger("GET /conversations", ben)).status).toBe(401);
  // Each path is compared together with its status, so that a failure names the path.
  for (const path of ["/", "/dev/inbox", "/chat/models", "/samples/photo.jpg"]) {
    expect([path, (await askMessenger(`GET ${path}`)).status]).toEqual([path, 404]);
  }
});
