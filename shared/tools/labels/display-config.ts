/*
 * Gathers the labels of each tool namespace into one table that tells how a call is shown in its
 * different states. display gives every state the same label, and an entry overrides the ones that
 * need their own wording. At load, TOOL_DISPLAY_CONFIG joins each entry with the execution
 * settings of the same namespace. Labels stay unresolved in the table, as descriptors, strings or
 * builders, so a caller has to resolve them with the input and the context at hand.
 */
import { msg, t } from "@lingui/core/macro";
import type { MessageDescriptor } from "../../locale/i18n.ts";
import {
  TOOL_EXECUTION_TABLE,
  TOOL_NAMESPACES,
  type ToolExecution,
  type ToolNamespace,
} from "../../types/tool-vocabulary.ts";
import { labelText, truncateLabel } from "../label-text.ts";
import {
  agentActionLabel,
  automationActionLabel,
  automationNameOf,
  memoryActionLabel,
  planActionLabel,
  skillActionLabel,
  spaceSearchActionLabel,
  subscribeActionLabel,
  threadActionLabel,
  toolsActionLabel,
} from "./agent-labels.ts";
import {
  aiActivityLabel,
  aiCallLabel,
  aiErrorLabel,
  aiSubtitle,
  aiSuccessLabel,
} from "./ai-labels.ts";
import { browserActionLabel, tabActionLabel } from "./browser-labels.ts";
import {
  computerActionLabel,
  terminalActivityLabel,
  terminalCallLabel,
  terminalSubtitle,
} from "./computer-labels.ts";
import { desktopActionLabel, desktopActivityLabel } from "./desktop-labels.ts";
import {
  appActionLabel,
  appdevActionLabel,
  databaseActionLabel,
  gitActionLabel,
  gitSubtitle,
} from "./development-labels.ts";
import { fsActivityLabel, fsCallLabel, fsSubtitle } from "./fs-labels.ts";
import { healthActionLabel, isHealthWriteAction } from "./health-labels.ts";
import {
  about,
  byAction,
  byField,
  type Label,
  type LabelBuilder,
  onComputer,
  optional,
} from "./label-table.ts";
import { apiKeyActionLabel, safetyActionLabel, secretActionLabel } from "./security-labels.ts";

/**
 * Label fields may be fixed or depend on the input, so read them through resolveLabel instead of
 * calling them.
 */
interface ToolDisplay {
  displayName: MessageDescriptor;
  /** For the live activity of a turn. */
  activityLabel: Label;
  /** Until the call has ended. */
  formatCall: Label;
  /**
   * Takes over from formatCall when a call has ended well. Unless an entry overrides it, it reads
   * the same as the call.
   */
  formatSuccess: Label;
  /**
   * The counterpart for a call that failed, with the same default.
   */
  formatError: Label;
  /**
   * Has no default: a tool without one leaves the field undefined.
   */
  formatSubtitle?: Label;
  /**
   * Fixed for most tools that have it, but a builder for health, where the title depends on the
   * action.
   */
  requiredActionTitle?: Label;
  /** The key of the input without which a call has nothing to show yet. */
  deferStartUntilKey?: string;
  /**
   * Set for desktop alone in the table below.
   */
  producesFiles?: boolean;
}

/**
 * The shape of a finished entry, with the display half written here and the execution half from
 * TOOL_EXECUTION_TABLE.
 */
export type ToolDisplayConfig = ToolDisplay & ToolExecution;

/** One label serves in every state of a call, unless `own` has another for it. */
function display(
  displayName: MessageDescriptor,
  label: Label,
  own: Partial<ToolDisplay> = {},
): ToolDisplay {
  // The four states that must have a label, so an entry can't lack one.
  const labels = {
    activityLabel: label,
    formatCall: label,
    formatSuccess: label,
    formatError: label,
  };
  // own comes last so that it wins. A key passed in it as undefined would also win and wipe out
  // the shared label.
  return { displayName, ...labels, ...own };
}

/**
 * Holds no words to translate. Without a method it assumes GET: { url: "a.com" } gives "GET
 * a.com".
 */
const httpRequestLabel: LabelBuilder = ({ method, url }) =>
  `${labelText(method, "GET")} ${labelText(url)}`;

const fetchLabel: LabelBuilder = (input) => {
  const url = labelText(input.url);
  return url ? t`Fetch ${url}` : t`Fetch page`;
};

/**
 * With no source this reads "Look up API docs".
 */
const docsLabel: LabelBuilder = ({ source }) => {
  const name = labelText(source, "API");
  return t`Look up ${name} docs`;
};

/**
 * Takes the length first and the wording second, so one finder serves the call label at 40 and the
 * shorter activity label at 30.
 */
const searched = (length: number) => about(({ query }) => truncateLabel(query, length));
/**
 * Zero is falsy and is swapped for an empty text before labelText sees it, so it reads like
 * missing seconds.
 */
const waited = about(({ seconds }) => labelText(seconds || ""));

/**
 * The Record type makes the compiler demand an entry for each namespace. Entries wrap a label in
 * onComputer only where its own module hasn't done so: the terminal labels and
 * desktopActivityLabel arrive wrapped, and a second wrap would name the computer twice.
 */
