/*
 * Lists saved logins and, after them, an optional suggested password, and reports a pressed row by
 * its index. Both share one numbering: logins take 0 to matches.length - 1, the suggested password
 * takes matches.length. The selection comes from outside as selectedIndex and drives the
 * highlight, the scrolling and the status text. The size of the list is reported once, in the
 * first animation frame after mounting.
 */
import { t } from "@lingui/core/macro";
import { KeyIcon } from "@phosphor-icons/react/Key";
import { StarFourIcon } from "@phosphor-icons/react/StarFour";
import { type MouseEvent, type ReactNode, useEffect, useEffectEvent, useRef } from "react";
import styled from "styled-components";
import { joinList } from "#shared/locale/lists.ts";
import type { Proposals } from "#shared/runtime/browser/passwords/proposals.ts";
import { raised } from "../../components/tokens/colors.ts";
import { oneLine } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { Unseen } from "../../components/unseen.ts";
import type { WidgetContentProps } from "../panel-content.ts";
import { proposalHeight, proposalsPadding } from "./proposals-size.ts";

export interface PasswordProposalsProps extends Proposals {
  type: "suggest";
  selectedIndex: number;
}

/**
 * It fills the height it is given and scrolls when the rows need more.
 */
const List = styled.div`
  box-sizing: border-box;
  height: 100%;
  padding: ${proposalsPadding}px;
  overflow-y: auto;
  border: 1px solid var(--border-strong);
  border-radius: var(--radius-lg);
  background: ${raised("--popover-bg")};
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
`;

const Row = styled.div`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  box-sizing: border-box;
  height: ${proposalHeight}px;
  padding: 0 ${spacing.md}px;
  border-radius: var(--radius-md);

  &:hover,
  &[aria-selected="true"] {
    background: var(--fill-hover);
  }

  svg {
    flex: none;
    color: var(--text-secondary);
  }
`;

/**
 * As a flex item it would not shrink below the width of its text without min-width: 0, and a long
 * name would then widen the row.
 */
const Texts = styled.span`
  display: block;
  min-width: 0;

  > * {
    display: block;
    ${oneLine}
  }

  small {
    color: var(--text-muted);
    font-size: ${fontSizes.small}px;
  }

  code {
    font-size: ${fontSizes.small}px;
  }
`;

/** What the vault has for a field of a web page, which keeps the keyboard and moves the selection. */
export function PasswordProposals(props: PasswordProposalsProps & WidgetContentProps) {
  const { matches, onAction, onLayout, selectedIndex, suggestedPassword } = props;
  const list = useRef<HTMLDivElement>(null);
  // An effect event sees the latest onLayout, so the effect that calls it can run once and needs
  // no dependencies.
  const reportLayout = useEffectEvent(() => {
    const { offsetWidth: width = 0, offsetHeight: height = 0 } = list.current ?? {};
    onLayout({ width, height });
  });
  // Its opener goes by when the user sees it.
  useEffect(() => {
    // Cancelled on unmount, so that a list that is gone by the next frame reports nothing.
    const frame = requestAnimationFrame(() => reportLayout());
    return () => cancelAnimationFrame(frame);
  }, []);
  useEffect(() => {
    // Relies on the rows being the only children of the list, in index order. An index of -1 finds
    // no child and scrolls nothing, and "nearest" leaves a row that is already in view where it
    // is.
    list.current?.children[selectedIndex]?.scrollIntoView({ block: "nearest" });
  }, [selectedIndex]);

  // Builds both sorts of row, so that highlight and press use the same index.
  const row = (index: number, key: string, icon: ReactNode, texts: ReactNode) => (
    <Row
      key={key}
      role="option"
      aria-selected={index === selectedIndex}
      onMouseDown={(event: MouseEvent) => {
        // Keeps the focus where it is, whichever mouse button was pressed.
        event.preventDefault();
        if (event.button === 0) onAction({ type: "pick", index });
      }}
    >
      {icon}
      <Texts>{texts}</Texts>
    </Row>
  );
  // Undefined for -1 and for the suggested password, whose index lies just past the logins.
  const chosen = matches[selectedIndex];
  // With two logins, -1 gives "Saved logins" and 2 gives the suggested password. The text goes
  // into a status region, because the focus stays outside the list and a screen reader would not
  // otherwise hear the selection move.
  const offer =
    selectedIndex < 0 && matches.length > 0 ? t`Saved logins` : t`Use suggested password`;
  return (
    <>
      <List ref={list} role="listbox" aria-label={t`Saved logins`}>
        {matches.map(({ id, name, identifier }, index) =>
          row(
            index,
            id,
            <KeyIcon size={16} weight="fill" />,
            <>
              <span>{name}</span>
              {identifier && <small>{identifier}</small>}
            </>,
          ),
        )}
        {suggestedPassword &&
          row(
            matches.length,
            "suggested",
            <StarFourIcon size={16} weight="fill" />,
            <>
              <span>{t`Use suggested password`}</span>
              <code>{suggestedPassword}</code>
            </>,
          )}
      </List>
      <Unseen role="status">
        {chosen ? joinList([chosen.name, chosen.identifier ?? ""].filter(Boolean)) : offer}
      </Unseen>
    </>
  );
}
