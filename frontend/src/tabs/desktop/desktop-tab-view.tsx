import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import styled from "styled-components";
import type { DesktopTab } from "#shared/runtime/live-session/desktop-tab.ts";
import { LiveSurface } from "../../components/live-surface/live-surface.tsx";
import { GateSecondaryButton, GateStatusCard } from "../../components/status/gate-status-card.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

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

const Overlay = styled.div`
  position: absolute;
  inset: 0;
  display: grid;
  place-items: center;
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
  useEffect(() => tab.connect(), [tab]);
  return (
    <Page>
      {tab.shouldMountStream && config.url && (
        <Stream inert={!isShowingContent}>
          <LiveSurface
            url={config.url}
            protocol={config.protocol}
            title={tab.title}
            readonly={false}
            onLoad={() => tab.noteLoaded()}
            onError={(reason) => tab.fail(reason)}
          />
        </Stream>
      )}
      {!isShowingContent && (
        <Overlay>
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
        </Overlay>
      )}
      {focusError && <FocusError role="alert">{focusError}</FocusError>}
    </Page>
  );
});
