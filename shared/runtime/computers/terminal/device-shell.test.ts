// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { testDevice } from "../device/testing.ts";
import { openDeviceShell } from "./device-shell.ts";

const ignore = () => {};

test("what is typed while the daemon starts anew is for the same shell, and for no other", async () => {
  const { computer, daemon } = testDevice(() => ({}));
  await computer.loadComputerIdentity();
  // The daemon is away before the link is opened, so "first" has to wait like the later texts.
  daemon.setConnected(false);
  const typed = () => daemon.callsOf("terminal.input").map(({ params }) => Object(params).data);
  const spec = { id: "s", computerId: "c", cwd: "", shell: "bash", openMode: "create" } as const;
  const listener = { onOutput: ignore, onReplay: ignore, onExit: ignore, onError: ignore };
  const phases: string[] = [];
  const onPhase = (phase: string) => void phases.push(phase);
  const shell = openDeviceShell(
    computer,
    spec,
    { view: null },
    { ...listener, onPhase, onLine: ignore },
  );
  // One round types while the daemon is away, brings it back with a shell that began at
  // `createdAt`, and takes it away again so that the next round's text has to wait too.
  const connect = async (createdAt: number, data?: string[], input = "") => {
    daemon.answers["terminal.spawn"] = { result: { success: true, createdAt, data } };
    shell.input(input);
    daemon.setConnected(true);
    await expect.poll(() => phases.at(-1)).toBe("connected");
    // Without this the next poll would be met by the "connected" of the round before.
    phases.length = 0;
    daemon.setConnected(false);
  };
  await connect(1, undefined, "first");
  await connect(1, ["screen"], "same");
  // The shell before began at 1 and this one at 2, so "other" is dropped, not kept for later.
  await connect(2, undefined, "other");
  // Another window has been sooner.
  await connect(3, ["screen"], "another");
  expect(typed()).toEqual(["first", "same"]);
  shell.close();
});

test("with its shell, only a tab closes in which somebody has typed", async () => {
  const closeSessionTabs = vi.fn();
  const { computer, daemon } = testDevice(() => ({}), { panes: { closeSessionTabs } });
  await computer.loadComputerIdentity();
  // This write is all that sets the two sessions apart: both get the same exit event, yet the tab
  // of "read" stays open with its last output.
  await computer.terminal.write("typed", "exit\r");
  for (const sessionId of ["typed", "read"])
    daemon.said.send({ type: "terminal.exit", sessionId, exitCode: 1 });
  expect(closeSessionTabs.mock.calls).toEqual([["terminal", "typed"]]);
});
