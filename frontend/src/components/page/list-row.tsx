import styled, { css } from "styled-components";
import { SwitchButton, SwitchKnob } from "../form/switches.tsx";
import { oneLine } from "../tokens/one-line.ts";
import { bodyLineHeight, fontSizes } from "../tokens/sizes.ts";
import { CardRow } from "./card.ts";

export const ListRowText = styled.div`
  display: flex;
  flex: 1;
  flex-direction: column;
  min-width: 0;
`;

const rowText = css`
  font-size: ${fontSizes.body}px;
  line-height: ${bodyLineHeight};
  cursor: default;
  user-select: none;
  ${oneLine}
`;

export const ListRowTitle = styled.div`
  color: var(--text-primary);
  ${rowText}
`;

export const ListRowSubtitle = styled.div`
  color: var(--text-secondary);
  ${rowText}
`;

/** Around the program's own texts, which go on in a further line where names are cut. */
export const ListRowWords = styled(ListRowText)`
  min-width: min-content;

  > * {
    white-space: normal;
  }
`;

const SettingRow = styled(CardRow)`
  align-items: center;
`;

const SettingTitle = styled(ListRowTitle)`
  font-weight: 600;
  letter-spacing: -0.2px;
`;

interface ToggleCardRowProps {
  title: string;
  subtitle?: string;
  on: boolean;
  onClick: () => void;
}

/** One setting that is on or off. */
export function ToggleCardRow({ title, subtitle, on, onClick }: ToggleCardRowProps) {
  return (
    <SettingRow>
      <ListRowWords>
        <SettingTitle>{title}</SettingTitle>
        {subtitle && <ListRowSubtitle>{subtitle}</ListRowSubtitle>}
      </ListRowWords>
      <SwitchButton on={on} onClick={onClick} aria-label={title}>
        <SwitchKnob />
      </SwitchButton>
    </SettingRow>
  );
}
