import styled from "styled-components";
import { TextArea } from "../../components/field/text-input.ts";
import { tint } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { fileRowHeight } from "./changed-files.tsx";

export const Side = styled.div`
  display: flex;
  flex-direction: column;
  height: 100%;
  overflow-y: auto;
  border-right: 1px solid var(--border);

  /* Where a low window has no room for three files, all of this scrolls. */
  > :is([role="grid"], [role="listbox"]) {
    min-height: ${3 * fileRowHeight}px;
  }
`;

export const Tabs = styled.div.attrs({ role: "tablist" })`
  display: flex;
  flex: none;
  height: 36px;
  border-bottom: 1px solid var(--border);
`;

export const Tab = styled.button.attrs({ type: "button", role: "tab" })`
  flex: 1;
  border: 0;
  outline: none;
  background: none;
  color: var(--text-muted);
  font-size: ${fontSizes.body}px;
  font-weight: 500;

  &:hover,
  &:focus-visible {
    color: var(--text-primary);
  }

  &[aria-selected="true"] {
    box-shadow: inset 0 -2px var(--blue);
    color: var(--text-primary);
  }
`;

export const Footer = styled.footer`
  display: grid;
  flex: none;
  gap: ${spacing.md}px;
  padding: ${spacing.lg}px;
  border-top: 1px solid var(--border);
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
`;

export const MessageField = styled(TextArea)`
  min-height: 72px;
  max-height: 240px;
`;

export const Failure = styled.p.attrs({ role: "alert" })`
  max-height: min(120px, 15vh);
  padding: ${spacing.md}px;
  overflow: auto;
  background: ${tint("--error", 0.1)};
  color: var(--error);
  white-space: pre-wrap;
  overflow-wrap: anywhere;
  ${smoothCorners("var(--radius-md)")}
`;
