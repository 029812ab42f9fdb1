/*
 * Lays out a plain sidebar of fixed width, with the account and the sync status at its foot. It
 * reads no state itself; the parts observe the runtime, so a change there does not render the
 * children again.
 */
import { observer } from "mobx-react-lite";
import type { ReactNode } from "react";
import styled from "styled-components";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { runtime } from "../../runtime.ts";
import { PlainAccountMenu } from "./plain-account-menu.tsx";
import { PlainSpaceList } from "./plain-space-list.tsx";

const Column = styled.aside`
  display: flex;
  flex: none;
  flex-direction: column;
  width: 260px;
  border-right: 1px solid var(--border);
  background: var(--bg-sidebar);
`;

/**
 * Takes the height that is left and scrolls by itself, so the footer stays in view.
 */
const Rest = styled.div`
  flex: 1;
  min-height: 0;
  overflow: auto;
`;

const Footer = styled.footer`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  min-height: 44px;
  padding: ${spacing.field}px;
`;

/**
 * The auto margin keeps the status at the right end, even when no account is shown beside it.
 */
const Status = styled.span`
  flex: none;
  margin: 0 ${spacing.field}px 0 auto;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

/** Its children stand between the spaces and the account. */
export function PlainSidebar({ children }: { children: ReactNode }) {
  return (
    <Column>
      <PlainSpaceList />
      <Rest>{children}</Rest>
      <Footer>
        <PlainAccountMenu />
        <SyncStatusLabel />
      </Footer>
    </Column>
  );
}

const SyncStatusLabel = observer(function SyncStatusLabel() {
  return <Status role="status">{runtime.syncStatus.statusLabel}</Status>;
});
