import { t } from "@lingui/core/macro";
import { when } from "mobx";
import { textOf } from "../../../json.ts";
import type { TabLuggage } from "../../../types/tab-drag.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { OpenTab } from "../tabs/open-tab.ts";

// Drafts and the unsaved text of files lie where all windows find them. This is for what only its tab has.

/** Tabs that are dragged together go together, or not at all. */
export type PackedTabs = { luggage: Record<string, TabLuggage> } | { reasonToStay: string };

export async function packTabs(runtime: AppRuntime, tabs: readonly OpenTab[]): Promise<PackedTabs> {
  for (const tab of tabs) {
    const reasonToStay = reasonToStayOf(runtime, tab);
    if (reasonToStay) return { reasonToStay };
  }
  const packed = tabs.map(async (tab) => [tab.id, await packTab(runtime, tab)] as const);
  return { luggage: Object.fromEntries(await Promise.all(packed)) };
}

export async function packTab(runtime: AppRuntime, tab: OpenTab): Promise<TabLuggage> {
  if (tab.type === "browser") return tab.isAddressTyped ? { text: tab.inputUrl } : {};
  if (tab.type === "terminal") return { text: tab.lastDrawing };
  if (tab.type === "thread" && tab.isIncognitoThread) {
    return { text: tab.content?.composer.input.submitText };
  }
  return {};
}

export function unpackTab(tab: OpenTab, luggage: TabLuggage) {
  const text = textOf(luggage.text);
  if (!text) return;
  if (tab.type === "browser") tab.takeOverTypedAddress(text);
  else if (tab.type === "terminal") tab.takeOverDrawing(text);
  else if (tab.type === "thread") {
    when(
      () => tab.content !== null,
      () => tab.content?.composer.input.restore(text, [], null),
    );
  }
}

/** Null for a tab that can go. */
function reasonToStayOf({ session }: AppRuntime, tab: OpenTab): string | null {
  if (tab.type === "vault" && tab.vault?.hasUnstoredWork) {
    return t`The vault stays in this window while you edit a secret.`;
  }
  if (tab.type === "file" && tab.content.isDirty && !session.user) {
    return t`Save your changes before you move this file to another window.`;
  }
  const isSecretDraft = tab.type === "thread" && tab.isIncognitoThread && tab.content !== null;
  if (isSecretDraft && (tab.activeEditMessageId || tab.content?.composer.input.hasFiles)) {
    return t`Send or discard your message before you move this conversation to another window.`;
  }
  return null;
}
