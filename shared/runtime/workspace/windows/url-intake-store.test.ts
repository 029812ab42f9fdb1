import { expect, onTestFinished, test, vi } from "vitest";
import { startPanes } from "../panes/testing.ts";

test("the last link waits for a space to open in, and a repeat within two seconds is dropped", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { runtime, panes, goTo } = startPanes(undefined, { syncStatus: { readyForUI: true } });
  const open = vi.spyOn(panes.navigation, "smartOpenUrl").mockResolvedValue(undefined as never);
  const { urlIntake } = runtime;
  urlIntake.init();
  goTo(null);
  for (const url of ["a", "b", "", "exp+x://y"]) urlIntake.handleUrl(url);
  expect(open).not.toHaveBeenCalled();
  goTo("a");
  for (const wait of [1999, 1999, 2000]) {
    vi.advanceTimersByTime(wait);
    urlIntake.handleUrl("b");
  }
  expect(open.mock.calls.map(([url]) => url)).toEqual(["b", "b"]);
});
