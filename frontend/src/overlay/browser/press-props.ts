import type { ComponentProps } from "react";

/** For a control that acts on the press itself, and so leaves the keyboard where it is. A click without one is that of a key. */
export function pressProps(
  act: () => void,
): Pick<ComponentProps<"button">, "onMouseDown" | "onClick"> {
  return {
    onMouseDown(event) {
      event.preventDefault();
      if (event.button === 0) act();
    },
    onClick(event) {
      if (event.detail === 0) act();
    },
  };
}
