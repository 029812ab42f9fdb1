import { runtime } from "../../runtime.ts";

/** The one way in which a page opens an address. */
export function openLink(url: string) {
  if (/^https?:\/\//i.test(url)) runtime.utils.openUrl(url);
}
