/*
 * Fills a `BlockingGate` with either the logo and a progress line or an error card with its
 * actions. It hands over from the boot overlay: while that is up the gate is mounted but empty, so
 * the logo is not drawn twice. What the view shows comes from the wallpaper gate's state, and an
 * error takes precedence over a title.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { useSyncExternalStore } from "react";
import styled from "styled-components";
import { BootLogo } from "../../components/boot-logo/boot-logo.tsx";
import { GateSecondaryButton, GateStatusCard } from "../../components/status/gate-status-card.tsx";
import { fontSizes } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { bootOverlayUp } from "../boot/boot-failure.ts";
import { bootOverlayDismissEvent } from "../boot/boot-overlay.ts";
import { BlockingGate } from "./blocking-gate.tsx";
import { FadeIn } from "./gate-fade.tsx";
import { GateMenu } from "./gate-menu.tsx";

/** Moves the logo by nothing, which has been there before. */
const Progress = styled.p`
  position: absolute;
  top: calc(50% + 72px);
  inset-inline: 16px;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  text-align: center;
  white-space: pre-line;
`;

/** Stands before the shell while a session opens, and when it cannot. */
export function SyncGate({ visible }: { visible: boolean }) {
  // Reads `bootOverlayUp` again on each dismiss event. A visible gate thus goes from empty to
  // drawn when the overlay is dismissed; a gate that is fading out waits until the overlay's
  // element has left the document.
  const isCovered = useSyncExternalStore(onBootOverlayDismiss, bootOverlayUp);
  // The overlay shows the logo itself, also while it fades together with this gate.
  const isDrawn = visible ? !isCovered : !document.getElementById("boot-overlay");
  return (
    <BlockingGate visible={visible} source="sync-gate" fadeMs={240}>
      {isDrawn && <WallpaperGateView />}
    </BlockingGate>
  );
}

/**
 * Stands outside the component to keep one identity; a function made during render would have
 * React subscribe anew each time.
 */
function onBootOverlayDismiss(listener: () => void) {
  window.addEventListener(bootOverlayDismissEvent, listener);
  return () => window.removeEventListener(bootOverlayDismissEvent, listener);
}

/**
 * Observes on its own, because `SyncGate` is no observer and would not follow changes of title or
 * error.
 */
const WallpaperGateView = observer(function WallpaperGateView() {
  const { wallpaperGate, session } = runtime;
  const { displayTitle, error, retryable, showLogout } = wallpaperGate.state;
  return (
    <FadeIn>
      <GateMenu showLogout={showLogout && session.user !== null} />
      {error ? (
        <GateStatusCard
          error={error}
          onRetry={retryable ? () => wallpaperGate.retry() : undefined}
          actions={
            <GateSecondaryButton onClick={() => runtime.copyToClipboard(error)}>
              {t`Copy error`}
            </GateSecondaryButton>
          }
        />
      ) : (
        <>
          <BootLogo />
          {displayTitle && <Progress role="status">{displayTitle}</Progress>}
        </>
      )}
    </FadeIn>
  );
});
