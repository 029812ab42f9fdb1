/*
 * Runs the upload connector against a queue that holds one transaction and a `fetch` that each
 * test answers. `uploader` wires the two together and returns handles to the requests sent, the
 * errors handed on and the completion of the transaction. Calling `upload` again stands for a
 * retry, because the queue keeps offering the same transaction. The tests cover what is completed,
 * retried or given up, a change of line during an upload, and the reduction of folder operations.
 * The last one asks for credentials directly.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { CrudEntry, SyncDatabase, SyncEngineListener } from "../../../sync/engine.ts";
import { AuthClient } from "../../session/auth/auth-client.ts";
import { testAuth, testRuntime } from "../../testing.ts";
import { UploadConnector } from "./upload-connector.ts";

beforeEach(() => {
  vi.spyOn(console, "error").mockReturnValue();
  vi.spyOn(console, "log").mockReturnValue();
});
afterEach(() => vi.restoreAllMocks());

/**
 * Gives the token "t" without any sign-in; the first test looks for it in the `Authorization`
 * header.
 */
class Auth extends AuthClient {
  override initTokenResult = async () => ({ ok: true as const, token: "t" });
}

/** A queue with one transaction, and a service that answers as the test says. */
function uploader(crud: Partial<CrudEntry>[], answer: () => Response | Promise<Response>) {
  const requests: { headers: Record<string, string>; ops: CrudEntry[] }[] = [];
  const runtime = testRuntime(
    {},
    {
      auth: new Auth(),
      fetch: async (url, init) => {
        expect(url).toBe("https://api.test/sync");
        // A request that was aborted beforehand fails here and is not counted as sent.
        init?.signal?.throwIfAborted();
        requests.push({
          headers: init?.headers as Record<string, string>,
          ops: JSON.parse(String(init?.body)).ops,
        });
        return answer();
      },
    },
  );
  const errors = vi.fn();
  const connector = new UploadConnector(runtime, { endpoint: "https://sync.test" }, errors);
  const complete = vi.fn(async () => {});
  // What the local database answers when asked for paths. A deletion carries no path in its patch,
  // so `removal` puts it under `old`; for other entries the path is null.
  const paths = crud.map(({ id, opData }) => ({ id: id as string, path: opData?.old ?? null }));
  const listeners = new Set<SyncEngineListener>();
  const status = (connected: boolean, downloadError: Error | null = null) =>
    ({ connected, dataFlowStatus: { downloadError } }) as SyncDatabase["currentStatus"];
  // Plays a change of the connection to whoever listens at that moment.
  const report = (...given: Parameters<typeof status>) => {
    for (const listener of listeners) listener.statusChanged?.(status(...given));
  };
  const database = {
    currentStatus: status(false),
    registerListener(listener: SyncEngineListener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
    // Completing does not remove the transaction, so each upload gets the same one with the same
    // key. `clientId` counts from 1.
    getNextCrudTransaction: async () => ({
      crud: crud.map((entry, index) => ({ clientId: index + 1, ...entry })),
      idempotencyKey: "file:1",
      complete,
    }),
    getAll: async () => paths,
  } as unknown as SyncDatabase;
  return { complete, errors, requests, report, upload: () => connector.uploadData(database) };
}

const insert = { op: "PUT" as const, table: "bookmarks", id: "b1", opData: { title: "A" } };

// A refusal inside a proper answer is final: its errors are handed on and the transaction is
// completed, not retried. `updated_at` is expected although the entry has none, so it is added on
// the way.
test("sends a transaction and hands on what the service refused of it", async () => {
  const refusal = { ok: false, errors: [{ message: "No such space" }] };
  const { complete, errors, requests, upload } = uploader([insert], () => Response.json(refusal));
  await upload();
  expect(requests).toMatchObject([
    {
      headers: { Authorization: "Bearer t", "Idempotency-Key": "file:1" },
      ops: [{ op: "PUT", table: "bookmarks", id: "b1", data: { updated_at: expect.any(Number) } }],
    },
  ]);
  expect(errors).toHaveBeenCalledWith(refusal.errors);
  expect(complete).toHaveBeenCalledOnce();
});

test.each([
  ["no answer", () => Response.error(), "[sync] Server returned 0; retrying"],
  ["401", () => new Response("", { status: 401 }), "401; retrying after token refresh"],
  ["404", () => new Response("", { status: 404 }), "404; retrying"],
  ["503", () => new Response("", { status: 503 }), "503; retrying"],
  ["a login page", () => new Response("<html>"), "something else than the service"],
])("keeps a transaction however often it meets %s", async (_name, answer, message) => {
  const { complete, upload } = uploader([insert], answer);
  // Eight attempts, more than the five after which a transaction called wrong is given up, to show
  // that these answers do not count towards that limit.
  for (let attempt = 0; attempt < 8; attempt++) await expect(upload()).rejects.toThrow(message);
  expect(complete).not.toHaveBeenCalled();
});

test("gives up a transaction that the service calls wrong five times, and says so", async () => {
  const { complete, errors, upload } = uploader([insert], () => new Response("", { status: 422 }));
  // Attempts 1 to 4 reject with their number. The fifth, after the loop, resolves: it completes
  // the transaction and reports that the change will not be saved.
  for (let attempt = 1; attempt < 5; attempt++) {
    await expect(upload()).rejects.toThrow(`422; retrying (attempt ${attempt}/5)`);
  }
  expect(complete).not.toHaveBeenCalled();
  await upload();
  expect(complete).toHaveBeenCalledOnce();
  expect(errors).toHaveBeenCalledWith([{ message: expect.stringContaining("not be saved") }]);
});

test("an upload ends once with a line that has failed, and takes as long as it likes on the next", async () => {
  // Replaced at each request by the resolver of its response, so the test decides when the service
  // answers.
  let answer = (_: Response) => {};
  const { complete, requests, report, upload } = uploader(
    [insert],
    () =>
      new Promise((resolve) => {
        answer = resolve;
      }),
  );
  const untilSent = (count: number) => vi.waitFor(() => expect(requests).toHaveLength(count));
  const first = upload();
  await untilSent(1);
  // As at each start of a page.
  report(true);
  // A download error followed by a new connection is what ends the first upload; the earlier
  // `report(true)` alone did not.
  report(false, new Error("silent"));
  report(true);
  await expect(first).rejects.toThrow("The line has changed");

  const second = upload();
  await untilSent(2);
  // The same failure and recovery again, but the second upload survives it and completes with the
  // late answer. Ending each one would never let a slow upload finish.
  report(false, new Error("silent"));
  report(true);
  answer(Response.json({ ok: true }));
  await second;
  expect(complete).toHaveBeenCalledOnce();
});

/**
 * `previous` holds the path before the change, which shows whether an item merely went along with
 * its folder.
 */
const move = (id: string, from: string, path: string) => ({
  op: "PATCH" as const,
  table: "drive_items",
  id,
  opData: { path },
  previous: { path: from },
});
/**
 * A time in `deleted_at` deletes and null restores. `old` is there for the lookup of paths in
 * `uploader`.
 */
const removal = (id: string, old: string, deleted_at: number | null = 5) => ({
  op: "PATCH" as const,
  table: "drive_items",
  id,
  opData: { old, deleted_at },
});

// An item that only follows its folder is left out: with "/old" moved to "/a", the move from
// "/old/x" to "/a/x" adds nothing. "/older" shares the letters but does not lie in "/old", so it
// is sent. An item put into the folder from elsewhere is sent as well, and so is one renamed
// inside it. A deletion under a restored or moved folder is a change of its own and stays.
test.each([
  [
    "moved",
    [
      move("1", "/old", "/a"),
      move("2", "/old/x", "/a/x"),
      move("3", "/old/x/y", "/a/x/y"),
      move("4", "/older", "/ab"),
    ],
    ["1", "4"],
  ],
  [
    "moved, and those that were put into a moved folder by themselves",
    [
      move("1", "/old", "/a"),
      move("2", "/z", "/a/z"),
      move("3", "/old/x", "/a/x"),
      move("3", "/a/x", "/a/y"),
    ],
    ["1", "2", "3"],
  ],
  ["deleted", [removal("1", "/a/x"), removal("2", "/a"), removal("3", "/ab")], ["2", "3"]],
  [
    "restored",
    [removal("1", "/a", null), removal("2", "/a/x", null), removal("3", "/a/y")],
    ["1", "3"],
  ],
  ["moved and deleted", [move("1", "/old", "/a"), removal("2", "/a/x")], ["1", "2"]],
])(
  "sends only the outermost of the items that were %s, before all else",
  async (_name, items, ids) => {
    const { requests, upload } = uploader([insert, ...items], () => Response.json({ ok: true }));
    await upload();
    // The insert stands first in the queue but is expected last, behind the folder operations.
    expect(requests[0]?.ops.map(({ id }) => id)).toEqual([...ids, "b1"]);
  },
);

test("no line begins with an old token, also while the service is looked for", async () => {
  const auth = testAuth("held");
  await auth.initToken();
  auth.configureTokenFetcher(async () => ({ ok: true, token: "fresh" }));
  const connector = new UploadConnector(testRuntime({}, { auth }), { endpoint: "e" }, () => {});
  // Not awaited: the credentials are asked for while the search for the service may still be going
  // on. They must carry the token of the fetcher, not the held one.
  void auth.awaitService(async () => true);
  expect(await connector.fetchCredentials()).toEqual({ endpoint: "e", token: "fresh" });
});
