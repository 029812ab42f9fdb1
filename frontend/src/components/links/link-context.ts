import { createContext, useContext } from "react";
import {
  isFilePath,
  type LinkChipView,
} from "#shared/runtime/conversation/links/link-chip-view.ts";
import { previewKey } from "#shared/runtime/conversation/links/message-links.ts";
import type { OpenOptions } from "#shared/runtime/workspace/panes/open-defaults.ts";
import { openLink } from "./open-link.ts";

/** As a block, every link is a chip. */
export const ChipDisplayMode = createContext<"inline" | "block">("inline");

/** Its `value` is the `linksByKey` of the message around. */
export const MessageLinksProvider = createContext<ReadonlyMap<string, LinkChipView> | null>(null);

/** What the message around knows of a page: its title, sign and picture. */
export function useMessageLinkFor(url: string): LinkChipView | undefined {
  const links = useContext(MessageLinksProvider);
  return links?.size ? links.get(previewKey(url)) : undefined;
}

export type OpenAddress = (address: string, options?: OpenOptions, messageId?: string) => void;

/** Opens a file that is named by its path alone, as the message around means it. */
export const NamedFileOpener = createContext<OpenAddress>(openLink);

export function useOpener(address: string): OpenAddress {
  const openNamedFile = useContext(NamedFileOpener);
  return isFilePath(address) ? openNamedFile : openLink;
}
