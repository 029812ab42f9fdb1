import { attempt } from "#shared/attempt.ts";
import { isFilePath } from "#shared/runtime/conversation/links/link-chip-view.ts";
import { parseLinkTarget } from "#shared/url/deep-link.ts";
import { canRunAsScript } from "#shared/url/link-checks.ts";

/** What a picture in markdown stands for. */
export type Embed =
  | { kind: "file" | "external" | "image" | "video" | "chip"; url: string }
  | { kind: "store"; url: string; catalogItemId: string };

const imageExtension = /\.(png|jpe?g|gif|webp|svg|avif|bmp|ico)$/i;
const videoExtension = /\.(mp4|webm|og[gv]|mov|m4v)$/i;

export function classifyEmbed(url: string): Embed {
  if (isFilePath(url)) return { kind: "chip", url };
  const target = parseLinkTarget(url);
  if (target.type === "drive-file") return { kind: "file", url: target.url };
  if (target.type === "deep-link" && target.route.type === "store" && target.route.catalogItemId) {
    return { kind: "store", url, catalogItemId: target.route.catalogItemId };
  }
  if (target.type !== "external") return { kind: "chip", url };
  const address = target.url;
  if (/^(data:image\/|blob:)/i.test(address)) return { kind: "image", url: address };
  if (/^data:video\//i.test(address)) return { kind: "video", url: address };
  // The chip shows such an address as text.
  if (canRunAsScript(address)) return { kind: "chip", url };
  const path = /^https?:\/\//i.test(address) ? attempt(() => new URL(address).pathname) : "";
  if (imageExtension.test(path ?? "")) return { kind: "image", url: address };
  return { kind: videoExtension.test(path ?? "") ? "video" : "external", url: address };
}

/** Whether it is drawn as a card. */
export function isEmbeddableSource(url: string): boolean {
  return ["file", "store", "external"].includes(classifyEmbed(url).kind);
}
