/*
 * Shows the running page of an app, or a panel that explains why there is none to see. The phase
 * of the app picks the panel: an issue, a spinner with a status text, or an idle view with a start
 * button. The page itself depends on `preview.url` and not on the phase, so it can be mounted
 * beneath a panel and is told through `isShown` when to be seen.
 */
import { t } from "@lingui/core/macro";
import { PlayIcon } from "@phosphor-icons/react/Play";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled, { keyframes } from "styled-components";
import type { AppTab } from "#shared/runtime/apps/app-tab/app-tab.ts";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import { idleText, type PreviewPhase } from "#shared/runtime/apps/app-tab/preview-phase.ts";
import { BlueButton } from "../../components/button/button.tsx";
import { AppIcon } from "../../components/icon/app-icon.tsx";
import { SpinnerRing } from "../../components/spinner/spinner-ring.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { PanelText, PanelTitle } from "../panel-text.ts";
import { AppPage } from "./app-page.tsx";
import { PreviewIssuePanel } from "./preview-issue-panel.tsx";

const Surface = styled.div`
  position: relative;
  flex: 1;
  min-height: 0;
  overflow: clip;
`;

/**
 * `safe center` falls back to the start when the content is taller than the panel. With plain
 * centering its top would overflow where scrolling can't reach it.
 */
const Panel = styled.div`
  display: flex;
  flex-direction: column;
  align-items: center;
  justify-content: safe center;
  gap: ${spacing.lg}px;
  height: 100%;
  padding: ${spacing.xl}px;
  overflow: auto;
`;

/**
 * No `to` is given, so it ends at the element's own opacity. `backwards` keeps the panel at 0
 * during the 0.2s delay, and it is fully there after 0.35s. The animation sits on the children
 * because their wrapper, with `display: contents`, has no box to fade.
 */
const appear = keyframes`
  from { opacity: 0; }
`;

/** A page that runs already is there sooner. */
const Waiting = styled.div`
  display: contents;

  > * {
    animation: ${appear} 0.15s 0.2s backwards;
  }
`;

/** The page of an app, or what stands in its place. */
export const PreviewSurface = observer(function PreviewSurface(props: {
  tab: AppTab;
  app: OpenApp;
}) {
  const { tab, app } = props;
  const { phase, preview } = app;
  const isRunning = phase.kind === "running";
  return (
    <Surface>
      {!isRunning && <Panel>{panelOf(phase, tab, app)}</Panel>}
      {preview.url && (
        <AppPage
          preview={preview}
          pageKey={preview.pageKey}
          url={preview.url}
          isShown={isRunning}
        />
      )}
    </Surface>
  );
});

/**
 * Called as a plain function while PreviewSurface renders, so what it reads of the tab is observed
 * there. "running" doesn't get here, as the caller checks for it first.
 */
function panelOf(phase: PreviewPhase, tab: AppTab, app: OpenApp): ReactNode {
  switch (phase.kind) {
    case "blocked":
      return <PreviewIssuePanel app={app} issue={phase.issue} />;
    case "loading":
      return (
        <Waiting>
          <SpinnerRing size={32} />
          <PanelTitle>{tab.title}</PanelTitle>
          <PanelText role="status">{phase.statusText}</PanelText>
        </Waiting>
      );
    default:
      return <IdlePanel tab={tab} app={app} />;
  }
}

const IdlePanel = observer(function IdlePanel({ tab, app }: { tab: AppTab; app: OpenApp }) {
  const { preview } = app;
  const { appId, title, tabIcon } = tab;
  // Both must hold for the button to show. The texts above it are drawn either way.
  const canStart = app.canPreview && app.hasContent;
  return (
    <>
      <AppIcon appId={appId} appName={title} iconUrl={iconUrlOf(tabIcon)} size={48} />
      <PanelTitle>{title}</PanelTitle>
      <PanelText>{idleText(app)}</PanelText>
      {canStart && (
        <BlueButton
          $size="lg"
          left={<PlayIcon size={14} weight="fill" />}
          onClick={() => void preview.start().catch(() => {})}
        >
          {t`Start preview`}
        </BlueButton>
      )}
    </>
  );
});

/**
 * Null for a tab whose icon is of another kind; otherwise the url as it is, which may itself be
 * null or undefined.
 */
function iconUrlOf(icon: AppTab["tabIcon"]): string | null | undefined {
  return icon.kind === "app" ? icon.iconUrl : null;
}
