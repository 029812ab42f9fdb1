/*
 * Sends requests to the routes for members and invitations of a running service, and checks their
 * answers against its database, its streams and its open connections. Each test starts with a new
 * service in which Anna and Ben have signed in, and Anna's space is the one that is managed. Ben
 * begins as a stranger there: he has to be invited and to accept before he counts as a member, so
 * the order of these calls decides which refusal a test sees.
 */
import { request } from "node:http";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { TestService } from "../contract.ts";
import { openTestPage } from "../realtime/testing.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask, signInByCode } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

const dayMs = 86_400_000;

let service: TestService;
let anna: TestUser;
let ben: TestUser;

beforeEach(async () => {
  service = await startTestService();
  [anna, ben] = [await signIn(service.url, "anna"), await signIn(service.url, "ben")];
});
afterEach(() => service.close());

/** In Anna's space. */
function askAs({ token }: Pick<TestUser, "token">, route: string, body: object | null = null) {
  const [method, path] = route.split(" ");
  return ask(service.url, `${method} /spaces/${anna.spaceId}/${path}`, body, token);
}

/**
 * The default for `by` is read at each call, so it is the Anna of the running test.
 */
function invite(email: string, role = "member", by = anna) {
  return askAs(by, "POST invitations", { email, role });
}

async function accept({ token }: TestUser): Promise<string[]> {
  return (await ask(service.url, "POST /invitations/accept", null, token)).body.accepted;
}

/**
 * Without a membership this answers the text "undefined", so the user has to be in the space
 * first.
 */
function membershipOf({ userId }: TestUser): string {
  const sql = "SELECT id FROM user_space_memberships WHERE space_id = ? AND user_id = ?";
  return String(service.select(sql, [anna.spaceId, userId])[0]?.id);
}

test("an invited address is in with its next sign-in, and once when its user asks", async () => {
  // Invitations are found by an exact match of the address, so blanks and capitals must be gone
  // before the row is written, or this sign-in would find nothing.
  await invite(" Cleo@Test.example ");
  expect((await signInByCode(service.url, "cleo@test.example")).user.spaces).toHaveLength(1);

  await invite(ben.email);
  // Accepting deletes the invitations it finds, so the second call has none left and answers an
  // empty list.
  expect([await accept(ben), await accept(ben)]).toEqual([[anna.spaceId], []]);
  const follower = await ben.follow({ user_spaces_stream: {} });
  await follower.caughtUp();
  const users = follower.rowsOf("user_spaces_stream").filter((r) => r.space_id === anna.spaceId);
  expect(users.map(({ role }) => role).sort()).toEqual(["admin", "member", "member"]);
});

test("a second invitation changes the role of the first, and both end after 14 days", async () => {
  const [first, second] = [await invite(ben.email), await invite(ben.email, "admin")];
  // The id stays the same, because an address that waits already keeps its row. That Ben can then
  // invite others shows that the later role was the one that counted.
  expect(second.body).toEqual(first.body);
  await accept(ben);
  expect(
    (await askAs(ben, "POST invitations", { email: "x@test.example", role: "member" })).status,
  ).toBe(200);

  await invite("cleo@test.example");
  // After exactly 14 days `expires_at` equals the present time, and accepting asks for a later
  // one. The invitation is thus void whether or not its row has been removed yet.
  service.clock.advance(14 * dayMs);
  expect((await signInByCode(service.url, "cleo@test.example")).user.spaces).toEqual([]);
  service.clock.advance(3_600_000);
  expect(service.select("SELECT id FROM space_invitations")).toEqual([]);
});

test("refuses what is no address or role, a member, strangers, and whoever is no admin", async () => {
  const statuses = [await invite("nobody"), await invite("a@b.example", "owner")];
  statuses.push(await invite(anna.email), await invite("a@b.example", "member", ben));
  // Ben gets 404 and not 403, since membership is checked before the role, and a stranger must not
  // learn that the space exists.
  expect(statuses.map(({ status }) => status)).toEqual([400, 400, 409, 404]);

  // Cleo's invitation stays open, so that Ben is refused below for his role and not for an unknown
  // id. Anna's deletion at the end shows that it outlived his attempt.
  const { id } = (await invite("cleo@test.example")).body;
  await invite(ben.email);
  await accept(ben);
  const { members } = (await askAs(anna, "GET members")).body;
  expect(members).toContainEqual({ userId: ben.userId, email: ben.email });
  const own = membershipOf(anna);
  const asked = [
    "GET members",
    `DELETE invitations/${id}`,
    `DELETE members/${own}`,
    `PATCH members/${own}`,
  ];
  for (const route of asked) {
    expect(
      (await askAs(ben, route, route.startsWith("P") ? { role: "member" } : null)).status,
    ).toBe(403);
  }
  expect((await askAs(anna, `DELETE members/${own}`)).status).toBe(403);
  const bens = service.select("SELECT id FROM user_space_memberships WHERE space_id = ?", [
    ben.spaceId,
  ]);
  // This membership exists, but in Ben's own space, so it is refused like an unknown id.
  expect((await askAs(anna, `DELETE members/${bens[0]?.id}`)).status).toBe(404);
  expect((await askAs(anna, `DELETE invitations/${id}`)).status).toBe(200);
});

test("who is removed loses what is open, and their device loses the space too", async () => {
  await invite(ben.email, "admin");
  await accept(ben);
  const device = { platform: "linux", label: "Laptop", deviceId: "laptop" };
  await askAs(ben, "POST computers/register", device);
  const stream = await fetch(
    `${service.url}/spaces/${anna.spaceId}/broadcast/subscribe?token=${ben.token}`,
  );
  const page = await openTestPage(service.url, { token: ben.token, spaceId: anna.spaceId });
  // The listener has to be there before Ben is removed, or the event could pass unseen.
  const closed = new Promise((resolve) => page.socket.once("close", resolve));
  const files = `${service.url}/spaces/${anna.spaceId}/containers/main/write`;
  const [begun, rest] = ['{"path":"late.md",', '"content":"Late"}'];
  // The length promises 35 characters, of which only the first 18 are sent for now. The request
  // therefore stays open, waiting for its body, while Ben is removed.
  const headers = {
    Authorization: `Bearer ${ben.token}`,
    "Content-Length": begun.length + rest.length,
  };
  // A connection that is cut raises an error here, which would fail the run if nobody listened.
  const upload = request(files, { method: "POST", headers }).on("error", () => {});
  const uploadEnded = new Promise((resolve) => upload.once("close", resolve));
  upload.write(begun);

  const membership = membershipOf(ben);
  expect((await askAs(anna, `PATCH members/${membership}`, { role: "member" })).status).toBe(200);
  // Ben's token is the same as before: the role is looked up at each request, so the change counts
  // at once.
  expect((await invite("x@test.example", "member", ben)).status).toBe(403);
  expect((await askAs(anna, `DELETE members/${membership}`)).status).toBe(200);
  await closed;
  upload.end(rest);
  await uploadEnded;
  expect((await askAs(anna, "GET fs/main/late.md")).status).toBe(404);
  // The text is complete only when the stream ends, so this line would hang if the removal had
  // left it open.
  expect(await stream.text()).toContain("connected");
  expect((await askAs(ben, "GET fs?containerId=main")).status).toBe(404);
  expect(service.select("SELECT id FROM computer_space_memberships")).toEqual([]);
});
