import { plural, t } from "@lingui/core/macro";
import { ArrowCircleDownIcon } from "@phosphor-icons/react/ArrowCircleDown";
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import { CloudArrowDownIcon } from "@phosphor-icons/react/CloudArrowDown";
import { XIcon } from "@phosphor-icons/react/X";
import { compareStructural } from "mobx";
import { memo, useEffect, useRef } from "react";
import styled, { keyframes } from "styled-components";
import { formatSize } from "#shared/locale/number-texts.ts";
import type { BrowserDownload } from "#shared/runtime/browser/downloads/browser-download.ts";
import { takeKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { Button } from "../../components/button/button.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";
import { PanelNote, PanelTitle } from "./panel-texts.ts";
import { pressProps } from "./press-props.ts";

export type DownloadRow = Pick<
  BrowserDownload,
  | "id"
  | "filename"
  | "state"
  | "totalBytes"
  | "receivedBytes"
  | "savedToSpace"
  | "savedToComputer"
  | "isLocalComputer"
  | "canOpen"
>;

export type DownloadsAction =
  | { type: "open" | "cancel" | "saveToDevice" | "saveToDrive" | "reveal"; downloadId: string }
  | { type: "clearCompleted" };

const Panel = styled.div`
  display: flex;
  flex-direction: column;
  width: 360px;
  max-height: min(480px, var(--radix-popover-content-available-height));
  outline: none;
`;

const Header = styled.header`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px ${spacing.lg}px ${spacing.md}px ${spacing.xl}px;
`;

const Rows = styled.ul`
  display: grid;
  gap: ${spacing.field}px;
  min-height: 0;
  margin: 0;
  padding: ${spacing.sm}px ${spacing.md}px ${spacing.md}px;
  overflow-y: auto;
  list-style: none;
`;

const Empty = styled.div`
  display: grid;
  gap: ${spacing.sm}px;
  padding: ${spacing.lg}px ${spacing.xl}px ${spacing.xl * 2}px;
  font-size: ${fontSizes.body}px;
  text-align: center;
`;

const Card = styled.li`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  padding: ${spacing.md}px;
  background: var(--fill-subtle);
  ${smoothCorners("var(--radius-lg)")}
`;

const Glyph = styled.span`
  display: flex;
  flex: none;
  color: var(--text-secondary);

  &[data-tone="success"] {
    color: var(--success);
  }

  &[data-tone="blue"] {
    color: var(--blue);
  }
`;

const Texts = styled.div`
  display: grid;
  flex: 1;
  gap: ${spacing.xs}px;
  min-width: 0;
  font-size: ${fontSizes.body}px;
`;

const Name = styled.span`
  ${oneLine}
`;

const NameButton = styled.button`
  justify-self: start;
  max-width: 100%;
  padding: 0;
  border: 0;
  background: none;
  color: inherit;
  font: inherit;
  text-decoration: underline;
  text-underline-offset: 2px;
  ${oneLine}
`;

const slide = keyframes`
  from { transform: translateX(-100%); }
  to { transform: translateX(250%); }
`;

const Track = styled.div`
  height: 3px;
  margin-top: ${spacing.xs}px;
  border-radius: 2px;
  background: var(--fill-hover);
  overflow: hidden;
`;

const Fill = styled.div`
  height: 100%;
  border-radius: inherit;
  background: var(--blue);

  &[data-sliding] {
    animation: ${slide} 1.4s linear infinite;
  }
`;

/** What a tab has saved, and where each file can go. */
export function DownloadsPanel(props: { downloads: readonly DownloadRow[] } & PanelContentProps) {
  const { downloads } = props;
  const send: (action: DownloadsAction) => void = props.onAction;
  const canClear = downloads.some(({ state }) => state !== "in_progress");
  const panel = useRef<HTMLDivElement>(null);
  // Its first button may be the one that cancels.
  useEffect(() => takeKeyboard(() => panel.current?.focus({ preventScroll: true })), []);
  return (
    <Panel ref={panel} tabIndex={-1}>
      <Header>
        <div>
          <PanelTitle>{t`Downloads`}</PanelTitle>
          <PanelNote>
            {plural(downloads.length, { one: "# item in this tab", other: "# items in this tab" })}
          </PanelNote>
        </div>
        {canClear && (
          <Button $size="sm" {...pressProps(() => send({ type: "clearCompleted" }))}>
            {t`Clear`}
          </Button>
        )}
      </Header>
      {downloads.length === 0 ? (
        <Empty>
          {t`No downloads yet`}
          <PanelNote>{t`Downloads from this tab will appear here.`}</PanelNote>
        </Empty>
      ) : (
        <Rows>
          {downloads.map((download) => (
            <DownloadCard key={download.id} download={download} send={props.onAction} />
          ))}
        </Rows>
      )}
    </Panel>
  );
}

interface CardProps {
  download: DownloadRow;
  send: (action: DownloadsAction) => void;
}

/** Each message brings all rows anew, and mostly one of them has changed. */
const DownloadCard = memo(function DownloadCard({ download, send }: CardProps) {
  const { canOpen, filename, id: downloadId, state } = download;
  return (
    <Card>
      <StateGlyph state={state} />
      <Texts>
        {canOpen ? (
          <NameButton
            type="button"
            title={filename}
            {...pressProps(() => send({ type: "open", downloadId }))}
          >
            {filename}
          </NameButton>
        ) : (
          <Name title={filename}>{filename}</Name>
        )}
        <PanelNote>{statusText(download)}</PanelNote>
        {state === "in_progress" && <Progress download={download} />}
      </Texts>
      <RowButtons download={download} send={send} />
    </Card>
  );
}, isSameRow);

function isSameRow(before: CardProps, after: CardProps): boolean {
  return compareStructural(before.download, after.download);
}

function StateGlyph({ state }: Pick<DownloadRow, "state">) {
  if (state === "completed") {
    return (
      <Glyph data-tone="success">
        <CheckCircleIcon size={20} weight="fill" />
      </Glyph>
    );
  }
  if (state === "in_progress") {
    return (
      <Glyph data-tone="blue">
        <ArrowCircleDownIcon size={20} weight="fill" />
      </Glyph>
    );
  }
  return (
    <Glyph>
      <XIcon size={20} weight="bold" />
    </Glyph>
  );
}

function Progress({ download }: { download: DownloadRow }) {
  const { filename, receivedBytes, totalBytes } = download;
  const isKnown = totalBytes > 0;
  const percent = isKnown ? Math.min(100, (receivedBytes / totalBytes) * 100) : 40;
  return (
    <Track
      role="progressbar"
      aria-label={filename}
      aria-valuenow={isKnown ? Math.round(percent) : undefined}
    >
      <Fill data-sliding={!isKnown || undefined} style={{ width: `${percent}%` }} />
    </Track>
  );
}

function RowButtons({ download, send }: CardProps) {
  const { id: downloadId, isLocalComputer, savedToComputer, savedToSpace, state } = download;
  const isLeft = state === "completed" && !savedToSpace && !savedToComputer;
  return (
    <>
      {state === "in_progress" && (
        <IconButton
          $variant="plain"
          title={t`Cancel`}
          aria-label={t`Cancel`}
          {...pressProps(() => send({ type: "cancel", downloadId }))}
        >
          <XIcon size={14} />
        </IconButton>
      )}
      {isLeft && (
        <>
          <Button
            $size="sm"
            title={t`Save to this computer`}
            {...pressProps(() => send({ type: "saveToDevice", downloadId }))}
          >
            {t`Save`}
          </Button>
          <Button
            $size="sm"
            title={t`Save to space`}
            {...pressProps(() => send({ type: "saveToDrive", downloadId }))}
          >
            {t`Save to space`}
          </Button>
        </>
      )}
      {savedToSpace && (
        <Glyph
          data-tone="success"
          role="img"
          aria-label={t`Saved to space`}
          title={t`Saved to space`}
        >
          <CloudArrowDownIcon size={18} />
        </Glyph>
      )}
      {savedToComputer && isLocalComputer && (
        <Button
          $size="sm"
          title={t`Show in folder`}
          {...pressProps(() => send({ type: "reveal", downloadId }))}
        >
          {t`Show`}
        </Button>
      )}
      {savedToComputer && !isLocalComputer && (
        <Glyph
          data-tone="success"
          role="img"
          aria-label={t`Saved on another computer`}
          title={t`Saved on another computer`}
        >
          <CheckCircleIcon size={18} />
        </Glyph>
      )}
    </>
  );
}

function statusText(download: DownloadRow): string {
  const { isLocalComputer, receivedBytes, savedToComputer, savedToSpace, state, totalBytes } =
    download;
  if (state === "cancelled") return t`Cancelled`;
  if (state === "interrupted") return t`Failed`;
  if (state === "in_progress") {
    const received = formatSize(receivedBytes);
    return totalBytes > 0 ? `${received} / ${formatSize(totalBytes)}` : received;
  }
  const places = [
    savedToSpace && t`Saved to space`,
    savedToComputer && (isLocalComputer ? t`Saved to this computer` : t`Saved to another computer`),
  ].filter(Boolean);
  return places.join(" · ") || formatSize(totalBytes || receivedBytes);
}
