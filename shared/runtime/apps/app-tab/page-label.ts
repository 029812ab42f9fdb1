import { attempt } from "../../../attempt.ts";
import type { AppWebView } from "./app-web-view.ts";

/** The title of a page, or what its address says; null for the first page of an app. */
export function pageLabel({ currentUrl, pageTitle }: AppWebView): string | null {
  if (pageTitle) return pageTitle;
  const path = attempt(() => decodeURIComponent(new URL(currentUrl ?? "").pathname)) ?? "";
  const words = path.split("/").filter(Boolean).at(-1)?.replace(/[-_]+/g, " ").trim();
  return words ? words[0]?.toUpperCase() + words.slice(1) : null;
}
