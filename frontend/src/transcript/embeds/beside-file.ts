import type { MarkdownNode } from "#shared/sync/markdown/nodes.ts";
import { parseLinkTarget } from "#shared/url/deep-link.ts";
import { classifyEmbed } from "./classify-embed.ts";

/** Of a markdown file: its link, and where it is served if it has pictures. */
export interface MarkdownFilePlace {
  uri: string;
  hostedAt?: string;
}

/** Leads what a markdown file names relatively to the pictures, films and files that lie beside it. */
export function fromFile(nodes: readonly MarkdownNode[], place: MarkdownFilePlace): MarkdownNode[] {
  return nodes.map((node) => {
    if (node.type === "image") return { ...node, src: hostedAddress(node.src, place) };
    if (node.type !== "element") return node;
    const element = { ...node, children: fromFile(node.children, place) };
    return node.href ? { ...element, href: linkFromFile(node.href, place.uri) } : element;
  });
}

export function linkFromFile(href: string, uri: string): string {
  const file = parseLinkTarget(uri);
  if (isWhole(href) || file.type !== "drive-file") return href;
  const path = file.path.split("/").map(encodeURIComponent).join("/");
  // Whatever leads further up than the container ends at its top.
  const root = "https://container/";
  if (!URL.canParse(href, root + path)) return href;
  const { pathname, hash } = new URL(href, root + path);
  const containerEnd = uri.indexOf(file.containerId) + file.containerId.length;
  return uri.slice(0, containerEnd) + pathname + hash;
}

function hostedAddress(src: string, { hostedAt }: MarkdownFilePlace): string {
  if (!hostedAt || isWhole(src) || !URL.canParse(src, hostedAt)) return src;
  const address = new URL(src, hostedAt);
  // Of a new token the browser keeps no older picture.
  address.search ||= new URL(hostedAt).search;
  return ["image", "video"].includes(classifyEmbed(address.href).kind) ? address.href : src;
}

function isWhole(address: string): boolean {
  return /^([a-z][a-z\d+.-]*:|\/\/|#)/i.test(address);
}
