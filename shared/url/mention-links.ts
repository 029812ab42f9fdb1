import { WEB_ORIGIN } from "../build-settings/public-addresses.ts";
import { MENTION_FILE_KINDS, type Mention, mentionDetails } from "../types/mention.ts";
import { deepLinkPath, joinOrigin } from "./build-deep-link.ts";

/**
 * A mention with its in-app link as `url` and nothing but its own fields. In what comes from the
 * picker, `url` is the address of a browser's page.
 */
export function normalizeMention(input: Mention): Mention & { url: string } {
  const { id, type, label, showTabMarker } = input;
  return {
    ...Object.fromEntries(mentionDetails.map((name) => [name, input[name]])),
    id,
    type,
    label,
    showTabMarker,
    url: mentionUrl(input),
    pageUrl: pageUrlOf(input),
  };
}

/** The web page that a candidate of the picker shows, if any. */
export function pageUrlOf({ type, tabType, pageUrl, url }: Mention): Mention["pageUrl"] {
  const showsPage = type === "browser-tab" || (type === "tab" && tabType === "browser");
  return pageUrl ?? (showsPage ? url : undefined);
}

/** Throws for a mention that lacks an id which its link needs. */
export function mentionUrl(input: Mention): string {
  return joinOrigin(WEB_ORIGIN, mentionPath(input));
}

function mentionPath(input: Mention): string {
  const need = (name: (typeof mentionDetails)[number], kind: string, missing: string = name) => {
    const value = input[name];
    if (!value) throw new Error(`${kind} mention is missing ${missing}`);
    return value;
  };
  const { url, computerId: computer, containerId, path, itemType } = input;
  switch (input.type) {
    case "app":
      return deepLinkPath.app(need("appId", "App"));
    case "automation":
      return deepLinkPath.automation(need("automationId", "Automation"));
    case "skill":
      return deepLinkPath.skill(need("skillId", "Skill"));
    case "thread":
      return deepLinkPath.thread(need("threadId", "Thread"));
    case "secret-collection":
      return deepLinkPath.secretCollection(need("collectionId", "Secret collection"));
    case "secret":
      return deepLinkPath.secret(need("secretId", "Secret"));
    case "tab": {
      const both = "tabId or tabType";
      return deepLinkPath.tab(need("tabType", "Tab", both), need("tabId", "Tab", both), input);
    }
    case "browser-tab":
      return deepLinkPath.browserTab(need("browserTabId", "Browser tab"), { url, computer });
    case "terminal":
      return deepLinkPath.terminal(need("sessionId", "Terminal"), { computer });
    default: {
      if (!containerId || typeof path !== "string") {
        throw new Error("File-system mention is missing containerId or path");
      }
      const kind = MENTION_FILE_KINDS.find((known) => known === itemType);
      return deepLinkPath.file(containerId, path, { kind });
    }
  }
}

/** How a mention stands in the text of a message. */
export function mentionMarkdownLink({ label, url }: { label: string; url: string }): string {
  return `[${escapeMarkdownLabel(stripMentionAt(label))}](${url})`;
}

export function stripMentionAt(label: string): string {
  return label.replace(/^@/, "");
}

/** "[" too, or nobody could tell where the label begins when one was typed before it. */
export function escapeMarkdownLabel(label: string): string {
  return label.replace(/[\\[\]]/g, "\\$&");
}
