// @vitest-environment happy-dom
import { observable, runInAction } from "mobx";
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { runtime } from "../../runtime.ts";
import { AppTabView } from "./app-tab-view.tsx";

test("who waits for an app's page goes on without it once the app says that it can't come", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  vi.spyOn(runtime.panes, "isActivePaneTab").mockReturnValue(true);
  const root = createRoot(document.createElement("div"));
  // Runs even when an expectation fails, so the spies and the stubbed global don't reach other
  // tests.
  onTestFinished(() => {
    act(() => root.unmount());
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });
  // Observable, so that setting the reason later makes the mounted view react.
  const content = observable({ missingPageReason: null as string | null });
  const tab = { id: "board", open() {}, content, shownApp: null };
  act(() => root.render(<AppTabView tab={tab as never} />));
  const { borrowedKeyboard } = runtime.shortcut;
  borrowedKeyboard.awaitPage();
  // Makes sure that the wait had begun; otherwise the last check would pass without proving
  // anything.
  expect(borrowedKeyboard.awaitsPage).toBe(true);
  act(() =>
    runInAction(() => {
      content.missingPageReason = "Computer is offline.";
    }),
  );
  expect(borrowedKeyboard.awaitsPage).toBe(false);
});
