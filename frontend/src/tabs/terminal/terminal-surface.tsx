import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type MouseEvent, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import { isMacPlatform } from "#shared/runtime/shortcuts/mac-platform.ts";
import type { TerminalTab } from "#shared/runtime/terminal/terminal-tab.ts";
import type { NativeMenuItem } from "#shared/types/menu.ts";
import { isNativeMenuAvailable, showNativeMenu } from "../../components/menu/native-menu.ts";
import { GateOverlay, GateStatusCard } from "../../components/status/gate-status-card.tsx";
import { runtime } from "../../runtime.ts";
import { useTabKeyboard } from "../use-tab-keyboard.ts";
import { Emulator } from "./emulator.ts";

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
        data-own-keys="shell"
        onContextMenu={(event) => emulator && openMenu(event, emulator, tab)}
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
  const fit = () => {
    // Otherwise the shell is used in another window.
    if (emulator.isFitted || document.hasFocus()) fitToBox(emulator, tab);
  };
  const sizes = new ResizeObserver(() => {
    clearTimeout(timer);
    timer = setTimeout(fit, SETTLED_MS);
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

async function openMenu(event: MouseEvent, emulator: Emulator, tab: TerminalTab) {
  const { terminal } = emulator;
  if (!isNativeMenuAvailable()) return;
  event.preventDefault();
  // Control and a letter are for the shell.
  const mod = isMacPlatform() ? "⌘" : "⇧⌘";
  const find = { type: "item", id: "find", label: t`Find`, shortcut: `${mod}F` } as const;
  const items: NativeMenuItem[] = [
    {
      type: "item",
      id: "copy",
      label: t`Copy`,
      shortcut: `${mod}C`,
      enabled: terminal.hasSelection(),
    },
    { type: "item", id: "paste", label: t`Paste`, shortcut: `${mod}V` },
    { type: "item", id: "select-all", label: t`Select All` },
    ...(tab.measureFindAnchor ? [find] : []),
    { type: "separator" },
    { type: "item", id: "clear", label: t`Clear` },
  ];
  const chosen = await showNativeMenu(items, { x: event.clientX, y: event.clientY });
  if (chosen === "copy") emulator.copy();
  if (chosen === "paste") {
    const text = await navigator.clipboard.readText().catch(() => "");
    if (text) terminal.paste(text);
  }
  if (chosen === "find") tab.openFind();
  if (chosen === "select-all") terminal.selectAll();
  if (chosen === "clear") terminal.clear();
}
