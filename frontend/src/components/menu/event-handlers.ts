import type { SyntheticEvent } from "react";

/** Runs handlers one after the other until one prevents the default. */
export function inTurn<Event extends SyntheticEvent>(
  ...handlers: (((event: Event) => void) | undefined)[]
): (event: Event) => void {
  return (event) => {
    for (const handler of handlers) if (!event.defaultPrevented) handler?.(event);
  };
}
