import { t } from "@lingui/core/macro";
import { useEffect } from "react";
import { takeFirstSearch } from "#shared/runtime/ground/page/first-words.ts";
import { useShortcut, useShortcuts } from "../../components/shortcut/use-shortcut.ts";
import { runtime } from "../../runtime.ts";

export function useUserShortcuts() {
  const { actions, panes } = runtime;
  const toggleWorkArea = () => panes.setWorkVisible(!panes.work.visible);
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
  useShortcut(
    "shift+/",
    forUsers(() => actions.openReportIssue()),
    { name: t`Report issue` },
  );
}

/** For a visitor the key goes on to whoever is next in line. */
function forUsers(act: () => void): () => boolean {
  return () => {
    if (!runtime.session.isLoggedInAsUser) return false;
    act();
    return true;
  };
}
