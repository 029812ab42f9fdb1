/*
 * Draws the bar above an app's surfaces: the view switch at the start, the preview's address or
 * status in the middle, and the tools with the next step at the end. What it shows is read from
 * the observable tab and app, and a click calls a method there, so the bar follows their state and
 * keeps none of it itself. The middle part and the preview's own buttons appear in preview mode
 * alone, while the switch and the draft controls stay in both modes. As the bar narrows, labels
 * give way to icons first, and then the row wraps.
 */
import { t } from "@lingui/core/macro";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { ArrowSquareOutIcon } from "@phosphor-icons/react/ArrowSquareOut";
import { PlayIcon } from "@phosphor-icons/react/Play";
import { StopIcon } from "@phosphor-icons/react/Stop";
import { WrenchIcon } from "@phosphor-icons/react/Wrench";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import styled, { css, keyframes } from "styled-components";
import type { AppTab } from "#shared/runtime/apps/app-tab/app-tab.ts";
import type { AppWebView } from "#shared/runtime/apps/app-tab/app-web-view.ts";
import type { OpenApp } from "#shared/runtime/apps/app-tab/open-app.ts";
import { pageLabel } from "#shared/runtime/apps/app-tab/page-label.ts";
import { Button } from "../../components/button/button.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import { SegmentedControl } from "../../components/form/segmented-control.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { DraftControls } from "./draft-controls.tsx";
import { useNextStepFocus } from "./use-next-step-focus.ts";

/**
 * The outer columns share the free space equally, which keeps the address centred, and do not
 * shrink below their content. A container cannot query itself, so the 440px query here measures
 * the nearest container outside the bar, while the children query the one named toolbar. That one
 * is measured without the bar's side padding, so the children switch slightly earlier than the bar
 * wraps.
 */
const Bar = styled.header`
  display: grid;
  flex: none;
  grid-template-columns: minmax(max-content, 1fr) minmax(0, 280px) minmax(max-content, 1fr);
  align-items: center;
  gap: ${spacing.md}px;
  height: 48px;
  padding: 0 ${spacing.lg}px;
  border-bottom: 1px solid var(--border);
  container: toolbar / inline-size;

  /* What has no room beside the views goes below them: the next step must stay in reach. */
  @container (max-width: 440px) {
    display: flex;
    flex-wrap: wrap;
    height: auto;
    padding-block: 9px;
  }
`;

/** What the views and the tools leave. */
const AddressPlace = styled.div`
  flex: 1;
  grid-column: 2;
  min-width: 0;
  container: address / inline-size;
`;

/**
 * Two containers decide here: toolbar is the whole bar, address is just the place left between the
 * views and the tools. At 50px or less the online controls vanish, while the other tones keep
 * their dot.
 */
const Address = styled.div`
  display: flex;
  align-items: center;
  justify-content: center;
  height: 28px;
  overflow: clip;
  border-radius: 14px;
  background: var(--fill-hover);
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;

  &[data-tone="offline"] {
    background: none;
  }

  > button {
    border-radius: 14px;
  }

  @container toolbar (max-width: 440px) {
    > [data-wide] {
      display: none;
    }
  }

  /* Too narrow for a button and the dot. */
  @container address (max-width: 50px) {
    &[data-tone="online"] {
      display: none;
    }
  }
`;

const Label = styled.span`
  display: flex;
  flex: 1;
  align-items: center;
  justify-content: center;
  gap: ${spacing.field}px;
  min-width: 0;
`;

/**
 * In a narrow bar the name is gone for screen readers too, so the elements around it carry the
 * same text as aria-label.
 */
const Name = styled.span`
  ${oneLine}

  @container toolbar (max-width: 440px) {
    display: none;
  }
`;

const CopyButton = styled.button`
  display: flex;
  flex: 1;
  min-width: 0;
  height: 100%;
  padding: 0 ${spacing.sm}px;
  border: none;
  background: none;
  color: inherit;
  font: inherit;
`;

const pulse = keyframes`
  50% { opacity: 0.4; }
`;

/**
 * Without forced-color-adjust, a high contrast mode would replace the background and the tones
 * would look alike. A tone with no rule below, such as "offline", keeps the muted colour.
 */
const Dot = styled.span`
  flex: none;
  width: 6px;
  height: 6px;
  border-radius: 50%;
  forced-color-adjust: none;
  background: var(--text-muted);

  &[data-tone="online"] {
    background: var(--success);
  }

  &[data-tone="unavailable"] {
    background: var(--error);
  }

  &[data-tone="loading"] {
    background: var(--blue);
    animation: ${pulse} 1.8s ease-in-out infinite;
  }
`;

/**
 * DraftStatus measures the first and the last child of the header to see whether its text fits, so
 * this must stay the first child and Tools the last. Aligning to the start keeps the box as wide
 * as its content; stretched over its column, it would count free space as used.
 */
const Views = styled.div`
  justify-self: start;
`;

/**
 * The label is squeezed to no width instead of being taken out with display: none, so its text can
 * still name the button for screen readers. The negative margin takes back the spacing beside the
 * icon.
 */
const iconAlone = css`
  padding-inline: ${spacing.field}px;

  [data-label],
  [data-button-loading-label] {
    width: 0;
    margin-left: -${spacing.field}px;
    overflow: hidden;
  }
`;

/** Where it is narrow, icons say the same. The label of the next step stays for longest. */
const Tools = styled.div`
  display: flex;
  grid-column: 3;
  justify-self: end;
  gap: ${spacing.field}px;
  margin-left: auto;

  @container toolbar (max-width: 816px) {
    > button:not([data-next-step="true"]) {
      ${iconAlone}
    }
  }

  @container toolbar (max-width: 440px) {
    gap: ${spacing.sm}px;

    > button {
      ${iconAlone}
    }
  }
`;

