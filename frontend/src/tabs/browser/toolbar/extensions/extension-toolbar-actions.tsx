/*
 * Draws the pinned extensions that fit in the toolbar, and after them the button of the extensions
 * menu. That button serves both hooks: one finds the toolbar to measure through it, the other
 * hangs the menu from it. The tab holds whether the menu is open, and the guard is shared between
 * the menu and the button.
 */
import { t } from "@lingui/core/macro";
import { PuzzlePieceIcon } from "@phosphor-icons/react/PuzzlePiece";
import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import { DismissGuard } from "../../../../components/overlay/dismiss-guard.ts";
import { ToolbarButton } from "../toolbar-button.tsx";
import { PinnedExtension } from "./pinned-extension.tsx";
import type { TabWithExtensions } from "./tab-with-extensions.ts";
import { useExtensionsMenu } from "./use-extensions-menu.ts";
import { useFittingCount } from "./use-fitting-count.ts";

/** The pinned extensions, and the button of the menu that has all of them. */
export const ExtensionToolbarActions = observer(function ExtensionToolbarActions({
  tab,
}: {
  tab: TabWithExtensions;
}) {
  const { browser, extensionsMenuOpen } = tab;
  const pinned = browser.pinnedExtensionActionsForUrl(tab.url);
  const button = useRef<HTMLButtonElement>(null);
  const count = useFittingCount(pinned.length, button);
  // Made once, so that the menu's dismissals and the button's presses meet in the same guard in
  // every render.
  const [dismissals] = useState(() => new DismissGuard());
  useExtensionsMenu(tab, button, dismissals);

  // Has to stay below the hooks, which React needs in the same order in each render.
  if (tab.incognito || browser.extensionActions.length === 0) return null;
  return (
    <>
      {pinned.slice(0, count).map((extension) => (
        <PinnedExtension key={extension.browserExtensionId} tab={tab} extension={extension} />
      ))}
      <ToolbarButton
        ref={button}
        label={t`Extensions`}
        data-browser-control="extensions-menu"
        aria-haspopup="dialog"
        aria-expanded={extensionsMenuOpen}
        onPointerDown={() => dismissals.notePress()}
        onClick={(event) => {
          // A press on the button can itself dismiss the menu, and the click then finds it closed.
          // The guard is asked first, so that one press does not close the menu and open it again.
          if (extensionsMenuOpen) tab.closeExtensionsMenu();
          else if (!dismissals.ignores(event)) tab.openExtensionsMenu();
        }}
      >
        <PuzzlePieceIcon size={16} />
      </ToolbarButton>
    </>
  );
});
