/*
 * Calls the account routes over HTTP on one started service that both tests share, each under user
 * names of its own. A sign-in yields two tokens: the API token goes to the account routes, the
 * session token to those under /auth.
 */
import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { TestService } from "../contract.ts";
import { signIn } from "../sync/testing.ts";
import { ask, signInByCode } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

let service: TestService;

beforeAll(async () => {
  service = await startTestService();
});
afterAll(() => service.close());

test("keeps a user's picture, and names it in the session", async () => {
  const { token, sessionToken } = await signIn(service.url, "cleo");
  const upload = (type: string) => {
    const form = new FormData();
    form.append("file", new File(["pixels"], "me", { type }));
    return ask(service.url, "POST /account/avatar", form, token);
  };
  const download = () =>
    fetch(`${service.url}/account/avatar`, { headers: { Authorization: `Bearer ${token}` } });

  expect((await upload("text/html")).status).toBe(400);
  // The 404 shows that the refused upload has left nothing behind, so it must be asked for before
  // the good upload.
  expect((await download()).status).toBe(404);
  const { key } = (await upload("image/png")).body;
  expect(await (await download()).text()).toBe("pixels");
  const { user } = (await ask(service.url, "GET /auth/get-session", null, sessionToken)).body;
  expect(user.image).toBe(key);
});

test("deletes an account with its sessions and the spaces that have no other admin", async () => {
  const [anna, ben] = await Promise.all([signIn(service.url, "anna"), signIn(service.url, "ben")]);
  await ask(service.url, "POST /dev/spaces", { email: ben.email, spaceId: anna.spaceId });
  const secondAdmin = { user_id: anna.userId, space_id: ben.spaceId, role: "admin" };
  service.writeRow("user_space_memberships", randomUUID(), secondAdmin);

  expect((await ask(service.url, "DELETE /account", null, anna.token)).status).toBe(200);
  // The token outlasts the account: it is the missing user that askingUser refuses.
  expect((await ask(service.url, "DELETE /account", null, anna.token)).status).toBe(401);
  expect((await ask(service.url, "GET /auth/token", null, anna.sessionToken)).status).toBe(401);
  // Ben was in Anna's space too, so this single entry shows that hers is gone, while his, which
  // still has him as admin, stays.
  expect((await signInByCode(service.url, ben.email)).user.spaces).toMatchObject([{ name: "ben" }]);
  const { user } = await signInByCode(service.url, anna.email);
  // The address is free again and makes a new user.
  expect(user.id).not.toBe(anna.userId);
  expect(user.spaces).toEqual([]);
});
