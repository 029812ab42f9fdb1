import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import type { TerminalTab } from "#shared/runtime/terminal/terminal-tab.ts";
import type { NativeMenuItem } from "#shared/types/menu.ts";
import { isNativeMenuAvailable, showNativeMenu } from "../../components/menu/native-menu.ts";
import { GateOverlay, GateStatusCard } from "../../components/status/gate-status-card.tsx";
import { useTabKeyboard } from "../use-tab-keyboard.ts";
import { Emulator } from "./emulator.ts";

const Frame = styled.div`
  position: relative;
  flex: 1;
  min-height: 0;
  padding: 12px;
  background: var(--bg-main);
`;

/** The emulator measures it, so the room around it is not its own. */
const Box = styled.div`
  height: 100%;
  overflow: hidden;

  &[aria-hidden="true"] {
    visibility: hidden;
    pointer-events: none;
  }
`;

const SETTLED_MS = 100;

interface TerminalSurfaceProps {
  tab: TerminalTab;
  /** In view. */
  isShown: boolean;
  /** Whether what the user types is meant for it. */
  isActive: boolean;
}

/** Shows the shell of a tab as long as it is mounted. */
export const TerminalSurface = observer(function TerminalSurface(props: TerminalSurfaceProps) {
  const { tab, isActive, isShown } = props;
  const { failure, shown, status, statusText } = tab;
  const box = useRef<HTMLDivElement>(null);
  const [emulator, setEmulator] = useState<Emulator | null>(null);
  const isWaiting = status === "connecting" || status === "disconnected";
  const isCovered = !shown.isLocal && isWaiting;

  useEffect(() => {
    if (!box.current) return;
    const emulator = new Emulator(box.current);
    setEmulator(emulator);
    emulator.fit();
    emulator.terminal.onData((data) => tab.input(data));
    // Another window may have given the shell a size of its own.
    emulator.terminal.textarea?.addEventListener("focus", () => tab.resize(emulator.size));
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

  useTabKeyboard(tab.id, emulator !== null && isActive && !isCovered, () =>
    emulator?.terminal.focus(),
  );

  const retry = () => emulator && tab.connect(emulator);
  const { computerLabel } = shown;
  const general = t`Failed to connect to terminal`;
  return (
    <Frame>
      <Box
        ref={box}
        aria-hidden={isCovered}
        data-allow-shell-tab-focus="true"
        data-edits-lines
        onContextMenu={(event) => emulator && openMenu(event, emulator)}
      />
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
  const sizes = new ResizeObserver(() => {
    clearTimeout(timer);
    timer = setTimeout(() => fitToBox(emulator, tab), SETTLED_MS);
  });
  sizes.observe(box);
  return () => {
    clearTimeout(timer);
    sizes.disconnect();
  };
}

function fitToBox(emulator: Emulator, tab: TerminalTab) {
  const before = emulator.size;
  const size = emulator.fit();
  if (size && (size.cols !== before.cols || size.rows !== before.rows)) tab.resize(size);
}

async function openMenu(event: MouseEvent, emulator: Emulator) {
  const { terminal } = emulator;
  if (!isNativeMenuAvailable()) return;
  event.preventDefault();
  const items: NativeMenuItem[] = [
    { type: "item", id: "copy", label: t`Copy`, shortcut: "⌘C", enabled: terminal.hasSelection() },
    { type: "item", id: "paste", label: t`Paste`, shortcut: "⌘V" },
    { type: "item", id: "select-all", label: t`Select All` },
    { type: "separator" },
    { type: "item", id: "clear", label: t`Clear` },
  ];
  const chosen = await showNativeMenu(items, { x: event.clientX, y: event.clientY });
  if (chosen === "copy") emulator.copy();
  if (chosen === "paste") {
    const text = await navigator.clipboard.readText().catch(() => "");
    if (text) terminal.paste(text);
  }
  if (chosen === "select-all") terminal.selectAll();
  if (chosen === "clear") terminal.clear();
}
