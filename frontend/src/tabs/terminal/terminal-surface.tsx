import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useEffect, useRef, useState } from "react";
import styled from "styled-components";
import type { TerminalTab } from "#shared/runtime/computers/terminal/terminal-tab.ts";
import { GateOverlay, GateStatusCard } from "../../components/status/gate-status-card.tsx";
import { NoLinePill } from "../../components/status/no-line-pill.tsx";
import { runtime } from "../../runtime.ts";
import { useTabKeyboard } from "../use-tab-keyboard.ts";
import { Emulator } from "./emulator.ts";
import { useTerminalMenu } from "./use-terminal-menu.ts";

const Frame = styled.div`
  position: relative;
  flex: 1;
  min-height: 0;
  padding: 12px;
  background: var(--bg-main);
`;

/**
 * The emulator measures it, so the room around it is not its own. A shell that is used in a larger window shows its last
 * lines, and a small one stands at the top.
 */
const Box = styled.div`
  display: flex;
  flex-direction: column-reverse;
  height: 100%;
  overflow: hidden;

  > .terminal {
    flex: none;
    margin-bottom: auto;
  }

  &[aria-hidden="true"] {
    visibility: hidden;
    pointer-events: none;
  }
`;

const settledMs = 100;

interface TerminalSurfaceProps {
  tab: TerminalTab;
  /** In view. */
  isShown: boolean;
  /** Whether what the user types is meant for it. Another number asks for the keyboard again. */
  isActive: boolean | number;
}

/** Shows the shell of a tab as long as it is mounted. */
export const TerminalSurface = observer(function TerminalSurface(props: TerminalSurfaceProps) {
  const { tab, isActive, isShown } = props;
  const { failure, shown, status, statusText } = tab;
  const box = useRef<HTMLDivElement>(null);
  const [emulator, setEmulator] = useState<Emulator | null>(null);
  const openMenu = useTerminalMenu(tab);
  const isWaiting = status === "connecting" || status === "disconnected";
  const isCovered = !shown.isLocal && isWaiting;

  useEffect(() => {
    if (!box.current) return;
    const emulator = new Emulator(box.current);
    setEmulator(emulator);
    emulator.fit();
    emulator.onInput((data) => {
      // Another window may have given the shell a size of its own.
      if (!emulator.isFitted) fitToBox(emulator, tab);
      tab.input(data);
    });
    emulator.terminal.textarea?.addEventListener("focus", () => {
      emulator.fit();
      tab.adapt();
    });
    tab.setFindAdapter(emulator.driverFor(tab.find));
    tab.connect(emulator);
    const stopFitting = fitWhenSettled(box.current, emulator, tab);
    return () => {
      stopFitting();
      tab.disconnect();
      tab.setFindAdapter(null);
      emulator.close();
    };
  }, [tab]);

  useEffect(() => {
    emulator?.setShown(isShown);
    if (emulator && isShown) fitToBox(emulator, tab);
  }, [emulator, isShown, tab]);

  const { effectiveMode } = runtime.theme;
  // biome-ignore lint/correctness/useExhaustiveDependencies: programs may ask for the colours of the new theme
  useEffect(() => {
    if (emulator?.isFitted) tab.adapt();
  }, [effectiveMode, emulator, tab]);

  useTabKeyboard(tab.id, emulator !== null && !isCovered && isActive, () =>
    emulator?.terminal.focus(),
  );

  const retry = () => emulator && tab.connect(emulator);
  const { computerLabel } = shown;
  const general = t`Failed to connect to terminal`;
  return (
    <Frame>
      <Box
        ref={box}
        role="group"
        aria-label={tab.title}
        aria-hidden={isCovered}
        data-allow-shell-tab-focus="true"
        data-own-keys="shell"
        onContextMenu={(event) => emulator && openMenu(event, emulator)}
      />
      <NoLinePill isCutOff={tab.isCutOff} />
      {isCovered && (
        <GateOverlay>
          <GateStatusCard
            title={statusText || t`Connecting to ${computerLabel}…`}
            error={status === "disconnected" ? [general, failure].filter(Boolean).join(": ") : null}
            onRetry={retry}
          />
        </GateOverlay>
      )}
    </Frame>
  );
});

/** Each new size makes the shell draw anew, so it hears only of those that stay. */
function fitWhenSettled(box: HTMLElement, emulator: Emulator, tab: TerminalTab) {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const fit = () => {
    // Otherwise the shell is used in another window.
    if (emulator.isFitted || document.hasFocus()) fitToBox(emulator, tab);
  };
  const sizes = new ResizeObserver(() => {
    clearTimeout(timer);
    timer = setTimeout(fit, settledMs);
  });
  sizes.observe(box);
  return () => {
    clearTimeout(timer);
    sizes.disconnect();
  };
}

function fitToBox(emulator: Emulator, tab: TerminalTab) {
  if (emulator.fit()) tab.adapt();
}
