import { expect, onTestFinished, test, vi } from "vitest";
import { startPanes } from "../panes/testing.ts";

test("links wait for a space to open in, and a repeat within two seconds is dropped", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { runtime, panes, goTo } = startPanes(undefined, { syncStatus: { readyForUI: true } });
  const open = vi.spyOn(panes.navigation, "smartOpenUrl").mockResolvedValue(undefined as never);
  const { urlIntake } = runtime;
  urlIntake.init();
  goTo(null);
  for (const url of ["b", "a", "b", "", "exp+x://y"]) urlIntake.handleUrl(url);
  expect(open).not.toHaveBeenCalled();
  goTo("a");
  for (const wait of [1999, 1999, 2000]) {
    vi.advanceTimersByTime(wait);
    urlIntake.handleUrl("b");
  }
  expect(open.mock.calls.map(([url]) => url)).toEqual(["b", "a", "b"]);
});

test("a conversation opens in its own space, whichever is open", async () => {
  const { runtime, panes, goTo } = startPanes(undefined, {
    syncStatus: { readyForUI: true },
    db: { getAll: async () => [{ id: "t", space_id: "b" }] as never },
  });
  const { space, urlIntake } = runtime;
  Object.assign(space, {
    spaces: [{ id: "a" }, { id: "b" }],
    setCurrentSpace: async (id: string) => void goTo(id),
  });
  const spaces: (string | null)[] = [];
  vi.spyOn(panes.navigation, "smartOpenUrl").mockImplementation(async () => {
    spaces.push(panes.openScope);
    return undefined as never;
  });
  urlIntake.init();
  const mayEndPages = vi.spyOn(runtime.accountGate, "mayEndPages").mockResolvedValueOnce(false);
  urlIntake.handleUrl("tovane-local://thread/kept");
  await vi.waitFor(() => expect(mayEndPages).toHaveBeenCalledWith(runtime.session.user?.id, "b"));
  urlIntake.handleUrl("tovane-local://thread/t");
  await vi.waitFor(() => expect(spaces).toEqual(["tabs:user:u:b"]));
});

test("what is no link of the program or of the web goes back to no other program", () => {
  const { runtime, panes, goTo } = startPanes(undefined, { syncStatus: { readyForUI: true } });
  const open = vi.spyOn(panes.navigation, "smartOpenUrl");
  const told = vi.spyOn(runtime.toast, "error");
  runtime.urlIntake.init();
  goTo("a");
  for (const url of ["mailto:a@b.example", "file:///a.html"]) runtime.urlIntake.handleUrl(url);
  expect([open.mock.calls, told.mock.calls.length]).toEqual([[], 2]);
});
