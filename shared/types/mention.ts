export type MentionKind =
  | "app"
  | "automation"
  | "file"
  | "folder"
  | "secret"
  | "secret-collection"
  | "skill"
  | "thread"
  | "tab"
  | "browser-tab"
  | "terminal";

/** The sections of the mention picker. */
export type MentionPickerCategory = "browser" | "terminal" | "tabs" | "apps" | "files" | "threads";

/** The types of drive items that a file link names. */
export const MENTION_FILE_KINDS: readonly string[] = ["mount", "repo", "storage"];

/** The texts that a mention may have besides its id, type and label. */
export const mentionDetails = [
  "url",
  "iconName",
  "itemType",
  "subtitle",
  "appId",
  "automationId",
  "skillId",
  "threadId",
  "spaceId",
  "collectionId",
  "secretId",
  "containerId",
  "path",
  "tabId",
  "tabType",
  "browserTabId",
  "pageUrl",
  "faviconUrl",
  "sessionId",
  "computerId",
] as const;

/** Something of the space that a message refers to. In the text it is a markdown link to its `url`. */
export interface Mention extends Partial<Record<(typeof mentionDetails)[number], string | null>> {
  id: string;
  type: MentionKind;
  label: string;
  showTabMarker?: boolean;
}