const displays: Record<ToolNamespace, ToolDisplay> = {
  browser: display(msg`Browser`, onComputer(browserActionLabel), {
    formatSubtitle: byAction({ nav: ({ url }) => labelText(url) }, ""),
  }),
  desktop: display(msg`Desktop automation`, onComputer(desktopActionLabel), {
    activityLabel: desktopActivityLabel,
    producesFiles: true,
  }),
  fs: display(msg`File operation`, fsCallLabel, {
    activityLabel: fsActivityLabel,
    // A Label is called with input and context alone, so the phase has to be bound here.
    // formatCall gets fsCallLabel itself and relies on its default phase.
    formatSuccess: (input, context) => fsCallLabel(input, context, "success"),
    formatError: (input, context) => fsCallLabel(input, context, "error"),
    formatSubtitle: fsSubtitle,
    deferStartUntilKey: "path",
  }),
  git: display(msg`Git`, gitActionLabel, { formatSubtitle: gitSubtitle }),
  app: display(msg`App`, appActionLabel, { requiredActionTitle: msg`AI wants to manage apps` }),
  appdev: display(msg`Build`, appdevActionLabel, {
    requiredActionTitle: msg`AI wants to develop an app`,
  }),
  db: display(msg`Database`, databaseActionLabel, {
    requiredActionTitle: msg`AI wants to manage databases`,
  }),
  space_search: display(msg`Space search`, spaceSearchActionLabel),
  skill: display(msg`Skill`, skillActionLabel),
  secret: display(msg`Secret`, secretActionLabel),
  api_key: display(msg`API key`, apiKeyActionLabel),
  thread: display(msg`Thread`, threadActionLabel),
  web_search: display(
    msg`Search the web`,
    searched(40)((query) => t`Search ${query}`),
    {
      activityLabel: searched(30)((query) => t`Search "${query}"`),
      // The subtitle carries the query without the length limits of the labels.
      formatSubtitle: ({ query }) => labelText(query),
    },
  ),
  web_fetch: display(msg`Fetch web page`, fetchLabel, {
    formatSubtitle: ({ url }) => labelText(url),
  }),
  result: display(msg`Read stored result`, msg`Read more of a result`, {
    formatError: msg`Read stored result`,
  }),
  wait: display(
    msg`Wait`,
    waited((seconds) => t`Wait ${seconds}s`),
    {
      formatSuccess: waited((seconds) => t`Waited ${seconds}s`),
      formatError: msg`Wait failed`,
      // The unit appears only together with a value, so missing seconds don't leave a lone "s".
      formatSubtitle: ({ seconds }) => optional("", seconds, "s"),
    },
  ),
  http_request: display(msg`Make API request`, httpRequestLabel, {
    formatSubtitle: httpRequestLabel,
  }),
  api_docs: display(
    msg`Look up API docs`,
    (input, context) => docsLabel(input, context) + optional(" (", input.filter, ")"),
    { activityLabel: docsLabel },
  ),
  computer: display(msg`Computer`, computerActionLabel),
  terminal: display(msg`Terminal`, terminalCallLabel, {
    activityLabel: terminalActivityLabel,
    formatSubtitle: terminalSubtitle,
    deferStartUntilKey: "description",
  }),
  tovane_docs: display(msg`Search Tovane docs`, ({ query }) => {
    const text = labelText(query);
    return t`Search docs: ${text}`;
  }),
  tab: display(msg`Tab`, tabActionLabel),
  safety: display(msg`Safety`, safetyActionLabel),
  health: display(msg`Health`, onComputer(healthActionLabel), {
    // Built from the action so that changing health data is announced differently from reading it.
    // An action still missing counts as use.
    requiredActionTitle: ({ action }) =>
      isHealthWriteAction(action)
        ? t`AI wants to update health data`
        : t`AI wants to use health data`,
  }),
  ai: display(msg`AI`, aiCallLabel, {
    activityLabel: aiActivityLabel,
    formatSuccess: aiSuccessLabel,
    formatError: aiErrorLabel,
    formatSubtitle: aiSubtitle,
  }),
  automation: display(msg`Automation`, automationActionLabel, {
    // automationNameOf may find no name, but a builder has to return a string.
    formatSubtitle: (input, context) => automationNameOf(input, context) ?? "",
    requiredActionTitle: msg`AI wants to manage automations`,
  }),
  mode_request: display(
    msg`Switch mode`,
    byField("target", { work: msg`Switch to work`, ask: msg`Switch to ask` }, msg`Switch mode`),
    {
      formatSuccess: byField(
        "target",
        { work: msg`Switched to work`, ask: msg`Switched to ask` },
        msg`Switched mode`,
      ),
      formatError: msg`Failed to switch mode`,
    },
  ),
  plan: display(msg`Plan`, planActionLabel, {
    formatSuccess: byAction({ unset: msg`Plan unset` }, msg`Plan set`),
    formatError: msg`Plan failed`,
  }),
  subscribe: display(msg`Subscribe`, subscribeActionLabel),
  notify: display(msg`Notify`, ({ title }) => labelText(title, t`Notify`), {
    formatSuccess: ({ title }) => labelText(title, t`Notified`),
    formatError: msg`Notify failed`,
    formatSubtitle: ({ body }) => labelText(body),
  }),
  message: display(msg`Message`, byAction({ attach: msg`Attach file to reply` }, msg`Message`), {
    formatSuccess: msg`File attached to reply`,
    formatError: msg`Message attach failed`,
  }),
  agent: display(msg`Agent`, agentActionLabel),
  memory: display(msg`Memory`, memoryActionLabel),
  tools: display(msg`Tools`, toolsActionLabel),
};

/**
 * TOOL_NAMESPACES decides which tools get in. The execution settings are spread last and would win
 * over a display field of the same name. Object.fromEntries loses the exact keys, so the cast
 * restores them, and the compiler doesn't check that the list is complete.
 */
export const TOOL_DISPLAY_CONFIG = Object.fromEntries(
  TOOL_NAMESPACES.map((tool) => [tool, { ...displays[tool], ...TOOL_EXECUTION_TABLE[tool] }]),
) as Record<ToolNamespace, ToolDisplayConfig>;
