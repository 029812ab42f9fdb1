import { t } from "@lingui/core/macro";
import { computed, reaction } from "mobx";
import {
  type ChildThreadDisplay,
  childThreadDisplay,
} from "../../../tools/child-thread-display.ts";
import { toolCallCitations, type WebCitation, webSearchTitle } from "../../../tools/citations.ts";
import { labelText, withEllipsis } from "../../../tools/label-text.ts";
import { cleanToolErrorText, isEmptyResult } from "../../../tools/result-text.ts";
import type { Disposer } from "../../ground/stores/disposers.ts";
import type { SyncWatchHandle } from "../../ground/sync/sync-watch-options.ts";
import { watchRowById } from "../../ground/sync/watch-row-by-id.ts";
import { currentSpaceScope } from "../thread/history/paginators.ts";
import type { ToolCallSegment } from "../thread/records/segments.ts";
import { startsChildThread, type ToolCallContext, ToolCallStore } from "./tool-call-store.ts";

const searchBodyChars = 4000;

export class WebSearchToolCallStore extends ToolCallStore {
  @computed get title(): string {
    return webSearchTitle(this.tc);
  }

  @computed get citations(): WebCitation[] {
    return toolCallCitations(this.tc);
  }

  /** What stands in the place of the citations when there are none. */
  get bodyContent(): string | undefined {
    const { body, citations, isRequiredAction, isRunning } = this;
    if (isRunning || isRequiredAction || citations.length > 0) return undefined;
    if (body.isError) return body.errorDetail;
    const result = labelText(this.tc.result).trim();
    if (isEmptyResult(result)) return t`No linkable sources were returned for this search.`;
    return withEllipsis(result, searchBodyChars);
  }
}

export class ChildThreadToolCallStore extends ToolCallStore {
  private stopFollowing: Disposer | null = null;

  override retain() {
    super.retain();
    this.stopFollowing ??= this.followChild();
  }

  override release() {
    super.release();
    if (this.userCount > 0) return;
    this.stopFollowing?.();
    this.stopFollowing = null;
  }

  @computed get display(): ChildThreadDisplay {
    return childThreadDisplay(this.tc, this.context.getChildThreads?.() ?? []);
  }

  get errorText(): string | undefined {
    const { errorText } = this.tc;
    return this.display.isError && errorText ? cleanToolErrorText(errorText) : undefined;
  }

  navigate() {
    const { targetThreadId, threadName } = this.display;
    if (targetThreadId) this.navigateToThread(targetThreadId, threadName);
  }

  /** The service sends no child with its parent, so the row asks for it while it is shown. */
  private followChild(): Disposer {
    const { runtime } = this;
    const options = { intent: "background", scope: () => currentSpaceScope(runtime) } as const;
    let watch: SyncWatchHandle | undefined;
    const stop = reaction(
      () => this.display.targetThreadId,
      (threadId) => {
        watch?.dispose();
        watch = threadId ? watchRowById(runtime, "threads", threadId, options) : undefined;
      },
      { fireImmediately: true },
    );
    return () => {
      stop();
      watch?.dispose();
    };
  }
}

/** It can change while a call streams in. */
export function toolCallStoreClass(call: ToolCallSegment): typeof ToolCallStore {
  if (call.name === "web_search") return WebSearchToolCallStore;
  return startsChildThread(call) ? ChildThreadToolCallStore : ToolCallStore;
}

export function createToolCallStore(
  call: ToolCallSegment,
  context: ToolCallContext,
): ToolCallStore {
  return new (toolCallStoreClass(call))(call, context);
}
