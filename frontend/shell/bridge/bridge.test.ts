// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { servingShell } from "../testing.ts";

test("a load blocks once for all its questions", async () => {
  const { openWindow, bridgeOf } = servingShell();
  const first = await openWindow({ id: "w", currentSpaceId: "home" });
  expect(first.tovane.window).toMatchObject({ id: "w", initialSpaceId: "home" });
  expect(first.tovane.windowAppearance).toMatchObject({ mode: "solid" });

  // The shell has to remember this: the bridge built anew for the same page starts from work, not
  // from home.
  first.tovane.window.setCurrentSpace("work");
  // Set after the first load, so it counts the questions of the second alone.
  const asked = vi.spyOn(first.transport, "requestSync");
  const reloaded = bridgeOf(first.window.page).tovane;
  expect(reloaded.window).toMatchObject({ initialSpaceId: "work" });
  const names = ["getIdSync", "getAppearanceSync", "getInitialSpaceSync", "getTabsFromSync"];
  const questions = names.map((name) => `window:${name}`);
  // One call with one list; four separate blocking calls would show up as four entries.
  expect(asked.mock.calls).toEqual([[questions]]);
});

test("a subscriber gets the payload alone, until it leaves", async () => {
  const { tovane, window } = await servingShell().openWindow();
  const heard = vi.fn();
  const leave = tovane.window.onFullScreenChange(heard);
  // The same function again is a second subscription with its own handler. So true is heard twice,
  // and after leave() false is heard once.
  tovane.window.onFullScreenChange(heard);
  tovane.window.onEdgePeek(heard);
  tovane.accounts.onChanged(heard);

  window.page.send("window:fullscreen", true);
  leave();
  window.page.send("window:fullscreen", false);
  // The payload becomes a boolean here: entering 1 is heard as true, a missing payload as false.
  window.page.send("window:edgePeek", { entering: 1 });
  window.page.send("window:edgePeek");
  // This subscriber is told that something changed, not what: "more" is dropped.
  window.page.send("accounts:changed", "more");
  expect(heard.mock.calls).toEqual([[true], [true], [false], [true], [false], []]);
});

test("links wait for the first subscriber, and one that fails keeps none from the others", async () => {
  const { tovane, window } = await servingShell().openWindow();
  const send = (url: string) => window.page.send("browser:openFromOS", { url });
  const heard: string[] = [];
  const listen = (name: string) =>
    tovane.onOpenFromOS(({ url }) => {
      heard.push(`${name} ${url}`);
      // Thrown after the push, so the list still shows who was reached.
      throw new Error("fails");
    });

  send("1");
  send("2");
  // The first to subscribe takes both waiting links; b finds none left and hears from 3 on.
  const leaves = [listen("a"), listen("b")];
  send("3");
  for (const leave of leaves) leave();
  send("4");
  listen("c");
  expect(heard).toEqual(["a 1", "a 2", "a 3", "b 3", "c 4"]);
});
