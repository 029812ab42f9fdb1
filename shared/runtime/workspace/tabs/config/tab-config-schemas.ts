import { isRecord, listOf, ownValue } from "../../../../json.ts";
import type { TabConfig, TabType } from "../../../../types/tab-config.ts";

// Tabs are restored before the first view, so these few rules stand in for a schema library.

/** Answers the value that it takes, and throws for any other. */
type Rule = (value: unknown, name: string) => unknown;
type Fields = Record<string, Rule>;

function rule(expected: string, holds: (value: unknown) => boolean): Rule {
  return (value, name) => {
    if (holds(value)) return value;
    throw new Error(`"${name}" must be ${expected}`);
  };
}

function optional(inner: Rule): Rule {
  return (value, name) => (value === undefined ? undefined : inner(value, name));
}

function oneOf(...choices: string[]): Rule {
  return rule(`one of ${choices.join(", ")}`, (value) => choices.includes(value as string));
}

/** A record whose `type` says which fields it has. */
function variants(table: Record<string, Fields>): Rule {
  return (value, name) => {
    const fields = isRecord(value) && ownValue(table, String(value.type));
    if (fields) return pickFields(value, fields, `${name}.`);
    throw new Error(`"${name}.type" must be one of ${Object.keys(table).join(", ")}`);
  };
}

function pickFields(input: Record<string, unknown>, fields: Fields, path = "") {
  const picked: Record<string, unknown> = { type: input.type };
  for (const [name, take] of Object.entries(fields)) {
    const value = take(input[name], path + name);
    if (value !== undefined) picked[name] = value;
  }
  return picked;
}

const required = rule("a non-empty string", (value) => typeof value === "string" && value !== "");
const anyText = rule("a string", (value) => typeof value === "string");
const flag = rule("a boolean", (value) => typeof value === "boolean");
const text = optional(anyText);
const history = rule("a history", (value) => {
  if (!isRecord(value) || !Number.isInteger(value.position)) return false;
  return listOf(value.addresses).every((address) => typeof address === "string");
});

export const tabConfigSchemas: Record<TabType, Fields> = {
  thread: { threadId: required, title: text, scrollToMessageId: text, scrollToSegmentId: text },
  new: {
    prefillMessage: text,
    defaultMode: optional(oneOf("chat", "browse")),
    incognito: optional(flag),
  },
  browser: {
    url: required,
    browserTabId: text,
    title: text,
    computerId: text,
    incognito: optional(flag),
  },
  file: {
    spaceId: required,
    filePath: required,
    text: (value, name) => text(value, name) ?? "",
    location: optional(
      variants({
        container: { spaceId: required, containerId: required, path: required, driveItemId: text },
        computer: { spaceId: required, computerId: required, path: required },
      }),
    ),
    driveItemId: text,
    containerId: text,
    computerId: text,
    contentType: text,
    sandboxPath: text,
    readOnly: optional(flag),
    fileTier: optional(oneOf("text", "binary", "huge")),
    wasThere: optional(flag),
  },
  app: {
    spaceId: required,
    appId: required,
    appName: required,
    iconUrl: (value, name) => (value === null ? null : text(value, name)),
    mockMode: text,
    viewMode: optional(oneOf("preview", "manage")),
    contentSection: optional(oneOf("overview", "access", "draft", "release", "settings")),
  },
  terminal: {
    sessionId: required,
    computerId: required,
    computerLabel: required,
    cwd: text,
    shell: text,
    isLocal: optional(flag),
  },
  agent: { agentId: required },
  "app-logs": {
    appId: required,
    appName: required,
    logSourceId: required,
    follow: flag,
    runId: text,
    startedAt: optional(rule("a number", Number.isFinite)),
    runStatus: text,
    deployJobId: text,
  },
  desktop: {
    computerId: required,
    computerLabel: required,
    sessionId: text,
    display: text,
    url: text,
    protocol: text,
    focusTarget: optional(
      variants({
        "browser-tab": { browserTabId: required },
        "terminal-session": { sessionId: required },
        "tovane-tab": { tabType: required, tabId: required },
      }),
    ),
  },
  vault: {},
  skills: {},
  "browser-history": {},
  "browser-downloads": {},
  "browser-adblock": {},
};

/** What a tab's own configuration holds beyond what may be asked for, or may still lack. */
const ownFields: Partial<Record<TabType, Fields>> = {
  browser: {
    url: text,
    favicon: text,
    themeColor: text,
    topEdgeColor: text,
    history: optional(history),
    zoomLevel: optional(rule("a number", Number.isFinite)),
  },
  app: { spaceId: anyText, appName: anyText },
  // Without a session while the user chooses its place.
  terminal: {
    phase: text,
    openMode: text,
    sessionId: anyText,
    computerId: anyText,
    computerLabel: anyText,
  },
};

/** Checks a request to open a tab that comes from outside; the errors are for the agent. */
export function parseTabOpenInput(input: unknown): TabConfig {
  const { prefillMessage, ...config } = parse(input, {});
  if (prefillMessage !== undefined) config.input = { text: prefillMessage };
  return config as unknown as TabConfig;
}

/** Checks a configuration that was stored; throws when no tab can be made of it. */
export function parseStoredTabConfig(stored: unknown): TabConfig {
  // Skills once had a type of tab of their own.
  const isSkill = isRecord(stored) && stored.type === "skill" && stored.containerId;
  const config = parse(isSkill ? { ...stored, type: "file" } : stored, ownFields);
  // The file has a newer one, and what is unsaved is kept elsewhere.
  if (config.type === "file") config.text = "";
  return config as unknown as TabConfig;
}

function parse(input: unknown, further: typeof ownFields): Record<string, unknown> {
  if (!isRecord(input)) throw new Error("Tab open input must be an object");
  if (!input.type) throw new Error('Tab open input requires a "type" field');
  const fields = typeof input.type === "string" && ownValue(tabConfigSchemas, input.type);
  if (!fields) throw new Error(`Unknown tab type: ${input.type}`);
  return pickFields(input, { ...fields, ...further[input.type as TabType] });
}

/** What the agent must be told besides, when it asks for a file; null when nothing is missing. */
export function fileTabOpenError(input: Record<string, unknown>): string | null {
  const { type, filePath, containerId, computerId, driveItemId } = input;
  if (type !== "file") return null;
  if (typeof filePath !== "string" || !filePath.trim()) {
    return "filePath is required to open a file tab";
  }
  if ([containerId, computerId, driveItemId].some((id) => typeof id === "string" && id))
    return null;
  return "file tab open requires containerId (the same container id returned by fs.write) or computerId";
}
