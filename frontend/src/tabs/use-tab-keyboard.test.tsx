// @vitest-environment happy-dom
import { act, useLayoutEffect, useRef } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { useTabKeyboard } from "./use-tab-keyboard.ts";

const noteFocused = vi.fn();

function View() {
  const field = useRef<HTMLInputElement>(null);
  useTabKeyboard("t", true, () => field.current?.focus());
  useLayoutEffect(() => noteFocused(document.activeElement), []);
  return <input ref={field} />;
}

test("a field has the keyboard as soon as it is drawn, ahead of the next key", async () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const root = createRoot(document.body.appendChild(document.createElement("div")));
  onTestFinished(() => {
    act(() => root.unmount());
    vi.unstubAllGlobals();
  });
  await act(async () => root.render(<View />));
  expect(noteFocused).toHaveBeenCalledWith(document.querySelector("input"));
});
