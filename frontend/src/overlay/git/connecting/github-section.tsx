/*
 * Lets the user pick a GitHub account and one of its repositories. Without an install it shows
 * only the offer to install the app; otherwise a row of account chips stands above a box of
 * repositories. Nothing is stored here: the props say what is chosen, loading or installing, and
 * each click leaves as an action through onAction. A chip or row therefore looks chosen only once
 * the caller hands back changed props.
 */
import { t } from "@lingui/core/macro";
import { ArrowsClockwiseIcon } from "@phosphor-icons/react/ArrowsClockwise";
import { GitBranchIcon } from "@phosphor-icons/react/GitBranch";
import { GithubLogoIcon } from "@phosphor-icons/react/GithubLogo";
import { PlusIcon } from "@phosphor-icons/react/Plus";
import { XIcon } from "@phosphor-icons/react/X";
import styled from "styled-components";
import type { GitCredential } from "#shared/types/connect-repo.ts";
import { Button } from "../../../components/button/button.tsx";
import { IconButton } from "../../../components/button/icon-button.tsx";
import { choiceRowStyle } from "../../../components/list/choice-row-style.ts";
import { turn } from "../../../components/spinner/turn.ts";
import { smoothCorners } from "../../../components/tokens/corners.ts";
import { oneLine } from "../../../components/tokens/one-line.ts";
import { fontSizes, spacing } from "../../../components/tokens/sizes.ts";
import { Tooltip } from "../../../components/tooltip/tooltip.tsx";
import { ChoiceChip } from "./choice-chip.ts";
import type { ConnectRepoPanelProps } from "./connect-repo.tsx";

const Box = styled.div`
  border: 1px solid var(--border);
  ${smoothCorners("var(--radius-lg)")}
`;

const FirstAccount = styled(Box)`
  display: flex;
  align-items: center;
  justify-content: space-between;
  gap: ${spacing.lg}px;
  padding: ${spacing.lg}px;
  color: var(--text-secondary);
`;

const Section = styled.div`
  display: grid;
  gap: ${spacing.md}px;
`;

const Accounts = styled.div`
  display: flex;
  flex-wrap: wrap;
  align-items: center;
  gap: ${spacing.field}px;
`;

/** The chip and the button on it, which may not lie inside each other. */
const Account = styled.span`
  position: relative;
  display: flex;

  ${ChoiceChip} {
    padding-right: 28px;
  }

  ${ChoiceChip}[aria-pressed="false"] {
    opacity: 0.55;
  }
`;

/**
 * Limits the chip's width, so that a long login can't push the button on it far out.
 */
const Login = styled.span`
  max-width: 160px;
  ${oneLine}
`;

/**
 * Lies over the right end of the chip, in the 28px of padding that Account keeps free there. The
 * offset of 6px, the icon of 10px and 2px of padding on both sides take 20px, so the login doesn't
 * run under it. A larger icon needs more padding in Account.
 */
const RemoveButton = styled.button.attrs({ type: "button" })`
  position: absolute;
  right: 6px;
  top: 7px;
  display: flex;
  padding: 2px;
  border: 0;
  background: none;
  color: var(--text-muted);
  ${smoothCorners("4px")}

  &:hover,
  &:focus-visible {
    background: var(--fill-hover);
    color: var(--text-primary);
  }
`;

/**
 * The selector asks only whether the attribute is there. React would write false as the text
 * "false", which still matches, so callers pass undefined to stop the turning.
 */
const Turning = styled.span`
  display: flex;

  &[data-turning] {
    animation: ${turn} 1s linear infinite;
  }
`;

const Repos = styled(Box)`
  max-height: 220px;
  padding: ${spacing.sm}px;
  overflow: auto;
`;

/**
 * The outline is off, so the background is what shows keyboard focus. It is the same one that
 * marks the chosen row.
 */
const Repo = styled.button.attrs({ type: "button" })`
  ${choiceRowStyle}
  outline: none;

  &:hover,
  &:focus-visible,
  &[aria-pressed="true"] {
    background: var(--fill-hover);
  }

  small {
    color: var(--text-muted);
  }
`;

/**
 * Without the zero min-width a long name would keep its full width and push the "private" mark out
 * of the row.
 */
const RepoName = styled.span`
  flex: 1;
  min-width: 0;
  ${oneLine}
`;

