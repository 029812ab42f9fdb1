import type { WebContents } from "#platform/desktop/contract.ts";
import { leavesEmbed } from "./url-routing.ts";

/**
 * Keeps a page of the program to its own documents, and has all other addresses opened elsewhere: any document in it
 * gets the bridge, and with it the session tokens.
 */
export function guardNavigation(
  page: WebContents,
  isOwn: (url: string) => boolean,
  openElsewhere: (url: string) => void,
) {
  page.setWindowOpenHandler(({ url, isPressed }) => {
    if (isPressed) openElsewhere(url);
    return "deny";
  });
  for (const event of ["will-navigate", "will-redirect"] as const) {
    page.on(event, (url, prevent) => {
      if (isOwn(url)) return;
      prevent();
      openElsewhere(url);
    });
  }
  page.on("will-frame-navigate", (navigation, prevent) => {
    if (!leavesEmbed(navigation)) return;
    prevent();
    // Else a page in a reply could open whatever it likes, as often as it likes.
    if (navigation.isPressed) openElsewhere(navigation.url);
  });
}
