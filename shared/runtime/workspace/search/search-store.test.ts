/*
 * Drives the content search with faked timers and with requests that stay open until a test
 * answers them. The faked time makes the pause before a request exact to the millisecond, and
 * answers can be given in any order to show what becomes of a search that was overtaken or
 * cleared.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { testAuth, testRuntime } from "../../testing.ts";
import { searchOf } from "./search-store.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

const match = (path: string, line: number) => ({ containerId: "c", path, line, snippet: "abc" });

function start() {
  const requests: { url: URL; answer(response: Response): void }[] = [];
  const runtime = testRuntime(
    { space: { currentSpaceId: "home" }, db: { getAll: async () => [{ id: "c", name: "Docs" }] } },
    {
      auth: testAuth("token"),
      // The abort signal is not looked at, so even a request that was given up can still be
      // answered. The store has to ignore such answers by itself.
      fetch: (url) => new Promise((answer) => requests.push({ url: new URL(String(url)), answer })),
    },
  );
  const search = searchOf(runtime);
  // The default wait equals the pause of the store, so the request goes out. With 299 it is still
  // held back.
  const type = async (text: string, ms = 300) => {
    search.setQueryDebounced(text);
    await vi.advanceTimersByTimeAsync(ms);
  };
  const answer = async (index: number, response: Response) => {
    requests[index]?.answer(response);
    // Moving the time on asynchronously also lets the promises between the answer and the store
    // run.
    await vi.advanceTimersByTimeAsync(1);
  };
  return { search, requests, type, answer };
}

test("asks once, 300 ms after the last key, and groups the lines by their file", async () => {
  const { search, requests, type, answer } = start();
  // Trimmed, this is one letter and below the minimum of two, so it sends nothing even after the
  // full pause.
  await type(" a ");
  await type("ab", 299);
  // Each key starts the pause anew. 598 ms have passed since "ab" was typed, but only 299 since
  // this text.
  await type("abc ", 299);
  expect(requests).toEqual([]);
  await vi.advanceTimersByTimeAsync(1);
  expect(requests.map(({ url }) => url.pathname + url.search)).toEqual([
    "/spaces/home/fs/search?query=abc&mode=content&maxResults=500",
  ]);

  // The two lines of x/b.txt are split by one of a.txt. They must end up in one group, which comes
  // first because its first line did.
  const contentMatches = [match("x/b.txt", 1), match("a.txt", 2), match("x/b.txt", 3)];
  const unsearched = [{ containerId: "c", isOffline: true }];
  await answer(0, Response.json({ contentMatches, unsearched }));
  expect(search).toMatchObject({
    searching: false,
    searchedQuery: "abc",
    unsearched: [{ name: "Docs", isOffline: true }],
  });
  expect(search.results).toMatchObject([
    { fileName: "b.txt", containerName: "Docs", matches: [{ line: 1 }, { line: 3 }] },
    { fileName: "a.txt", matches: [{ line: 2 }] },
  ]);
});

test("tells of a failure, and drops the answers of searches that are over", async () => {
  const { search, type, answer } = start();
  for (const text of ["one", "two"]) await type(text);
  // The later search is answered first and fails. The answer to "one" then comes too late and must
  // not replace that error.
  await answer(1, new Response("", { status: 500 }));
  await answer(0, Response.json({ contentMatches: [match("a.txt", 1)] }));
  expect(search).toMatchObject({ error: "HTTP 500", results: [], searching: false });

  await type("three");
  // Clearing while the request is open ends the search, so its answer must leave the store empty.
  search.clear();
  await answer(2, Response.json({ contentMatches: [match("a.txt", 1)] }));
  expect(search).toMatchObject({ error: null, results: [], searching: false });
});
