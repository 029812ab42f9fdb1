import { expect, test, vi } from "vitest";
import { testRuntime } from "../../testing.ts";

test("a terminal ends on the computer where it runs, and what runs here needs no service", async () => {
  const computer = {
    killTerminal: vi.fn(async () => {}),
    closeDesktopSession: vi.fn(async () => ({ error: "It is in use." })),
  };
  const forget = vi.fn(async () => ({}) as never);
  const end = vi.fn(async () => Response.json({}));
  const runtime = testRuntime({
    api: { rpc: { delete: end } as never },
    computer,
    currentDeviceState: {
      terminals: [{ id: "here" }],
      desktops: [{ sessionId: "screen" }],
    },
    db: { delete: forget },
    space: { currentSpaceId: "home" },
  });
  const { actions } = runtime.computerSettings;
  for (const id of ["here", "there"]) await actions.killTerminal(id);
  expect(computer.killTerminal).toHaveBeenCalledExactlyOnceWith("here");
  const param = { spaceId: "home", sessionId: "there" };
  expect(end).toHaveBeenCalledExactlyOnceWith(expect.any(String), { param });

  forget.mockClear();
  await actions.killDesktopSession("screen");
  expect(forget).not.toHaveBeenCalled();
});
