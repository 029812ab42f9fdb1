import { t } from "@lingui/core/macro";
import type { SqlRow } from "../../../sync/engine.ts";
import type { BackgroundResource } from "../../workspace/panes/background-resources.ts";
import type {
  PoolAutomation,
  PoolDriveItem,
  PoolFsEntry,
  PoolSkill,
  PoolThread,
} from "../../workspace/search/search-pools.ts";
import type { OpenTab } from "../../workspace/tabs/open-tab.ts";
import { siteLabel, tabPaletteCandidate } from "../../workspace/tabs/tab-palette-candidate.ts";
import { mentionKindForItemType } from "./drive-mentions.ts";
import type { MentionCandidate } from "./mention-rows.ts";

export function tabCandidate(tab: OpenTab): MentionCandidate {
  return { ...tabPaletteCandidate(tab), sourceCategory: t`Tabs` };
}

/** What runs without a tab. Those that have one are found by it. */
export function resourceCandidates(
  resources: readonly BackgroundResource[],
  kind: BackgroundResource["kind"],
): MentionCandidate[] {
  return resources
    .filter((resource) => resource.kind === kind && !resource.isViewed)
    .map(resourceCandidate);
}

function resourceCandidate(resource: BackgroundResource): MentionCandidate {
  const { computerId, computerLabel, isLocalComputer, kind, resourceId, subtitle, title, url } =
    resource;
  if (kind === "terminal") {
    return {
      id: `terminal:${resourceId}`,
      type: "terminal",
      label: title,
      subtitle,
      iconName: "terminal",
      sessionId: resourceId,
      computerId,
      sourceCategory: t`Terminal`,
    };
  }
  return {
    id: `browser-tab:${resourceId}`,
    type: "browser-tab",
    label: siteLabel(title, url),
    subtitle: isLocalComputer ? undefined : computerLabel,
    iconName: "globe",
    browserTabId: resourceId,
    computerId,
    url,
    pageUrl: url,
    faviconUrl: resource.favicon,
    sourceCategory: t`Browser`,
  };
}

export function driveItemCandidate(item: PoolDriveItem, spaceId: string): MentionCandidate {
  const { id, itemType, label, path, parentPath: subtitle, iconName } = item;
  const type = mentionKindForItemType(itemType);
  const common = { id, type, label, subtitle, iconName, itemType, spaceId };
  if (type === "app") return { ...common, appId: id, sourceCategory: t`Apps` };
  return { ...common, containerId: id, path, sourceCategory: t`Files` };
}

export function fsEntryCandidate(entry: PoolFsEntry, spaceId: string): MentionCandidate {
  const { isDir, sublabel: subtitle, ...place } = entry;
  const type = isDir ? "folder" : "file";
  return { ...place, type, itemType: type, subtitle, spaceId, sourceCategory: t`Files` };
}

export function threadCandidate({ id, label }: PoolThread): MentionCandidate {
  return {
    id,
    type: "thread",
    label: label || t`Untitled`,
    iconName: "chat-circle",
    threadId: id,
    sourceCategory: t`Threads`,
  };
}

export function skillCandidate(skill: PoolSkill, spaceId: string): MentionCandidate {
  return {
    id: `skill:${skill.id}`,
    type: "skill",
    label: skill.label || t`Untitled skill`,
    subtitle: skill.sublabel,
    iconName: "brain",
    spaceId,
    skillId: skill.id,
    containerId: skill.containerId,
    path: skill.filePath,
    sourceCategory: t`Skills`,
  };
}

export function automationCandidate({ id, label, sublabel }: PoolAutomation): MentionCandidate {
  return {
    id: `automation:${id}`,
    type: "automation",
    label: label || t`Untitled automation`,
    subtitle: sublabel,
    iconName: "clock",
    automationId: id,
    sourceCategory: t`Automations`,
  };
}

export function collectionCandidate({ id, name }: SqlRow, spaceId: string): MentionCandidate {
  return {
    id: `secret-collection:${id}`,
    type: "secret-collection",
    label: String(name ?? ""),
    iconName: "folder-lock",
    spaceId,
    collectionId: String(id),
    sourceCategory: t`Secrets`,
  };
}

export function secretCandidate({ id, name, service }: SqlRow, spaceId: string): MentionCandidate {
  return {
    id: `secret:${id}`,
    type: "secret",
    label: String(name ?? ""),
    subtitle: service ? String(service) : undefined,
    iconName: "key",
    spaceId,
    secretId: String(id),
    sourceCategory: t`Secrets`,
  };
}
