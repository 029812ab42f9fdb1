import { expect, test } from "vitest";
import { deterministicUuid } from "./deterministic-uuid.ts";

test("gives the id that other devices give", () => {
  expect(deterministicUuid("a", "b")).toBe("08bd8540-46ea-5ebc-90c5-43ea8b2f6230");
});
