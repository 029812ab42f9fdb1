import type { KeyboardEvent } from "react";

/** For a chip with the keyboard. Delete presses the button beside its face, which closes or unpins. */
export function pressChip(event: KeyboardEvent<HTMLElement>) {
  const { key, currentTarget } = event;
  if (key === "Enter" || key === " ") currentTarget.click();
  else if (key === "Delete") currentTarget.parentElement?.querySelector("button")?.click();
  else return;
  event.preventDefault();
}
