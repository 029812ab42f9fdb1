/*
 * Creates and deletes spaces through the routes of a running service, and checks what the answers
 * and the synced streams tell of them. Each test starts with a new service that has room for three
 * spaces, and with Anna signed in, whose own space takes the first place. The tests count on this:
 * signing in Ben takes another place, and so leaves room for just one more.
 */
import { randomUUID } from "node:crypto";
import { afterEach, beforeEach, expect, test } from "vitest";
import type { TestService } from "../contract.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

let service: TestService;
let anna: TestUser;

beforeEach(async () => {
  service = await startTestService({ env: { SERVICE_MAX_SPACES: "3" } });
  anna = await signIn(service.url, "anna");
});
afterEach(() => service.close());

function create(name: string, userId = anna.userId) {
  return ask(service.url, "POST /spaces", { name, userId, locale: "en" }, anna.token);
}

async function deleteSpace({ token }: TestUser) {
  return (await ask(service.url, `DELETE /spaces/${anna.spaceId}`, null, token)).status;
}

test("makes a space with its admin, its assistant, its storage and a free identifier", async () => {
  const { id, identifier } = (await create(" Team Alpha 2! ")).body;
  expect(identifier).toBe("team-alpha-2");
  // Both names come down to `team-alpha-2`, so the second space gets a number at the end.
  expect((await create("team alpha 2")).body.identifier).toBe("team-alpha-2-2");

  const follower = await anna.follow({ space_info: {}, user_spaces_stream: {}, space_data: {} });
  await follower.caughtUp();
  // Rows of `space_info` are the spaces themselves and have no `space_id`, so their own id is
  // compared instead.
  const rowsOf = (stream: string) =>
    follower.rowsOf(stream).filter((row) => (row.space_id ?? row.id) === id);
  expect(rowsOf("space_info")).toMatchObject([{ name: "Team Alpha 2!", deleted_at: null }]);
  expect(rowsOf("user_spaces_stream")).toMatchObject([{ user_id: anna.userId, role: "admin" }]);
  expect(rowsOf("space_data")).toMatchObject([{ managed: 1 }, { kind: "space_assistant" }]);
});

test("refuses a blank name, another user's name, and more spaces than there is room for", async () => {
  const capacity = async () =>
    (await ask(service.url, "GET /spaces/capacity", null, anna.token)).body;
  const ben = await signIn(service.url, "ben");
  expect((await create("  ")).status).toBe(400);
  expect((await create("Third", ben.userId)).status).toBe(403);
  // The two refused requests took no place. With Anna's and Ben's own spaces this is the third,
  // and the service is full.
  expect((await create("Third")).status).toBe(200);
  expect(await capacity()).toEqual({ canCreate: false });
  expect((await create("Fourth")).status).toBe(403);
  await deleteSpace(anna);
  expect(await capacity()).toEqual({ canCreate: true });
});

test("makes one space for a request that is repeated, also when there is room for no other", async () => {
  const ben = await signIn(service.url, "ben");
  const json = { name: "Third", requestId: randomUUID() };
  const ask3 = ({ userId, token }: TestUser) =>
    ask(service.url, "POST /spaces", { ...json, userId }, token);
  // Anna's repetition gets the first answer although no place is left. Ben sends the same
  // `requestId`, but it counts per user, so his is a new request and finds no room.
  const [first, again, bens] = [await ask3(anna), await ask3(anna), await ask3(ben)];
  expect([first.status, again.body, bens.status]).toEqual([200, first.body, 403]);
});

test("lets only an admin delete a space, and tells its members", async () => {
  const ben = await signIn(service.url, "ben");
  const membership = { email: ben.email, spaceId: anna.spaceId };
  await ask(service.url, "POST /dev/spaces", membership);
  await ask(service.url, "DELETE /dev/spaces", membership);
  // Ben has been a member and is none now, so he gets the 404 of a stranger. Once he is back in,
  // the refusal is 403, for his role.
  expect(await deleteSpace(ben)).toBe(404);
  await ask(service.url, "POST /dev/spaces", membership);
  expect(await deleteSpace(ben)).toBe(403);
  expect([await deleteSpace(anna), await deleteSpace(anna)]).toEqual([200, 404]);

  const follower = await ben.follow({ space_info: {} });
  // Ben starts to follow only after the deletion. The row of the space must have stayed, marked
  // with its time, for him to hear of it.
  await follower.caughtUp();
  expect(follower.rowsOf("space_info")).toContainEqual(
    expect.objectContaining({ id: anna.spaceId, deleted_at: service.clock.time }),
  );
});
