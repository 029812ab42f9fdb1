import { attempt } from "../attempt.ts";

/**
 * The file that an address in a document names: from the document's folder on, or with a slash before it from the
 * root. Null for an address that leads elsewhere.
 */
export function pathBeside(documentPath: string, address: string) {
  if (/^([a-z][a-z\d+.-]*:|\/\/|www\.)/i.test(address)) return null;
  // On a computer a path begins at the root of its disk, in a container without a slash.
  const root = documentPath.startsWith("/") ? "/" : "";
  const names = documentPath.slice(root.length).split("/").map(encodeURIComponent);
  const { pathname, hash } = new URL(address, `https://file/${names.join("/")}`);
  const path = pathname.slice(1);
  return { path: root + (attempt(() => decodeURIComponent(path)) ?? path), hash };
}
