/*
 * Tests the permission store against a real file in a temporary folder, removed when the test
 * finishes. One test follows decisions from the defaults into a second store on the same file, the
 * other starts from contents that hold no usable decision.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { SitePermissionStore } from "./site-permission-store.ts";

const site = "https://a.example";

function storeIn(text?: string) {
  const folder = mkdtempSync(join(tmpdir(), "permissions-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const file = join(folder, "site-permissions.json");
  // An empty text still makes a file, which is a case of its own below; only undefined leaves it
  // absent.
  if (text !== undefined) writeFileSync(file, text);
  return { file, store: new SitePermissionStore(() => file) };
}

test("a site may do what the user has allowed, and little that nobody decided on", () => {
  const { file, store } = storeIn();
  const decisions = () => ["camera", "fullscreen"].map((kind) => store.decision(site, kind));
  // Both are undecided here: camera is refused, while fullscreen is among those allowed unasked.
  expect(decisions()).toEqual([false, true]);
  store.set(site, "camera", "allow");
  store.set(site, "fullscreen", "deny");
  expect(decisions()).toEqual([true, false]);
  expect(Object.entries(store.list(site)).slice(0, 2)).toEqual([
    ["camera", "allow"],
    ["microphone", "ask"],
  ]);

  // A new store has nothing in memory, so its answer must come from the file.
  const next = new SitePermissionStore(() => file);
  expect(next.decision(site, "camera")).toBe(true);
  next.clear(site);
  expect([next.decision(site, "camera"), readFileSync(file, "utf8")]).toEqual([false, "{}"]);
});

test.each(["", "[1]", '{"https://a.example": 1}'])(
  "a file that holds %j allows nothing",
  (text) => {
    const { store } = storeIn(text);
    expect(store.decision(site, "camera")).toBe(false);
    store.set(site, "camera", "allow");
    expect(store.decision(site, "camera")).toBe(true);
  },
);
