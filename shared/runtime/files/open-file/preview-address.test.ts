/*
 * Drives PreviewAddress with searches that the test answers by hand, so that answers can come late
 * or in the wrong order. The cases follow which answer counts, what happens to the stored entries,
 * and how waiting changes are gathered.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { PreviewAddress } from "./preview-address.ts";

function startAddress() {
  // The searches in the order they began, to be answered by index from 0.
  const searches: ((src: string | null) => void)[] = [];
  const asked: boolean[] = [];
  const address = new PreviewAddress((isClosed) => {
    asked.push(isClosed);
    return new Promise((resolve) => searches.push(resolve));
  });
  const end = async (search: number, src: string | null) => {
    searches[search]?.(src);
    // Lets the rest of resolve run, which goes on only after its promise has settled.
    await new Promise((resolve) => setTimeout(resolve));
    return [address.src, address.isResolved];
  };
  return { address, asked, end };
}

test("what is found for a save that began before the user allowed other sites counts no more", async () => {
  const { address, asked, end } = startAddress();
  void address.resolve();
  address.letOut();
  expect(asked).toEqual([true, false]);
  expect(await end(1, "open")).toEqual(["open", true]);
  // The first search has call number 1 while the last is 2, so its answer is dropped.
  expect(await end(0, "closed")).toEqual(["open", true]);
});

test("the first open address brings what the closed document has stored, and later ones don't", async () => {
  const { address, end } = startAddress();
  void address.resolve();
  await end(0, "closed?t=1");
  address.letOut("{}");
  // letOut has emptied src through retry, so the stored entries outlast this search. The next one
  // finds src set, and drops them.
  expect([await end(1, "open?t=2"), address.stored]).toEqual([["open?t=2&stored=1", true], "{}"]);
  void address.resolve();
  expect([await end(2, "open?t=3"), address.stored]).toEqual([["open?t=3", true], ""]);
});

test("an address stays while another is looked for, and when there is none", async () => {
  const { address, end } = startAddress();
  void address.resolve();
  await end(0, "first");
  void address.resolve();
  expect([address.src, address.isResolved]).toEqual(["first", false]);
  expect(await end(1, null)).toEqual(["first", true]);
  // Unlike resolve, retry gives up the earlier address first, so nothing is left to fall back on.
  address.retry();
  expect(await end(2, null)).toEqual([null, true]);
});

test("what others change within a second is loaded once, and not again behind a load that has it", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { address, asked } = startAddress();
  // The calls come at 0, 500, 999 and 1000 ms. The first three share one timer, which fires at
  // 1000, just before the fourth call starts another. The resolve below cancels that one, so there
  // are two searches and not three.
  for (const ms of [0, 500, 499, 1]) {
    vi.advanceTimersByTime(ms);
    address.resolveSoon();
  }
  expect(asked).toHaveLength(1);
  void address.resolve();
  vi.advanceTimersByTime(5000);
  expect(asked).toHaveLength(2);
});
