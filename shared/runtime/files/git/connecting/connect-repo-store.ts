import { t } from "@lingui/core/macro";
import { action, computed, observable, observableRef, reaction, runInAction } from "mobx";
import type { SqlRow } from "../../../../sync/engine.ts";
import type { Statement } from "../../../../sync/queries/sql.ts";
import { selectGitCredentialSecrets } from "../../../../sync/queries/vault.ts";
import type { CheckoutComputer, GithubRepo, RepoAuthMode } from "../../../../types/connect-repo.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import { GitApi } from "../../../ground/api/git-api.ts";
import { readJsonResponse } from "../../../ground/api/responses.ts";
import { Disposers } from "../../../ground/stores/disposers.ts";
import { connectFolder } from "../../drive/mounts/connect-folder.ts";
import { connectFailureText } from "../git-failures.ts";
import { checkoutComputers } from "./checkout-computers.ts";
import { CredentialDraft } from "./credential-draft.ts";
import { externalAuthOf } from "./external-auth-store.ts";
import { GitCredentials } from "./git-credentials.ts";

/** What they call an address is nothing that another mode could use. */
const modesWithOtherAddresses: readonly RepoAuthMode[] = ["github", "local-path"];

/** Shows the form, with what was entered when it was closed. Answers false without a space for it. */
export const openConnectRepo = action((runtime: AppRuntime): boolean => {
  const { drive, space } = runtime;
  if (!space.currentSpaceId) return false;
  drive.connectRepo ??= new ConnectRepoStore(runtime, space.currentSpaceId);
  drive.connectRepo.isOpen = true;
  return true;
});

/** The form that connects a repository to a space. It goes when that has worked, and with the space or the user. */
export class ConnectRepoStore {
  @observable accessor isOpen = false;
  @observable accessor authMode: RepoAuthMode = "github";
  /** The address of the repository, or the path of a folder of this device. */
  @observable accessor draftUrl = "";
  @observable accessor credentialId: string | null = null;
  /** The user's own choice; empty before. */
  @observable accessor checkoutComputerId = "";
  /** Of the chosen account. */
  @observableRef accessor githubRepos: readonly GithubRepo[] = [];
  @observable accessor loadingRepos = false;
  @observable accessor isLoading = false;
  @observable accessor installing = false;
  @observable accessor savingCredential = false;
  @observable accessor error: string | null = null;
  @observable accessor saveCredentialError: string | null = null;
  readonly credentials = new GitCredentials();
  readonly pat = new CredentialDraft();
  readonly sshKey = new CredentialDraft();

  private readonly disposers = new Disposers();
  private newestRepoRequest = 0;

  constructor(
    private readonly runtime: AppRuntime,
    private readonly spaceId: string,
  ) {
    const { db, session, space } = runtime;
    const [sql, params] = selectGitCredentialSecrets(spaceId) as Statement;
    this.disposers.add(
      db.watchRows(sql, params, (rows) => this.syncCredentials(rows), runInAction),
      reaction(
        () => [space.currentSpaceId, session.user?.id].join(),
        () => this.close(),
      ),
      reaction(
        () => this.isOpen && this.authMode === "github" && this.credentialId,
        () => {
          this.githubRepos = [];
          void this.refreshRepos();
        },
      ),
    );
  }

  @action close() {
    this.disposers.dispose();
    const { drive } = this.runtime;
    if (drive.connectRepo === this) drive.connectRepo = null;
  }

  @computed get checkoutComputers(): readonly CheckoutComputer[] {
    return checkoutComputers(this.runtime.computerSettings.displayComputers);
  }

  /** The user's choice, else the only one that there is, else this device. */
  @computed get checkoutComputer(): CheckoutComputer | undefined {
    const able = this.checkoutComputers.filter(({ disabled }) => !disabled);
    const find = (wanted: string | null) => able.find(({ id }) => id === wanted);
    if (able.length === 1) return able[0];
    return find(this.checkoutComputerId) ?? find(this.runtime.computer.deviceComputerId);
  }

  @computed get canSubmit(): boolean {
    // A credential that is being saved is meant to be used.
    const isBusy = this.isLoading || this.savingCredential;
    const hasPlace = this.authMode === "local-path" || this.checkoutComputer;
    return Boolean(this.draftUrl.trim() && hasPlace) && !isBusy;
  }

  get isInstalling(): boolean {
    return this.installing || externalAuthOf(this.runtime).isProviderRunning("github");
  }

  /** The form keeps what was entered. */
  @action hide() {
    this.isOpen = false;
  }

  @action setAuthMode(mode: RepoAuthMode) {
    if (mode === this.authMode) return;
    const isOther = [mode, this.authMode].some((one) => modesWithOtherAddresses.includes(one));
    if (isOther) this.draftUrl = "";
    this.authMode = mode;
    this.error = null;
    this.saveCredentialError = null;
    this.credentialId = this.credentials.of(mode)[0]?.id ?? null;
  }

  @action setDraftUrl(url: string) {
    this.draftUrl = url;
  }

  /** Leaves the path as it was when no folder is chosen. */
  async chooseLocalPath(): Promise<void> {
    const path = await this.runtime.chooseLocalFolder();
    if (path && this.authMode === "local-path") this.setDraftUrl(path);
  }

  @action setCheckoutComputerId(id: string) {
    this.checkoutComputerId = id;
  }

