/*
 * Checks two promises of the script wrappers: words differ from one extension to another, and a
 * text can't break out of the block that holds it. The second runs the joined code in a fresh
 * context.
 */
import { createContext, runInContext } from "node:vm";
import { expect, test } from "vitest";
import type { DesktopHost } from "../../desktop/contract.ts";
import { BackgroundPage } from "./background-page.ts";
import { joinParts, runOnce, scriptsAmong } from "./start-script.ts";

test("by the word that it hears, an extension can't tell that of another", () => {
  // Takes the event name out of the generated source.
  const wordOf = (name: string) => /new Event\("(.+?)"/.exec(runOnce(name, ""))?.[1] ?? "";
  expect(wordOf("one")).toMatch(/.{20}/);
  expect(wordOf("two")).not.toContain(wordOf("one").slice(0, 20));
});

test("a text that leaves its block runs nowhere, also while no page can tell that it is no script", async () => {
  const code = "}} catch {} }\nglobalThis.isOut = true;\n{ /*";
  // With no windows, there is no page to ask for a fault.
  const host = { windows: { all: () => [] } } as unknown as DesktopHost;
  const { findFault } = new BackgroundPage(host, "", new Map());
  const files = await scriptsAmong([{ name: "a*/}//", code }], findFault, () => {});
  const place = createContext({ console });
  runInContext(joinParts(files.length ? [{ condition: "false", files }] : []), place);
  // Holds whether the file was dropped or kept behind its false condition.
  expect(place.isOut).toBeUndefined();
});
