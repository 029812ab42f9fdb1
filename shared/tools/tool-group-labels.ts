/*
 * Names each group of tools in the user's language.
 */
import { msg } from "@lingui/core/macro";
import { type MessageDescriptor, translate } from "../locale/i18n.ts";
import type { ToolGroup } from "../types/tool-vocabulary.ts";

/**
 * The record type makes the compiler demand a label for each group. The entries are untranslated
 * descriptors, so that the language is chosen when a label is read and not when the module loads.
 */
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

export function toolGroupLabel(group: ToolGroup): string {
  return translate(TOOL_GROUP_LABELS[group]);
}