/** Tells how the preview of an app stands, and starts and stops it. */
export const AppToolbar = observer(function AppToolbar(props: { tab: AppTab; app: OpenApp }) {
  const { tab, app } = props;
  const isPreview = tab.viewMode === "preview";
  // The result is spread onto Tools, the element around the share and draft buttons, so it has to
  // consist of props for that element.
  const nextStepFocus = useNextStepFocus(app);
  // The control's action is also the name of the method called on app.preview: "stop" shows the
  // stop icon and runs app.preview.stop(). A rejection is swallowed at the click, which avoids an
  // unhandled promise rejection. The status tone picks the middle part: "online" gives the page
  // controls, and other tones give a dot with the label.
  const { intentControl: control, toolbarStatus: status } = app;
  return (
    <Bar data-allow-shell-tab-focus="true">
      <ViewSwitch tab={tab} app={app} />
      {isPreview && app.canPreview && (
        <AddressPlace>
          <Address data-tone={status.tone}>
            {status.tone === "online" ? (
              <PageControls tab={tab} app={app} />
            ) : (
              <Tooltip content={status.label} side="bottom">
                <Label role="img" aria-label={status.label}>
                  <Dot data-tone={status.tone} />
                  <Name>{status.label}</Name>
                </Label>
              </Tooltip>
            )}
          </Address>
        </AddressPlace>
      )}
      <Tools {...nextStepFocus}>
        {isPreview && app.phase.kind === "running" && app.preview.nativePage && (
          <DevToolsButton view={app.preview.view} />
        )}
        {isPreview && control && (
          <Tooltip content={control.title} side="bottom">
            <Button
              disabled={control.disabled}
              left={
                control.action === "stop" ? (
                  <StopIcon size={12} weight="fill" />
                ) : (
                  <PlayIcon size={12} weight="fill" />
                )
              }
              onClick={() => void app.preview[control.action]().catch(() => {})}
            >
              <span data-label>{control.label}</span>
            </Button>
          </Tooltip>
        )}
        <DraftControls app={app} />
      </Tools>
    </Bar>
  );
});

const ViewSwitch = observer(function ViewSwitch({ tab, app }: { tab: AppTab; app: OpenApp }) {
  // The const assertions keep the ids as literal types, so onChange hands setViewMode a known mode
  // and not just a string. An app without a page gets the manage option alone.
  const preview = { id: "preview", label: t`Preview` } as const;
  const tooltip = t`General, access, activity, contents, and settings`;
  const manage = { id: "manage", label: t`Manage`, tooltip } as const;
  return (
    <Views>
      <SegmentedControl
        size="small"
        options={app.isWithoutPage ? [manage] : [preview, manage]}
        value={tab.viewMode}
        onChange={(mode) => tab.setViewMode(mode)}
      />
    </Views>
  );
});

const DevToolsButton = observer(function DevToolsButton({ view }: { view: AppWebView }) {
  // Whether the tools are open is read from the view and not remembered here, so the button also
  // follows a change that did not start with a click on it.
  const isOpen = view.isDevToolsOpen;
  return (
    <Tooltip
      content={isOpen ? t`Close developer tools` : t`Open Chrome DevTools for this preview`}
      side="bottom"
    >
      <Button
        selected={isOpen}
        left={<WrenchIcon size={14} weight={isOpen ? "fill" : "regular"} />}
        onClick={() => view.openDevTools()}
      >
        <span data-label>{t`Tools`}</span>
      </Button>
    </Tooltip>
  );
});

/**
 * Rendered for the "online" tone only. Stop and refresh share one place: while the view navigates
 * the button stops it, otherwise it refreshes through app.preview.
 */
const PageControls = observer(function PageControls({ tab, app }: { tab: AppTab; app: OpenApp }) {
  const { view } = app.preview;
  // The tab's title steps in when the page has no label, that is null or undefined; an empty label
  // would be kept.
  const label = pageLabel(view) ?? tab.title;
  // Serves as tooltip and as accessible name, since the visible name is hidden in a narrow bar. A
  // label "Home" gives "Home · Copy preview URL".
  const copyText = t`${label} · Copy preview URL`;
  return (
    <>
      {view.isNavigating ? (
        <Tooltip content={t`Stop loading`} side="bottom">
          <IconButton $variant="plain" aria-label={t`Stop loading`} onClick={() => view.stop()}>
            <XIcon size={14} />
          </IconButton>
        </Tooltip>
      ) : (
        <Tooltip content={t`Refresh`} side="bottom">
          <IconButton
            $variant="plain"
            aria-label={t`Refresh`}
            onClick={() => void app.preview.refresh()}
          >
            <ArrowClockwiseIcon size={14} />
          </IconButton>
        </Tooltip>
      )}
      <Tooltip content={copyText} side="bottom">
        <CopyButton type="button" aria-label={copyText} onClick={() => void app.copyPreviewUrl()}>
          <Label>
            <Dot data-tone="online" />
            <Name>{label}</Name>
          </Label>
        </CopyButton>
      </Tooltip>
      <Tooltip content={t`Open in browser`} side="bottom">
        <IconButton
          $variant="plain"
          data-wide
          aria-label={t`Open in browser`}
          onClick={() => void app.openPreviewInBrowser()}
        >
          <ArrowSquareOutIcon size={14} />
        </IconButton>
      </Tooltip>
    </>
  );
});
