/*
 * Moves bookmarks in and out as an HTML file. An import has the shell choose a file, parses it,
 * merges what it found and reports the outcome in a toast; an export reads the whole tree and
 * hands the text over as a download.
 */
import { plural, t } from "@lingui/core/macro";
import type {} from "../../../types/shell-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { bookmarkDisplayItem } from "./bookmark-display.ts";
import { readBookmarkFile, writeBookmarkFile } from "./bookmark-file.ts";

export async function importBookmarkFile({ bookmarks, toast }: AppRuntime): Promise<void> {
  try {
    const file = await chooseFile();
    if (!file) return;
    const found = readBookmarkFile(await file.text());
    // Null means the text is not in the bookmark format. A proper file without bookmarks passes
    // here and is caught by the counts below.
    if (!found) return void toast.error(t`${{ name: file.name }} is no file of bookmarks`);
    const { imported, skipped } = await bookmarks.merge(found);
    // Skipped ones count too: 0 imported and 5 skipped means that the file had bookmarks, but none
    // that were new.
    if (imported + skipped === 0)
      return void toast.error(t`${{ name: file.name }} has no bookmarks`);
    toast.success(
      imported === 0
        ? t`All bookmarks of this file are there already`
        : plural(imported, { one: "# bookmark imported", other: "# bookmarks imported" }),
    );
  } catch (error) {
    toast.error(failureText(error));
  }
}

/**
 * Failures reach the caller, as nothing is caught here, unlike in the import.
 */
export async function exportBookmarks(runtime: AppRuntime): Promise<void> {
  const { roots } = await runtime.bookmarks.readTree();
  const text = writeBookmarkFile(roots, (node) => bookmarkDisplayItem(node).title);
  runtime.downloadFile("bookmarks.html", text, "text/html");
}

/** By the shell: a page may ask only just after a key or a click, and those of the palette are in another page. */
async function chooseFile(): Promise<File | null> {
  const { tovane, tovaneComputer } = window;
  // Where the shell offers no such dialog the result is undefined, which ends in null like a
  // dialog closed without a choice, so the import stops silently.
  const chosen = await tovane?.dialog?.openFile?.({
    title: t`Import bookmarks file`,
    filters: [{ name: t`HTML files`, extensions: ["html", "htm"] }],
  });
  if (chosen?.success) return (await tovaneComputer?.openFile?.(chosen.path)) ?? null;
  // Thrown so that the import shows it as a toast.
  if (chosen?.error) throw new Error(chosen.error);
  return null;
}
