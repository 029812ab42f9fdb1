import { dataUrlOf } from "./data-url.ts";
import type { RuntimeLink } from "./link.ts";

let lastFile = 0;

/** `chrome.downloads.download`. What a context has made itself lies at an address that holds for its extension alone. */
export async function saveFile(link: RuntimeLink, [options]: unknown[]): Promise<unknown> {
  const { url = "", filename = "" } = (options ?? {}) as { url?: string; filename?: string };
  if ("document" in globalThis && /^(blob|data):/.test(url)) return pressLink(url, filename);
  const file = url.startsWith("blob:") && (await fetch(url).then((answer) => answer.blob()));
  const sent = file ? { ...(options as object), url: await dataUrlOf(file) } : options;
  // Extensions listen once they know its number, and a small file may be whole by then.
  link.tell("listen", "downloads.onChanged");
  return link.call("downloads.download", [sent]);
}

/** Answers the number of the download. */
function pressLink(url: string, filename: string): number {
  const link = document.createElement("a");
  link.href = url;
  link.download = filename.split("/").at(-1) ?? "";
  link.click();
  return ++lastFile;
}
