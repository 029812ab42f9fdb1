/*
 * Shows one file with its diff, or a note or picture in its place. While a load runs, the pane
 * keeps the last loaded file in view under a veil that fades in late; when the load ends, the new
 * props take over at once. FileDiff then picks the form by a fixed order of checks, and the code
 * viewer comes through a dynamic import.
 */
import { t } from "@lingui/core/macro";
import { memo, useState } from "react";
import styled from "styled-components";
import { onDemand } from "../../components/on-demand.tsx";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { fadeIn } from "../../components/tokens/fade-in.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { ZoomablePreview } from "../../components/zoomable-preview/zoomable-preview.tsx";
import { ListNote } from "./list-note.tsx";

const FileContentViewer = onDemand(
  async () =>
    (await import("../../components/code-editor/file-content-viewer.tsx")).FileContentViewer,
);

const Pane = styled.div`
  position: relative;
  display: flex;
  flex: 1;
  min-width: 0;
  min-height: 0;
  background: var(--code-bg);
`;

const Picture = styled.img`
  max-width: 100%;
  max-height: 100%;
  padding: ${spacing.xl}px;
  object-fit: contain;
  user-select: none;
`;

/** The text before stays until then: most come sooner, and an empty pane would only flicker. */
const Veil = styled.div`
  position: absolute;
  inset: 0;
  display: grid;
  place-items: center;
  background: var(--code-bg);
  animation: ${fadeIn} 150ms 300ms backwards;
`;

const Changed = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-width: 0;
`;

const ModeLine = styled.p`
  flex: none;
  padding: ${spacing.md}px ${spacing.lg}px;
  border-bottom: 1px solid var(--border);
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

interface DiffPaneProps {
  path: string | null;
  diff: string | null;
  content: string | null;
  /** The address of one that stands in place of the text. */
  picture: string | null;
  note: string | null;
  isTruncated: boolean;
  isLoading: boolean;
  /** Shown while no file is. */
  emptyText: string;
}

/** A file as it is now, with what has changed marked in it. */
export const DiffPane = memo(function DiffPane({ isLoading, ...file }: DiffPaneProps) {
  const [last, setLast] = useState(file);
  // Setting state during render makes React render again before it goes on to the children. The
  // comparison is what ends this: the rest props form a new object on each render, so without it
  // the pane would loop.
  if (!isLoading && !isSame(last, file)) setLast(file);
  const shown = isLoading ? last : file;
  // With no earlier diff to keep, only the veil is shown.
  const isFirst = isLoading && last.diff === null;
  return (
    <Pane>
      {!isFirst && <FileDiff {...shown} />}
      {isLoading && (
        <Veil>
          <Spinner />
        </Veil>
      )}
    </Pane>
  );
});

type ShownFile = Omit<DiffPaneProps, "isLoading">;

/**
 * All fields are strings, booleans or null, so comparing them by value is enough.
 */
function isSame(one: ShownFile, other: ShownFile): boolean {
  return (Object.keys(one) as (keyof ShownFile)[]).every((key) => one[key] === other[key]);
}

function FileDiff(file: ShownFile) {
  const { path, diff, content, picture, isTruncated, emptyText } = file;
  if (path && isTruncated) return <ListNote>{t`Diff too large to display`}</ListNote>;
  if (file.note) return <ListNote>{file.note}</ListNote>;
  if (picture) {
    return (
      <ZoomablePreview resetKey={picture}>
        <Picture src={picture} alt={path ?? ""} draggable={false} />
      </ZoomablePreview>
    );
  }
  // An empty content is let through, unlike null, since an emptied file or a bare mode change
  // still has something to tell.
  if (!path || !diff || content === null) return <ListNote>{emptyText}</ListNote>;
  // Looks for a whole line such as "(some text)" or "Binary files … differ", and only if there is
  // no content. Lines of the file itself begin with a space, plus or minus in a diff, so they
  // don't match.
  const [note] = (!content && diff.match(/^(Binary files .*|\(.*\))$/m)) || [];
  if (note?.startsWith("(")) return <ListNote>{note}</ListNote>;
  // Git names both versions, one of which may be /dev/null.
  if (note) return <ListNote>{t`This file can't be shown`}</ListNote>;
  const mode = modeChangeIn(diff);
  if (mode && !content) return <ListNote>{mode}</ListNote>;
  return (
    <Changed>
      {mode && <ModeLine>{mode}</ModeLine>}
      <FileContentViewer filename={path} content={content} diff={diff} />
    </Changed>
  );
}

function modeChangeIn(diff: string): string | null {
  // "old mode 100644" followed by "new mode 100755" gives "100755", so "Made executable". A diff
  // without this pair gives null.
  const [, mode] = diff.match(/^old mode \d+\nnew mode (\d+)$/m) ?? [];
  if (!mode) return null;
  return mode === "100755" ? t`Made executable` : t`No longer executable`;
}
