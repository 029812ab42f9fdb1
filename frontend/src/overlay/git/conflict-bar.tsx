import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import styled from "styled-components";
import type { Solution } from "#shared/runtime/ground/api/git-api.ts";
import type { ChangedFile } from "#shared/types/changed-files.ts";
import { Button, PlainButton, PrimaryButton } from "../../components/button/button.tsx";
import { spacing } from "../../components/tokens/sizes.ts";

const Bar = styled.div`
  display: flex;
  flex: none;
  flex-wrap: wrap;
  align-items: center;
  gap: ${spacing.sm}px;
  min-height: 36px;
  padding: ${spacing.sm}px ${spacing.lg}px;
  border-bottom: 1px solid var(--border);
`;

const Space = styled.span`
  flex: 1;
`;

interface ConflictBarProps {
  file: ChangedFile;
  versions: readonly Solution[];
  shownVersion: Solution;
  isBusy: boolean;
  onShow(version: Solution): void;
  onSolve(solution: Solution): void;
}

/** The versions of a conflicted file, to be looked at and chosen. */
export function ConflictBar(props: ConflictBarProps) {
  const { file, versions, shownVersion, isBusy, onShow, onSolve } = props;
  const labels: Record<Solution, string> = { file: t`File`, ours: t`Yours`, theirs: t`Theirs` };
  const isChosen =
    shownVersion === "file" ? !file.conflictMarkerCount : shownVersion === file.chosenSide;
  const SolveButton = shownVersion === "file" ? Button : PrimaryButton;
  return (
    <Bar>
      {versions.map((version) => (
        <PlainButton
          key={version}
          $size="sm"
          selected={version === shownVersion}
          left={
            version === file.chosenSide && (
              <CheckIcon size={12} weight="bold" aria-label={t`Chosen`} />
            )
          }
          onClick={() => onShow(version)}
        >
          {labels[version]}
        </PlainButton>
      ))}
      <Space />
      {!isChosen && (
        <SolveButton $size="sm" disabled={isBusy} onClick={() => onSolve(shownVersion)}>
          {shownVersion === "file" ? t`Mark as resolved` : t`Use this version`}
        </SolveButton>
      )}
    </Bar>
  );
}
