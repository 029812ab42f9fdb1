/*
 * Offers an update check on the desktop and a sign-out where the caller allows it, and renders
 * nothing if neither applies. Choosing an item only sets a flag; the dialog for it is then
 * rendered beside the menu, not within its content, so it does not depend on the menu staying
 * open. Closing a dialog clears its flag again.
 */
import { t } from "@lingui/core/macro";
import { DotsThreeIcon } from "@phosphor-icons/react/DotsThree";
import { useState } from "react";
import styled from "styled-components";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import {
  BrowserDropdownMenu,
  BrowserDropdownMenuContent,
  BrowserDropdownMenuTrigger,
} from "../../components/menu/browser-dropdown-menu.tsx";
import { BrowserMenuItem } from "../../components/menu/menu-elements.tsx";
import { onDemand } from "../../components/on-demand.tsx";
import { runtime } from "../../runtime.ts";
import { SignOutConfirm } from "../account-gate/sign-out-confirm.tsx";

const AppUpdatesDialog = onDemand(
  async () => (await import("./app-updates-dialog.tsx")).AppUpdatesDialog,
);

/**
 * Opts out of the window's drag region, where clicks would move the window instead of reaching the
 * button. The fixed placement adds the room that `WindowFrame` publishes for the window's own
 * buttons on the right, which is 0 when they stand on the left.
 */
const Place = styled.div`
  position: relative;
  z-index: 1;
  display: flex;
  -webkit-app-region: no-drag;

  &[data-placement="fixed"] {
    position: fixed;
    top: 10px;
    right: calc(10px + var(--window-controls-right));
  }
`;

interface GateMenuProps {
  showLogout: boolean;
  placement?: "fixed" | "inline";
  onLoggedOut?(): void;
}

/** The ways out for whoever cannot get past a gate. */
export function GateMenu({ showLogout, placement = "fixed", onLoggedOut }: GateMenuProps) {
  const [showsUpdates, setShowsUpdates] = useState(false);
  const [isLoggingOut, setLoggingOut] = useState(false);
  const { platform, updates } = runtime;
  const canUpdate = platform === "desktop";
  // Has to come after the `useState` calls, as hooks must run in the same order on every render.
  if (!canUpdate && !showLogout) return null;

  const checkForUpdates = () => {
    setShowsUpdates(true);
    // An update that is being fetched or is ready needs no new check; the dialog opens all the
    // same and shows how it stands.
    const hasFoundOne = updates.phase === "downloading" || updates.phase === "downloaded";
    if (!hasFoundOne) void updates.checkForUpdates();
  };

  return (
    <Place data-placement={placement}>
      <BrowserDropdownMenu align="end">
        <BrowserDropdownMenuTrigger>
          <ChromeIconButton aria-label={t`More options`}>
            <DotsThreeIcon weight="bold" />
          </ChromeIconButton>
        </BrowserDropdownMenuTrigger>
        <BrowserDropdownMenuContent>
          {canUpdate && (
            <BrowserMenuItem onSelect={checkForUpdates}>{t`Check for updates`}</BrowserMenuItem>
          )}
          {showLogout && (
            <BrowserMenuItem onSelect={() => setLoggingOut(true)}>{t`Log out`}</BrowserMenuItem>
          )}
        </BrowserDropdownMenuContent>
      </BrowserDropdownMenu>
      {isLoggingOut && (
        <SignOutConfirm
          hasAgreed
          surface="glass"
          onClose={() => setLoggingOut(false)}
          onSignedOut={onLoggedOut}
        />
      )}
      {showsUpdates && <AppUpdatesDialog onClose={() => setShowsUpdates(false)} />}
    </Place>
  );
}
