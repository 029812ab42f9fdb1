import { action } from "mobx";
import type { FileTabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { FileTab } from "../../files/open-file/tab/file-tab.ts";

/** Has an open tab take what a request for its file knows. Unsaved edits stay. */
export const updateFileTab = action(({ content }: FileTab, state: FileTabConfig) => {
  const { contentType, filePath, location, text } = state;
  if (location) content.applyLocation(location);
  else content.setPath(filePath);
  if (contentType !== undefined) content.contentType = contentType;
  if (text && text !== "Loading…" && !content.hasUnsavedText) content.setLoaded(text);
});

/** Reads the file of a tab that was asked for, also when it is open already. */
export function refreshFileTab({ content }: FileTab, runtime: AppRuntime) {
  content.refetch();
  void content.load(runtime);
}