const Note = styled.p`
  display: flex;
  align-items: center;
  gap: ${spacing.md}px;
  padding: ${spacing.md}px;
  color: var(--text-muted);
  font-size: ${fontSizes.small}px;
`;

/** The accounts that have our app, and the repositories of the chosen one. */
export function GithubSection(props: ConnectRepoPanelProps) {
  const { githubInstalls, installing, loadingRepos, onAction } = props;
  // Serves both the first install and a further account, so the two buttons send the same action
  // and are both locked while installing.
  const install = () => onAction({ type: "install-github-app" });
  if (githubInstalls.length === 0) {
    return (
      <FirstAccount>
        {t`Connect your GitHub account`}
        <Button left={<GithubLogoIcon size={14} />} disabled={installing} onClick={install}>
          {installing ? t`Installing…` : t`Install GitHub App`}
        </Button>
      </FirstAccount>
    );
  }
  // The refresh button holds just an icon, so its tooltip and its spoken name share this text.
  const refreshLabel = t`Refresh repos`;
  return (
    <Section>
      <Accounts>
        {githubInstalls.map((account) => (
          <AccountChip key={account.id} account={account} {...props} />
        ))}
        <ChoiceChip disabled={installing} onClick={install}>
          <PlusIcon size={12} />
          {installing ? t`Installing…` : t`Add account or org`}
        </ChoiceChip>
        <Tooltip content={refreshLabel}>
          <IconButton
            $variant="plain"
            $size="sm"
            aria-label={refreshLabel}
            disabled={loadingRepos}
            onClick={() => onAction({ type: "refresh-repos" })}
          >
            <Turning data-turning={loadingRepos || undefined}>
              <ArrowsClockwiseIcon size={14} />
            </Turning>
          </IconButton>
        </Tooltip>
      </Accounts>
      <Repos>
        <RepoList {...props} />
      </Repos>
    </Section>
  );
}

/**
 * Takes all props of the section plus the one account it stands for. Its remove button is a
 * sibling of the chip, so a click on it doesn't also reach the chip and choose the account that is
 * about to go.
 */
function AccountChip({
  account: { id, login },
  credentialId,
  onAction,
}: ConnectRepoPanelProps & { account: GitCredential }) {
  // Marks the chip as pressed and also makes a click on it do nothing, as the account is already
  // the chosen one.
  const isChosen = id === credentialId;
  const removeLabel = t`Disconnect account`;
  const remove = () => {
    // The browser's dialog blocks until it is answered, and a refusal leaves before any action is
    // sent.
    if (!window.confirm(t`Disconnect this GitHub account?`)) return;
    onAction({ type: "delete-credential", credentialId: id });
  };
  return (
    <Account>
      <ChoiceChip
        aria-pressed={isChosen}
        onClick={() => !isChosen && onAction({ type: "set-credential-id", credentialId: id })}
      >
        <GithubLogoIcon size={14} weight="fill" />
        <Login>{login}</Login>
      </ChoiceChip>
      <Tooltip content={removeLabel}>
        <RemoveButton aria-label={removeLabel} onClick={remove}>
          <XIcon size={10} />
        </RemoveButton>
      </Tooltip>
    </Account>
  );
}

/**
 * Rows win over the loading state: during a refresh the old repositories stay in view and usable,
 * and just the icon in the refresh button turns. The loading note appears only when there are no
 * rows to keep.
 */
function RepoList({ draftUrl, githubRepos, loadingRepos, onAction }: ConnectRepoPanelProps) {
  if (githubRepos.length === 0) {
    if (!loadingRepos) return <Note>{t`No repos found`}</Note>;
    return (
      <Note>
        <Turning data-turning>
          <ArrowsClockwiseIcon size={14} />
        </Turning>
        {t`Loading repositories…`}
      </Note>
    );
  }
  // The chosen row is found by comparing whole strings, so a draft URL without the ending ".git"
  // marks no row whose cloneUrl has it. The field "private" is renamed because strict mode
  // reserves that word.
  return githubRepos.map(({ id, cloneUrl, fullName, private: isPrivate }) => (
    <Repo
      key={id}
      aria-pressed={cloneUrl === draftUrl}
      onClick={() => onAction({ type: "select-github-repo", cloneUrl })}
    >
      <GitBranchIcon size={14} />
      <RepoName>{fullName}</RepoName>
      {isPrivate && <small>{t`private`}</small>}
    </Repo>
  ));
}
