// @vitest-environment happy-dom
import { flushSync } from "react-dom";
import { createRoot } from "react-dom/client";
import { expect, test } from "vitest";
import { Button, type ButtonProps } from "./button.tsx";

/**
 * `flushSync` makes React draw before it returns; without it the container could still be empty
 * when its first child is read.
 */
function drawButton(props: ButtonProps): HTMLButtonElement {
  const container = document.createElement("div");
  flushSync(() => createRoot(container).render(<Button {...props}>Save</Button>));
  return container.firstElementChild as HTMLButtonElement;
}

// In the loading rows the `3` and `Save` are both gone, since the spinner replaces the content and
// the right part is left out.
test.each<[ButtonProps, text: string, disabled: boolean]>([
  [{ left: "+", right: "3", subtitle: "all" }, "+Saveall3", false],
  [{ right: "3", loading: true }, "", true],
  [{ right: "3", loading: "Saving…" }, "Saving…", true],
])("draws a button with %j", (props, text, disabled) => {
  const button = drawButton(props);
  expect([button.textContent, button.disabled]).toEqual([text, disabled]);
  expect(button.type).toBe("button");
});
