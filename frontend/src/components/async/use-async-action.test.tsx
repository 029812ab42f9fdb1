// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { afterEach, expect, test, vi } from "vitest";
import { useAsyncAction } from "./use-async-action.ts";

/**
 * The latest result of the hook, handed out of the component by its render, so that assertions
 * read what the last render saw.
 */
let action: ReturnType<typeof useAsyncAction>;
function View() {
  action = useAsyncAction();
  return null;
}

afterEach(() => vi.unstubAllGlobals());

test.each([
  [new Error("No room"), "Could not save", "No room"],
  [new Error(""), "Could not save", "Could not save"],
  ["a bare text", undefined, "Operation failed"],
])("tells of the failure %s until the next run", async (failure, errorText, told) => {
  // React expects this flag wherever `act` is used; `afterEach` takes it away again.
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  await act(async () => createRoot(document.createElement("div")).render(<View />));

  expect(await act(() => action.run(() => Promise.reject(failure), errorText))).toBeNull();
  expect(action).toMatchObject({ isRunning: false, error: told });

  // This operation never settles, which keeps the run going while it is looked at. `void` drops
  // its promise, as `act` would otherwise wait for it without end.
  await act(async () => void action.run(() => new Promise(() => {})));
  expect(action).toMatchObject({ isRunning: true, error: null });
});
