/*
 * Puts the buttons for the work area in the top right corner: one that shows or hides it and,
 * while it is visible, one that maximizes or restores it and one for background sessions if there
 * are some. Their state is held in the runtime's panes, and a click changes it there. The strip of
 * tabs asks here how much width to leave free, so the count and size of the buttons must match
 * what is rendered.
 */
import { t } from "@lingui/core/macro";
import { ArrowsInSimpleIcon } from "@phosphor-icons/react/ArrowsInSimple";
import { ArrowsOutSimpleIcon } from "@phosphor-icons/react/ArrowsOutSimple";
import { SidebarSimpleIcon } from "@phosphor-icons/react/SidebarSimple";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { onDemand } from "../../components/on-demand.tsx";
import { shellLayers } from "../../components/tokens/layers.ts";
import { spacing, titleStripHeight } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { toggleWorkArea } from "./toggle-work-area.ts";

/**
 * Used for the buttons, for centring them in the title strip and for the room kept free, so that
 * the three change together.
 */
const buttonSize = 30;

const BackgroundSessionsButton = onDemand(
  async () => (await import("./background-sessions-button.tsx")).BackgroundSessionsButton,
  () => true,
);

/** What the strip of tabs leaves free at its right end. For an observer. */
export function paneControlsRoom(): string {
  // Two are the maximize button and the toggle, the third is for background sessions. Three take
  // 90px, to which the spacing on both sides and the window's own controls are added.
  const buttons = narrowed(hasBackgroundSessions) ? 3 : 2;
  return `calc(${buttons * buttonSize + 2 * spacing.field}px + var(--window-controls-right))`;
}

/**
 * Both the room and the button ask this same function, so they can't disagree. It may stand below
 * its first use because that runs only when called.
 */
const hasBackgroundSessions = () => runtime.panes.backgroundResources.length > 0;

const Corner = styled.div`
  position: absolute;
  top: ${(titleStripHeight - buttonSize) / 2}px;
  right: calc(${spacing.field}px + var(--window-controls-right));
  z-index: ${shellLayers.paneControls};
  display: flex;
`;

/**
 * While the work area is hidden only the toggle remains, as that is the way to bring it back.
 */
export const PaneControls = observer(function PaneControls() {
  const { panes } = runtime;
  const { visible, maximized } = panes.work;
  return (
    <Corner data-region="panes">
      {visible && narrowed(hasBackgroundSessions) && <BackgroundSessionsButton />}
      {visible && (
        <Control
          label={maximized ? t`Restore work area` : t`Maximize work area`}
          shortcut="mod+shift+enter"
          onClick={() => panes.setPaneMaximized("work", !maximized)}
        >
          {maximized ? <ArrowsInSimpleIcon /> : <ArrowsOutSimpleIcon />}
        </Control>
      )}
      <Control
        label={visible ? t`Hide work area` : t`Show work area`}
        shortcut="mod+p"
        onClick={toggleWorkArea}
      >
        <SidebarSimpleIcon mirrored weight={visible ? "fill" : "regular"} />
      </Control>
    </Corner>
  );
});

interface ControlProps {
  /**
   * Also the accessible name, since the button itself holds nothing but an icon.
   */
  label: string;
  /**
   * Only shown in the tooltip. No key is bound here.
   */
  shortcut: string;
  onClick(): void;
  children: ReactNode;
}

function Control({ label, shortcut, onClick, children }: ControlProps) {
  return (
    <Tooltip content={label} shortcut={shortcut} side="bottom" align="end">
      <ChromeIconButton
        $size={buttonSize}
        aria-label={label}
        // Whoever is typing keeps the keyboard.
        onMouseDown={(event) => event.preventDefault()}
        onClick={onClick}
      >
        {children}
      </ChromeIconButton>
    </Tooltip>
  );
}
