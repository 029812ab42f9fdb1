/*
 * Gives synced tables a readable name, translated where the table is listed.
 */
import type { MessageDescriptor } from "@lingui/core";
import { msg } from "@lingui/core/macro";
import { translate } from "#shared/locale/i18n.ts";

/**
 * Holds descriptors, not finished texts, so translation happens on each call and not when the
 * module loads.
 */
const labels = new Map<string, MessageDescriptor>([
  ["threads", msg`Threads`],
  ["messages", msg`Messages`],
  ["drive_items", msg`Files`],
  ["spaces", msg`Spaces`],
  ["computers", msg`Computers`],
  ["secrets", msg`Secrets`],
  ["automations", msg`Automations`],
  ["rules", msg`Rules`],
  ["tool_results", msg`Tool Results`],
  ["thread_files", msg`Thread Files`],
]);

/** What a synced table is called in the list of queued changes. */
export function syncTableLabel(table: string): string {
  const label = labels.get(table);
  if (label) return translate(label);
  // Underscores go first because `\b` sees no word boundary beside them: "browser_tabs" becomes
  // "browser tabs", then "Browser Tabs". This fallback is not translated.
  return table.replaceAll("_", " ").replace(/\b\w/g, (letter) => letter.toUpperCase());
}
