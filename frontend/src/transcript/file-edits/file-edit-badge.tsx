import { t } from "@lingui/core/macro";
import styled from "styled-components";
import {
  fileEditBadge,
  fileEditSummary,
  type LineStats,
} from "#shared/runtime/conversation/thread/display/file-edit-lines.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";

const Badge = styled.span`
  display: inline-flex;
  flex: none;
  gap: 5px;
  font-weight: 400;
  white-space: nowrap;
`;

const Added = styled.span`
  color: var(--success);
`;

const Removed = styled.span`
  color: var(--error);
`;

interface FileEditBadgeProps {
  editType: string | undefined;
  isDelete: boolean;
  isRunning: boolean;
  lineStats: LineStats | null;
  /** The edit has failed, or was cancelled. */
  isTerminal?: boolean;
}

/** "(new) +10", "+3 -1" or "(deleted) -3". */
export function FileEditBadge(props: FileEditBadgeProps) {
  const { editType, isDelete, isRunning, lineStats, isTerminal } = props;
  const info = fileEditBadge(editType, isDelete, isRunning, lineStats, isTerminal);
  if (!info) return null;
  const summary = fileEditSummary(editType, isDelete, lineStats);
  const badge = (
    <Badge>
      {info.badge === "deleted" && <Removed>{t`(deleted)`}</Removed>}
      {info.badge === "new" && <Added>{t`(new)`}</Added>}
      {info.added > 0 && <Added>+{info.added}</Added>}
      {info.removed > 0 && <Removed>-{info.removed}</Removed>}
    </Badge>
  );
  if (!summary) return badge;
  return (
    <Tooltip content={summary} side="top" delayDuration={300}>
      {badge}
    </Tooltip>
  );
}
