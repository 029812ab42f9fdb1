/*
 * Lays a bar over the top of the new tab page, with the brand at its left and buttons for a
 * browser, a terminal and incognito at its right. What appears depends on the platform, the
 * sidebar, the login, the kinds of tab the runtime can open and whether the computer is managed.
 * Each click acts directly on a store, and the view follows as an observer.
 */
import { t } from "@lingui/core/macro";
import { DetectiveIcon } from "@phosphor-icons/react/Detective";
import { GlobeIcon } from "@phosphor-icons/react/Globe";
import { SidebarSimpleIcon } from "@phosphor-icons/react/SidebarSimple";
import { TerminalWindowIcon } from "@phosphor-icons/react/TerminalWindow";
import { observer } from "mobx-react-lite";
import type { ComponentProps } from "react";
import styled from "styled-components";
import type { NewTabStore } from "#shared/runtime/workspace/new-tab/new-tab-store.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { BrandMark } from "../../components/icon/brand-mark.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";

/**
 * The bar spans the whole width, so it lets the pointer through and only its buttons take it back.
 * Without that, its empty middle would swallow clicks meant for the page below.
 */
const Bar = styled.div`
  position: absolute;
  inset: 0 0 auto;
  z-index: 2;
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  padding: ${spacing.md}px;
  pointer-events: none;

  button {
    pointer-events: auto;
  }

  button[aria-pressed="true"] {
    box-shadow: inset 0 0 0 1px var(--purple);
    color: var(--purple);
  }
`;

const ToolbarBrand = styled.span`
  display: flex;
  align-items: center;
  gap: ${spacing.field}px;
  font-weight: 600;
`;

/**
 * The automatic margin keeps the tools at the right end also when no brand stands before them.
 */
const Tools = styled.div`
  display: flex;
  gap: ${spacing.sm}px;
  margin-left: auto;
`;

/** Floats over the top of the page. Its keys are the window's; the tooltips only name them. */
export const NewTabToolbar = observer(function NewTabToolbar({ tab }: { tab: NewTabStore }) {
  const { runtime, isComputerManaged } = tab;
  const { frame, panes, platform, session } = runtime;
  // In a computer session the terminal is asked for on that computer. With another kind of
  // session, or none, the target is undefined and the choice is left to openTerminal.
  const openTerminal = () => {
    const active = session.activeSession;
    const target = active?.type === "computer" ? { computerId: active.computerId } : undefined;
    runtime.terminal.openTerminal(target);
  };
  // The sidebar button has a condition of its own within that of the brand, so the brand can stand
  // there alone.
  return (
    <Bar>
      {platform === "web" && !frame.sidebarColumnVisible && (
        <>
          {frame.sidebarToggleVisible && (
            <Tool label={t`Show sidebar`} shortcut="mod+e" onClick={() => frame.showSidebar()}>
              <SidebarSimpleIcon />
            </Tool>
          )}
          <ToolbarBrand>
            <BrandMark size={16} /> Tovane
          </ToolbarBrand>
        </>
      )}
      <Tools>
        {runtime.canOpenTab("browser") && !isComputerManaged && (
          <Tool
            label={t`Browser`}
            tooltip={t`Open browser tab`}
            shortcut="mod+l"
            onClick={() => panes.navigation.openResource({ config: { type: "browser" } })}
          >
            <GlobeIcon />
          </Tool>
        )}
        {runtime.canOpenTab("terminal") && (
          <Tool
            label={t`Terminal`}
            tooltip={t`New terminal`}
            shortcut="mod+j"
            onClick={openTerminal}
          >
            <TerminalWindowIcon />
          </Tool>
        )}
        {tab.allowIncognito && !isComputerManaged && session.isLoggedInAsUser && (
          <Tool
            label={t`Incognito`}
            shortcut="mod+shift+n"
            aria-pressed={tab.incognito}
            onClick={() => tab.toggleIncognito()}
          >
            <DetectiveIcon />
          </Tool>
        )}
      </Tools>
    </Bar>
  );
});

interface ToolProps extends ComponentProps<"button"> {
  label: string;
  /**
   * Left out, it is the same as the label. The browser button sets both: "Browser" is its
   * accessible name, "Open browser tab" the hint.
   */
  tooltip?: string;
  shortcut: string;
}

/**
 * The remaining props are spread last, so an aria-label among them would replace the label. This
 * is also how aria-pressed reaches the button, where Bar turns it into the purple ring.
 */
function Tool({ label, tooltip = label, shortcut, ...button }: ToolProps) {
  return (
    <Tooltip content={tooltip} shortcut={shortcut} side="bottom">
      <ChromeIconButton aria-label={label} {...button} />
    </Tooltip>
  );
}
