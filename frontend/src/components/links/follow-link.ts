import type { MouseEvent } from "react";
import { openLink } from "./open-link.ts";

/** Opens what was clicked; with Command or Control held, in the background. */
export function followLink(event: MouseEvent, href: string, open = openLink) {
  event.preventDefault();
  event.stopPropagation();
  open(href, { activate: !event.metaKey && !event.ctrlKey && event.button === 0 });
}
