// @vitest-environment happy-dom
import { act } from "react";
import { createRoot } from "react-dom/client";
import { expect, onTestFinished, test, vi } from "vitest";
import { watchWriting } from "#shared/runtime/ground/page/writing-pause.ts";
import type { PanelAction } from "#shared/types/overlay.ts";
import { AutoLogin } from "./auto-login.tsx";

function openDialog() {
  vi.stubGlobal("IS_REACT_ACT_ENVIRONMENT", true);
  const place = document.body.appendChild(document.createElement("div"));
  const root = createRoot(place);
  onTestFinished(() => {
    act(() => root.unmount());
    place.remove();
    vi.unstubAllGlobals();
  });
  const heard: PanelAction[] = [];
  const draw = (busy: boolean, isSaved = false) =>
    act(() =>
      root.render(
        <AutoLogin
          username="anna"
          busy={busy}
          isSaved={isSaved}
          error={null}
          onAction={(action) => heard.push(action)}
          onDismiss={() => {}}
        />,
      ),
    );
  draw(false);
  return { place, heard, draw, input: place.querySelector("input") as HTMLInputElement };
}

test("sends a password as it was typed, none of blanks, and closes also while one is tried", () => {
  const { place, heard, draw, input } = openDialog();
  const submit = (password: string) => {
    const { set } = Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, "value") ?? {};
    act(() => {
      set?.call(input, password);
      input.dispatchEvent(new Event("input", { bubbles: true }));
    });
    act(() => place.querySelector("form")?.requestSubmit());
  };
  submit("   ");
  submit(" blue sky ");
  draw(true);
  submit("green");
  act(() => {
    for (const button of place.querySelectorAll("button")) button.click();
  });
  expect(heard).toEqual([{ type: "submit", password: " blue sky " }, { type: "close" }]);
});

test("keeps the rest of a password that is typed once more, though the first was right", async () => {
  onTestFinished(watchWriting());
  const { heard, draw, input } = openDialog();
  const press = (key: string) =>
    input.dispatchEvent(new KeyboardEvent("keydown", { key, bubbles: true }));
  press("b");
  draw(true, true);
  await new Promise((resolve) => setTimeout(resolve, 300));
  press("l");
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(heard).toEqual([]);
  await vi.waitFor(() => expect(heard).toEqual([{ type: "close" }]));
});
