import type { KeyboardEvent, MouseEvent } from "react";

/** Makes a row act as a button, but for the controls that stand in it. */
export function clickable(onClick: () => void) {
  return {
    role: "button",
    tabIndex: 0,
    onClick: ({ target, currentTarget }: MouseEvent) => {
      const control = (target as Element).closest("button, a, input, [role=button]");
      if (control === currentTarget) onClick();
    },
    onKeyDown: (event: KeyboardEvent) => {
      if (event.target !== event.currentTarget || !/^(Enter| )$/.test(event.key)) return;
      event.preventDefault();
      onClick();
    },
  };
}
