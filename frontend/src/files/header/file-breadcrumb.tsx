/*
 * Draws a path as names parted by slashes, where a folder can be a button that shows it in the
 * drive. The general breadcrumb gets its segments, label and callback from its caller; the one for
 * a file path takes them from the content. When space is short, the styles alone decide what gives
 * way: folders shrink well before the last name, and in a narrow pane they vanish.
 */
import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { Fragment, type ReactNode } from "react";
import styled from "styled-components";
import type { FileContent } from "#shared/runtime/files/open-file/file-content.ts";
import type { FileBreadcrumb as Segment } from "#shared/runtime/files/places/file-paths.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";

/**
 * The 400px are measured on the nearest ancestor with a `container-type`, not on this row. Without
 * such an ancestor the rule does not apply and the folders stay.
 */
const Row = styled.nav`
  display: flex;
  align-items: center;
  gap: ${spacing.field}px;
  min-width: 0;
  overflow: hidden;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
  user-select: none;

  /* Beside the controls of a narrow pane there is room for the name alone. */
  @container (max-width: 400px) {
    > :not(:last-child) {
      display: none;
    }
  }
`;

/** The folders give way before the name of the file does. */
const Place = styled.span`
  flex: 0 1000 auto;
  min-width: 0;
  max-width: 160px;
  ${oneLine}

  &:last-child {
    flex-shrink: 1;
    color: var(--text-primary);
  }
`;

/** Shows its folder in the drive. */
const Step = styled(Place).attrs({ as: "button", type: "button" })`
  padding: 0;
  border: 0;
  background: none;
  color: inherit;
  font: inherit;

  &:hover {
    color: var(--text-primary);
  }

  &:focus-visible {
    outline: 1px solid var(--accent);
  }
`;

const Separator = styled.span`
  color: var(--border-strong);
`;

interface FileBreadcrumbProps {
  /**
   * Each `id` serves as a React key, so it has to be unique within the path.
   */
  segments: readonly Segment[];
  rootIcon?: ReactNode;
  ariaLabel: string;
  /** Given the folder that the drive is to show. */
  onReveal?(path: string): void;
}

export function FileBreadcrumb(props: FileBreadcrumbProps) {
  const { segments, rootIcon, ariaLabel, onReveal } = props;
  // Fragments add no element of their own, so the names stay direct children of the row and
  // `:last-child` finds the name of the file. An empty `revealPath` makes the label the tooltip,
  // but is still what a click passes on.
  return (
    <Row aria-label={ariaLabel}>
      {rootIcon}
      {segments.map(({ id, label, revealPath, clickable }, index) => (
        <Fragment key={id}>
          {index > 0 && <Separator aria-hidden>/</Separator>}
          {clickable && onReveal ? (
            <Step title={revealPath || label} onClick={() => onReveal(revealPath)}>
              {label}
            </Step>
          ) : (
            <Place title={revealPath || label}>{label}</Place>
          )}
        </Fragment>
      ))}
    </Row>
  );
}

export const FilePathBreadcrumb = observer(function FilePathBreadcrumb(props: {
  content: FileContent;
}) {
  const { content } = props;
  // Without a container no callback is given, and then even clickable segments are drawn as plain
  // text.
  const { breadcrumbSegments: segments, containerId } = content;
  // An empty path draws nothing, so no empty navigation landmark is left behind.
  if (segments.length === 0) return null;
  return (
    <FileBreadcrumb
      segments={segments}
      ariaLabel={t`File path`}
      onReveal={containerId ? (path) => content.revealInDrive(path) : undefined}
    />
  );
});
