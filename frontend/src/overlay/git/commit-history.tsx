import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { joinList } from "#shared/locale/lists.ts";
import type { GitCommit } from "#shared/runtime/files/git/commit-dialog-props.ts";
import { RowList } from "../../components/list/row-list.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { formatFullDate, formatRelativeTime } from "./git-times.ts";
import { ListNote } from "./list-note.tsx";
import { listRowStyle } from "./list-row-style.ts";

const rowHeight = 48;

const Row = styled.div`
  display: grid;
  align-content: center;
  gap: ${spacing.xs}px;
  height: ${rowHeight}px;
  ${listRowStyle}

  span {
    ${oneLine}
  }
`;

const Details = styled.div`
  display: flex;
  gap: ${spacing.sm}px;
  min-width: 0;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
  white-space: nowrap;

  span:not(:first-child) {
    flex: none;
  }
`;

interface CommitHistoryProps {
  history: readonly GitCommit[];
  isLoading: boolean;
  error: string | null;
  shown: GitCommit | undefined;
  onSelect(sha: string): void;
}

export function CommitHistory(props: CommitHistoryProps) {
  const { history, isLoading, error, shown, onSelect } = props;
  if (isLoading) return <ListNote isLoading />;
  if (error) return <ListNote isError>{error}</ListNote>;
  if (history.length === 0) return <ListNote>{t`No commits found`}</ListNote>;
  return (
    <RowList
      role="listbox"
      aria-label={t`History`}
      rows={history}
      rowHeight={rowHeight}
      keyOf={({ sha }) => sha}
      currentKey={shown?.sha ?? null}
      speechOf={({ subject, author, timestamp }) =>
        joinList([subject, author, formatRelativeTime(timestamp)])
      }
      onMouseDown={(event) => event.preventDefault()}
    >
      {({ sha, shortSha, author, timestamp, subject }) => (
        <Row
          key={sha}
          role="option"
          aria-selected={sha === shown?.sha}
          onClick={() => onSelect(sha)}
        >
          <span>{subject}</span>
          <Details>
            <span>{author}</span>
            <span>•</span>
            <Tooltip content={formatFullDate(timestamp)} side="top" align="start">
              <span>{formatRelativeTime(timestamp)}</span>
            </Tooltip>
            <span>•</span>
            <span>{shortSha}</span>
          </Details>
        </Row>
      )}
    </RowList>
  );
}
