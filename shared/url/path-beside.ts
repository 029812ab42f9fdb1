import { attempt } from "../attempt.ts";
import { encodeSegment } from "./build-deep-link.ts";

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

/** Whether a document names a file by its way from the document's folder, or from the root. */
export function isNamedIn(text: string, documentPath: string, path: string): boolean {
  const folders = documentPath.split("/").slice(0, -1);
  const names = path.split("/");
  while (folders.length > 0 && folders[0] === names[0]) {
    folders.shift();
    names.shift();
  }
  const way = [...folders.map(() => ".."), ...names];
  const root = path.split("/");
  if (root[0] !== "") root.unshift("");
  return [way, root].some((parts) =>
    [(name: string) => name, encodeURIComponent, encodeSegment].some((write) =>
      hasAddress(text, parts.map(write).join("/")),
    ),
  );
}

/** Whether it stands there as a whole: "css/a.json" names neither "a.json" nor "css/a.js". */
function hasAddress(text: string, address: string): boolean {
  // The folder that a document lies in has none from there, and an empty one would be found without end.
  if (!address) return false;
  for (let at = text.indexOf(address); at >= 0; at = text.indexOf(address, at + 1)) {
    const before = text.slice(Math.max(0, at - 3), at).replace(/(?<!\.)\.\/$/, "");
    const after = text.slice(at + address.length, at + address.length + 2);
    if (!/[\p{L}\p{N}_%./-]$/u.test(before) && !/^[\p{L}\p{N}_-]/u.test(after)) return true;
  }
  return false;
}
