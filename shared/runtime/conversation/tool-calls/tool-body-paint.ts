/*
 * Copies what a tool call's row shows out of its live store into a plain object. The store's class
 * is looked at first, then the kind of its body, and only the fields that this body needs are
 * read.
 */
import type { ChildThreadDisplay } from "../../../tools/child-thread-display.ts";
import type { WebCitation } from "../../../tools/citations.ts";
import type { PlanChecklistItem } from "../../files/open-file/plans/plan-checklist.ts";
import { ChildThreadToolCallStore, WebSearchToolCallStore } from "./create-tool-call-store.ts";
import type { ToolBodyView } from "./result-view.ts";
import type { ToolCallStore } from "./tool-call-store.ts";

/** The body of a tool call's row as plain data, which a window without the store can draw too. */
export interface ToolBodyPaint {
  body: ToolBodyView;
  imageUrl?: string | null;
  liveTitle?: string;
  liveSubtitle?: string;
  webSearchTitle?: string;
  citations?: readonly WebCitation[];
  webSearchFallback?: string | null;
  childThread?: Pick<ChildThreadDisplay, "title" | "subtitle" | "showShimmer" | "planItems">;
  childThreadError?: string;
  planMissing?: boolean;
  planItems?: readonly PlanChecklistItem[];
}

export function paintOfToolStore(store: ToolCallStore): ToolBodyPaint {
  // Read once, so the choice below and the returned `body` agree.
  const { bodyView: body } = store;
  if (store instanceof WebSearchToolCallStore) {
    const { title, citations, bodyContent } = store;
    return { body, webSearchTitle: title, citations, webSearchFallback: bodyContent };
  }
  if (store instanceof ChildThreadToolCallStore) {
    return { body, childThread: store.display, childThreadError: store.errorText };
  }
  switch (body.kind) {
    case "plan":
      return { body, planMissing: store.planMissing, planItems: store.planItems };
    case "liveSession":
      return { body, liveTitle: store.liveSessionTitle, liveSubtitle: store.liveSessionSubtitle };
    case "media":
      // The source address rather than `imageUrl`: for a container's picture the latter can be an
      // object URL, which is bound to the page that made it.
      return { body, imageUrl: store.imageSourceUrl };
    default:
      // The other kinds carry all they need inside `body` itself.
      return { body };
  }
}
