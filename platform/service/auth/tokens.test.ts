import { expect, test } from "vitest";
import type { Database } from "../database.ts";
import { Tokens } from "./tokens.ts";

test("an API token stays the same for a minute, and then still holds for fourteen", async () => {
  const database = { all: () => [{ key: new Uint8Array(32) }] } as unknown as Database;
  const minuteMs = 60_000;
  let now = 30_000 * minuteMs;
  const tokens = new Tokens(database, { now: () => now }, 15 * 60);

  const token = await tokens.sign("anna");
  now += minuteMs - 1;
  expect(await tokens.sign("anna")).toBe(token);
  expect(await tokens.sign("ben")).not.toBe(token);
  now += 1;
  expect(await tokens.sign("anna")).not.toBe(token);
  now += 14 * minuteMs - 1;
  expect(await tokens.verify(token)).toMatchObject({ identity: "anna" });
  now += 1;
  expect(await tokens.verify(token)).toBeNull();
});
