/*
 * Binds the app's keys to actions of the runtime. All but the palette's are wrapped so that they
 * act only for a logged-in user. The login and the state of the panes are read when a key is
 * pressed, so a binding need not be renewed when they change.
 */
import { t } from "@lingui/core/macro";
import { useShortcut, useShortcuts } from "../../components/shortcut/use-shortcut.ts";
import { runtime } from "../../runtime.ts";

export function useUserShortcuts() {
  const { actions, panes } = runtime;
  const openVault = () => panes.navigation.openResource({ config: { type: "vault" } });
  const toggleWorkArea = () => panes.setWorkVisible(!panes.work.visible);
  const toggleMaximized = () => panes.setPaneMaximized("work", !panes.work.maximized);

  useShortcuts(
    {
      "mod+k": { name: t`Actions`, handler: togglePalette },
      "mod+p": { name: t`Toggle work area`, handler: forUsers(toggleWorkArea) },
      "mod+shift+enter": { name: t`Maximize work area`, handler: forUsers(toggleMaximized) },
      "mod+i": { name: t`Improve AI`, handler: forUsers(draftImprovement) },
      "mod+shift+k": { name: t`Vault`, handler: forUsers(openVault) },
      "mod+shift+f": { name: t`Search files`, handler: forUsers(() => actions.openFileSearch()) },
    },
    { global: true },
  );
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

function togglePalette() {
  // The focus is taken from its holder before the palette toggles. `activeElement` may also be
  // null, hence the test.
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
  runtime.actions.toggle();
}

function draftImprovement() {
  // Ends in an open list item, so that what is typed next becomes its first point, as in "- answer
  // briefly".
  const text = `${t`Improve yourself so that you:`}\n- `;
  runtime.panes.navigation.openResource({ config: { type: "new", input: { text } } });
}
