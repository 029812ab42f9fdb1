/*
 * Draws the gate as a title strip laid over a scrolling area with the account card. The page keeps
 * no state of its own: it reads the shared runtime and is drawn again as the observed stores
 * change. The device button and the card meet only in `accountGate.view`, which the button
 * switches. Two effects reach outside the page: one closes overlay panels, the other lets Escape
 * hide the gate.
 */
import { t } from "@lingui/core/macro";
import { MonitorIcon } from "@phosphor-icons/react/Monitor";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import styled from "styled-components";
import { getOverlayClient } from "#shared/runtime/ground/overlay/overlay-client.ts";
import { IconButton } from "../../components/button/icon-button.tsx";
import { spacing, titleStripHeight, windowControlsReserve } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { GateMenu } from "../gates/gate-menu.tsx";
import { listenForEscape } from "../gates/listen-for-escape.ts";
import { tabRing } from "../tab-ring.ts";
import { AccountGateCard } from "./account-gate-card.tsx";

const Page = styled.div`
  position: relative;
  width: 100%;
  height: 100%;
`;

/**
 * Out of the flow, so the content scrolls beneath it; the content's own padding of
 * `titleStripHeight` keeps a card at rest clear of it.
 */
const Strip = styled.div`
  position: absolute;
  inset: 0 0 auto;
  z-index: 1;
  display: flex;
  align-items: center;
  gap: ${spacing.sm}px;
  height: ${titleStripHeight}px;
  padding: 0 ${spacing.md}px;
`;

/**
 * Takes all the free width. The buttons are its siblings and not its children, because a drag
 * region swallows their clicks.
 */
const DragRegion = styled.div`
  flex: 1;
  align-self: stretch;
  -webkit-app-region: drag;
`;

/** Centres by margins, so that the top of a card that is too high stays within reach. */
const Content = styled.div`
  display: flex;
  flex-direction: column;
  align-items: center;
  height: 100%;
  padding: ${titleStripHeight}px ${spacing.xl}px;
  overflow-y: auto;

  & > * {
    margin-block: auto;
  }

  /* A list that expands must not move under the pointer. */
  &[data-view="device"] > * {
    margin-top: 15vh;
  }
`;

/** Covers the whole window while it belongs to nobody, or while the user chooses whom it should. */
export const AccountGatePage = observer(function AccountGatePage() {
  const { accountGate, computer, frame, session } = runtime;
  const { hasWindowControls, controlsOnRight, controlsLayout } = frame;
  // An empty box as wide as the system's window buttons, so that nothing of the strip lies under
  // them.
  const controlsRoom = <div style={{ width: windowControlsReserve(controlsLayout) }} />;
  const deviceButton = computer.hasMachineToken && <DeviceButton />;

  // As the gate comes, and as it begins to go: once it has faded out, the open panels are those of
  // the screen behind it.
  const isShown = accountGate.fullscreenCardVisible;
  // The cleanup is the same call, so panels close when `isShown` turns true and again when it
  // turns false or the page unmounts.
  useEffect(() => {
    if (!isShown) return;
    const closePanels = () => void getOverlayClient()?.closeAll("dismiss");
    closePanels();
    return closePanels;
  }, [isShown]);

  // Registered once, yet `hasActiveSession` is read at each press. Without an active session
  // Escape does nothing, as there would be no window to go back to.
  useEffect(() => listenForEscape(() => session.hasActiveSession && accountGate.hide()), []);

  return (
    <Page {...tabRing}>
      <Strip>
        {controlsOnRight ? deviceButton : hasWindowControls && controlsRoom}
        <DragRegion />
        <GateMenu placement="inline" showLogout={session.user !== null} />
        {controlsOnRight ? controlsRoom : deviceButton}
      </Strip>
      <Content data-view={accountGate.view}>
        <AccountGateCard />
      </Content>
    </Page>
  );
});

const DeviceButton = observer(function DeviceButton() {
  const { accountGate } = runtime;
  // The button is a toggle: pressed while the device view is open, it goes back instead.
  const isShown = accountGate.view === "device";
  return (
    <Tooltip content={t`Device sessions`} side="bottom">
      <IconButton
        $variant="plain"
        aria-label={t`Device sessions`}
        selected={isShown}
        onClick={() => (isShown ? accountGate.back() : accountGate.showDevice())}
      >
        <MonitorIcon size={16} />
      </IconButton>
    </Tooltip>
  );
});
