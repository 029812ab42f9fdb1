/*
 * Holds the panels that stand where a file would be: while it loads, after its load has failed, or
 * when there is no view for it. They share one centred column. The loading panel and the notice
 * observe the content and follow its changes. The failure panel is given its text and its retry
 * from outside, so each caller decides how the file is loaded again.
 */
import { t } from "@lingui/core/macro";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { FileIcon } from "@phosphor-icons/react/File";
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import { Button } from "../components/button/button.tsx";
import { Spinner } from "../components/spinner/spinner.tsx";
import { fadeIn } from "../components/tokens/fade-in.ts";
import { oneLine } from "../components/tokens/one-line.ts";
import { bodyLineHeight, fontSizes, spacing } from "../components/tokens/sizes.ts";

/**
 * Grows to fill a flex parent, and `min-height: 0` lets it become smaller than its content.
 * `overflow-wrap` breaks a long path inside an error text that has no spaces to break at.
 */
const Column = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  align-items: center;
  justify-content: center;
  gap: ${spacing.lg}px;
  min-height: 0;
  padding: ${spacing.xl}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
  text-align: center;
  overflow-wrap: anywhere;

  svg {
    flex: none;
    color: var(--text-muted);
  }
`;

/** Most files are there before it would show. */
const Waiting = styled(Column)`
  animation: ${fadeIn} 150ms 200ms both;
`;

/**
 * Items of a centred column are not stretched to its width, so the limit is needed to keep a long
 * name within it.
 */
const Name = styled.div`
  max-width: 100%;
  color: var(--text-primary);
  font-family: var(--font-mono);
  ${oneLine}
`;

const Extension = styled.span`
  padding: 1px 8px;
  border-radius: 999px;
  background: var(--fill-subtle);
  color: var(--text-muted);
  font-family: var(--font-mono);
  font-size: ${fontSizes.small}px;
`;

export const FileLoading = observer(function FileLoading({ content }: { content: FileContent }) {
  // Only a null or undefined detail gives way to the general text. The role has screen readers
  // announce changes without breaking into what they are saying.
  return (
    <Waiting role="status">
      <Spinner size={24} color="var(--text-muted)" />
      {content.statusDetail ?? t`Loading…`}
    </Waiting>
  );
});

interface FileFailureProps {
  text?: string;
  onRetry(): void;
}

/**
 * The default is worked out at each call, not once for the module, so it is in the language active
 * then. It stands in for undefined only: an empty text would be shown as empty.
 */
export function FileFailure({ text = t`Failed to load file`, onRetry }: FileFailureProps) {
  return (
    <Column role="alert">
      <FileIcon size={48} />
      <span data-selectable>{text}</span>
      <Button left={<ArrowClockwiseIcon size={14} />} onClick={() => onRetry()}>
        {t`Retry`}
      </Button>
    </Column>
  );
}

interface FileNoticeProps {
  content: FileContent;
  /** Why the file is not shown. */
  children: ReactNode;
}

/** Stands in the place of a file that cannot be shown. */
export const FileNotice = observer(function FileNotice({ content, children }: FileNoticeProps) {
  // The badge puts the dot in front itself, so "zip" reads ".zip"; an empty extension leaves the
  // badge out. The title of the name gives it in full where the line is cut.
  const { fileExtension, fileName } = content;
  return (
    <Column>
      <FileIcon size={64} />
      <Name title={fileName}>{fileName}</Name>
      {fileExtension && <Extension>.{fileExtension}</Extension>}
      {children}
      {content.canDownload && (
        <Button
          left={<DownloadSimpleIcon size={14} />}
          onClick={() => void content.download()}
        >{t`Download`}</Button>
      )}
    </Column>
  );
});
