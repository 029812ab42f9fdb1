/*
 * Shows the live screen of another computer and lays a status card over it until the tab store
 * says that the content is showing. The store holds all the state: the view connects it, the
 * stream reports loading and errors to it, and the buttons of the card ask it to retry or to run
 * its error action. Once the stream shows in the active tab, the keyboard focus can move into it.
 */
import { observer } from "mobx-react-lite";
import { useEffect, useRef } from "react";
import styled from "styled-components";
import type { DesktopTab } from "#shared/runtime/computers/live-session/desktop-tab.ts";
import { isFocusNowhere } from "#shared/runtime/ground/page/focus.ts";
import { LiveSurface } from "../../components/live-surface/live-surface.tsx";
import {
  GateOverlay,
  GateSecondaryButton,
  GateStatusCard,
} from "../../components/status/gate-status-card.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { useTabKeyboard } from "../use-tab-keyboard.ts";

const Page = styled.div`
  position: relative;
  flex: 1;
  min-height: 0;
`;

const Stream = styled.div`
  height: 100%;

  /* It has to be drawn to load at all. */
  &[inert] {
    opacity: 0;
  }
`;

const FocusError = styled.p`
  position: absolute;
  inset: auto 0 0;
  padding: ${spacing.md}px ${spacing.lg}px;
  background: var(--error);
  color: white;
  font-size: ${fontSizes.small}px;
  overflow-wrap: anywhere;
`;

/** The screen of another computer, and what the user waits for until it shows. */
export const DesktopTabView = observer(function DesktopTabView({ tab }: { tab: DesktopTab }) {
  const { config, error, focusError, isShowingContent } = tab;
  const { panes } = runtime;
  const page = useRef<HTMLDivElement>(null);
  // What connect returns becomes the cleanup of the effect, which React runs when the tab changes
  // or the view goes away.
  useEffect(() => tab.connect(), [tab]);
  // Until the content shows, the stream is inert and can't hold the focus, so asking earlier would
  // achieve nothing.
  const takesKeys = isShowingContent && panes.isTabShown(tab.id) && panes.isActivePaneTab(tab.id);
  useTabKeyboard(tab.id, takesKeys, () => {
    // The screen may come late, in the middle of a word for somebody else.
    const isTyping = document.activeElement?.matches("input, textarea, [contenteditable]");
    // A field that has the focus keeps it, so the rest of the word doesn't go to the other
    // computer.
    if (isTyping && !isFocusNowhere()) return;
    page.current?.querySelector<HTMLElement>("[role=application]")?.focus();
  });
  // The stream is mounted before it is shown, because only a mounted one can call noteLoaded. The
  // focus error stands apart from both branches, so it can also lie over a running stream.
  return (
    <Page ref={page}>
      {tab.shouldMountStream && config.url && (
        <Stream inert={!isShowingContent}>
          <LiveSurface
            url={config.url}
            protocol={config.protocol}
            title={tab.title}
            readonly={false}
            onLoad={() => tab.noteLoaded()}
            onError={(reason) => void tab.loseStream(reason)}
          />
        </Stream>
      )}
      {!isShowingContent && (
        <GateOverlay>
          <GateStatusCard
            title={tab.statusText}
            error={error}
            onRetry={() => tab.retry()}
            actions={
              <GateSecondaryButton onClick={() => void tab.runErrorAction()}>
                {tab.errorActionLabel}
              </GateSecondaryButton>
            }
          />
        </GateOverlay>
      )}
      {focusError && <FocusError role="alert">{focusError}</FocusError>}
    </Page>
  );
});
