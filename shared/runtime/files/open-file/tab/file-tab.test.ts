/*
 * Checks file tabs in panes: their titles, the lines they reveal, the switch to the source during
 * a merge, and the order of saves.
 */
import { observable, runInAction } from "mobx";
import { expect, test, vi } from "vitest";
import type { SqlRow } from "../../../../sync/engine.ts";
import { memoryStorage } from "../../../testing.ts";
import { fileConfig, startPanes } from "../../../workspace/panes/testing.ts";

// A skill is called by the name in its front matter, else by its folder, else by its file. In
// docs/a.md the same field counts for nothing, as it is no skill.
test.each([
  ["digest/SKILL.md", '---\ntags: a\nname: "Weekly report"\n---', "Weekly report"],
  ["skills/digest/SKILL.md", "# No name", "digest"],
  ["SKILL.md", "", "SKILL.md"],
  ["docs/a.md", "---\nname: b\n---", "a.md"],
])("the tab of %s with the text %j is called %s", (path, text, title) => {
  const { tabs } = startPanes();
  expect(tabs.openTab({ ...fileConfig(path), text })).toMatchObject({
    title,
    editorMode: "preview",
  });
});

test("a range of lines is asked for anew each time, and one that is none changes nothing", () => {
  const tab = startPanes().tabs.openTab(fileConfig("page.html"));
  // Neither 0 nor 2.5 is a line number, so both calls return before they touch the mode.
  tab.revealLines(0);
  tab.revealLines(2.5);
  expect([tab.lineTarget, tab.editorMode]).toEqual([null, "preview"]);
  tab.revealLines(12, 4);
  expect(tab).toMatchObject({ lineTarget: { startLine: 12, endLine: 12 }, editorMode: "source" });
  const first = tab.lineTarget?.requestId;
  tab.revealLines(12);
  expect(tab.lineTarget?.requestId).not.toBe(first);
});

test("a document shows its source while it has conflicts, and stays there once they are solved", () => {
  const files = [{ p: "a.md", s: "UU", c: 2 }];
  // Not deep, so only a replaced activeRawRows is noticed, and the test swaps the whole array.
  const data = observable(
    { activeRawRows: [{ id: "c", uncommitted_files: JSON.stringify(files) }] as SqlRow[] },
    {},
    { deep: false },
  );
  const { tabs } = startPanes(memoryStorage(), { drive: { data } as never });
  const [tab, other] = ["a.md", "b.md"].map((path) => tabs.openTab(fileConfig(path)));
  expect([tab?.editorMode, other?.editorMode]).toEqual(["source", "preview"]);
  const rows = data.activeRawRows;
  runInAction(() => {
    data.activeRawRows = [];
  });
  // The conflicts chose "source" as a user would, and nothing takes that choice back.
  expect(tab?.editorMode).toBe("source");

  // Who is writing when a merge begins goes on in the document, until the file's text comes.
  tab?.setEditorMode("preview");
  // Unsaved text beside a saved text without markers holds the reaction back when the rows return.
  tab?.content.setText("mine");
  runInAction(() => {
    data.activeRawRows = rows;
  });
  expect(tab?.editorMode).toBe("preview");
  // Now the saved text has a marker at the start of a line, so the reaction fires after all.
  tab?.content.setLoaded("<<<<<<< HEAD\nmine\n=======\ntheirs\n>>>>>>> main\n");
  expect(tab?.editorMode).toBe("source");
});

test("what is typed while a save runs is saved after it", async () => {
  const tab = startPanes().tabs.openTab(fileConfig("a.txt"));
  const save = vi.spyOn(tab.content, "save").mockResolvedValue(true);
  tab.content.markSaving();
  const saved = tab.save();
  // The tab waits for the running save to end.
  expect(save).not.toHaveBeenCalled();
  // A failed save ends the wait as well, and exactly one more follows.
  tab.content.markSaveFailed();
  expect([await saved, save.mock.calls.length]).toEqual([true, 1]);
});
