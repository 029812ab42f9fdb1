import { reaction } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { type Disposer, Disposers } from "../../disposers.ts";
import type { FileContent } from "../file-content.ts";

/** Has a file read again when it may have changed, but never while that could cost what the user types. */
export function followFileContent(content: FileContent, runtime: AppRuntime): Disposer {
  const { broadcast } = runtime;
  const disposers = new Disposers();
  const refetch = () => content.refetch();
  disposers.add(
    broadcast.onFileContentChanged(({ containerId, path }) => {
      if (containerId === content.containerId && path === content.filePath) refetch();
    }),
    broadcast.onFsChanges(({ containerId, path, added = [], deleted = [] }) => {
      if (containerId !== content.containerId) return;
      const names = [...deleted, ...added.map(({ name }) => name)];
      const folder = path && `${path}/`;
      // The file itself, or a folder that it lies in.
      if (names.some((name) => `${content.filePath}/`.startsWith(`${folder}${name}/`))) refetch();
    }),
    broadcast.onFsInvalidated((containerId) => containerId === content.containerId && refetch()),
    broadcast.onConnected(refetch),
    reaction(
      () =>
        content.isOutdated && !content.isReading && !content.isSaving && !content.hasUnsavedText,
      (isDue) => isDue && void content.load(runtime),
      { fireImmediately: true },
    ),
  );
  return () => disposers.dispose();
}
