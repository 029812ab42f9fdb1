/*
 * Chooses the icon of a link in a fixed order: the avatar of an agent, a named glyph, a favicon,
 * and last the icon of an app or drive item. The agent is looked up from the thread while
 * rendering, so an observed change there can redraw the icon. Rows of the mention picker build a
 * small view of their own and take the same path.
 */
import { observer } from "mobx-react-lite";
import {
  chipIconDescriptorFor,
  type IconCandidate,
  type LinkChipView,
} from "#shared/runtime/conversation/links/link-chip-view.ts";
import { runtime } from "../../runtime.ts";
import { Avatar } from "../avatar/avatar.tsx";
import { AppIcon } from "../icon/app-icon.tsx";
import { DriveTypeIcon } from "../icon/drive-type-icon.tsx";
import { Favicon } from "../icon/favicon.tsx";
import { drawGlyph, linkGlyphs } from "../icon/link-glyphs.tsx";

const size = 16;

interface LinkIconProps {
  view: Pick<LinkChipView, "threadId" | "iconDescriptor" | "href">;
  faviconSize?: number;
}

export const LinkIcon = observer(function LinkIcon({ view, faviconSize = 14 }: LinkIconProps) {
  const { threadId, iconDescriptor: icon, href } = view;
  const thread = threadId ? runtime.thread.list.itemOf(threadId) : undefined;
  // Only the main thread of an agent is shown by its avatar; other threads fall through to their
  // descriptor.
  const agent = thread?.isMain ? runtime.agents.agentById(thread.agentId) : null;
  if (agent) {
    const { name, avatarUrl, avatarConfig } = agent;
    return <Avatar {...{ name, avatarUrl, avatarConfig, size }} />;
  }

  if (icon.kind === "named") return drawGlyph(linkGlyphs, icon.name, size);
  if (icon.kind === "favicon") {
    // The page named by the icon goes before the address of the link itself.
    const url = icon.pageUrl ?? href;
    return <Favicon url={url} faviconUrl={icon.url} size={faviconSize} fallbackSize={size} />;
  }
  const { descriptor } = icon;
  if (descriptor.kind !== "app") {
    // Pictures of file types are drawn one pixel larger than the other icons.
    return <DriveTypeIcon icon={descriptor} size={descriptor.kind === "file-type" ? 17 : size} />;
  }
  const { appId, appName, iconUrl } = descriptor;
  return <AppIcon {...{ appId, appName, iconUrl, size }} />;
});

/** The icon that the chip of a row of the mention picker will have. */
export function MentionIcon({ candidate }: { candidate: IconCandidate }) {
  const iconDescriptor = chipIconDescriptorFor(candidate, "file");
  const view = { threadId: candidate.threadId, iconDescriptor, href: "" };
  // Favicons get the full 16 pixels here instead of the 14 used in chips.
  return <LinkIcon view={view} faviconSize={size} />;
}
