import { t } from "@lingui/core/macro";
import { useEffect } from "react";
import { takeFirstSearch } from "#shared/runtime/ground/page/first-words.ts";
import { useShortcut, useShortcuts } from "../../components/shortcut/use-shortcut.ts";
import { runtime } from "../../runtime.ts";
import { toggleWorkArea } from "../panes/toggle-work-area.ts";

export function useUserShortcuts() {
  const { actions, panes } = runtime;
  const toggleMaximized = () => panes.setPaneMaximized("work", !panes.work.maximized);

  useShortcuts(
    {
      "mod+k": { name: t`Actions`, handler: () => actions.toggle() },
      "mod+p": { name: t`Toggle work area`, handler: forUsers(toggleWorkArea) },
      "mod+shift+enter": { name: t`Maximize work area`, handler: forUsers(toggleMaximized) },
    },
    { global: true },
  );
  useEffect(() => {
    const query = takeFirstSearch();
    if (query === null) return;
    actions.open();
    actions.setQuery(query);
  }, []);
  // In a text field this is a question mark.
  useShortcut("shift+/", forUsers(openReportIssue), { name: t`Report issue` });
}

function openReportIssue(): boolean {
  // What is typed there is for a web page that is still on its way.
  const isForPage = document.activeElement?.closest("[data-web-page]");
  if (isForPage || runtime.panes.chat.waitsForPress) return false;
  runtime.actions.openReportIssue();
  return true;
}

/** For a visitor the key goes on to whoever is next in line. */
function forUsers(act: () => unknown): () => boolean {
  return () => runtime.session.isLoggedInAsUser && act() !== false;
}
