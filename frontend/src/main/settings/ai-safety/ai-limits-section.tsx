import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import styled from "styled-components";
import { aiLimitLabel, DEFAULT_AI_LIMITS } from "#shared/runtime/control/ai-safety/ai-limits.ts";
import { securityOf } from "#shared/runtime/control/ai-safety/security-store.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { type AiLimitCounter, aiLimitCounters } from "#shared/types/tool-policy.ts";
import { TextInput } from "../../../components/field/text-input.ts";
import { usePageEnd } from "../../../components/field/use-page-end.ts";
import { Card } from "../../../components/page/card.ts";
import { Select } from "../../../components/select/select.tsx";
import { spacing } from "../../../components/tokens/sizes.ts";
import { runtime } from "../../../runtime.ts";
import { NamedRow } from "../row-parts.tsx";
import { Section } from "../section.tsx";

const Controls = styled.div`
  display: flex;
  gap: ${spacing.md}px;

  > input {
    width: 80px;
  }
`;

/** Says how much the agent may do in one reply before it asks. */
export const AiLimitsSection = observer(function AiLimitsSection() {
  if (!runtime.space.currentSpaceId) return null;
  return (
    <Section
      title={t`Limits per response`}
      description={t`Pause the AI when it exceeds these limits per response.`}
    >
      <Card>
        {aiLimitCounters.map((counter) => (
          <AiLimitSetting key={counter} counter={counter} />
        ))}
      </Card>
    </Section>
  );
});

const AiLimitSetting = observer(function AiLimitSetting({ counter }: { counter: AiLimitCounter }) {
  const { limits } = securityOf(runtime);
  const threshold = limits.thresholds.get(counter) ?? null;
  const label = aiLimitLabel(counter);
  const choose = (mode: string) => {
    if (mode === "none") void limits.clearThreshold(counter);
    else if (threshold === null) void limits.setThreshold(counter, DEFAULT_AI_LIMITS[counter]);
  };
  return (
    <NamedRow title={label}>
      <Controls>
        <Select
          aria-label={label}
          value={threshold === null ? "none" : "custom"}
          options={[
            { value: "none", label: t`No limit` },
            { value: "custom", label: t`Custom` },
          ]}
          searchThreshold={2}
          onChange={choose}
        />
        {threshold !== null && (
          <ThresholdField
            label={t`Limit of ${label}`}
            threshold={threshold}
            onChange={(value) => void limits.setThreshold(counter, value)}
          />
        )}
      </Controls>
    </NamedRow>
  );
});

interface ThresholdFieldProps {
  label: string;
  threshold: number;
  onChange(threshold: number): void;
}

/** What is no limit stays as it was typed, and changes nothing. */
function ThresholdField({ label, threshold, onChange }: ThresholdFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  const [text, setText] = useState<string | null>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new limit takes the place of what was typed before
  useEffect(() => {
    // The user may have come back before the last one was stored.
    if (document.activeElement !== input.current) setText(null);
  }, [threshold]);
  const commit = () => {
    const value = Number.parseInt(text ?? "", 10);
    if (value > 0 && value !== threshold) onChange(value);
  };
  usePageEnd(commit);
  const onKeyDown = ({ key, nativeEvent, currentTarget }: KeyboardEvent<HTMLInputElement>) => {
    if (key === "Enter" && !isComposingKey(nativeEvent)) currentTarget.blur();
  };
  return (
    <TextInput
      ref={input}
      type="number"
      min={1}
      aria-label={label}
      value={text ?? threshold}
      onChange={({ target }) => setText(target.value)}
      onBlur={commit}
      onKeyDown={onKeyDown}
    />
  );
}
