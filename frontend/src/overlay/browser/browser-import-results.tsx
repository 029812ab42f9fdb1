import { plural, t } from "@lingui/core/macro";
import { CheckCircleIcon } from "@phosphor-icons/react/CheckCircle";
import styled from "styled-components";
import type { BrowserImportResult } from "#shared/types/browser-import-panel.ts";
import { DialogText } from "../../components/modal/dialog-speech.tsx";
import { Card } from "../../components/page/card.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import type { BrowserImportProps } from "./browser-import.tsx";

const Summary = styled.div`
  display: grid;
  justify-items: center;
  gap: ${spacing.sm}px;
  padding: ${spacing.md}px 0 ${spacing.xl}px;
  text-align: center;

  > svg {
    color: var(--success);
  }
`;

const Heading = styled.h3`
  font-size: ${fontSizes.title}px;
  font-weight: 600;
`;

const Row = styled.div`
  display: grid;
  grid-template-columns: minmax(0, 1fr) auto;
  gap: 0 ${spacing.lg}px;
  padding: ${spacing.md}px ${spacing.xl}px;
  font-size: ${fontSizes.body}px;

  & + & {
    border-top: 1px solid var(--border);
  }

  [data-failed] {
    color: var(--error);
  }

  p {
    grid-column: 1 / -1;
    color: var(--text-secondary);
    font-size: ${fontSizes.small}px;
    overflow-wrap: anywhere;
  }
`;

export function BrowserImportResults({ importResults, selectedBrowserName }: BrowserImportProps) {
  const sourceBrowserName = selectedBrowserName ?? t`browser`;
  const total = importResults.reduce((sum, { imported }) => sum + (imported ?? 0), 0);
  const items = plural(total, { one: "# item", other: "# items" });
  return (
    <>
      <Summary>
        <CheckCircleIcon size={28} weight="fill" />
        <Heading>{t`Import complete`}</Heading>
        <DialogText>{t`${items} imported from ${sourceBrowserName}`}</DialogText>
      </Summary>
      <Card>
        {importResults.map((result) => (
          <Row key={result.type} role="group" aria-label={result.label}>
            <span>{result.label}</span>
            <span data-failed={result.failed || undefined}>{outcomeOf(result)}</span>
            {result.reason && <p>{result.reason}</p>}
          </Row>
        ))}
      </Card>
    </>
  );
}

function outcomeOf({ failed, imported }: BrowserImportResult): string {
  if (failed) return t`Failed`;
  return imported ? plural(imported, { other: "#" }) : "—";
}
