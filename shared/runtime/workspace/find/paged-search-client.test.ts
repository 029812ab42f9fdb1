/*
 * Checks that steps past the last loaded result bring in remote pages one by one, and wrap round
 * to the start once the pages are exhausted.
 */
import { expect, test } from "vitest";
import { PagedSearchClient } from "./paged-search-client.ts";

test("the next result may lie on a page that is asked for only then", async () => {
  const pages = [[3, 4], [5], []];
  const client = new PagedSearchClient<number, null>({
    local: { search: async () => [1, 2] },
    remote: {
      searchPage: async ({ cursor }) => {
        // The first request has a null cursor, and `Number(null)` is 0, the first page.
        const page = Number(cursor);
        const exhausted = page === pages.length - 1;
        return { results: pages[page] ?? [], nextCursor: String(page + 1), exhausted };
      },
    },
    keyOf: String,
    compare: (a, b) => a - b,
  });
  await client.search("x", null);
  const seen: unknown[] = [];
  for (let count = 0; count < 3; count++) {
    // Two quick presses are two steps.
    await Promise.all([client.goOn(), client.goOn()]);
    seen.push([client.activeResult, client.hasFurtherPages]);
  }
  // Starting on 1, the pairs of steps go to 2 and 3, to 4 and 5, and past the empty last page to 1
  // and 2.
  expect(seen).toEqual([
    [3, true],
    [5, true],
    [2, false],
  ]);
});
