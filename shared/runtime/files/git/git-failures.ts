import { t } from "@lingui/core/macro";
import { joinList } from "../../../locale/lists.ts";

/** More would fill the message. */
const namedFiles = 5;

/** What the user can do about a refused push, by what git has written in English; else git's own text. */
export function pushFailureText(message: string): string {
  const isBehind =
    /non-fast-forward|fetch first|remote contains work|tip of your current branch is behind|try pulling before pushing/i;
  if (isBehind.test(message)) return pullFirstText();
  // Who keeps their address private there.
  if (message.includes("GH007")) {
    return `${message.trim()}\n${t`You can ask Tovane to give these commits another address.`}`;
  }
  const text = pushAdvice(message);
  return text ? withHostLines(text, message) : message.trim() || unsentText();
}

function pushAdvice(message: string): string | null {
  const says = (pattern: RegExp) => pattern.test(message);
  if (
    says(
      /protected branch|protected.*hook declined|GH006|branch protection|cannot force-push|force-push.*protected/is,
    )
  ) {
    return t`This branch is protected on the remote. Change the branch protection settings or push to another branch. You can ask Tovane to make one.`;
  }
  // There is no line, or it has fallen silent. Git only guesses then, and speaks of access rights.
  if (/^(ssh: |fatal: Could not read from remote repository)/.test(message)) return unsentText();
  if (
    isLoginRefused(message) ||
    says(/permission denied|repository not found|write access|access rights/i)
  ) {
    return t`Tovane couldn't push because the remote rejected your credentials or permissions. Check your Git access and try again.`;
  }
  if (says(/large file|exceeds.*file size|file size limit|GH001|100\.00 MB/is)) {
    return t`The push was rejected because it contains a file that is too large for the remote. Remove the large file, then try again.`;
  }
  if (says(/\blfs\b/i)) return t`This repository uses Git LFS, which is not supported.`;
  if (says(/no upstream|set-upstream|upstream branch/i)) {
    return t`This branch does not have an upstream branch configured. Publish or set the upstream branch before pushing.`;
  }
  return null;
}

/** Only the host knows where its user can sign in anew, or which file it has refused. */
function withHostLines(text: string, message: string): string {
  const lines = [...message.matchAll(/^remote:(.*)$/gm)].map(([, line = ""]) => line.trim());
  return [text, ...lines.filter(Boolean)].join("\n");
}

function unsentText(): string {
  return t`Tovane couldn't push your commits. Pull the latest changes, check your connection, then try again.`;
}

/** The token or key has run out or is missing, by what git has written. */
export function isLoginRefused(message: string): boolean {
  // Of a file on the disk, git says "Permission denied" without a reason behind it.
  const refusal =
    /authentication failed|could not read (username|password)|permission denied \(|access denied|error: 40[13]\b/i;
  return refusal.test(message);
}

/** The same for a repository that the chosen way does not open. */
export function connectFailureText(message: string, isPublic: boolean): string {
  if (!isLoginRefused(message)) return message;
  const text = isPublic
    ? t`This repository is private, or it doesn't exist. Choose an account, a token or an SSH key that can read it.`
    : t`The chosen credential can't read this repository.`;
  return withHostLines(text, message);
}

export function pullFirstText(): string {
  return t`The repository has been updated since you last pulled. Try pulling before pushing.`;
}

export function switchFailureText(message: string): string {
  if (/while merging/i.test(message)) {
    return t`Commit or abort the merge before switching branches`;
  }
  const text = t`Commit or discard your changes before switching branches`;
  return filesInTheWayText(message, text) ?? (message.trim() || t`Failed to switch branch`);
}

export function pullFailureText(message: string): string {
  return filesInTheWayText(message, t`Commit or discard your changes before pulling`) ?? message;
}

/** Git names the files that it would have to overwrite, and changes nothing. Null when it says something else. */
function filesInTheWayText(message: string, text: string): string | null {
  const paths = [...message.matchAll(/^(?:\t| {2})(.+)$/gm)].map(([, path = ""]) => path);
  if (!message.includes("overwritten") || paths.length === 0) return null;
  const rest = paths.length - namedFiles;
  const named = paths.slice(0, namedFiles);
  const files = joinList(rest > 0 ? [...named, t`and ${rest} more`] : named);
  return message.includes("untracked working tree files")
    ? t`The branch has files of the same names as yours: ${files}. Rename yours first, or ask Tovane to.`
    : t`${text}: ${files}. You can ask Tovane to discard them.`;
}
