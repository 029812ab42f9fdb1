import { type ComponentType, useEffect, useState } from "react";
import styled from "styled-components";
import {
  getInlineOverlayBridge,
  type InlineOverlayBridge,
} from "#shared/runtime/ground/overlay/inline-overlay-bridge.ts";
import {
  fetchCode,
  type MissingCodeError,
  type MissingCodeRemedy,
} from "#shared/runtime/ground/page/fetch-code.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { ToastView } from "#shared/runtime/ground/toasts/toast-view.ts";
import { isInteractivePanel, PanelContentKey, type PanelSpec } from "#shared/types/overlay.ts";
import { MissingCodeNote } from "../components/missing-code-note.tsx";
import { onDemand } from "../components/on-demand.tsx";
import { fontSizes, spacing } from "../components/tokens/sizes.ts";

const noteMs = 5000;

/** The desktop program asks for it ahead, and a browser never. */
const RemotePanels = onDemand(
  async () => (await import("./remote-panels.tsx")).RemotePanels,
  () => true,
);

/** Toasts are panels too: without their code this tells what they say, or that panels are missing. */
const Notice = styled.div`
  position: fixed;
  right: 16px;
  bottom: 16px;
  z-index: 2147483000;
  border: 1px solid var(--border);
  border-radius: var(--radius-sm);
  background: var(--bg-primary);
`;

const News = styled.p`
  max-width: 360px;
  margin: ${spacing.lg}px;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  overflow-wrap: anywhere;
`;

interface Missing {
  remedy: MissingCodeRemedy;
  news: readonly ToastView[];
}

/** Where no shell draws the panels of this page, draws them once the first one is opened. */
export function PagePanels() {
  const [Host, setHost] = useState<ComponentType | null>(null);
  const [missing, setMissing] = useState<Missing | null>(null);

  useEffect(() => {
    if (Host || window.tovane?.overlay) return;
    const bridge = getInlineOverlayBridge();
    const stopWatching = closeMenusThatComeTooLate(bridge);
    const stopLoading = bridge.onNeedHost(() => {
      fetchCode(() => import("./inline-overlay-host.tsx")).then(
        ({ InlineOverlayHost }) => setHost(() => InlineOverlayHost),
        (error: MissingCodeError) => {
          console.error("[overlay] panels failed to load", error);
          const panels = bridge.waitingPanels();
          const news = panels.flatMap(toastsIn);
          if (news.length > 0 || panels.some(isInteractivePanel)) {
            setMissing({ remedy: error.remedy, news });
          }
          // Their openers would wait for ever.
          void bridge.shell.closeAll("dismiss");
        },
      );
    });
    return () => {
      stopWatching();
      stopLoading();
    };
  }, [Host]);

  useEffect(() => {
    if (!missing) return;
    const timer = setTimeout(() => setMissing(null), noteMs);
    return () => clearTimeout(timer);
  }, [missing]);

  if (window.tovane?.overlay) return <RemotePanels />;
  return Host ? <Host /> : missing && <MissingPanels {...missing} />;
}

function MissingPanels({ remedy, news }: Missing) {
  return (
    <Notice>
      {news.map(({ id, message }) => (
        <News key={id} role="status">
          {message}
        </News>
      ))}
      {news.length === 0 && <MissingCodeNote remedy={remedy} />}
    </Notice>
  );
}

function toastsIn(panel: PanelSpec): readonly ToastView[] {
  const isOfToasts = panel.contentKey === PanelContentKey.ToastHost;
  return isOfToasts ? (panel.contentProps as { toasts: ToastView[] }).toasts : [];
}

/**
 * The first menu may take a while to load. Whoever presses Escape or goes on elsewhere in the page
 * would lose the keyboard to it in the middle of a word.
 */
function closeMenusThatComeTooLate(bridge: InlineOverlayBridge): Disposer {
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== "Escape" || isComposingKey(event)) return;
    if (!bridge.closeWaitingMenus("escape")) return;
    event.preventDefault();
    event.stopPropagation();
  };
  // Not dismissed: a second press on the menu's own button asks for it again.
  const onPress = () => void bridge.closeWaitingMenus("request");

  window.addEventListener("keydown", onKeyDown, { capture: true });
  window.addEventListener("pointerdown", onPress, { capture: true });
  return () => {
    window.removeEventListener("keydown", onKeyDown, { capture: true });
    window.removeEventListener("pointerdown", onPress, { capture: true });
  };
}
