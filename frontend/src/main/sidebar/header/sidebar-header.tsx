/*
 * Builds the bar at the top of a sidebar tab: the toggle on the left, the title in the middle,
 * search and an optional action of the tab on the right. While the runtime has a connection label,
 * it replaces the title, with moving dots if the connection is busy and otherwise as a button that
 * tries again. HeaderButton gives the buttons one size, tooltip and label, and is exported so that
 * a tab can pass in a matching action. Header and toggle are separate observers, so each redraws
 * for the values it reads itself.
 */
import { t } from "@lingui/core/macro";
import { CaretLineLeftIcon } from "@phosphor-icons/react/CaretLineLeft";
import { CaretLineRightIcon } from "@phosphor-icons/react/CaretLineRight";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { SidebarSimpleIcon } from "@phosphor-icons/react/SidebarSimple";
import { observer } from "mobx-react-lite";
import type { ComponentProps, ReactNode } from "react";
import styled, { keyframes } from "styled-components";
import { ChromeIconButton } from "../../../components/button/chrome-icon-button.tsx";
import { SlideSwap } from "../../../components/slide-swap.tsx";
import { oneLine } from "../../../components/tokens/one-line.ts";
import { sidebarPillGutter } from "../../../components/tokens/sidebar-metrics.ts";
import { titleStripHeight } from "../../../components/tokens/sizes.ts";
import { OverlayTooltip } from "../../../components/tooltip/overlay-tooltip.tsx";
import { actAsTitleBar } from "../../../components/window-controls/title-bar.ts";
import { runtime } from "../../../runtime.ts";

const buttonSize = 32;
/**
 * With the margin of 4px below it, the bar takes up titleStripHeight + 2 in all.
 */
const barHeight = titleStripHeight - 2;

/** Both sides have room for two buttons, so that the title stays in the middle whatever they hold. */
const Bar = styled.header`
  display: grid;
  flex: none;
  grid-template: 100% / ${2 * buttonSize}px minmax(0, 1fr) ${2 * buttonSize}px;
  height: ${barHeight}px;
  margin-bottom: 4px;
  padding: 0 ${sidebarPillGutter}px;
  font-size: 14px;
`;

const Side = styled.div`
  display: flex;
  align-items: center;

  &:last-child {
    justify-content: flex-end;
  }
`;

/**
 * The zero min-width lets a long title or status shrink to its column instead of pushing against
 * the side buttons.
 */
const Middle = styled.span`
  display: flex;
  flex: 1;
  align-items: center;
  justify-content: center;
  min-width: 0;
`;

const Title = styled.h2`
  font: inherit;
  font-weight: 600;
  ${oneLine}
`;

const Status = styled.span`
  color: var(--text-muted);
  font-weight: 500;
  ${oneLine}
`;

const RetryButton = styled.button`
  padding: 0;
  border: 0;
  background: none;
  color: inherit;
  font: inherit;
  cursor: pointer;
  -webkit-app-region: no-drag;

  &:is(:hover, :focus-visible) {
    color: var(--text-primary);
  }
`;

/**
 * Only the peak is given: at the start and the end the opacity is the dot's own 0.25.
 */
const pulse = keyframes`
  40% { opacity: 1; }
`;

/**
 * The third dot matches both sibling rules and the longer selector wins, so the delays are 0, 0.2
 * and 0.4 seconds and the pulse runs from left to right.
 */
const Dot = styled.span`
  opacity: 0.25;
  animation: ${pulse} 1.2s ease-in-out infinite;

  & + & {
    animation-delay: 0.2s;
  }

  & + & + & {
    animation-delay: 0.4s;
  }
`;

/**
 * Both icons lie in one grid cell, so the swap moves nothing. The first shows at rest, the last
 * while the pointer is anywhere over the aside or an element around them has visible focus; the
 * order of the two children therefore matters.
 */
const CrossFade = styled.span`
  display: grid;

  svg {
    grid-area: 1 / 1;
    transition: opacity 150ms;
  }

  > :last-child,
  :is(aside:hover, :focus-visible) & > :first-child {
    opacity: 0;
  }

  :is(aside:hover, :focus-visible) & > :last-child {
    opacity: 1;
  }
`;

interface SidebarHeaderProps {
  title: string;
  action?: ReactNode;
}

/** The top of a tab of the sidebar. It tells how the line stands, in place of its title. */
export const SidebarHeader = observer(function SidebarHeader({
  title,
  action,
}: SidebarHeaderProps) {
  const { actions, frame, panes, syncStatus } = runtime;
  // The label also goes before the title as the id of the SlideSwap, so the id changes along with
  // the words in the middle. A change of connectionBusy alone keeps the id and only exchanges the
  // dots and the button.
  const { connectionLabel, connectionBusy } = panes.sidebarPins.tabs;
  return (
    <Bar onDoubleClick={actAsTitleBar}>
      <Side>{!frame.windowControlsInSidebarHeader && <SidebarToggleButton />}</Side>
      <SlideSwap id={connectionLabel ?? title} height={barHeight}>
        <Middle>
          {connectionLabel ? (
            <Status role="status">
              {connectionBusy ? (
                <>
                  {connectionLabel}
                  <Dots />
                </>
              ) : (
                <OverlayTooltip text={t`Try again`} side="bottom">
                  <RetryButton onClick={() => syncStatus.retryConnection()}>
                    {connectionLabel}
                  </RetryButton>
                </OverlayTooltip>
              )}
            </Status>
          ) : (
            <Title>{title}</Title>
          )}
        </Middle>
      </SlideSwap>
      <Side>
        <HeaderButton label={t`Search`} shortcut="mod+k" onClick={() => actions.openAnew()}>
          <MagnifyingGlassIcon />
        </HeaderButton>
        {action}
      </Side>
    </Bar>
  );
});

interface HeaderButtonProps extends ComponentProps<"button"> {
  label: string;
  shortcut?: string;
}

/**
 * The rest is spread last, so a caller's own aria-label would win over the one made from the
 * label.
 */
export function HeaderButton({ label, shortcut, ...rest }: HeaderButtonProps) {
  return (
    <OverlayTooltip text={label} shortcut={shortcut} side="bottom">
      <ChromeIconButton $size={buttonSize} aria-label={label} {...rest} />
    </OverlayTooltip>
  );
}

const SidebarToggleButton = observer(function SidebarToggleButton() {
  const { frame } = runtime;
  return (
    <HeaderButton
      label={frame.sidebarVisible ? t`Hide sidebar` : t`Show sidebar`}
      shortcut="mod+e"
      onClick={() => frame.toggleSidebar()}
    >
      <CrossFade>
        <SidebarSimpleIcon />
        {frame.sidebarVisible ? <CaretLineLeftIcon /> : <CaretLineRightIcon />}
      </CrossFade>
    </HeaderButton>
  );
});

/**
 * Hidden from screen readers, so that the status is read as its label without three full stops.
 */
function Dots() {
  return (
    <span aria-hidden>
      <Dot>.</Dot>
      <Dot>.</Dot>
      <Dot>.</Dot>
    </span>
  );
}
