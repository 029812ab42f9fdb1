/*
 * Shows an item's name, icon and kind above a list of its facts. The raw fields become label and
 * value pairs first, with sizes and times turned into text, and pairs without a value are then
 * left out. It keeps no state, and closing is only reported through onAction.
 */
import { t } from "@lingui/core/macro";
import { FileIcon } from "@phosphor-icons/react/File";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import styled from "styled-components";
import { dateFormat } from "#shared/locale/date-texts.ts";
import { formatSize } from "#shared/locale/number-texts.ts";
import { ModalBody, ModalHeader } from "../../components/modal/modal-header.tsx";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { PanelContentProps } from "../panel-content.ts";

export interface DriveItemInfoFields {
  name: string;
  type: string;
  path: string;
  /** In bytes. */
  size: number | null;
  /** In ISO 8601. */
  createdAt: string | null;
  modifiedAt: string | null;
}

const Kind = styled.div`
  display: grid;
  justify-items: center;
  gap: ${spacing.md}px;
  margin-bottom: ${spacing.xl}px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

const Tile = styled.span`
  display: flex;
  align-items: center;
  justify-content: center;
  width: 56px;
  height: 56px;
  background: var(--fill-subtle);
  color: var(--text-secondary);
  ${smoothCorners("14px")}
`;

/**
 * The second column may shrink below the width of its content, so a long path can't widen the
 * grid. The full value stays readable in the title of its cell.
 */
const Facts = styled.dl`
  display: grid;
  grid-template-columns: auto minmax(0, 1fr);
  gap: ${spacing.md}px ${spacing.xl}px;
  margin: 0;
  font-size: ${fontSizes.body}px;

  dt {
    color: var(--text-muted);
  }

  dd {
    margin: 0;
    text-align: right;
    ${oneLine}
  }
`;

/** What there is to know of an item of the drive. */
export function DriveItemInfo(props: PanelContentProps & DriveItemInfoFields) {
  const { name, type, path, size, createdAt, modifiedAt, onAction } = props;
  // In the order shown. The labels also serve as React keys, so they must differ from each other.
  // The wrapper around each pair has no box of its own, which makes the term and its value cells
  // of the grid.
  const facts = [
    [t`Path`, path],
    [t`Size`, size ? formatSize(size) : null],
    [t`Modified`, timeText(modifiedAt)],
    [t`Created`, timeText(createdAt)],
  ];
  return (
    <>
      <ModalHeader title={name} onClose={() => onAction({ type: "close" })} />
      <ModalBody>
        <Kind>
          <Tile>{type === "folder" ? <FolderIcon size={28} /> : <FileIcon size={28} />}</Tile>
          {kindText(type)}
        </Kind>
        <Facts>
          {facts.map(
            ([label, value]) =>
              value && (
                <div key={label} style={{ display: "contents" }}>
                  <dt>{label}</dt>
                  <dd title={value}>{value}</dd>
                </div>
              ),
          )}
        </Facts>
      </ModalBody>
    </>
  );
}

/**
 * A type that isn't listed still gets a general word, so a new one doesn't leave the line empty.
 */
function kindText(type: string): string {
  switch (type) {
    case "app":
      return t`App`;
    case "folder":
      return t`Folder`;
    case "mount":
      return t`Connected folder`;
    case "file":
      return t`File`;
    default:
      return t`Item`;
  }
}

/**
 * Made once as the module loads and used for both dates.
 */
const dayAndTime = dateFormat({ dateStyle: "medium", timeStyle: "short" });

function timeText(iso: string | null): string | null {
  const time = iso ? new Date(iso) : null;
  // Null stays null, which drops the row. Text that can't be read as a date is shown as it came
  // instead of as an invalid date.
  if (!time || Number.isNaN(time.getTime())) return iso;
  return dayAndTime(time);
}
