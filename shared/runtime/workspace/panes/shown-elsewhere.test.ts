/*
 * Both instances live in one process and talk over a `BroadcastChannel`, which delivers later, so
 * what the receiver knows is polled with `waitFor`.
 */
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import { ShownElsewhere } from "./shown-elsewhere.ts";

test("windows know of each other what they show, until they close", async () => {
  const shown = observable.array(["a"]);
  const first = new ShownElsewhere("1", () => [...shown]);
  const second = new ShownElsewhere("2", () => []);
  try {
    await vi.waitFor(() => expect(second.has("a")).toBe(true));
    // A channel does not deliver to the object that posted.
    expect(first.has("a")).toBe(false);
    runInAction(() => shown.replace(["b"]));
    await vi.waitFor(() => expect([second.has("a"), second.has("b")]).toEqual([false, true]));
  } finally {
    first.close();
  }
  await vi.waitFor(() => expect(second.has("b")).toBe(false));
  second.close();
});
