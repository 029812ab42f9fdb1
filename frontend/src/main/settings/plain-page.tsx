/*
 * Supplies the scrolling column, the setting rows and the unknown-section notice from which a
 * settings page is put together. None of them keeps state: titles, controls and section names come
 * in through props.
 */
import { t } from "@lingui/core/macro";
import type { ReactNode } from "react";
import styled from "styled-components";
import { InfoCallout } from "../../components/page/info.tsx";
import { ListRowSubtitle, ListRowText, ListRowTitle } from "../../components/page/list-row.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { SettingRow } from "./section.tsx";

/** The button that closes the page lies above its upper right corner. */
const sideSpace = 48;

/**
 * The side padding is half the width less 320px, but never under 48px. At 1000px it is 180px a
 * side, which leaves a column of 640px; at 700px the 48px apply.
 */
export const Page = styled.div`
  display: flex;
  flex-direction: column;
  gap: ${spacing.xl}px;
  padding: 56px max(${sideSpace}px, 50% - 320px);
  overflow: auto;
`;

const Control = styled.div`
  display: flex;
  flex: none;
  justify-content: flex-end;
  min-width: 220px;
`;

export function Setting(props: { title: string; subtitle?: string; children: ReactNode }) {
  return (
    <SettingRow>
      <ListRowText>
        <ListRowTitle>{props.title}</ListRowTitle>
        {props.subtitle && <ListRowSubtitle>{props.subtitle}</ListRowSubtitle>}
      </ListRowText>
      <Control>{props.children}</Control>
    </SettingRow>
  );
}

/** Names the section that was asked for. */
export function SectionNote({ section }: { section: string }) {
  return <InfoCallout>{t`The section "${section}" is not there yet.`}</InfoCallout>;
}
