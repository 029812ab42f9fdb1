/*
 * Draws either the settings or the customize panel in one section, with a close button laid over
 * its corner. The choice is read from the runtime on each render, and Escape and the button share
 * one function that closes the surface chosen.
 */
import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import styled from "styled-components";
import { leaveFirstWords } from "#shared/runtime/ground/page/first-words.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { useShortcut } from "../../components/shortcut/use-shortcut.ts";
import { runtime } from "../../runtime.ts";
import { useViewSuspension } from "../frame/use-view-suspension.ts";
import { CustomizePanel, SettingsView } from "../places.tsx";
import { ownTabKey, tabRing } from "../tab-ring.ts";

const Surface = styled.section`
  position: relative;
  display: flex;
  flex: 1;
  flex-direction: column;
  min-width: 0;
  background: var(--tovane-shell-surface-bg);
`;

const CloseButton = styled(ChromeIconButton)`
  position: absolute;
  top: 12px;
  right: calc(14px + var(--window-controls-right));
  z-index: 1;
`;

/** The settings or the customize panel in place of the panes; drawn while one of them is open. */
export const AppSurfaceHost = observer(function AppSurfaceHost() {
  // Settings win if both are open, and customize is simply the other case, not checked. The same
  // string picks the store to close and marks the section.
  const surface = runtime.settings.isOpen ? "settings" : "customize";
  const close = () => runtime[surface].close();
  useViewSuspension("app-surface");
  useEffect(leaveFirstWords, []);
  // close captures the surface, so the surface is listed as a dependency; Escape must close the
  // panel now shown, not the one before it.
  useShortcut("escape", close, { name: t`Close` }, [surface]);

  const isSettings = surface === "settings";
  return (
    <Surface data-app-surface={surface} data-region="page" {...(isSettings ? tabRing : ownTabKey)}>
      {isSettings ? <SettingsView /> : <CustomizePanel />}
      <CloseButton $size={26} aria-label={t`Close`} onClick={close}>
        <XIcon />
      </CloseButton>
    </Surface>
  );
});
