import type { Container } from "./containers.ts";
import { namesInPath } from "./disk-paths.ts";

export type Bytes = Uint8Array<ArrayBuffer>;

/** A file lies in a container or on a computer; the other id is null. */
export interface FilePlace {
  spaceId: string;
  containerId: string | null;
  computerId: string | null;
  path: string;
}

export function fileNameOf({ path }: FilePlace): string {
  return path.split(/[/\\]/).at(-1) ?? path;
}

/** Null for a path that names no file inside the container. */
export function placeInContainer(
  { spaceId, id }: Pick<Container, "id" | "spaceId">,
  path: string,
): FilePlace | null {
  const isName = (part: string) => part !== "" && part !== ".";
  const names = namesInPath(path.split("/").filter(isName).join("/"));
  if (!names?.length || /\p{Cc}/u.test(path)) return null;
  return { spaceId, containerId: id, computerId: null, path: names.join("/") };
}

export function placeOnComputer(
  spaceId: string,
  computerId: string,
  path: string,
): FilePlace | null {
  if (!/^\P{Cc}+$/u.test(path)) return null;
  return { spaceId, containerId: null, computerId, path };
}
