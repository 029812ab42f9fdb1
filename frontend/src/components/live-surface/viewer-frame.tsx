import { t } from "@lingui/core/macro";
import type { ReactNode, Ref } from "react";
import styled from "styled-components";
import { NoLinePill } from "../status/no-line-pill.tsx";

/** What shows the stream of a screen. Another address is another viewer. */
export interface ScreenViewerProps {
  url: string;
  readonly: boolean;
  /** The picture is there. */
  onConnect?(): void;
  onError?(reason: string): void;
}

const Frame = styled.div`
  position: relative;
  flex: 1;
  width: 100%;
  min-height: 0;
  overflow: hidden;
  user-select: none;
`;

const Overlay = styled.div<{ $isError: boolean }>`
  position: absolute;
  inset: 0;
  display: grid;
  place-items: center;
  padding: 16px;
  background: var(--tovane-shell-surface-bg);
  color: var(${({ $isError }) => ($isError ? "--error" : "--text-muted")});
  font-size: 14px;
  text-align: center;
  overflow-wrap: anywhere;
`;

interface ViewerFrameProps {
  ref: Ref<HTMLDivElement>;
  hasPicture: boolean;
  /** The picture stands still, and what is done there waits. */
  isCutOff?: boolean;
  error: string | null;
  /** The client of the viewer puts its own elements here when there are none. */
  children?: ReactNode;
}

/** All that is typed in it is for the screen, Tab included. */
export function ViewerFrame({ ref, children, ...state }: ViewerFrameProps) {
  const { error, hasPicture, isCutOff = false } = state;
  return (
    <Frame>
      <Screen
        ref={ref}
        tabIndex={0}
        role="application"
        aria-label={t`Screen`}
        data-allow-shell-tab-focus="true"
        style={{ visibility: hasPicture ? undefined : "hidden" }}
      >
        {children}
      </Screen>
      {hasPicture && <NoLinePill isCutOff={isCutOff} />}
      {!hasPicture && (
        <Overlay $isError={error !== null} role={error === null ? "status" : "alert"}>
          {error ?? t`Connecting to desktop…`}
        </Overlay>
      )}
    </Frame>
  );
}

const Screen = styled.div`
  position: absolute;
  inset: 0;
`;