  @action setCredentialId(id: string | null) {
    if (id === this.credentialId) return;
    this.credentialId = id;
    // What was chosen is a repository of the other account.
    if (this.authMode === "github") this.draftUrl = "";
  }

  /** Of the chosen account. One whose repositories can't be listed has none. */
  async refreshRepos(): Promise<void> {
    const { authMode, credentialId, spaceId } = this;
    const request = ++this.newestRepoRequest;
    const isAsked = authMode === "github" && credentialId !== null;
    this.set({ loadingRepos: isAsked });
    if (!isAsked) return;
    const answer = this.runtime.api.rpc.get("/spaces/:spaceId/git/github/repos", {
      param: { spaceId },
      query: { credentialId },
    });
    const { repos = [] } = await readJsonResponse<{ repos?: GithubRepo[] }>(answer).catch(() => ({
      repos: [],
    }));
    if (request === this.newestRepoRequest) this.set({ githubRepos: repos, loadingRepos: false });
  }

  /** Leads to the page on which an account installs our app, and chooses that account. */
  async installGitHubApp(): Promise<void> {
    const externalAuth = externalAuthOf(this.runtime);
    this.set({ installing: true, error: null });
    try {
      const installed = await externalAuth.runGitHubInstall({
        spaceId: this.spaceId,
        onCredentials: (records) => {
          for (const record of records) this.credentials.add("github", record);
        },
      });
      if (!installed) this.set({ error: externalAuth.state.error ?? null });
      else if (this.authMode === "github") this.setCredentialId(installed.credentialId);
    } catch (error) {
      this.set({ error: failureText(error) || t`Failed to open GitHub install` });
    }
    this.set({ installing: false });
  }

  savePat(): Promise<void> {
    const { name, secret, username } = this.pat;
    const token = {
      name: name.trim(),
      token: secret.trim(),
      username: username.trim() || undefined,
    };
    return this.saveDraft("pat", this.pat, token);
  }

  saveSshKey(): Promise<void> {
    const { name, secret } = this.sshKey;
    const key = { name: name.trim(), privateKey: secret.trim() };
    return this.saveDraft("ssh-key", this.sshKey, key);
  }

  /** Its row tells when it is gone. */
  async deleteCredential(credentialId: string): Promise<void> {
    const param = { spaceId: this.spaceId, credentialId };
    const { rpc } = this.runtime.api;
    await rpc.delete("/spaces/:spaceId/git/credentials/:credentialId", { param }).catch(() => {});
  }

  /** Ends the form when the space has the repository; else `error` says why not. */
  async submit(): Promise<void> {
    if (!this.canSubmit) return;
    this.set({ isLoading: true, error: null });
    try {
      await this.connect(this.draftUrl.trim());
      this.close();
    } catch (error) {
      this.set({ error: this.reasonOf(error) });
    }
    this.set({ isLoading: false });
  }

  private async connect(address: string): Promise<void> {
    const { authMode, checkoutComputer, runtime, spaceId } = this;
    if (authMode === "local-path") return connectFolder(runtime, address);
    const credentialId = authMode === "public" ? null : this.credentialId;
    const { id } = await new GitApi(runtime.api.rpc).gitConnect(spaceId, {
      repoUrl: address,
      path: folderNameOf(address),
      authMode: credentialId ? "credential" : "public",
      credentialId: credentialId ?? undefined,
      checkoutComputerId: checkoutComputer?.id,
    });
    runtime.drive.tree?.selection.show(String(id));
  }

  private reasonOf(error: unknown): string {
    const { authMode, credentialId } = this;
    const text = failureText(error);
    if (authMode === "local-path") return text;
    return connectFailureText(text, authMode === "public" || credentialId === null);
  }

  private async saveDraft(mode: "pat" | "ssh-key", draft: CredentialDraft, json: { name: string }) {
    if (!draft.isComplete || this.savingCredential) return;
    this.set({ savingCredential: true, saveCredentialError: null });
    try {
      const { rpc } = this.runtime.api;
      const { id } = await readJsonResponse<{ id: string }>(
        rpc.post("/spaces/:spaceId/git/credentials/:mode", {
          param: { spaceId: this.spaceId, mode },
          json,
        }),
      );
      draft.reset();
      this.credentials.add(mode, { id, name: json.name });
      if (mode === this.authMode) this.setCredentialId(id);
    } catch (error) {
      this.set({ saveCredentialError: failureText(error) });
    }
    this.set({ savingCredential: false });
  }

  private syncCredentials(rows: readonly SqlRow[]) {
    this.credentials.readRows(rows);
    const { authMode, credentialId, credentials } = this;
    const isGone = credentialId !== null && !credentials.has(credentialId);
    const isFirst = credentialId === null && authMode === "github";
    if (isGone || isFirst) this.setCredentialId(credentials.of(authMode)[0]?.id ?? null);
  }

  @action private set(change: Partial<ConnectRepoStore>) {
    Object.assign(this, change);
  }
}

/** The last part of the address, by which people call a repository. A browser's address may name a part of its page. */
function folderNameOf(address: string): string {
  const place = address.replace(/^(https?:[^?#]*).*/is, "$1");
  return (place.split(/[/:]/).at(-1) ?? "").replace(/\.git$/, "") || "repo";
}
