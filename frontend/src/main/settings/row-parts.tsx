import { t } from "@lingui/core/macro";
import { type ReactNode, useRef } from "react";
import styled from "styled-components";
import { OptionsMenu } from "../../components/menu/options-menu.tsx";
import { CardIcon } from "../../components/page/card.ts";
import { ListRowSubtitle, ListRowTitle, ListRowWords } from "../../components/page/list-row.tsx";
import { useFocusNeighbor } from "../../components/use-focus-neighbor.ts";
import { SettingRow } from "./section.tsx";

/** Stands before the texts of a `SettingRow`. */
export const RowIcon = styled(CardIcon)`
  margin: 0;
`;

/** Marks the menu of a row, which has the keyboard once the row beside it is gone. */
export const rowMenu = { "data-row-menu": "" };
export const rowMenus = "[data-row-menu]";

/** What can be done with the thing of a row. */
export function RowMenu({ name, children }: { name: string; children: ReactNode }) {
  const button = useRef<HTMLButtonElement>(null);
  useFocusNeighbor(button, rowMenus);
  return (
    <OptionsMenu
      ref={button}
      {...rowMenu}
      $variant="plain"
      label={t`Options for ${name}`}
      width={190}
    >
      {children}
    </OptionsMenu>
  );
}

/** Without room for the longest word, the control stands below. */
const WrappingRow = styled(SettingRow)`
  flex-wrap: wrap;
`;

/** Names what is set, with the control at the row's end. */
export function NamedRow({ title, children }: { title: string; children: ReactNode }) {
  return (
    <WrappingRow>
      <ListRowWords>
        <ListRowTitle>{title}</ListRowTitle>
      </ListRowWords>
      {children}
    </WrappingRow>
  );
}

const FieldPlace = styled.div`
  flex: 0 1 340px;
  min-width: 0;
  max-width: 66%;
`;

/** The same for a control that takes the room that it gets. */
export function FieldRow({ title, children }: { title: string; children: ReactNode }) {
  return (
    <NamedRow title={title}>
      <FieldPlace>{children}</FieldPlace>
    </NamedRow>
  );
}

/** Stands in a card that clips it. */
const Pressed = styled(SettingRow)`
  width: 100%;
  border: 0;
  outline: none;
  background: none;
  text-align: start;

  &:is(:hover, :focus-visible) {
    background: var(--bg-hover);
  }
`;

interface ButtonRowProps {
  title: string;
  subtitle: string;
  onClick(): void;
  /** Stands at the row's end. */
  children: ReactNode;
}

/** A setting that is changed elsewhere: a press anywhere on it leads there. */
export function ButtonRow({ title, subtitle, onClick, children }: ButtonRowProps) {
  return (
    <Pressed as="button" type="button" onClick={onClick}>
      <ListRowWords>
        <ListRowTitle>{title}</ListRowTitle>
        <ListRowSubtitle>{subtitle}</ListRowSubtitle>
      </ListRowWords>
      {children}
    </Pressed>
  );
}
