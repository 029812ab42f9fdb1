import { ownValue } from "../json.ts";

export type ToolGroup =
  | "files"
  | "terminal"
  | "browser"
  | "desktop"
  | "apps"
  | "databases"
  | "git"
  | "web"
  | "secrets"
  | "knowledge"
  | "ui"
  | "ai"
  | "automations"
  | "safety"
  | "health";

/** Who runs a call: the service, a device of the user, or the model's provider. */
export type ToolExecutionContext = "server" | "client" | "provider";

export interface ToolExecution {
  executionContext: ToolExecutionContext;
  group: ToolGroup;
  /** For a tool that runs on a device: the field that names its computer. */
  executionComputerField?: string;
}

function onServer(group: ToolGroup): ToolExecution {
  return { executionContext: "server", group };
}

/** Every list of tools follows this order. */
export const TOOL_EXECUTION_TABLE = {
  browser: onServer("browser"),
  desktop: onServer("desktop"),
  fs: onServer("files"),
  git: onServer("git"),
  app: onServer("apps"),
  appdev: onServer("apps"),
  db: onServer("databases"),
  space_search: onServer("knowledge"),
  skill: onServer("knowledge"),
  secret: onServer("secrets"),
  api_key: onServer("secrets"),
  thread: onServer("ai"),
  web_search: { executionContext: "provider", group: "web" },
  web_fetch: onServer("web"),
  result: onServer("web"),
  wait: onServer("web"),
  http_request: onServer("web"),
  api_docs: onServer("web"),
  computer: onServer("terminal"),
  terminal: onServer("terminal"),
  tovane_docs: onServer("knowledge"),
  tab: { executionContext: "client", group: "ui", executionComputerField: "deviceComputerId" },
  safety: onServer("safety"),
  health: { executionContext: "client", group: "health", executionComputerField: "computerId" },
  ai: onServer("ai"),
  automation: onServer("automations"),
  mode_request: onServer("ai"),
  plan: onServer("ai"),
  subscribe: onServer("ai"),
  notify: onServer("ui"),
  message: onServer("ui"),
  agent: onServer("ai"),
  memory: onServer("knowledge"),
  tools: onServer("ai"),
} satisfies Record<string, ToolExecution>;

export type ToolNamespace = keyof typeof TOOL_EXECUTION_TABLE;

export const TOOL_NAMESPACES = Object.keys(TOOL_EXECUTION_TABLE) as readonly ToolNamespace[];

/** The tool of an installed app or a connector is named by its slug, this, and its own name. */
export const EXTERNAL_TOOL_SEPARATOR = "__";

export function isExternalToolName(name: string): boolean {
  return name.includes(EXTERNAL_TOOL_SEPARATOR);
}

export function toolGroupOf(name: string): ToolGroup | undefined {
  return ownValue(TOOL_EXECUTION_TABLE, name)?.group;
}

export function isSafetyTool(name: string): boolean {
  return name === "safety";
}
