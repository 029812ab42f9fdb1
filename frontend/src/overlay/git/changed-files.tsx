/*
 * Draws the parts of a list of changed files: a count with a box for all files, a filter field,
 * and the rows. The state lives in the ChangedFilesView that is passed in; clicks call its press
 * or tick with a path, and the filter reports its text. One click handler on the list serves all
 * rows and finds the file by the row's data-path.
 */
import { plural, t } from "@lingui/core/macro";
import { MagnifyingGlassIcon } from "@phosphor-icons/react/MagnifyingGlass";
import { MinusIcon } from "@phosphor-icons/react/Minus";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { observer } from "mobx-react-lite";
import type { MouseEvent, Ref } from "react";
import styled from "styled-components";
import { joinList } from "#shared/locale/lists.ts";
import { formatCount } from "#shared/locale/number-texts.ts";
import { narrowed } from "#shared/runtime/ground/stores/narrowed.ts";
import type { SelectionModel } from "#shared/runtime/ground/stores/selection-model.ts";
import { RowList } from "../../components/list/row-list.tsx";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { ShortcutHint } from "../../components/tooltip/shortcut-hint.tsx";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { CheckBox } from "./check-box.tsx";
import { FilePath } from "./file-path.tsx";
import { fileStatusLabel, fileStatusMark, markColors } from "./file-status.ts";
import { ListNote } from "./list-note.tsx";
import { listRowStyle } from "./list-row-style.ts";
import type { ChangedFilesView } from "./use-changed-files.ts";

export const fileRowHeight = 28;

const Line = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.md}px;
  height: 36px;
  padding: 0 ${spacing.lg}px;
  border-bottom: 1px solid var(--border);
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;

  svg {
    flex: none;
  }

  input {
    flex: 1;
    min-width: 0;
    border: 0;
    outline: none;
    background: none;
    color: var(--text-primary);
    font-size: ${fontSizes.body}px;

    &::placeholder {
      color: var(--text-muted);
    }
  }
`;

export const FileRow = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  height: ${fileRowHeight}px;
  ${listRowStyle}
`;

/**
 * Border, icon and dot all draw in currentColor, so the one colour that FileStatus sets reaches
 * all of them.
 */
export const StatusBox = styled.span`
  display: grid;
  flex: none;
  place-items: center;
  width: 14px;
  height: 14px;
  border: 1px solid currentColor;
  border-radius: 4px;
`;

/**
 * Opting out of forced colours keeps the background; a high-contrast mode would otherwise replace
 * it and the dot could vanish.
 */
const Dot = styled.span`
  width: 4px;
  height: 4px;
  border-radius: 50%;
  forced-color-adjust: none;
  background: currentColor;
`;

/** Takes all files into the commit, or none. */
export function StagedCount({ count, toggleAll, ...view }: ChangedFilesView) {
  const stagedCount = formatCount(view.stagedCount);
  return (
    <Line>
      <CheckBox
        isChecked={view.stagedCount === count}
        aria-label={t`All files`}
        onClick={toggleAll}
      />
      {t`${stagedCount} of ${plural(count, { one: "# file", other: "# files" })}`}
    </Line>
  );
}

interface FileFilterProps {
  text: string;
  onChange(text: string): void;
  ref: Ref<HTMLInputElement>;
}

/**
 * As a label, the whole line focuses the field when clicked. The hint for "/" shows just while the
 * field holds nothing.
 */
export function FileFilter({ text, onChange, ref }: FileFilterProps) {
  return (
    <Line as="label">
      <MagnifyingGlassIcon size={14} />
      <input
        ref={ref}
        value={text}
        placeholder={t`Filter files...`}
        spellCheck={false}
        onChange={({ target }) => onChange(target.value)}
      />
      {!text && <ShortcutHint combo="/" />}
    </Line>
  );
}

export function ChangedFiles({ view }: { view: ChangedFilesView }) {
  const { visibleFiles, filter, selectedFile, selection, press, tick } = view;
  // An empty list means two things: with a filter set nothing matched it, without one there is
  // nothing to commit.
  if (visibleFiles.length === 0) {
    return <ListNote>{filter ? t`No matches` : t`No changes to commit`}</ListNote>;
  }
  // Here for all rows, so that none has handlers that change.
  const onClick = (event: MouseEvent) => {
    const target = event.target as Element;
    // The click may land on an icon or text deep in a row, so the path is sought upwards. Outside
    // a row there is none, and the click is ignored.
    const path = target.closest<HTMLElement>("[data-path]")?.dataset.path;
    if (path === undefined) return;
    // The row's box has no click handler of its own; its click bubbles up to here, and the role
    // tells ticking from pressing. The event goes along to press, which lets a click with Shift
    // extend the selection.
    if (target.closest('[role="checkbox"]')) tick(path);
    else press(path, event);
  };
  return (
    <RowList
      role="grid"
      aria-label={t`Changed files`}
      aria-multiselectable
      rows={visibleFiles}
      rowHeight={fileRowHeight}
      keyOf={({ path }) => path}
      currentKey={selectedFile}
      speechOf={({ path, staged, status }) =>
        joinList([staged ? t`${path}, ticked` : t`${path}, not ticked`, fileStatusLabel(status)])
      }
      onClick={onClick}
    >
      {({ path, status, staged }) => (
        <ChangedFileRow
          key={path}
          path={path}
          status={status}
          staged={staged}
          selection={selection}
        />
      )}
    </RowList>
  );
}

interface ChangedFileRowProps {
  path: string;
  status: string;
  staged: boolean;
  selection: SelectionModel;
}

/**
 * Each row reads the selection itself. Observer also memoises it, so a row whose props are
 * unchanged isn't drawn again with the list, provided selection stays the same object.
 */
const ChangedFileRow = observer(function ChangedFileRow(props: ChangedFileRowProps) {
  const { path, status, staged, selection } = props;
  const isSelected = narrowed(() => selection.isSelected(path));
  return (
    <FileRow role="row" aria-selected={isSelected} data-path={path}>
      <CheckBox isChecked={staged} aria-label={path} tabIndex={-1} />
      <FilePath path={path} />
      <FileStatus status={status} />
    </FileRow>
  );
});

/**
 * The mark picks icon and colour; the label gives the same status in words, for the tooltip and
 * for screen readers.
 */
export function FileStatus({ status }: { status: string }) {
  const mark = fileStatusMark(status);
  const label = fileStatusLabel(status);
  return (
    <Tooltip content={label}>
      <StatusBox role="img" aria-label={label} style={{ color: markColors[mark] }}>
        {mark === "minus" && <MinusIcon size={10} weight="bold" />}
        {mark === "plus" && <PlusIcon size={10} weight="bold" />}
        {mark === "dot" && <Dot />}
      </StatusBox>
    </Tooltip>
  );
}
