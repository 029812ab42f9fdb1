import { useEffect } from "react";
import { suspendNativeViews } from "#shared/runtime/workspace/frame/native-views.ts";
import type { ViewSuspendSource } from "#shared/types/shell-bridge.ts";

/** Hides the window's native views while the component is shown, which they would lie above. */
export function useViewSuspension(source: ViewSuspendSource) {
  useEffect(() => {
    suspendNativeViews(source, true);
    return () => suspendNativeViews(source, false);
  }, [source]);
}
