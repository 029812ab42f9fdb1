/*
 * Checks that an address loads while the database delivers no rows to any watch, that an
 * unreadable config ends in an error, and that an answer arriving after a change of user is
 * dropped.
 */
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import { type FakeStores, testRuntime } from "../../testing.ts";
import { databaseCredentialsOf } from "./database-credentials-store.ts";

test("an address shows as text before the vault is there, and to nobody but its user", async () => {
  const session = observable({ user: { id: "anna" } });
  const row = { id: "d", deleted_at: null, provider_config: '{"secretIds":{"dbUri":"s"}}' };
  // The payload has `value` as its one key, which is enough to show it as text while the kind of
  // secret is unknown.
  const get = vi.fn(async () => Response.json({ payload: { value: "postgresql://x" } }));
  const runtime = testRuntime({
    api: { rpc: { get } },
    databases: { store: null, rows: { rows: [row, { id: "broken", provider_config: "{" }] } },
    db: { watchRows: () => () => {} },
    session,
    space: { currentSpaceId: "home" },
  } as unknown as FakeStores);
  const credentials = databaseCredentialsOf(runtime);
  await credentials.getCredentials("d");
  expect(credentials.of("d").entries).toMatchObject([{ value: "postgresql://x", secretId: "s" }]);
  await credentials.getCredentials("broken");
  expect(credentials.of("broken").error).toMatch(/^No credentials found/);

  // Not awaited yet, so that the user changes while the answer is on its way. The late outcome
  // must not refill what the change has cleared.
  const late = credentials.getCredentials("d");
  runInAction(() => {
    session.user = { id: "ben" };
  });
  await late;
  expect(credentials.of("d").entries).toEqual([]);
});
