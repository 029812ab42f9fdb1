/*
 * Draws the top row of the dialog: the branch, the next sync step, what came of the last one, and
 * the list that hangs below. It keeps no state of its own. A single openList names the open list,
 * so the two can't be open together, and onToggle asks the caller to change it. Sync steps leave
 * through onSync, and their progress and result come back as syncAction and outcome.
 */
import { t } from "@lingui/core/macro";
import { ArrowDownIcon } from "@phosphor-icons/react/ArrowDown";
import { ArrowsClockwiseIcon } from "@phosphor-icons/react/ArrowsClockwise";
import { ArrowUpIcon } from "@phosphor-icons/react/ArrowUp";
import { CaretDownIcon } from "@phosphor-icons/react/CaretDown";
import { GitBranchIcon } from "@phosphor-icons/react/GitBranch";
import { XIcon } from "@phosphor-icons/react/X";
import type { ReactNode } from "react";
import styled from "styled-components";
import type {
  ChangeOutcome,
  SyncAction,
  SyncDropdownAction,
  SyncMode,
} from "#shared/runtime/files/git/commit-dialog-props.ts";
import { IconButton } from "../../components/button/icon-button.tsx";
import { useSpokenPart } from "../../components/modal/dialog-speech.tsx";
import { Spinner } from "../../components/spinner/spinner.tsx";
import { raised } from "../../components/tokens/colors.ts";
import { smoothCorners } from "../../components/tokens/corners.ts";
import { oneLine, twoLines } from "../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../components/tokens/sizes.ts";
import { formatLastChecked } from "./git-times.ts";

/**
 * Shared by the branch cell, its dropdown and the left edge of the sync dropdown, so that each
 * list starts under its own cell.
 */
const branchWidth = 340;
/**
 * Both the height of the bar and the distance at which the dropdowns hang from its top.
 */
const barHeight = 56;

/**
 * Positioned so that the dropdowns take their place and their widths in percent from the bar.
 */
const Bar = styled.header`
  position: relative;
  display: flex;
  flex: none;
  align-items: center;
  height: ${barHeight}px;
  border-bottom: 1px solid var(--border);
`;

/**
 * Hover, focus and an open list share one background, which also stands in for the missing
 * outline. The sync cell doesn't open its list itself, the arrow beside it does, so it gets this
 * look through data-active and not aria-expanded.
 */
const Cell = styled.button`
  display: flex;
  align-items: center;
  gap: ${spacing.lg}px;
  min-width: 0;
  height: 100%;
  padding: 0 ${spacing.lg}px;
  border: 0;
  border-right: 1px solid var(--border);
  outline: none;
  background: none;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  text-align: left;

  &:hover:enabled,
  &:focus-visible,
  &[aria-expanded="true"],
  &[data-active] {
    background: var(--fill-faint);
  }

  &:disabled {
    color: var(--text-muted);
  }

  > svg {
    flex: none;
    color: var(--text-muted);
  }
`;

const Glyph = styled.span`
  display: grid;
  flex: none;
  place-items: center;
  width: 18px;
  height: 18px;
  color: var(--text-muted);
`;

/**
 * The zero min-width lets long texts shrink inside the cell, so the icons and the badge keep their
 * size.
 */
const Texts = styled.span`
  display: grid;
  flex: 1;
  min-width: 0;
  line-height: 1.35;

  b {
    font-weight: 600;
    ${oneLine}
  }

  small {
    color: var(--text-muted);
    font-size: ${fontSizes.small}px;
    ${oneLine}
  }
`;

const Refusal = styled.span`
  color: var(--error);
  font-size: ${fontSizes.small}px;
  line-height: 1.2;
  ${twoLines}
`;

const Badge = styled.span`
  display: inline-flex;
  flex: none;
  align-items: center;
  gap: ${spacing.xs}px;
  height: 18px;
  padding: 0 ${spacing.field}px;
  border-radius: 9px;
  background: var(--fill-subtle);
  color: var(--text-primary);
  font-size: 11px;
  font-weight: 500;
`;

const CloseButton = styled(IconButton)`
  flex: none;
  margin-right: ${spacing.lg}px;
`;

/**
 * An output element is a live region, so screen readers announce a new text in it. It therefore
 * stays in the page even while it is empty.
 */
const Outcome = styled.output`
  flex: 1;
  min-width: 0;
  max-height: 100%;
  padding: 0 ${spacing.lg}px;
  overflow: clip;
  color: var(--text-secondary);
  font-size: ${fontSizes.small}px;
  line-height: 1.3;

  &[data-failed] {
    color: var(--error);
  }
`;

const Dropdown = styled.div`
  position: absolute;
  top: ${barHeight}px;
  z-index: 2;
  display: flex;
  flex-direction: column;
  border: 1px solid var(--border-strong);
  background: ${raised("--popover-bg")};
  box-shadow: 0 16px 48px var(--scrim);
  ${smoothCorners("0 0 var(--radius-lg) var(--radius-lg)")}
`;

/**
 * Keeps its 360px while the window has room. In a window 460px high the limit is 460 - 96 - 56 =
 * 308px.
 */
const BranchDropdown = styled(Dropdown)`
  left: 0;
  width: ${branchWidth}px;
  height: 360px;
  max-height: calc(100vh - 96px - ${barHeight}px);
`;

/**
 * Ends at the bar's right edge at the latest: a bar of 700px leaves 700 - 340 = 360px, less than
 * the 372 wanted.
 */
const SyncDropdown = styled(Dropdown)`
  left: ${branchWidth}px;
  width: 372px;
  max-width: calc(100% - ${branchWidth}px);
  padding: ${spacing.sm}px;
`;

/**
 * The handler for mousedown prevents the default, so a press with the mouse doesn't move the focus
 * here, while the click still comes through.
 */
