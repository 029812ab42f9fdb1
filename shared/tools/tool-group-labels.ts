import { msg, t } from "@lingui/core/macro";
import { ownValue } from "../json.ts";
import { type MessageDescriptor, translate } from "../locale/i18n.ts";
import { humanizeToolName } from "./label-text.ts";
import type { ToolGroup, ToolNamespace } from "./tool-vocabulary.ts";

export const TOOL_GROUP_LABELS: Record<ToolGroup, MessageDescriptor> = {
  files: msg`Files`,
  terminal: msg`Terminal & Computer`,
  browser: msg`Browser`,
  desktop: msg`Desktop Control`,
  apps: msg`Apps`,
  databases: msg`Databases`,
  git: msg`Git`,
  web: msg`Web & HTTP`,
  secrets: msg`Secrets & API Keys`,
  knowledge: msg`Knowledge & Retrieval`,
  ui: msg`UI & Tabs`,
  ai: msg`AI & Threads`,
  automations: msg`Automations`,
  safety: msg`AI Safety`,
  health: msg`Health`,
};

/** For the settings of what the agent may do. They are the words that the agent reads, so English. */
export const TOOL_DESCRIPTIONS: Record<ToolNamespace, string> = {
  fs: "File operations on the Drive (the space's tree of apps, folders, mounts, connected repos, and storage) — list walks the tree (root to see what is connected, a folder to see its contents, a container to see its files), plus read, write, delete, move, copy, grep (content search), glob (filename search), and info (where a file/container physically lives — user device vs Tovane compute vs cloud storage — plus existence/size, without reading content)",
  git: "Git repository operations: connect, status, pull, commit, push, branches, and pull requests",
  computer: "Computer lifecycle: create, wake, repair, list, stats, emergency disk inspect/remove",
  terminal:
    "Terminal: run a command (returns done quickly, or running + sessionId to keep reading); interactive PTY sessions (create/write/read); app cwdRef support",
  browser: "Browser automation",
  desktop: "Desktop GUI automation",
  app: "Apps in this space: find, create, list, remove. MARKETPLACE (search, get): when the user needs a capability you lack (e.g. sending Gmail, a specific integration), use search to find an installable app (omit query to browse the whole marketplace) and get for its details — never claim you cannot do something before checking the marketplace. To offer a one-click install, embed the Store link from the tool result in your reply as ![app name](url). Do not install apps yourself; the user installs from the card. An INSTALLED marketplace app is used only through its skill tools (slug__tool), never developed — to develop an app this space owns, use appdev.",
  appdev:
    'Develop an app this space OWNS: static/build check, publish, release status, code search, clone, link, public access, templates, and draft preview lifecycle. publish waits for the release by default and returns the deployed URL or concrete failure; set wait to false only for intentional background work, then use release_status later. The tpl_list/tpl_tree/tpl_read/tpl_search actions browse the read-only TEMPLATES for reference only — they are not your app. To read or search files in a checked-out app, use fs { action: "read", appId } and appdev { action: "code_search", appId }. Use clone to clone an app onto a computer when it is not cloned anywhere (e.g. the computer it was on is gone); the app code lives in its repository, and clone also writes the link file. Manage the draft preview components with draft_start, draft_status, draft_logs, draft_restart, draft_stop, and draft_stop_blockers. Draft means the app preview, not the published app. Apps installed from the marketplace are not developable — use their skill tools to use them.',
  db: "Database list/reuse, isolated creation, app connection config, realtime sync, and SQL execution",
  web_fetch: "Fetch and read a web page",
  result: "Read more of a large stored tool result by its resultId (paged, line-numbered)",
  web_search: "Search the web",
  http_request: "Make an HTTP API request",
  api_docs: "Look up API documentation",
  wait: "Pause for a number of seconds before the next step",
  secret: "Vault secrets: store, list, delete, reuse collections, manage environments",
  api_key: "API key management: create, revoke, list",
  space_search: "Search messages and threads in the current space",
  skill: "Skill management: create, load, unload, list, delete",
  tovane_docs: "Search Tovane documentation and load exact AI runbooks",
  tab: "Open, close, activate, list, or screenshot tabs in the workspace. screenshot captures that Tovane tab's content — use it instead of a desktop screenshot to see a file, app, thread, or settings tab. Browser tabs and terminals are created by the browser and terminal tools; the tab tool can reveal an existing one by id.",
  thread:
    "Thread management: send messages to any thread in the current space; create child threads with the current agent or delegate to another enabled agent; list/read/wait/stop/delete child threads",
  plan: "Set or unset this thread's plan file (Plans/*.plan.md). set creates or attaches a markdown plan. unset detaches the file without deleting it. Edit plan content with fs. Keep discussing after set; do not execute until the user asks. Small/obvious work does not need a plan.",
  automation:
    "Automation management: create, update, enable, disable, delete, list, inspect, and run prompt automations — recurring (cron schedule) or one-off (run once at a set time, then auto-deleted). config.notification.priority (low|default|high) controls how noisy the push for each run is: low=quiet/no sound, default=normal banner+sound, high=heads-up on Android/desktop (iOS high behaves like default). Missing defaults to default.",
  ai: "Generate or transform media with AI. Always call list (filter by modality) first and pass a listed model id to image_generate, audio_synthesize, audio_transcribe, or video_generate — there is no default model.",
  safety: "Safety policies and limits: view, set, delete",
  health:
    "Device health data on the current mobile device: discover capabilities; read bounded samples/aggregates/workouts/sleep/changes/records; write, update, or delete owned records after approval and OS consent; check or request authorization including history scope.",
  mode_request:
    "Ask the user to switch the thread between ask and work mode when the current mode cannot run the needed tools.",
  subscribe:
    "Subscribe to (add) or unsubscribe from (remove) background completion events, or list your active subscriptions. When subscribed, that event finishing wakes you with a new turn (a <system_notification>); otherwise it finishes silently. Events: terminal.exited, thread.finished, ai.finished. Prefer notifyOnExit / notifyOnFinish at launch; use subscribe to change your mind after something is already running.",
  notify:
    "Ping the user with an in-thread banner and a device push. Optional image poster and Open action (opens a tab). Use when they need to act now.",
  message:
    "Attach Drive files to the current external messaging reply. Visible assistant text is the reply; use attach for files.",
  agent:
    "Create, list, read, update, disable, and delete agents with identity, instructions, model, memory access, skills, apps, computers, and browser profiles.",
  tools:
    "Turn optional tools on or off for the current agent. Only always-on tools and the ones the agent turned on are sent with each request.",
  memory:
    "Retrieve and manage durable agent memory with hybrid semantic and keyword search. The current agent is the default target; explicit agent ids enable intentional cross-agent access.",
};

export function toolGroupLabel(group: ToolGroup): string {
  return translate(TOOL_GROUP_LABELS[group]);
}

export function toolDescription(name: string): string {
  if (!name) return t`Unknown tool`;
  return ownValue(TOOL_DESCRIPTIONS, name) ?? humanizeToolName(name);
}
