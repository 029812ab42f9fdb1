/*
 * Shows a filter field over a list of branches, and reports typing, moving, hovering and choosing
 * through callbacks. The selection isn't kept here: the owner passes selectedIdx, and gets a step
 * or an index back to change it. The focus stays in the field, so the field's key handler serves
 * the list below, with branchKeyAction turning a key into what it does.
 */
import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { GitBranchIcon } from "@phosphor-icons/react/GitBranch";
import { type KeyboardEvent, useEffect, useRef } from "react";
import styled from "styled-components";
import { joinList } from "#shared/locale/lists.ts";
import type { GitBranch } from "#shared/runtime/files/git/branch-picker-state.ts";
import { takeKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { SearchField } from "../../components/form/search-field.tsx";
import { RowList } from "../../components/list/row-list.tsx";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { useTypedText } from "../account-gate/use-typed-text.ts";
import type { BranchPickerProps } from "./git-actions.ts";
import { ListNote } from "./list-note.tsx";

/**
 * In pixels. The row's style and RowList both take it, so that what the list is told matches what
 * is drawn.
 */
const rowHeight = 32;

const Filter = styled.div`
  flex: none;
  padding: ${spacing.md}px;
  border-bottom: 1px solid var(--border);
`;

const Rows = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-height: 0;
  padding: ${spacing.sm}px ${spacing.md}px;
`;

const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  height: ${rowHeight}px;
  padding: 0 ${spacing.md}px;
  color: var(--text-secondary);
  font-size: ${fontSizes.body}px;
  ${smoothCorners("var(--radius-md)")}

  &[aria-selected="true"] {
    background: var(--fill-hover);
  }

  &[aria-current] {
    color: var(--text-primary);
  }

  &[aria-disabled] {
    opacity: 0.5;
    cursor: progress;
  }

  svg {
    flex: none;
  }
`;

const Name = styled.span`
  flex: 1;
  min-width: 0;
  ${oneLine}
`;

const Tag = styled.small`
  color: var(--text-muted);
  font-size: 11px;
`;

export interface BranchListProps extends Omit<BranchPickerProps, "repoName"> {
  placeholder: string;
  emptyText: string;
  /** Stands at the branch that is checked out. */
  currentTag?: string;
  onFilter(text: string): void;
  /**
   * A step relative to the selection. It isn't clamped here: at index 0 ArrowUp still reports -1,
   * and keeping the index in range falls to the owner.
   */
  onMove(step: 1 | -1): void;
  onHover(index: number): void;
  onChoose(branch: GitBranch): void;
}

/** A field, and below it the branches that match what is typed there. It takes the keyboard. */
export function BranchList(props: BranchListProps) {
  const [text, type] = useTypedText(props.filter, props.onFilter);
  const field = useRef<HTMLInputElement>(null);
  // Runs once on mount; preventScroll keeps the focusing from scrolling the field into view.
  useEffect(() => takeKeyboard(() => field.current?.focus({ preventScroll: true })), []);

  const onKeyDown = (event: KeyboardEvent) => {
    // While an input method composes, Enter and the arrows belong to it: Enter there confirms text
    // and mustn't choose a branch.
    const act = isComposingKey(event.nativeEvent) ? null : branchKeyAction(event.key, props);
    if (!act) return;
    // Just for keys that act, so that the arrows don't also move the caret while letters still
    // type.
    event.preventDefault();
    act();
  };
  return (
    <>
      <Filter>
        <SearchField
          ref={field}
          value={text}
          placeholder={props.placeholder}
          onChange={type}
          onKeyDown={onKeyDown}
        />
      </Filter>
      <BranchRows {...props} />
    </>
  );
}

/** What a key does in a list of branches. */
export function branchKeyAction(
  key: string,
  {
    branches,
    selectedIdx,
    onMove,
    onChoose,
  }: Pick<BranchListProps, "branches" | "selectedIdx" | "onMove" | "onChoose">,
): (() => void) | null {
  // Undefined when the index lies outside the list, as 0 does when nothing matches; Enter then
  // does nothing and keeps its default.
  const branch = branches[selectedIdx];
  if (key === "ArrowDown") return () => onMove(1);
  if (key === "ArrowUp") return () => onMove(-1);
  return key === "Enter" && branch ? () => onChoose(branch) : null;
}

function BranchRows(props: BranchListProps) {
  // switching names the branch being switched to, or is null. While it is set every row is marked
  // disabled, but just the named one gets a spinner.
  const { branches, loading, switching, error, selectedIdx, emptyText, currentTag } = props;
  const { onChoose, onHover } = props;

  // The order matters: while loading, neither an old error nor an empty list is reported, and an
  // error hides any branches that are still there.
  if (loading) return <ListNote isLoading />;
  if (error) return <ListNote isError>{error}</ListNote>;
  if (branches.length === 0) return <ListNote>{emptyText}</ListNote>;

  return (
    <Rows>
      <RowList
        role="listbox"
        aria-label={t`Branches`}
        rows={branches}
        rowHeight={rowHeight}
        keyOf={({ name }) => name}
        currentKey={branches[selectedIdx]?.name ?? null}
        speechOf={({ name, current }) => (current ? joinList([name, t`current`]) : name)}
        // The field keeps the keyboard.
        onMouseDown={(event) => event.preventDefault()}
      >
        {(branch, index) => (
          <Row
            key={branch.name}
            role="option"
            aria-selected={index === selectedIdx}
            aria-current={branch.current || undefined}
            aria-disabled={switching !== null || undefined}
            // Not on entering: the arrow keys scroll branches under a pointer that rests.
            onPointerMove={() => index !== selectedIdx && onHover(index)}
            onClick={() => onChoose(branch)}
          >
            {branch.current ? <CheckIcon size={14} weight="bold" /> : <GitBranchIcon size={14} />}
            <Name>{branch.name}</Name>
            {switching === branch.name && <Spinner size={12} />}
            {branch.current && currentTag && <Tag>{currentTag}</Tag>}
          </Row>
        )}
      </RowList>
    </Rows>
  );
}
