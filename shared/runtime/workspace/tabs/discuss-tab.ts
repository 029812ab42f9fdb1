/*
 * Opens a new chat whose input already mentions a given tab, shows the work pane beside it and
 * moves the focus to the chat.
 */
import { runInAction } from "mobx";
import { mentionMarkdownLink, normalizeMention } from "../../../url/mention-links.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import type { OpenTab } from "./open-tab.ts";
import { tabPaletteCandidate } from "./tab-palette-candidate.ts";

/** The tab stays in view beside the new conversation. */
export function discussTab(runtime: AppRuntime, tab: OpenTab) {
  const { panes } = runtime;
  const text = `${mentionMarkdownLink(normalizeMention(tabPaletteCandidate(tab)))} `;
  // One action, so that observers see the three changes together.
  runInAction(() => {
    panes.navigation.openResource({
      target: "chat",
      config: { type: "new", defaultMode: "chat", input: { text, isOffered: true } },
    });
    panes.setWorkVisible(true);
    panes.setActivePane("chat");
  });
  runtime.focusPaneInput("chat");
}
