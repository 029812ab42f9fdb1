// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PanelAction } from "#shared/types/overlay.ts";
import { AutoLogin } from "./auto-login.tsx";

test("sends a password as it was typed, none of blanks, and closes also while one is tried", () => {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  onTestFinished(() => {
    act(() => root.unmount());
    place.remove();
    vi.unstubAllGlobals();
  });
  const heard: PanelAction[] = [];
  const draw = (busy: boolean) =>
    act(() =>
      root.render(
        <AutoLogin
          username="anna"
          busy={busy}
          error={null}
          onAction={(action) => heard.push(action)}
          onDismiss={() => {}}
        />,
      ),
    );
  const submit = (password: string) => {
    const input = place.querySelector("input") as HTMLInputElement;
    const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value") ?? {};
    act(() => {
      set?.call(input, password);
      input.dispatchEvent(new Event("input", { bubbles: true }));
    });
    act(() => place.querySelector("form")?.requestSubmit());
  };

  draw(false);
  submit("   ");
  submit(" blue sky ");
  draw(true);
  submit("green");
  act(() => {
    for (const button of place.querySelectorAll("button")) button.click();
  });
  expect(heard).toEqual([{ type: "submit", password: " blue sky " }, { type: "close" }]);
});
