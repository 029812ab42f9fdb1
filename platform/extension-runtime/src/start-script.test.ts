import { expect, test } from "vitest";
import { runOnce } from "./start-script.ts";

test("by the word that it hears, an extension can't tell that of another", () => {
  const wordOf = (name: string) => /new Event\("(.+?)"/.exec(runOnce(name, ""))?.[1] ?? "";
  expect(wordOf("one")).toMatch(/.{20}/);
  expect(wordOf("two")).not.toContain(wordOf("one").slice(0, 20));
});
