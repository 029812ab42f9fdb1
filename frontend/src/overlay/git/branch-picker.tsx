/*
 * Turns what BranchList reports into actions sent through onAction: typing, moving, hovering and
 * choosing each have their own type. It holds no state itself, so the filter, the selection and
 * the branches come in as props.
 */
import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { UnseenDialogTitle } from "../../components/modal/dialog-speech.tsx";
import type { PanelContentProps } from "../panel-content.ts";
import { BranchList } from "./branch-list.tsx";
import type { BranchPickerAction, BranchPickerProps } from "./git-actions.ts";

/**
 * At most 440px high: a 500px window gives 404px, and in windows below 376px the minimum of 280px
 * holds.
 */
const Frame = styled.div`
  display: flex;
  flex-direction: column;
  min-height: 280px;
  height: min(440px, 100vh - 96px);
`;

/** Switches a repository to another branch. */
export function BranchPicker(props: BranchPickerProps & PanelContentProps) {
  const { repoName, filter } = props;
  const send = (action: BranchPickerAction) => props.onAction(action);
  return (
    <Frame>
      <UnseenDialogTitle>{t`Switch branch on ${repoName}`}</UnseenDialogTitle>
      <BranchList
        {...props}
        placeholder={t`Switch branch on ${repoName}...`}
        emptyText={filter ? t`No matching branches` : t`No branches found`}
        currentTag={t`current`}
        onFilter={(value) => send({ type: "set-filter", value })}
        onMove={(delta) => send({ type: "move", delta })}
        onHover={(index) => send({ type: "hover", index })}
        onChoose={({ name }) => send({ type: "switch", branchName: name })}
      />
    </Frame>
  );
}
