import { t } from "@lingui/core/macro";
import { DEFAULT_THREAD_TITLE } from "../../../types/chat.ts";

/** The title that people read. A row has the English one until the thread gets a name. */
export function shownThreadTitle(title: string | null | undefined): string {
  return title === DEFAULT_THREAD_TITLE ? t`New Thread` : (title ?? "");
}
