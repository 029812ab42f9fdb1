import { action } from "mobx";
import type { FileTabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { FileTab } from "../../files/open-file/tab/file-tab.ts";

/** Has an open tab take what a request for its file knows. Unsaved edits stay. */
export const updateFileTab = action(({ content }: FileTab, state: FileTabConfig) => {
  const { text, location } = state;
  for (const field of ["driveItemId", "containerId", "computerId", "contentType"] as const) {
    if (state[field] !== undefined) content[field] = state[field];
  }
  if (state.filePath !== content.filePath) content.setPath(state.filePath);
  if (text && text !== "Loading…" && !content.hasUnsavedText) content.setLoaded(text);
  if (location) content.applyLocation(location);
});

/** Reads the file of a tab that was asked for, also when it is open already. */
export function refreshFileTab({ content }: FileTab, runtime: AppRuntime) {
  content.refetch();
  void content.load(runtime);
}
