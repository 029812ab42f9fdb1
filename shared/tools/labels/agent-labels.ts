/*
 * Words the labels of calls that manage threads, skills, automations, plans, subscriptions,
 * agents, memories and tools. Each table maps an action to its wording and ends with a fallback; a
 * subject such as a thread or skill is read from the input once and shared by the wordings that
 * name it. Fixed texts are `msg` descriptors because they are built as the module loads, while `t`
 * translates at once and so stands only inside functions.
 */
import { msg, t } from "@lingui/core/macro";
import { listOf } from "../../json.ts";
import type { JsonRecord } from "../../types/chat.ts";
import {
  labelText,
  nameOf,
  shortTrimmed,
  type ToolLabelContext,
  trimmedText,
} from "../label-text.ts";
import { about, byAction, otherAction } from "./label-table.ts";

/**
 * Quotes mark a known title; a bare id stands in when the lookup fails. Thread t1 titled "Budget"
 * reads `Delete thread "Budget"`, and without the title `Delete thread t1`.
 */
const thread = about((input, context) => {
  const title = nameOf(input.threadId, context?.threadTitles)?.trim();
  return title ? `"${title}"` : labelText(input.threadId);
});

export const threadActionLabel = byAction(
  {
    // The input's title alone is the label here, since a thread being created has no id to look
    // up.
    create: (input) => labelText(input.title, t`Create thread`),
    delete: thread((thread) => t`Delete thread ${thread}`),
    list: msg`List threads`,
    read: thread((thread) => t`Read thread ${thread}`),
    send: thread((thread) => t`Send to thread ${thread}`),
    wait: thread((thread) => t`Wait for thread ${thread}`),
    stop: thread((thread) => t`Stop thread ${thread}`),
  },
  otherAction((action) => t`Thread: ${action}`),
);

/**
 * A name in the input wins over the one looked up by id. It is cut to 20 characters plus three
 * full stops, and undefined when there is none, which picks the wording without a name.
 */
const skill = about((input, context) =>
  shortTrimmed(trimmedText(input.name) || nameOf(input.skillId, context?.skillNames)),
);

export const skillActionLabel = byAction(
  {
    create: skill((name) => (name ? t`Create skill "${name}"` : t`Create skill`)),
    load: skill((name) => (name ? t`Load skill "${name}"` : t`Load skill`)),
    unload: skill((name) => (name ? t`Unload skill "${name}"` : t`Unload skill`)),
    list: msg`List skills`,
    delete: skill((name) => (name ? t`Delete skill "${name}"` : t`Delete skill`)),
  },
  skill((name) => (name ? t`Skill "${name}"` : t`Skill`)),
);

/**
 * The input's own name wins, so an update that renames an automation shows the new name. The
 * result may be undefined, and each wording below has a form for that.
 */
export function automationNameOf(
  input: JsonRecord,
  context?: ToolLabelContext,
): string | undefined {
  return trimmedText(input.name) || nameOf(input.id, context?.automationNames);
}

const automation = about(automationNameOf);

export const automationActionLabel = byAction(
  {
    create: automation((name) => (name ? t`Create automation ${name}` : t`Create automation`)),
    update: automation((name) => (name ? t`Update automation ${name}` : t`Update automation`)),
    enable: automation((name) => (name ? t`Enable automation ${name}` : t`Enable automation`)),
    disable: automation((name) => (name ? t`Disable automation ${name}` : t`Disable automation`)),
    delete: automation((name) => (name ? t`Delete automation ${name}` : t`Delete automation`)),
    list: msg`List automations`,
    get: automation((name) => (name ? t`Get automation ${name}` : t`Get automation`)),
    run: automation((name) => (name ? t`Run automation ${name}` : t`Run automation`)),
  },
  otherAction((action) => t`Automation: ${action}`),
);

export const spaceSearchActionLabel = byAction(
  {
    messages: msg`Search space messages`,
    threads: msg`Search space threads`,
    message: msg`Get message`,
  },
  otherAction((action) => t`Search space: ${action}`),
);

export const planActionLabel = byAction(
  { set: msg`Set plan`, unset: msg`Unset plan` },
  otherAction((action) => t`Plan: ${action}`),
);

/**
 * Without an event this is an empty string, which selects the bare "Subscribe" or "Unsubscribe".
 */
const event = about((input) => labelText(input.event));

export const subscribeActionLabel = byAction(
  {
    add: event((event) => (event ? t`Subscribe to ${event}` : t`Subscribe`)),
    remove: event((event) => (event ? t`Unsubscribe from ${event}` : t`Unsubscribe`)),
    list: msg`List subscriptions`,
  },
  otherAction((action) => t`Subscribe: ${action}`),
);

/**
 * The fallback is a fixed text, so unlike the tables with `otherAction` it doesn't show which
 * action was called.
 */
export const agentActionLabel = byAction(
  { create: msg`Create agent`, list: msg`Agents`, delete: msg`Delete agent` },
  msg`Agent`,
);

export const memoryActionLabel = byAction(
  {
    create: msg`Create memory`,
    list: msg`List memories`,
    get: msg`Read memory`,
    update: msg`Update memory`,
    delete: msg`Delete memory`,
  },
  msg`Memory`,
);

/**
 * Names are joined with commas: `["fs", "wait"]` under "enable" reads "Enable fs, wait".
 */
const tools = about((input) =>
  listOf(input.names)
    .map((name) => labelText(name))
    .join(", "),
);

export const toolsActionLabel = byAction(
  { enable: tools((names) => t`Enable ${names}`), disable: tools((names) => t`Disable ${names}`) },
  msg`Tools`,
);
