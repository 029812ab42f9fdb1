// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { installMemoryBridge } from "#shared/runtime/platforms/bridge/memory-bridge.ts";
import { runtime } from "../runtime.ts";
import { AppGate } from "./app-gate.tsx";

// `isReady` decides which of the two failures is played, while the gate's state is the same error
// in both.
test.each([
  ["the program can't start", false],
  ["a session can't open", true],
])("takes the keyboard back from a web page where %s", async (_, isReady) => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const { state } = runtime.wallpaperGate;
  vi.spyOn(runtime, "initialized", "get").mockReturnValue(isReady);
  vi.spyOn(runtime, "init").mockRejectedValue(new Error("No disk"));
  // Keeps the real state and overrides only what makes it an error on the wallpaper screen.
  const failed = { ...state, mode: "error", screen: "wallpaper", error: "No disk" } as const;
  vi.spyOn(runtime.wallpaperGate, "state", "get").mockReturnValue(failed);
  const settle = vi.fn();
  installMemoryBridge({ focus: { settle } as never });
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  // Unmounts while the mocks still stand, so that the component never meets the real runtime.
  onTestFinished(() => {
    act(() => root.unmount());
    vi.unstubAllGlobals();
    vi.restoreAllMocks();
  });
  // The asynchronous `act` also lets effects and the rejected `init` settle before the check.
  await act(async () => root.render(<AppGate />));
  expect(settle).toHaveBeenCalledWith(true);
});
