import { createContext, useContext } from "react";
import type { LinkChipView } from "#shared/runtime/links/link-chip-view.ts";
import { previewKey } from "#shared/runtime/links/message-links.ts";

/** As a block, every link is a chip. */
export const ChipDisplayMode = createContext<"inline" | "block">("inline");

/** Its `value` is the `linksByKey` of the message around. */
export const MessageLinksProvider = createContext<ReadonlyMap<string, LinkChipView> | null>(null);

/** What the message around knows of a page: its title, sign and picture. */
export function useMessageLinkFor(url: string): LinkChipView | undefined {
  const links = useContext(MessageLinksProvider);
  return links?.size ? links.get(previewKey(url)) : undefined;
}
