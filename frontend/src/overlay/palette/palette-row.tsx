/*
 * Draws one row of the palette's list as an option, with a heading above it when the row carries a
 * section label. A row with `content` is drawn by the kind of that content, as a matched line or
 * as a file; one without gets an icon, its texts, key caps and a check mark. Nothing here handles
 * the pointer: the palette finds the row through `data-row-id`, and names the selected one to
 * screen readers by `elementId`.
 */
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { FileIcon } from "@phosphor-icons/react/File";
import { compareStructural } from "mobx";
import { memo } from "react";
import styled from "styled-components";
import { iconForItemType } from "#shared/runtime/ground/icons/drive-item-icon.ts";
import type { PaletteContentView, PaletteRowView } from "#shared/types/palette.ts";
import { AppIcon } from "../../components/icon/app-icon.tsx";
import { ChipIcon } from "../../components/icon/chip-icon.tsx";
import { DriveTypeIcon } from "../../components/icon/drive-type-icon.tsx";
import { TabIconView } from "../../components/icon/tab-icon-view.tsx";
import { oneLine } from "../../components/tokens/one-line.ts";
import { Keycaps } from "./keycaps.tsx";
import { SectionHeading } from "./search-row.tsx";

const driveItemTypes = ["app", "folder", "file", "mount", "storage", "repo"];

/**
 * Only a heading that follows an option gets the gap, so the first one sits at the top of the
 * list.
 */
const Heading = styled(SectionHeading)`
  [role="option"] + & {
    margin-top: 10px;
  }
`;

/**
 * When the palette scrolls a row into view, the scroll margin keeps 32px above it, which leaves
 * room for a heading, and 6px below. Content rows skip drawing while off screen; their fixed
 * height of 28px keeps the length of the list the same all the while.
 */
const Option = styled.div`
  display: flex;
  align-items: center;
  gap: 10px;
  height: 40px;
  padding: 0 10px;
  border-radius: var(--radius-md);
  color: var(--text-secondary);
  cursor: pointer;
  user-select: none;
  scroll-margin: 32px 0 6px;

  &[aria-selected="true"] {
    background: var(--accent-soft);
    color: var(--text-primary);
  }

  &[data-content] {
    gap: 6px;
    height: 28px;
    content-visibility: auto;
  }

  &[data-content="match"] {
    padding-left: 34px;
    font-size: 12px;

    * {
      font-family: var(--font-mono);
    }
  }

  svg {
    flex: none;
  }

  small {
    color: var(--text-muted);
    font-size: 12px;
  }
`;

const IconBox = styled.span`
  display: grid;
  flex: none;
  place-items: center;
  width: 20px;
  height: 20px;
`;

const Text = styled.span`
  flex: 1;
  ${oneLine}

  small {
    margin-left: 8px;
  }

  strong {
    color: var(--text-primary);
  }
`;

const Caret = styled(CaretDownIcon)`
  width: 14px;
  transition: rotate 0.15s;
`;

/**
 * Takes the width of the name up to half the row; the folder beside it gets what is left and is
 * cut first.
 */
const FileName = styled.span`
  flex: none;
  max-width: 50%;
  ${oneLine}
`;

const LineNumber = styled.small`
  flex: none;
  min-width: 24px;
  margin-right: 4px;
  text-align: right;
`;

interface PaletteRowProps {
  row: PaletteRowView;
  elementId: string;
  isSelected: boolean;
}

/** Compared by its values: on the way from another page, every row becomes a new object. */
export const PaletteRow = memo(function PaletteRow({
  row,
  elementId,
  isSelected,
}: PaletteRowProps) {
  const { content, sectionLabel } = row;
  return (
    <>
      {sectionLabel && <Heading role="presentation">{sectionLabel}</Heading>}
      <Option
        id={elementId}
        role="option"
        aria-selected={isSelected}
        data-row-id={row.id}
        data-content={content?.kind}
      >
        {content ? <ContentParts content={content} /> : <CommandParts row={row} />}
      </Option>
    </>
  );
}, compareStructural);

/**
 * `row.selected` puts a check mark on the row and is independent of `isSelected`, which marks
 * where the keyboard is.
 */
function CommandParts({ row }: { row: PaletteRowView }) {
  return (
    <>
      <IconBox aria-hidden>{rowIcon(row)}</IconBox>
      <Text>
        {row.label}
        {row.sublabel && <small>{row.sublabel}</small>}
      </Text>
      {row.shortcutKeys && <Keycaps labels={row.shortcutKeys} />}
      {row.selected && <CheckIcon size={16} />}
    </>
  );
}

/**
 * The first hit wins, so a tab's icon goes before the item type, and the type before `iconName`.
 * With no hit the box stays empty but keeps its 20px, and the labels stay in line.
 */
function rowIcon({ tabIcon, itemType = "", iconName, label, appId, iconUrl }: PaletteRowView) {
  if (tabIcon) return <TabIconView icon={tabIcon} size={16} />;
  if (itemType === "app") return <AppIcon {...{ appId, iconUrl }} appName={label} size={16} />;
  if (driveItemTypes.includes(itemType)) {
    return <DriveTypeIcon icon={iconForItemType(itemType, { name: label })} />;
  }
  return iconName && <ChipIcon name={iconName} />;
}

function ContentParts({ content }: { content: PaletteContentView }) {
  if (content.kind === "match") {
    return (
      <>
        <LineNumber>{content.line}</LineNumber>
        <Text>
          {content.before}
          <strong>{content.match}</strong>
          {content.after}
        </Text>
      </>
    );
  }
  // The caret points down; turned by -90deg it points right for a collapsed file.
  return (
    <>
      <Caret size={12} style={{ rotate: content.collapsed ? "-90deg" : "0deg" }} />
      <FileIcon size={14} />
      <FileName>{content.fileName}</FileName>
      <Text as="small">{content.folder}</Text>
      <small>{content.matchCount}</small>
    </>
  );
}
