import { t } from "@lingui/core/macro";
import styled from "styled-components";
import type { PolicyDecision } from "#shared/types/tool-policy.ts";
import { Select } from "../../../components/select/select.tsx";

/** As wide for each policy, so that all rows are alike. */
const Control = styled.div`
  display: grid;
  flex: none;
  width: 72px;
`;

interface PolicySelectProps {
  value: PolicyDecision;
  onChange(policy: PolicyDecision): void;
}

export function PolicySelect({ value, onChange }: PolicySelectProps) {
  const options: { value: PolicyDecision; label: string; subtitle: string }[] = [
    { value: "allow", label: t`Allow`, subtitle: t`Run without asking` },
    { value: "ask", label: t`Ask`, subtitle: t`Pause and ask before running` },
    { value: "block", label: t`Block`, subtitle: t`Never allow` },
  ];
  return (
    <Control>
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
