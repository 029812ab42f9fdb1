// @vitest-environment happy-dom
import { expect, test } from "vitest";
import { fileConfig, startPanes } from "./testing.ts";
import { goOnIn } from "./writing-on.ts";

test("what is typed after a file was dragged here is for its editor, once that is there", () => {
  const { tabs } = startPanes();
  const tab = tabs.openTab(fileConfig("a"));
  if (tab.type !== "file") throw new Error("It is no file.");
  tab.takeOverView({ place: { anchor: 0, head: 0, top: 0 } });
  goOnIn(tab);
  const field = document.activeElement as HTMLTextAreaElement;
  field.value = "Hello";
  let written = "";
  tab.takeEarlyWords?.((words) => {
    written = words;
  });
  expect([written, field.isConnected]).toEqual(["Hello", false]);
});
