import type { MarkdownNode } from "#shared/sync/markdown/nodes.ts";
import { classifyEmbed } from "./classify-embed.ts";

/** Has the pictures and films that lie beside a markdown file loaded from where the file is served. */
export function withHostedPictures(
  nodes: readonly MarkdownNode[],
  fileAddress: string,
): MarkdownNode[] {
  return nodes.map((node) => {
    if (node.type === "element") {
      return { ...node, children: withHostedPictures(node.children, fileAddress) };
    }
    return node.type === "image" ? { ...node, src: hostedAddress(node.src, fileAddress) } : node;
  });
}

function hostedAddress(src: string, fileAddress: string): string {
  const isWhole = /^([a-z][a-z\d+.-]*:|\/\/|#)/i.test(src);
  const file = new URL(fileAddress);
  if (isWhole || !URL.canParse(src, file)) return src;
  const address = new URL(src, file);
  // Of a new token the browser keeps no older picture.
  address.search ||= file.search;
  return ["image", "video"].includes(classifyEmbed(address.href).kind) ? address.href : src;
}
