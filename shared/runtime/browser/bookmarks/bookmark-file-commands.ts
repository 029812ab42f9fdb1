import { plural, t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { pickFiles } from "../../ground/page/pick-files.ts";
import { bookmarkDisplayItem } from "./bookmark-display.ts";
import { readBookmarkFile, writeBookmarkFile } from "./bookmark-file.ts";

export async function importBookmarkFile({ bookmarks, toast }: AppRuntime): Promise<void> {
  const [file] = await pickFiles();
  if (!file) return;
  try {
    const found = readBookmarkFile(await file.text());
    if (!found) return void toast.error(t`${file.name} is no file of bookmarks`);
    const { imported } = await bookmarks.merge(found);
    toast.success(
      imported === 0
        ? t`All bookmarks of this file are there already`
        : plural(imported, { one: "# bookmark imported", other: "# bookmarks imported" }),
    );
  } catch (error) {
    toast.error(failureText(error));
  }
}

export async function exportBookmarks(runtime: AppRuntime): Promise<void> {
  const { roots } = await runtime.bookmarks.readTree();
  const text = writeBookmarkFile(roots, (node) => bookmarkDisplayItem(node).title);
  runtime.downloadFile("bookmarks.html", text, "text/html");
}
