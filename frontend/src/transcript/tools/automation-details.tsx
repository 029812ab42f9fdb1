/*
 * Lists the labelled details of an automation call as terms and values. A value marked as leading
 * to a thread becomes a link if a thread id was given, and stays plain otherwise.
 */
import { Fragment } from "react";
import styled from "styled-components";
import type { ToolCallSegment } from "#shared/runtime/conversation/thread/records/segments.ts";
import { automationDetailsFor } from "#shared/runtime/conversation/tool-calls/cards/automation-details.ts";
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
  call: ToolCallSegment;
  /** The thread of a run. */
  threadId?: string;
  /**
   * Called on a click of the link in place of the browser's own navigation, so the caller has to
   * do the moving.
   */
  onOpen(): void;
}

/** When an automation runs, and what has become of it. */
export function AutomationDetails({ call, threadId, onOpen }: AutomationDetailsProps) {
  // The label is the React key, so no two details of one call may share a label.
  return (
    <Details>
      {automationDetailsFor(call).map(({ label, value, leadsToThread }) => (
        <Fragment key={label}>
          <dt>{label}</dt>
          <dd>
            {leadsToThread && threadId ? (
              <RowLink href={deepLinkPath.thread(threadId)} onOpen={onOpen}>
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
