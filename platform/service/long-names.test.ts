import { randomUUID } from "node:crypto";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { SyncUploadOp } from "#shared/sync/upload.ts";
import type { TestService } from "./contract.ts";
import { signIn, type TestUser } from "./sync/testing.ts";
import { ask } from "./test-requests.ts";
import { startTestService } from "./testing.ts";

let service: TestService;
let anna: TestUser;

beforeAll(async () => {
  service = await startTestService();
  anna = await signIn(service.url, "anna");
});
afterAll(() => service.close());

const [longest, tooLong] = [200, 201].map((length) => "n".repeat(length)) as [string, string];
const refusal = "A name can't have more than 200 characters";

test.each<[string, (name: string, user: TestUser) => object]>([
  ["/api-keys", (name, { spaceId }) => ({ spaceId, name })],
  ["/spaces", (name, { userId }) => ({ userId, name })],
  ["/spaces/:space/databases", (name) => ({ name })],
  ["/spaces/:space/secrets", (name) => ({ name, type: "login" })],
  ["/spaces/:space/secrets/collections", (name) => ({ name })],
  ["/spaces/:space/git/credentials/pat", (name) => ({ name, token: "t" })],
  ["/spaces/:space/computers/add-remote", (label) => ({ label })],
  [`/spaces/:space/skills/${randomUUID()}/init`, (name) => ({ name })],
])("%s takes a name of 200 characters, and no longer one", async (path, bodyWith) => {
  const post = (name: string) =>
    ask(
      service.url,
      `POST ${path.replace(":space", anna.spaceId)}`,
      bodyWith(name, anna),
      anna.token,
    );
  expect(await post(tooLong)).toMatchObject({ status: 400, body: { error: `${refusal}.` } });
  expect(await post(longest)).toMatchObject({ status: 200 });
});

test("sync takes no longer names either, and keeps those that are stored", async () => {
  const { spaceId, upload } = anna;
  const folder = (path: string): SyncUploadOp => {
    const data = { space_id: spaceId, type: "folder", name: "Plans", path };
    return { table: "drive_items", op: "PUT", id: randomUUID(), data };
  };
  const id = randomUUID();
  service.writeRow("drive_items", id, { space_id: spaceId, type: "folder", path: tooLong });
  service.writeRow("agents", id, { space_id: spaceId, name: tooLong });
  const change = (table: string, data: SyncUploadOp["data"]): SyncUploadOp => {
    return { table, op: "PATCH", id, data };
  };

  const { errors } = await upload([
    folder(`a/${tooLong}`),
    change("agents", { name: `${tooLong}!` }),
    change("agents", { instructions: "i".repeat(2 ** 20 + 1) }),
  ]);
  expect(errors.map(({ message }) => message)).toEqual([refusal, refusal, "This text is too long"]);
  expect(
    await upload([
      folder(`${longest}/${longest}`),
      change("drive_items", { path: `moved/${tooLong}` }),
      change("agents", { name: tooLong, description: "Helps" }),
    ]),
  ).toEqual({ ok: true, errors: [] });
});
