import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { observer } from "mobx-react-lite";
import { memo } from "react";
import styled from "styled-components";
import {
  categoryLabel,
  type MentionRow,
} from "#shared/runtime/conversation/mentions/mention-rows.ts";
import { itemSubtitle } from "#shared/runtime/ground/icons/item-subtitle.ts";
import { pageUrlOf } from "#shared/url/mention-links.ts";
import { ChipIcon } from "../../components/icon/chip-icon.tsx";
import { MentionIcon } from "../../components/links/link-icon.tsx";
import { TabMarker } from "../../components/links/mention-chip.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { spacing } from "../../components/tokens/sizes.ts";
import type { MentionPopup } from "./mention-popup.ts";

export const MenuRow = styled.div`
  display: flex;
  flex: none;
  align-items: center;
  gap: ${spacing.md}px;
  height: 30px;
  padding: 0 10px;
  ${smoothCorners("20px")}

  &[aria-selected="true"] {
    background: var(--bg-active);
  }
`;

export const Divider = styled.div`
  flex: none;
  height: 1px;
  margin: ${spacing.sm}px 10px;
  background: var(--border);
`;

const Icon = styled.span`
  position: relative;
  display: grid;
  flex: none;
  place-content: center;
  width: 16px;
  color: var(--text-secondary);
`;

const Label = styled.span`
  ${oneLine}
`;

const Detail = styled(Label)`
  flex: 1;
  color: var(--text-muted);
`;

const categoryIcons = {
  browser: "globe",
  terminal: "terminal",
  tabs: "browser",
  apps: "package",
  files: "folder",
  threads: "chats-circle",
};

export function rowKey(row: MentionRow, index: number): string {
  switch (row.kind) {
    case "candidate":
      return row.candidate.id;
    case "category":
      return `category:${row.categoryId}`;
    case "action":
      return row.action.id === "mode" ? `mode:${row.action.mode}` : `action:${row.action.id}`;
    case "separator":
      return `separator:${index}`;
  }
}

interface MentionMenuRowProps {
  id: string;
  popup: MentionPopup;
  row: MentionRow;
  index: number;
  isSelected: boolean;
}

export const MentionMenuRow = memo(function MentionMenuRow(props: MentionMenuRowProps) {
  const { id, popup, row, index, isSelected } = props;
  if (row.kind === "separator") return <Divider />;
  return (
    <MenuRow
      id={id}
      role="option"
      aria-selected={isSelected}
      // Not on entering: rows that scroll under a resting pointer would take the keys' selection.
      onMouseMove={() => popup.picker.setSelectedIndex(index)}
      onMouseDown={() => popup.choose(row)}
    >
      <RowContent row={row} />
    </MenuRow>
  );
});

interface RowContentProps {
  row: Exclude<MentionRow, { kind: "separator" }>;
}

const RowContent = observer(function RowContent({ row }: RowContentProps) {
  if (row.kind === "candidate") {
    const { candidate } = row;
    return (
      <>
        <Icon aria-hidden="true">
          <MentionIcon candidate={{ ...candidate, pageUrl: pageUrlOf(candidate) }} />
          {candidate.showTabMarker && <TabMarker />}
        </Icon>
        <Label>{candidate.label}</Label>
        <Detail>{itemSubtitle(candidate)}</Detail>
      </>
    );
  }
  if (row.kind === "action") {
    const { iconName, color, label, description } = row.action;
    return (
      <>
        <Icon style={{ color }}>
          <ChipIcon name={iconName} size={16} />
        </Icon>
        <Label>{label}</Label>
        <Detail>{description}</Detail>
      </>
    );
  }
  return (
    <>
      <Icon>
        <ChipIcon name={categoryIcons[row.categoryId]} size={16} />
      </Icon>
      <Label>{categoryLabel(row.categoryId)}</Label>
      <Detail />
      <CaretRightIcon size={12} />
    </>
  );
});
