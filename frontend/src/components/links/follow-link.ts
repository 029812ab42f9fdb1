import type { MouseEvent } from "react";
import { openLink } from "../link/open-link.ts";

/** Opens what was clicked; with Command or Control held, in the background. */
export function followLink(event: MouseEvent, href: string) {
  event.preventDefault();
  event.stopPropagation();
  openLink(href, { activate: !event.metaKey && !event.ctrlKey });
}
