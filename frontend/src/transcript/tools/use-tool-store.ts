import { useEffect, useLayoutEffect } from "react";
import type { ToolCallSegment } from "#shared/runtime/conversation/thread/records/segments.ts";
import type { Thread } from "#shared/runtime/conversation/thread/thread.ts";
import type { ToolCallStore } from "#shared/runtime/conversation/tool-calls/tool-call-store.ts";

/** The store of a tool call, which is kept, and kept up to date, while the component is shown. */
export function useToolStore(thread: Thread, tc: ToolCallSegment): ToolCallStore {
  const store = thread.operations.getOrCreateToolStore(tc.id, tc);
  useLayoutEffect(() => store.updateSegment(tc), [store, tc]);
  useEffect(() => {
    store.retain();
    return () => store.release();
  }, [store]);
  return store;
}

/**
 * Has the call's picture fetched. For an observer. A call that runs may still be making it, and
 * what stands under its path until then is nothing, or an older picture.
 */
export function useToolImage(store: ToolCallStore) {
  const { imagePath, isRunning } = store;
  useEffect(() => {
    if (imagePath && !isRunning) store.ensureImageUrls();
  }, [store, imagePath, isRunning]);
}
