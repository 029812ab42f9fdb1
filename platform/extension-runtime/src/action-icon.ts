import { typeOfPath } from "../../../shared/types/file-types.ts";
import { toPageUrl } from "../../../shared/url/scheme-url.ts";
import { readPackaged } from "./packaged-file.ts";
import type { RunningExtension } from "./running-extension.ts";

export interface ActionIcon {
  /** One path for each size, or one for all. */
  path?: string | Record<string, string>;
  /** What a page or worker of the extension has drawn, as an address that holds it. */
  picture?: string;
}

/** Undefined for its usual icon. Of several sizes it is the largest. */
export async function iconUrlOf(
  { source, baseUrl }: RunningExtension,
  { path, picture }: ActionIcon,
): Promise<string | undefined> {
  if (picture || !path) return picture;
  const paths = typeof path === "string" ? [path] : Object.values(path);
  const { href, pathname } = new URL(toPageUrl(paths.at(-1) ?? ""), baseUrl);
  if (href.startsWith("data:image/")) return href;
  const file = href.startsWith(baseUrl) ? decodeURIComponent(pathname) : "";
  const content = await readPackaged(source.folder, file).catch(() => null);
  if (!content) throw new Error("Failed to set icon: the file can't be read.");
  return `data:${typeOfPath(file)};base64,${content.toString("base64")}`;
}
