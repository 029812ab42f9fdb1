/*
 * Checks when windows that share one storage and one shell compile the filter lists: once while
 * they are fresh, again when they are stale or lost, and after a wait when none could be had.
 * `startWindows` opens two instances over a fake shell, the tests queue its answers, and fake
 * timers move the clock.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { memoryStorage } from "../../testing.ts";
import { FilterLists } from "./filter-lists.ts";

beforeEach(() => {
  vi.useFakeTimers();
  // Stands in for the browser's locks: each request runs after the one before. The caller still
  // sees a failure through `turn`, while `last` swallows it so that the next request can run.
  let last = Promise.resolve();
  const request = (_name: string, run: () => Promise<void>) => {
    const turn = last.then(run);
    last = turn.catch(() => {});
    return turn;
  };
  vi.stubGlobal("navigator", { locks: { request } });
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const lists = ["https://a.example/ads.txt", "https://b.example/trackers.txt"];

function startWindows() {
  const rules: string[] = [];
  const answers: string[] = [];
  const missing: string[] = [];
  const shell = {
    adblockFetchLists: vi.fn(async (urls: string[]) => {
      // One answer serves a whole request, so two lists that both get "first" compile to
      // "first,first". An empty queue gives null for every list, which counts as a failure.
      const text = answers.shift() ?? null;
      return urls.map((url) => (missing.includes(url) ? null : text));
    }),
    adblockFetchResources: () => Promise.reject(),
    adblockRulesArtifactId: async () => rules.at(-1) ?? null,
    async adblockUpdateEngine(bytes: Uint8Array) {
      rules.push(new TextDecoder().decode(bytes));
      return { rulesArtifactId: rules.at(-1) as string };
    },
  };
  const storage = memoryStorage();
  const compile = async (texts: string[]) => new TextEncoder().encode(texts.join());
  const open = () => new FilterLists(shell, storage, compile, () => lists);
  return { answers, missing, rules, shell, windows: [open(), open()] as const };
}

test("two windows compile the lists once a day, and again when the shell has lost them", async () => {
  const { answers, rules, shell, windows } = startWindows();
  answers.push("first", "second", "third");
  await Promise.all(windows.map((lists) => lists.refresh()));
  expect(shell.adblockFetchLists).toHaveBeenCalledExactlyOnceWith(lists);
  await windows[0].check();
  expect(rules).toEqual(["first,first"]);
  // 25 hours is past the 24 for which a complete set of lists stays fresh.
  vi.setSystemTime(Date.now() + 25 * 3_600_000);
  await windows[1].refresh();
  expect(rules).toEqual(["first,first", "second,second"]);
  // Makes the fake shell answer null for its rules, which no longer matches the stored id, so
  // `check` compiles although the lists are fresh.
  rules.length = 0;
  await windows[0].check();
  expect(rules).toEqual(["third,third"]);
});

test("the last rules hold while the lists can't be had, or are none", async () => {
  const { answers, rules, windows } = startWindows();
  const [lists] = windows;
  await lists.refresh();
  answers.push("<!doctype html>Sign in to this network", "ads");
  // The first refresh found no answer and retries after 60 s. That retry gets the sign-in page,
  // which is dropped, and the wait doubles to 120 s: nothing after 119 s, rules one second later.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(rules).toEqual([]);
  await vi.advanceTimersByTimeAsync(119_000);
  expect(rules).toEqual([]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(rules).toEqual(["ads,ads"]);
});

test("a list that can't be had keeps no other back, and is asked for again in an hour", async () => {
  const { answers, missing, rules, windows } = startWindows();
  const [window] = windows;
  missing.push(lists[0] ?? "");
  answers.push("ads", "more");
  await window.refresh();
  // Does nothing, as even an incomplete result stays fresh for an hour; "more" remains queued
  // until then.
  await window.refresh();
  expect(rules).toEqual(["ads"]);
  missing.length = 0;
  vi.setSystemTime(Date.now() + 3_600_000);
  await window.refresh();
  expect(rules).toEqual(["ads", "more,more"]);
});
