/*
 * Checks, with fake timers, that an answer counts only under the id of the newest request, and
 * that silence ends a search with an empty list.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import type { Mention } from "#shared/types/mention.ts";
import { MentionRequests } from "./mention-requests.ts";

test("takes only the answer to the newest request, and gives up on a silent opener", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const requests = new MentionRequests();
  const results: Mention[] = [{ id: "t", type: "thread", label: "Lunch" }];
  void requests.search(() => {});
  const newest = requests.search(() => {});
  // Id 1 belongs to the older search, so the newest stays pending here.
  requests.take({ requestId: 1, results: [] });
  requests.take({ requestId: 2, results });
  expect(await newest).toEqual(results);

  const unanswered = requests.search(() => {});
  vi.advanceTimersByTime(3000);
  expect(await unanswered).toEqual([]);
});
