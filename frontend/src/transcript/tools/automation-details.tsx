import { Fragment } from "react";
import styled from "styled-components";
import type { AutomationCard } from "#shared/runtime/conversation/tool-calls/cards/automation-card.ts";
import { deepLinkPath } from "#shared/url/build-deep-link.ts";
import { RowLink } from "./row-link.tsx";

const Details = styled.dl`
  display: grid;
  grid-template-columns: auto 1fr;
  gap: 2px 16px;

  dt {
    color: var(--text-muted);
  }

  dd {
    margin: 0;
    overflow-wrap: anywhere;
  }

  a {
    color: var(--blue);
  }
`;

interface AutomationDetailsProps {
  card: AutomationCard;
  onOpen(): void;
}

/** When an automation runs, and what has become of it. */
export function AutomationDetails({ card, onOpen }: AutomationDetailsProps) {
  const { rows, targetThreadId } = card;
  return (
    <Details>
      {rows.map(({ label, value, leadsToThread }) => (
        <Fragment key={label}>
          <dt>{label}</dt>
          <dd>
            {leadsToThread && targetThreadId ? (
              <RowLink href={deepLinkPath.thread(targetThreadId)} onOpen={onOpen}>
                {value}
              </RowLink>
            ) : (
              value
            )}
          </dd>
        </Fragment>
      ))}
    </Details>
  );
}
