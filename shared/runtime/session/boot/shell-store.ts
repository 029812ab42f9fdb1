import { t } from "@lingui/core/macro";
import { action, computed, observable, reaction, runInAction } from "mobx";
import { isNetworkError } from "../../../http/network-error.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { failureText } from "../../ground/api/failure-text.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";

export type ShellView = "loading" | "user" | "computer";

const slugLength = 48;

/** Says whose shell the window shows, and holds the form that creates a space. */
export class ShellStore implements RuntimeModule {
  @observable accessor createSpaceName = "";
  @observable accessor createSpaceError: string | null = null;
  @observable accessor isSubmittingCreateSpace = false;
  /** Null until the service has said. */
  @observable accessor canCreateSpace: boolean | null = null;

  /** No answer came to the last try, as when the page is reloaded meanwhile: the space may be there. */
  isCreateSpaceUnanswered = false;

  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {}

  init() {
    this.disposers.add(
      reaction(
        () => this.showCreateSpacePage,
        (isShown) => {
          if (isShown) void this.loadSpaceCapacity();
        },
        { fireImmediately: true },
      ),
      // What one user has typed, or was told, is not for the next.
      reaction(
        () => this.runtime.session.user?.id,
        () => this.setCreateSpaceName(""),
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  @computed get view(): ShellView {
    const { wallpaperGate, session } = this.runtime;
    if (wallpaperGate.state.blocksShell) return "loading";
    if (session.activeSession?.type !== "computer") return "user";
    return session.isLoggedInAsComputer ? "computer" : "loading";
  }

  @computed get showCreateSpacePage(): boolean {
    return this.view === "user" && this.runtime.wallpaperGate.mode === "create-space";
  }

  get trimmedCreateSpaceName(): string {
    return this.createSpaceName.trim();
  }

  @computed get canSubmitCreateSpace(): boolean {
    return (
      this.showCreateSpacePage &&
      this.trimmedCreateSpaceName !== "" &&
      !this.isSubmittingCreateSpace
    );
  }

  @computed get showWaitlist(): boolean {
    return this.showCreateSpacePage && this.canCreateSpace === false;
  }

  createSpaceSlug(name: string): string {
    const slug = name
      .toLowerCase()
      .replace(/[^a-z0-9]+/g, "-")
      .replace(/^-|-$/g, "");
    return slug.slice(0, slugLength) || "my-space";
  }

  @action setCreateSpaceName(name: string) {
    this.createSpaceName = name;
    this.createSpaceError = null;
  }

  @action clearCreateSpaceError() {
    this.createSpaceError = null;
  }

  async loadSpaceCapacity(): Promise<void> {
    const { auth, api } = this.runtime;
    if (!auth.getAuthToken()) return;
    try {
      const response = await api.rpc.get("/spaces/capacity");
      const { canCreate } = await readJsonResponse<{ canCreate: boolean }>(response);
      runInAction(() => {
        this.canCreateSpace = canCreate;
      });
    } catch {
      // The form stays as it is; the service has the last word when it is submitted.
    }
  }

  /** Answers the id of the new space; null when none was created. */
  @action async submitCreateSpace(): Promise<string | null> {
    const name = this.trimmedCreateSpaceName;
    if (!name || this.isSubmittingCreateSpace) return null;
    this.isSubmittingCreateSpace = true;
    this.createSpaceError = null;
    this.isCreateSpaceUnanswered = false;
    const { accountGate, session, space } = this.runtime;
    try {
      // The new space opens at once.
      if (!(await accountGate.mayEndPages(session.user?.id, null))) return null;
      const spaceId = await space.createSpace(name, this.createSpaceSlug(name));
      this.leaveForm();
      return spaceId;
    } catch (error) {
      this.isCreateSpaceUnanswered = isNetworkError(error);
      runInAction(() => {
        this.createSpaceError = failureText(error) || t`Failed to create space`;
      });
      void this.loadSpaceCapacity();
      return null;
    } finally {
      runInAction(() => {
        this.isSubmittingCreateSpace = false;
      });
    }
  }

  @action cancelCreateSpace() {
    this.leaveForm();
    this.runtime.accountGate.show();
  }

  @action private leaveForm() {
    this.setCreateSpaceName("");
    this.runtime.wallpaperGate.clearForceCreateSpaceScreen();
  }
}
