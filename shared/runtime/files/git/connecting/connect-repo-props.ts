/*
 * Flattens the form's store into the plain props of its panel, together with an example address
 * for the chosen mode. The values are read from the store during the call, so it has to run again
 * after a change.
 */
import type { ConnectRepoProps, RepoAuthMode } from "../../../../types/connect-repo.ts";
import type { ConnectRepoStore } from "./connect-repo-store.ts";

const httpsExample = "https://github.com/owner/repo";

/**
 * Being a Record over RepoAuthMode, this fails to compile when a mode is added without its
 * example.
 */
const urlPlaceholders: Record<RepoAuthMode, string> = {
  github: httpsExample,
  public: httpsExample,
  pat: httpsExample,
  "ssh-key": "git@github.com:owner/repo.git",
  "local-path": "/Users/me/project",
};

/** All that the form shows, as plain data: its panel reaches no store. */
export function connectRepoProps(form: ConnectRepoStore): ConnectRepoProps {
  const { authMode, credentials, pat, savingCredential, sshKey } = form;
  // A dropdown appears from two credentials on; a single one needs no choice. Accounts of "github"
  // are passed separately, as githubInstalls.
  const hasChoice = authMode === "pat" || authMode === "ssh-key";
  // Both drafts share one savingCredential flag, so while a token is being saved the SSH key can't
  // be saved either.
  return {
    authMode,
    draftUrl: form.draftUrl,
    urlPlaceholder: urlPlaceholders[authMode],
    showUrlInput: authMode !== "github",
    showCredentialDropdown: hasChoice && credentials.of(authMode).length > 1,
    credentialId: form.credentialId,
    checkoutComputerId: form.checkoutComputer?.id ?? null,
    checkoutComputerOptions: form.checkoutComputers,
    githubInstalls: credentials.of("github"),
    pats: credentials.of("pat"),
    sshKeys: credentials.of("ssh-key"),
    githubRepos: form.githubRepos,
    loadingRepos: form.loadingRepos,
    installing: form.isInstalling,
    connecting: form.isLoading,
    canSubmit: form.canSubmit,
    error: form.error,
    saveCredentialError: form.saveCredentialError,
    savingCredential,
    patForm: {
      visible: pat.visible,
      name: pat.name,
      token: pat.secret,
      username: pat.username,
      canSave: pat.isComplete && !savingCredential,
    },
    sshForm: {
      visible: sshKey.visible,
      name: sshKey.name,
      privateKey: sshKey.secret,
      canSave: sshKey.isComplete && !savingCredential,
    },
  };
}
