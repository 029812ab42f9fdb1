/*
 * Pins exact ids: a change to the hashing or the hashed text would part new ids from those that
 * rows already have.
 */
import { expect, test } from "vitest";
import { agentMainThreadId, deterministicUuid } from "./deterministic-uuid.ts";

test("gives the id that other devices give", () => {
  expect(deterministicUuid("a", "b")).toBe("08bd8540-46ea-5ebc-90c5-43ea8b2f6230");
});

test("names a main thread as any implementation of version 5 does", async () => {
  expect(await agentMainThreadId("space", "user", "agent")).toBe(
    "9a93cd93-31f9-505c-a9f5-7499b9ef7001",
  );
});
