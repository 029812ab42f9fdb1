import { action, observableRef } from "mobx";
import type { AppRuntime } from "../../../app-runtime.ts";
import { fetchCode } from "../../../ground/page/fetch-code.ts";
import type { GithubInstallOptions, GithubInstallResult } from "./github-installation.ts";

export interface ExternalAuthState {
  status: "idle" | "opening" | "waiting" | "completed" | "error" | "timed-out";
  provider?: "github";
  spaceId?: string;
  title?: string;
  /** What the sign-in has led to. */
  completionCredentialId?: string;
  error?: string;
}

/** One way through a sign-in; another one ends it. */
export interface ExternalAuthRun {
  isActive(): boolean;
  update(change: Partial<ExternalAuthState>): void;
}

const idle: ExternalAuthState = { status: "idle" };

/** Has the user sign in on the page of an outside service, and waits until our service has heard of it. */
export class ExternalAuthStore {
  @observableRef accessor state = idle;
  private activeRun = 0;

  constructor(private readonly runtime: AppRuntime) {}

  close() {
    this.reset();
  }

  @action reset() {
    this.activeRun++;
    this.state = idle;
  }

  isProviderRunning(provider: ExternalAuthState["provider"], spaceId?: string): boolean {
    const { state } = this;
    const isRunning = state.status === "opening" || state.status === "waiting";
    return isRunning && state.provider === provider && (!spaceId || state.spaceId === spaceId);
  }

  @action begin(state: Omit<ExternalAuthState, "status">): ExternalAuthRun {
    const run = ++this.activeRun;
    const isActive = () => run === this.activeRun;
    this.state = { ...state, status: "opening" };
    return {
      isActive,
      update: action((change) => {
        if (isActive()) this.state = { ...this.state, ...change };
      }),
    };
  }

  /** Null when no installation was seen, or another run has begun; else fails as well as `state` says why. */
  async runGitHubInstall(options: GithubInstallOptions): Promise<GithubInstallResult | null> {
    const { installGithubApp } = await fetchCode(() => import("./github-installation.ts"));
    return installGithubApp(this.runtime, this, options);
  }
}

export function externalAuthOf(runtime: AppRuntime): ExternalAuthStore {
  runtime.externalAuth.store ??= new ExternalAuthStore(runtime);
  return runtime.externalAuth.store;
}
