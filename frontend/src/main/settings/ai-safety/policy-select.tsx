/*
 * Lets the user pick one of three policies for a tool and passes the choice straight to the
 * caller, keeping nothing itself.
 */
import { t } from "@lingui/core/macro";
import styled from "styled-components";
import type { PolicyDecision } from "#shared/types/tool-policy.ts";
import { Select } from "../../../components/select/select.tsx";
import { fontSizes } from "../../../components/tokens/sizes.ts";

/** As wide for each policy, so that all rows are alike: it has room for the longest of its labels. */
const Control = styled.div`
  display: grid;
  flex: none;
  min-width: 72px;

  &::after {
    height: 0;
    padding-right: 36px;
    overflow: hidden;
    content: attr(data-labels);
    font-size: ${fontSizes.small}px;
    white-space: pre;
  }
`;

interface PolicySelectProps {
  value: PolicyDecision;
  onChange(policy: PolicyDecision): void;
}

export function PolicySelect({ value, onChange }: PolicySelectProps) {
  // Built on each draw, not once for the module, so that the labels follow the language in use at
  // that moment.
  const options: { value: PolicyDecision; label: string; subtitle: string }[] = [
    { value: "allow", label: t`Allow`, subtitle: t`Run without asking` },
    { value: "ask", label: t`Ask`, subtitle: t`Pause and ask before running` },
    { value: "block", label: t`Block`, subtitle: t`Never allow` },
  ];
  // In English data-labels holds Allow, Ask and Block on three lines. The pseudo-element sets them
  // with no height, and the widest line gives the grid its width, whichever value is chosen.
  return (
    <Control data-labels={options.map(({ label }) => label).join("\n")}>
      <Select
        inline
        aria-label={t`Policy`}
        value={value}
        options={options}
        searchThreshold={options.length}
        onChange={(policy) => onChange(policy as PolicyDecision)}
      />
    </Control>
  );
}
