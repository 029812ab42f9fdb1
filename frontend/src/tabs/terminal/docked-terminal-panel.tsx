/*
 * Shows the terminal of the dock in a resizable panel, with a header that can hide or kill it. The
 * dock owns the terminal and outlives this component; without a terminal nothing is drawn. It also
 * carries the keyboard over from one showing to the next: on its way out the panel notes there
 * whether it had focus, and the next one to mount goes on with it if nothing else has the keyboard
 * by then.
 */
import { t } from "@lingui/core/macro";
import { SidebarSimpleIcon } from "@phosphor-icons/react/SidebarSimple";
import { TrashIcon } from "@phosphor-icons/react/Trash";
import { action } from "mobx";
import { observer } from "mobx-react-lite";
import { useLayoutEffect, useRef, useState } from "react";
import styled from "styled-components";
import type { DesktopTerminalStore } from "#shared/runtime/computers/terminal/desktop-terminal-store.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { ResizableContainer } from "../../components/resizable/resizable-container.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { spacing, titleStripHeight } from "../../components/tokens/sizes.ts";
import { OverlayTooltip } from "../../components/tooltip/overlay-tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { TerminalSurface } from "./terminal-surface.tsx";

const Panel = styled.aside`
  display: flex;
  flex-direction: column;
  height: 100%;
  border-left: 1px solid var(--border);
  background: var(--bg-main);
`;

/**
 * The right padding leaves room for window controls, and counts 0 px for them where the variable
 * is not set.
 */
const Header = styled.header`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.md}px;
  height: ${titleStripHeight}px;
  padding: 0 calc(${spacing.md}px + var(--window-controls-right, 0px)) 0 ${spacing.lg}px;
`;

/**
 * Its colour is its whole message, so it must survive a forced colour scheme, which would
 * otherwise replace the background.
 */
const Dot = styled.span`
  flex: none;
  width: 6px;
  height: 6px;
  border-radius: 50%;
  forced-color-adjust: none;
`;

const Name = styled.span`
  ${oneLine}
  flex: 1;
  font-size: 13px;
`;

/**
 * Looked up by the status of the terminal. A shell that has exited and a lost connection look the
 * same.
 */
const dotColors = {
  active: "var(--accent)",
  exited: "var(--error)",
  connecting: "var(--text-muted)",
  disconnected: "var(--error)",
};

/** Neither an element nor a web page has it. A key that was pressed in a page only borrows it for a moment. */
const isKeyboardFree = () =>
  document.hasFocus() && isFocusNowhere() && !runtime.shortcut.borrowedKeyboard.isUndecided;

/** A shell of this device beside the workspace. */
export const DockedTerminalPanel = observer(function DockedTerminalPanel() {
  const { dock } = runtime.terminal as DesktopTerminalStore;
  const { terminal } = dock;
  const panel = useRef<HTMLElement>(null);
  // Decided once, at mounting: React ignores the argument on later renders. The surface gets the
  // dock's count of requests while that is not 0, and this flag otherwise; a further request
  // changes the count, say from 1 to 2, and so reaches the surface as a new value.
  const [goesOn] = useState(dock.hadKeyboard && isKeyboardFree());
  // Only the clean-up does something. It has to belong to a layout effect, which React cleans up
  // while the panel is still in the document; after its removal the focus would be gone from it
  // and the answer would be false.
  useLayoutEffect(
    () =>
      action(() => {
        // Requests that this panel has had must not count for the next one.
        dock.timesAskedFor = 0;
        // False also when no panel was drawn, as the ref is null then.
        dock.hadKeyboard = panel.current?.contains(document.activeElement) ?? false;
      }),
    [dock],
  );
  // Stands below the hooks, since React needs the same ones in each render, with a terminal or
  // without.
  if (!terminal) return null;
  const { shown, status } = terminal;
  return (
    <ResizableContainer edge="left" defaultSize={480} minSize={300} maxSize={800}>
      <Panel ref={panel} aria-label={t`Terminal panel`}>
        <Header>
          <Dot style={{ background: dotColors[status] }} />
          <Name>{shown.shell}</Name>
          <OverlayTooltip text={t`Hide panel`} side="bottom">
            <ChromeIconButton $size={24} aria-label={t`Hide panel`} onClick={() => dock.hide()}>
              <SidebarSimpleIcon mirrored />
            </ChromeIconButton>
          </OverlayTooltip>
          <OverlayTooltip text={t`Kill terminal`} side="bottom">
            <ChromeIconButton $size={24} aria-label={t`Kill terminal`} onClick={() => dock.kill()}>
              <TrashIcon />
            </ChromeIconButton>
          </OverlayTooltip>
        </Header>
        <TerminalSurface
          key={terminal.id}
          tab={terminal}
          isShown
          isActive={dock.timesAskedFor || goesOn}
        />
      </Panel>
    </ResizableContainer>
  );
});
