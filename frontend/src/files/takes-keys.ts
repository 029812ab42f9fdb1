import type { FileTab } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import { runtime } from "../runtime.ts";

/** Whether the keys are for this tab: hidden ones keep their views, and hear them all. */
export function takesKeys({ id }: FileTab): boolean {
  const { panes } = runtime;
  return panes.isActivePaneTab(id) && panes.isTabShown(id);
}
