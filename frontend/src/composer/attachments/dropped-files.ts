/*
 * Sorts folders out of a drop, reports them once and passes on the remaining files. It has to run
 * during the drop event, since the browser empties the DataTransfer afterwards.
 */
import { t } from "@lingui/core/macro";

/** The browser lists a dropped folder among the files; only its entry tells what it is. */
export function splitDroppedFiles(data: Pick<DataTransfer, "files" | "items">) {
  const dropped = [...data.files];
  const entries = [...data.items]
    .filter(({ kind }) => kind === "file")
    .map((item) => item.webkitGetAsEntry());
  // Entries are matched to files by position, which holds only if the counts agree; otherwise
  // nothing is filtered.
  const files =
    entries.length === dropped.length
      ? dropped.filter((_, index) => !entries[index]?.isDirectory)
      : dropped;
  return { files, hasFolder: files.length < dropped.length };
}

export function takeDroppedFiles(
  data: DataTransfer,
  onFiles: (files: File[]) => void,
  onError?: (message: string) => void,
) {
  const { files, hasFolder } = splitDroppedFiles(data);
  if (hasFolder) onError?.(t`Folders can't be attached. Drop individual files or a zip instead.`);
  if (files.length > 0) onFiles(files);
}
