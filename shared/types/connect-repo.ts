/** What the dialog "Connect repo" shows and reports. Plain data: it crosses to the page that draws panels. */

/** By an account with an installed app, without any sign-in, by a token, by a key, or a folder of this device. */
export type RepoAuthMode = "github" | "public" | "pat" | "ssh-key" | "local-path";

export interface GitCredential {
  id: string;
  name: string;
  service: string;
  /** The account's name, where it is one. */
  login: string;
}

export interface GithubRepo {
  id: string | number;
  fullName: string;
  private: boolean;
  cloneUrl: string;
}

/** A computer that could hold the checkout. */
export interface CheckoutComputer {
  id: string;
  label: string;
  subtitle: string;
  type: string;
  platform: string;
  disabled: boolean;
  disabledReason?: string;
}

/** A credential that is being typed in. */
export interface CredentialForm {
  visible: boolean;
  name: string;
  canSave: boolean;
}

export type ConnectRepoProps = {
  authMode: RepoAuthMode;
  /** In the mode "local-path" it is the folder's path. */
  draftUrl: string;
  urlPlaceholder: string;
  showUrlInput: boolean;
  showCredentialDropdown: boolean;
  credentialId: string | null;
  checkoutComputerId: string | null;
  checkoutComputerOptions: readonly CheckoutComputer[];
  githubInstalls: readonly GitCredential[];
  pats: readonly GitCredential[];
  sshKeys: readonly GitCredential[];
  /** Of the chosen account. */
  githubRepos: readonly GithubRepo[];
  loadingRepos: boolean;
  installing: boolean;
  connecting: boolean;
  canSubmit: boolean;
  error: string | null;
  saveCredentialError: string | null;
  savingCredential: boolean;
  patForm: CredentialForm & { token: string; username: string };
  sshForm: CredentialForm & { privateKey: string };
};

export type ConnectRepoAction =
  | { type: "close" | "submit" | "pick-local-path" }
  | { type: "set-auth-mode"; mode: RepoAuthMode }
  | { type: "set-draft-url"; value: string }
  | { type: "set-credential-id"; credentialId: string | null }
  | { type: "delete-credential"; credentialId: string }
  | { type: "set-checkout-computer-id"; checkoutComputerId: string }
  | { type: "install-github-app" | "refresh-repos" }
  | { type: "select-github-repo"; cloneUrl: string }
  | { type: "show-pat-form" | "hide-pat-form" | "save-pat" }
  | { type: "set-pat-name" | "set-pat-token" | "set-pat-username"; value: string }
  | { type: "show-ssh-form" | "hide-ssh-form" | "save-ssh" }
  | { type: "set-ssh-name" | "set-ssh-private-key"; value: string };
