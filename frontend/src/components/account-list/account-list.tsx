/*
 * Lays out a form page with a heading, an optional error, groups of rows, and a closing row that
 * adds an account. The caller passes the groups as children and can build them from the exported
 * parts; the list itself draws only that last row. SpaceRow goes through EnterRow, which shares
 * its button style with PlusRow. No state is kept here, and clicks go straight to the callbacks.
 */
import { t } from "@lingui/core/macro";
import { CaretRightIcon } from "@phosphor-icons/react/CaretRight";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import type { ReactNode } from "react";
import styled from "styled-components";
import { LetterTile } from "../avatar/letter-tile.tsx";
import { AuthFormHeader } from "../forms/auth-form-header.tsx";
import { AuthFormError, AuthFormLayout } from "../forms/auth-form-parts.ts";
import { smoothCorners } from "../tokens/corners.ts";
import { oneLine } from "../tokens/one-line.ts";
import { fontSizes, spacing } from "../tokens/sizes.ts";

/**
 * Shared by the letter tiles and the framed ones, so that the labels of all rows begin at the same
 * place.
 */
const tileSize = 24;

/**
 * The negative side margins undo the rows' own padding of spacing.md, so the two have to change
 * together.
 */
const Groups = styled.div`
  /* The texts stand in line with those around the list; only a row's highlight reaches out. */
  margin: 0 -${spacing.md}px -${spacing.md}px;
`;

/**
 * The line follows the last group too, where it divides the groups from the row that adds an
 * account.
 */
const Group = styled.section`
  &::after {
    content: "";
    display: block;
    margin: ${spacing.md}px;
    border-top: 1px solid var(--border);
  }
`;

/**
 * Only a button that is a direct child is reached by these rules, so a header has to pass it
 * unwrapped. It is hidden just where a pointer can hover, and stays in view while it has keyboard
 * focus or is expanded. A disabled one is not brought out by hovering.
 */
const GroupHeader = styled.div`
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.md}px;
  height: 28px;
  padding: 0 ${spacing.sm}px 0 ${spacing.md}px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;

  & > button:not(:focus-visible, [aria-expanded="true"]) {
    @media (hover: hover) {
      opacity: 0;
    }
  }

  &&:hover > button:enabled {
    opacity: 1;
  }
`;

export const AccountGroupLabel = styled.span`
  ${oneLine}
`;

/**
 * The highlight asks for :enabled under the pointer, so a row that leads nowhere does not light
 * up. It also lifts the muted colour, as it comes later and is more specific.
 */
const Row = styled.button`
  display: flex;
  align-items: center;
  gap: 10px;
  width: 100%;
  height: 38px;
  padding: 0 ${spacing.md}px;
  border: 0;
  background: transparent;
  color: var(--text-primary);
  font-size: 14px;
  text-align: start;
  ${smoothCorners("var(--radius-lg)")}

  &[data-muted] {
    color: var(--text-muted);
  }

  &:hover:enabled,
  &:focus-visible {
    background: var(--fill-subtle);
    color: var(--text-primary);
  }
`;

const RowLabel = styled.span`
  flex: 1;
  ${oneLine}
`;

export const RowTile = styled.span`
  display: flex;
  flex: none;
  align-items: center;
  justify-content: center;
  width: ${tileSize}px;
  height: ${tileSize}px;
  border: 1px solid var(--border);
  color: var(--text-muted);
  ${smoothCorners("var(--radius-sm)")}
`;

const DashedTile = styled(RowTile)`
  border: 1px dashed var(--border-visible);
`;

interface AccountListProps {
  /** Whether any group leads to a space. After a log-out there may be none. */
  hasSpaces: boolean;
  /**
   * Null, undefined and an empty string all leave the error out.
   */
  error?: string | null;
  /** The groups. */
  children: ReactNode;
  /**
   * Called by the closing row, which is there even when there are no groups.
   */
  onAddAccount(): void;
}

/** The accounts of this device, each with the spaces that a click leads to. */
export function AccountList({ hasSpaces, error, children, onAddAccount }: AccountListProps) {
  const subtitle = hasSpaces ? t`Choose a space to continue` : t`Choose an account to continue`;
  return (
    <AuthFormLayout>
      <AuthFormHeader title={t`Welcome back`} subtitle={subtitle} />
      {error && <AuthFormError>{error}</AuthFormError>}
      <Groups>
        {children}
        <PlusRow label={t`Add user account`} onClick={onAddAccount} />
      </Groups>
    </AuthFormLayout>
  );
}

interface AccountGroupProps {
  /**
   * Names the section for screen readers, even when a header takes the place of the visible label.
   */
  name: string;
  /** In place of the bare name. A button in it shows under the pointer only. */
  header?: ReactNode;
  children: ReactNode;
}

export function AccountGroup({ name, header, children }: AccountGroupProps) {
  return (
    <Group aria-label={name}>
      <GroupHeader>{header ?? <AccountGroupLabel>{name}</AccountGroupLabel>}</GroupHeader>
      {children}
    </Group>
  );
}

interface RowProps {
  label: string;
  /** Without it the row only tells something. */
  onClick?(): void;
}

/** Leads into a session. */
export function EnterRow({ tile, label, onClick }: RowProps & { tile: ReactNode }) {
  // Without onClick the button is disabled, muted and drawn without its caret. The muted flag
  // becomes undefined and not false, because data-muted="false" would still match the style's
  // selector.
  return (
    <Row
      type="button"
      aria-label={label}
      disabled={!onClick}
      data-muted={!onClick || undefined}
      onClick={onClick}
    >
      {tile}
      <RowLabel>{label}</RowLabel>
      {onClick && <CaretRightIcon size={12} color="var(--text-muted)" />}
    </Row>
  );
}

interface SpaceRowProps {
  space: { id: string; name: string };
  logoUrl?: string;
  onClick(): void;
}

export function SpaceRow({ space: { id, name }, logoUrl, onClick }: SpaceRowProps) {
  // The seed is the id and not the name, so spaces with the same name but different ids have
  // different seeds, and a new name leaves the seed as it was.
  const tile = (
    <LetterTile seed={id} kind="space" label={name} size={tileSize} letterSize={12} src={logoUrl} />
  );
  return <EnterRow tile={tile} label={name} onClick={onClick} />;
}

/** Leads to the sign-in form. */
export function PlusRow({ label, onClick }: RowProps) {
  // Muted at rest although it can be pressed; the hover and focus styles bring it to the primary
  // colour.
  return (
    <Row type="button" data-muted onClick={onClick}>
      <DashedTile>
        <PlusIcon size={12} />
      </DashedTile>
      <RowLabel>{label}</RowLabel>
    </Row>
  );
}
