import { t } from "@lingui/core/macro";
import type { WebPage } from "./web-page.ts";

export interface PageErrorView {
  title: string;
  detail: string;
  reloadLabel: string;
}

/** What stands in the place of a page that can't be shown. */
export function pageErrorView({ failure, isBlank, isCrashed, url }: WebPage): PageErrorView | null {
  if (isCrashed) {
    const detail = t`Something went wrong while displaying this webpage.`;
    return { title: t`Aw, Snap!`, detail, reloadLabel: t`Reload` };
  }
  if (!failure || isBlank) return null;
  const reloadLabel = t`Reload Page`;
  if (!failure.isServerMissing) {
    return { title: t`Can't Open the Page`, detail: failure.message, reloadLabel };
  }
  const host = URL.parse(url)?.hostname;
  const detail = host
    ? t`Can't open the page “${host}” because the server can't be found.`
    : t`Can't open the page because the server can't be found.`;
  return { title: t`Can't Find the Server`, detail, reloadLabel };
}
