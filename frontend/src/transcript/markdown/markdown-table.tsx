/*
 * Draws a markdown table in a frame that scrolls sideways, above a bar with its row count and
 * buttons for export. The visible rows arrive ready-made as `children`, while the parsed `table`
 * node serves the count and the export. That node reaches the memoised buttons through a ref that
 * is renewed after each commit, so they skip the redraws of a growing table and still export its
 * newest state. Copying offers both CSV and an HTML table, and downloading passes a temporary
 * object address to the runtime.
 */
import { plural, t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { CopyIcon } from "@phosphor-icons/react/Copy";
import { DownloadSimpleIcon } from "@phosphor-icons/react/DownloadSimple";
import { memo, type ReactNode, type RefObject, useContext, useLayoutEffect, useRef } from "react";
import styled from "styled-components";
import type { ElementNode } from "#shared/sync/markdown/nodes.ts";
import { IconButton } from "../../components/button/icon-button.tsx";
import { PageServicesContext } from "../../components/page-services.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";
import { runtime } from "../../runtime.ts";
import { useCopyFeedback } from "../copy-feedback.ts";
import { bodyRowCount, tableRowsOf, toCsv, toCsvFile, toHtmlTable } from "./table-csv.ts";

const Block = styled.div`
  margin: 16px 0;
`;

/**
 * The doubled `&&` gives the table rules more weight than the same rules under a single class,
 * whatever the order of the style sheets.
 */
const Frame = styled.div`
  overflow-x: auto;
  border: 1px solid var(--border);
  ${smoothCorners("12px")}

  && table {
    width: 100%;
    margin: 0;
    /* The frame draws the outer border. */
    border-style: hidden;
    border-collapse: collapse;
    font-size: 14px;
    /* A wide table scrolls; its words stay whole. */
    overflow-wrap: break-word;
    word-break: normal;
  }

  th,
  td {
    padding: 8px 12px;
    border: 1px solid var(--border);
  }

  th {
    font-weight: 550;
  }
`;

const Bar = styled.div`
  display: flex;
  align-items: center;
  height: 28px;
  margin-top: 8px;
`;

const Count = styled.span`
  flex: 1;
  color: var(--text-muted);
  font-size: 12px;
`;

export function MarkdownTable({ table, children }: { table: ElementNode; children: ReactNode }) {
  // Header rows are not counted, and a table without a body yet gives 0.
  const count = bodyRowCount(table);
  // The ref object stays the same between renders, which is what lets `memo` skip the buttons.
  // Passing `table` itself would redraw them with each new node.
  const newest = useRef(table);
  // Without a dependency list this runs after every commit, and as a layout effect it does so
  // before the browser paints. A press on what is shown thus never reads an older table.
  useLayoutEffect(() => {
    newest.current = table;
  });
  // `AssistantProse` looks for the class `wide` to let the table take the whole column.
  return (
    <Block className="wide">
      <Frame>
        <table dir="auto">{children}</table>
      </Frame>
      <Bar data-chrome="">
        <Count>{plural(count, { one: "# row", other: "# rows" })}</Count>
        <ExportButtons table={newest} />
      </Bar>
    </Block>
  );
}

/** They read the table when pressed, and are not drawn again while it grows. */
const ExportButtons = memo(function ExportButtons({ table }: { table: RefObject<ElementNode> }) {
  // Download is offered unless the page's services set `savesFiles` to false; a missing context or
  // a missing field both count as true.
  const { savesFiles = true } = useContext(PageServicesContext) ?? {};
  const { copied, copy } = useCopyFeedback(2000);
  // A function, so that the table is walked at the press and not at the render, when the ref may
  // hold an earlier node.
  const rows = () => tableRowsOf(table.current);
  const download = () => {
    // As text, a table that begins with an address would be taken for that address.
    const address = URL.createObjectURL(
      new Blob([toCsvFile(rows())], { type: "text/csv;charset=utf-8;" }),
    );
    runtime.downloadFile("table-export.csv", address);
    // An object address keeps its Blob in memory until it is revoked.
    URL.revokeObjectURL(address);
  };
  // One label serves both the tooltip and the accessible name, so they change together after
  // copying.
  const copyLabel = copied ? t`Copied` : t`Copy as CSV`;
  const downloadLabel = t`Download as CSV`;

  return (
    <>
      <Tooltip content={copyLabel}>
        <IconButton
          $variant="plain"
          $size="sm"
          aria-label={copyLabel}
          onClick={() => copy(toCsv(rows()), toHtmlTable(rows()))}
        >
          {copied ? <CheckIcon size={14} weight="bold" /> : <CopyIcon size={14} />}
        </IconButton>
      </Tooltip>
      {savesFiles && (
        <Tooltip content={downloadLabel}>
          <IconButton $variant="plain" $size="sm" aria-label={downloadLabel} onClick={download}>
            <DownloadSimpleIcon size={14} />
          </IconButton>
        </Tooltip>
      )}
    </>
  );
});
