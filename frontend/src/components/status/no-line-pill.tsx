import { t } from "@lingui/core/macro";
import styled from "styled-components";
import { StatusPill } from "./status-pill.ts";

/** A line that is back within this time was not worth a word. */
const graceMs = 1500;

const Pill = styled(StatusPill)`
  width: max-content;
  max-width: calc(100% - 24px);
`;

/** Over a terminal or a screen that stands still, and gets later what is typed there now. */
export function NoLinePill({ isCutOff }: { isCutOff: boolean }) {
  return (
    <Pill
      role="status"
      aria-hidden={!isCutOff}
      style={{ transitionDelay: isCutOff ? `${graceMs}ms` : undefined }}
    >
      {t`No connection. What you type is sent once it is back.`}
    </Pill>
  );
}
