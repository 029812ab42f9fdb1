interface OwnFile {
  url: string;
  filename?: string;
}

let lastFile = 0;

/** What a page of the extension has made itself lies at an address that holds in that page alone. */
export function isOwnFile(options: unknown): options is OwnFile {
  const { url = "" } = (options ?? {}) as Partial<OwnFile>;
  return "document" in globalThis && /^(blob|data):/.test(url);
}

/** Answers the number of the download. */
export function saveOwnFile({ url, filename = "" }: OwnFile): number {
  const link = document.createElement("a");
  link.href = url;
  link.download = filename.split("/").at(-1) ?? "";
  link.click();
  return ++lastFile;
}
