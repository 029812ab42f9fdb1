import { expect, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";

test("a terminal ends on the computer where it runs, and what runs here needs no service", async () => {
  const computer = {
    killTerminal: vi.fn(async () => {}),
    deviceRpc: vi.fn(async () => ({ success: true })) as never,
    closeDesktopSession: vi.fn(async () => ({ error: "It is in use." })),
  };
  const forget = vi.fn(async () => ({}) as never);
  const runtime = testRuntime({
    computer,
    currentDeviceState: {
      terminals: [{ id: "here" }],
      desktops: [{ sessionId: "screen" }],
    },
    db: { delete: forget },
  });
  const { actions } = runtime.computerSettings;
  Object.defineProperty(runtime.computerSettings, "terminalSessions", {
    value: [{ id: "there", computer_id: "office" }],
  });
  for (const id of ["here", "there"]) await actions.killTerminal(id);
  expect(computer.killTerminal).toHaveBeenCalledExactlyOnceWith("here");
  expect(computer.deviceRpc).toHaveBeenCalledExactlyOnceWith("office", "terminal.kill", {
    sessionId: "there",
  });

  forget.mockClear();
  await actions.killDesktopSession("screen");
  expect(forget).not.toHaveBeenCalled();
});