const Command = styled.button`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  height: 32px;
  padding: 0 ${spacing.md}px;
  border: 0;
  outline: none;
  background: none;
  color: var(--text-primary);
  font-size: ${fontSizes.body}px;
  ${smoothCorners("var(--radius-md)")}

  &:hover:enabled,
  &:focus-visible {
    background: var(--fill-hover);
  }

  &:disabled {
    opacity: 0.5;
  }
`;

/**
 * Has one icon for each sync mode. Aborting a merge is a command but no mode, so CommandGlyph must
 * deal with it before looking here.
 */
const glyphs = { pull: ArrowDownIcon, push: ArrowUpIcon, fetch: ArrowsClockwiseIcon };

export type BarList = "branches" | "sync";

interface RepositoryBarProps {
  /**
   * An empty name is shown as "No branch".
   */
  branch: string;
  syncAction: SyncAction;
  syncCommands: readonly SyncDropdownAction[];
  /**
   * Undefined reads as "Last checked never".
   */
  checkedAt: number | undefined;
  /** By the remote, since then. */
  isLoginRefused: boolean | undefined;
  /** Of the last fetch, pull or push. */
  outcome: ChangeOutcome | null;
  openList: BarList | null;
  onToggle(list: BarList): void;
  onSync(type: SyncMode | "abort-merge"): void;
  onClose(): void;
  /** The list of branches. */
  children: ReactNode;
}

/** The top of the dialog: the branch, and how it stands to the remote. */
export function RepositoryBar(props: RepositoryBarProps) {
  const { branch, syncAction, syncCommands, checkedAt, outcome, openList, onToggle, onSync } =
    props;
  // A refusal changes three things below: it replaces the time of the last check, widens the sync
  // cell from 330 to 480px, and hides the text of a failed outcome. A successful outcome still
  // shows.
  const refusal = props.isLoginRefused
    ? t`The remote refuses the login. Who has added the token or key can renew it in the vault.`
    : null;
  // The one disabled flag locks both the sync cell and the arrow beside it, so the list of
  // commands can't be toggled there meanwhile. Busy only swaps the icon for a spinner.
  const { mode, busy, disabled, displayLabel } = syncAction;
  const titleId = useSpokenPart("title");
  const SyncGlyph = glyphs[mode];
  return (
    <Bar>
      <Cell
        type="button"
        aria-expanded={openList === "branches"}
        style={{ flex: `0 1 ${branchWidth}px` }}
        onClick={() => onToggle("branches")}
      >
        <Glyph>
          <GitBranchIcon size={18} />
        </Glyph>
        <Texts id={titleId}>
          <b>{branch || t`No branch`}</b>
          <small>{t`Current branch`}</small>
        </Texts>
        <CaretDownIcon size={12} />
      </Cell>
      <Cell
        type="button"
        disabled={disabled}
        data-active={openList === "sync" || undefined}
        style={{ flex: refusal ? "0 1 480px" : "0 1 330px" }}
        onClick={() => onSync(mode)}
      >
        <Glyph>{busy ? <Spinner size={16} /> : <SyncGlyph size={18} />}</Glyph>
        <Texts>
          <b>{displayLabel}</b>
          {refusal ? (
            <Refusal title={refusal}>{refusal}</Refusal>
          ) : (
            <small>{formatLastChecked(checkedAt)}</small>
          )}
        </Texts>
        <AheadBehindBadge {...syncAction} />
      </Cell>
      <Cell
        type="button"
        disabled={disabled}
        aria-label={t`More`}
        aria-expanded={openList === "sync"}
        style={{ flex: "none", width: 42, justifyContent: "center", padding: 0 }}
        onClick={() => onToggle("sync")}
      >
        <CaretDownIcon size={12} />
      </Cell>
      <Outcome data-failed={outcome?.hasFailed || undefined}>
        {/* Its reason stands below, and the refusal takes the room. */}
        {refusal && outcome?.hasFailed ? null : outcome?.text}
      </Outcome>
      <CloseButton $variant="plain" aria-label={t`Close`} onClick={props.onClose}>
        <XIcon size={14} />
      </CloseButton>
      {openList === "branches" && <BranchDropdown>{props.children}</BranchDropdown>}
      {openList === "sync" && (
        <SyncDropdown>
          {syncCommands.map(({ type, label, disabled }) => (
            <Command
              key={type}
              type="button"
              disabled={disabled}
              onMouseDown={(event) => event.preventDefault()}
              onClick={() => {
                // A command can be clicked only while its list is open, so this toggle asks for
                // the list to close before the command is sent.
                onToggle("sync");
                onSync(type);
              }}
            >
              <CommandGlyph type={type} />
              {label}
            </Command>
          ))}
        </SyncDropdown>
      )}
    </Bar>
  );
}

/**
 * Being 2 behind and 1 ahead shows 2 with an arrow down, then 1 with an arrow up. A side at 0 is
 * left out, and with both at 0 there is no badge at all.
 */
function AheadBehindBadge({ ahead, behind }: { ahead: number; behind: number }) {
  if (ahead <= 0 && behind <= 0) return null;
  return (
    <Badge>
      {behind > 0 && (
        <>
          {behind}
          <ArrowDownIcon size={10} weight="bold" />
        </>
      )}
      {ahead > 0 && (
        <>
          {ahead}
          <ArrowUpIcon size={10} weight="bold" />
        </>
      )}
    </Badge>
  );
}

function CommandGlyph({ type }: { type: SyncDropdownAction["type"] }) {
  // Leaving here narrows the type to the sync modes, each of which has an entry in glyphs.
  if (type === "abort-merge") return <XIcon size={14} weight="bold" />;
  const Icon = glyphs[type];
  return <Icon size={14} />;
}
