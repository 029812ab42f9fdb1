import { randomUUID } from "node:crypto";
import { expect, onTestFinished, test } from "vitest";
import type { SyncUploadOp } from "#shared/sync/upload.ts";
import { signInAsMember } from "../spaces/testing.ts";
import { signIn, type TestUser } from "../sync/testing.ts";
import { ask } from "../test-requests.ts";
import { startTestService } from "../testing.ts";

async function openSpace() {
  const service = await startTestService({ timers: "manual" });
  onTestFinished(service.close);
  const anna = await signIn(service.url, "anna");
  const ben = await signInAsMember(service, anna, "ben");
  const pages = ({ userId }: TestUser) => {
    const sql = `SELECT url, visit_count, typed_count, last_visit_time FROM browser_history_urls
      WHERE user_id = ? ORDER BY url`;
    return service.select(sql, [userId]).map((row) => Object.values(row));
  };
  const countVisits = () => service.select("SELECT id FROM browser_history_visits").length;
  const clear = ({ spaceId, token }: TestUser, span = "") =>
    ask(service.url, `DELETE /spaces/${spaceId}/browsers/history${span}`, null, token);
  return { anna, ben, clear, countVisits, pages };
}

/** As a device tells of it that has not heard of the page. */
function visit(
  { spaceId, userId }: TestUser,
  url: string,
  time: number,
  transition = "link",
): [SyncUploadOp, SyncUploadOp] {
  const [pageId, id] = [randomUUID(), randomUUID()];
  const owner = { space_id: spaceId, user_id: userId };
  const typed_count = transition === "typed" ? 1 : 0;
  const page = { url, visit_count: 1, typed_count, last_visit_time: time };
  const seen = { history_url_id: pageId, visit_time: time, transition };
  return [
    { table: "browser_history_urls", op: "PUT", id: pageId, data: { ...owner, ...page } },
    { table: "browser_history_visits", op: "PUT", id, data: { ...owner, ...seen } },
  ];
}

test("adds up what devices tell of one page, also when it comes late", async () => {
  const { anna, pages } = await openSpace();
  const [page, seen] = visit(anna, "https://a.test/", 50, "typed");
  await anna.upload([page, seen]);
  await anna.upload(visit(anna, "https://a.test/", 20));
  const data = { visit_count: 2, last_visit_time: 40 };
  const previous = { visit_count: 1, typed_count: 1 };
  await anna.upload([{ table: page.table, op: "PATCH", id: page.id, data, previous }]);
  expect(pages(anna)).toEqual([["https://a.test/", 3, 1, 50]]);
});

test("clears the caller's own visits of a time, and pages with none left", async () => {
  const { anna, ben, clear, pages } = await openSpace();
  for (const user of [anna, ben]) {
    await user.upload([
      ...visit(user, "https://a.test/", 10, "typed"),
      ...visit(user, "https://a.test/", 20),
      ...visit(user, "https://b.test/", 20),
    ]);
  }
  expect((await clear(anna, "?from=15&to=20")).status).toBe(200);
  expect(pages(anna)).toEqual([["https://a.test/", 1, 1, 10]]);
  expect(pages(ben)).toHaveLength(2);
  expect((await clear(anna, "?from=soon")).status).toBe(400);

  await clear(ben);
  expect([pages(anna).length, pages(ben).length]).toEqual([1, 0]);
});

test("clears a long history, from its newest visit on", async () => {
  const { anna, clear, countVisits, pages } = await openSpace();
  const [page, seen] = visit(anna, "https://a.test/", 0);
  const visits = Array.from({ length: 1000 }, (_, time) => {
    return { ...seen, id: randomUUID(), data: { ...seen.data, visit_time: time } };
  });
  await anna.upload([page, ...visits, ...visit(anna, "https://b.test/", 500)]);
  await clear(anna, "?from=10");
  expect([pages(anna), countVisits()]).toEqual([[["https://a.test/", 10, 0, 9]], 10]);
  await clear(anna);
  expect([pages(anna), countVisits()]).toEqual([[], 0]);
});

test("the visits of a page go with it, and what another device still tells of it is no news", async () => {
  const { anna, countVisits, pages } = await openSpace();
  const [page, seen] = visit(anna, "https://a.test/", 10);
  await anna.upload([page, seen]);
  await anna.upload([{ table: page.table, op: "DELETE", id: page.id }]);
  expect([pages(anna), countVisits()]).toEqual([[], 0]);
  await anna.upload([{ ...seen, id: randomUUID() }]);
  expect(countVisits()).toBe(0);
});
