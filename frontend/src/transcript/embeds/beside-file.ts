import type { MarkdownNode } from "#shared/sync/markdown/nodes.ts";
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
  const [, container, path] = /^(.*?\bfile\/[^/]+)(\/.*)/.exec(uri) ?? [];
  // Whatever leads further up than the container ends at its top.
  const base = `https://container${path}`;
  if (!container || isWhole(href) || !URL.canParse(href, base)) return href;
  const { pathname, hash } = new URL(href, base);
  return container + pathname + hash;
}

function hostedAddress(src: string, { uri, hostedAt }: MarkdownFilePlace): string {
  if (!hostedAt || isWhole(src) || !URL.canParse(src, hostedAt)) return linkFromFile(src, uri);
  const address = new URL(src, hostedAt);
  // Of a new token the browser keeps no older picture.
  address.search ||= new URL(hostedAt).search;
  const isShown = ["image", "video"].includes(classifyEmbed(address.href).kind);
  return isShown ? address.href : linkFromFile(src, uri);
}

function isWhole(address: string): boolean {
  return /^([a-z][a-z\d+.-]*:|\/\/|#)/i.test(address);
}
