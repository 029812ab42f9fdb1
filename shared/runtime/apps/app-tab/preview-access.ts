import { t } from "@lingui/core/macro";
import {
  action,
  compareStructural,
  computed,
  observable,
  observableRef,
  reaction,
  runInAction,
} from "mobx";
import { attempt } from "../../../attempt.ts";
import { previewComponentLabel } from "../../../url/preview-host.ts";
import { readJsonResponse } from "../../ground/api/responses.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { OpenApp } from "./open-app.ts";
import { type PreviewIssue, previewFailure } from "./preview-issue.ts";
import { buildPreviewUrl } from "./preview-url.ts";

/**
 * The address of an app's page, with the token that lets this browser in. A token is good for a few minutes only, so
 * there is a new one for each start.
 */
export class PreviewAccess {
  /** It opens the page of the component for which it was asked. */
  @observableRef private accessor given: { name: string; token: string } | null = null;
  @observable private accessor state: "idle" | "asking" | "failed" = "idle";
  /** What the user has tried since there was a token. */
  @observable private accessor retries = 0;
  /** Answers to earlier questions are dropped. */
  @observable private accessor round = 0;
  private readonly disposers = new Disposers();

  constructor(
    private readonly app: OpenApp,
    private readonly isWanted: () => boolean,
  ) {}

  init() {
    const { syncStatus } = this.app.runtime;
    this.disposers.add(
      reaction(
        () => ({
          isMissing: this.isWanted() && !this.token && this.hasHostName,
          name: this.app.details.uiName,
          round: this.round,
          // The first request may have failed for want of a connection.
          isConnected: syncStatus.connected,
        }),
        ({ isMissing }) => {
          if (isMissing && this.state !== "asking") void this.ask();
        },
        { fireImmediately: true, equals: compareStructural },
      ),
    );
  }

  close() {
    this.disposers.dispose();
  }

  @computed private get token(): string | null {
    const { given } = this;
    return given?.name === this.app.details.uiName ? given.token : null;
  }

  /** Null until there is a token. */
  @computed get url(): string | null {
    return this.token && this.hasHostName ? this.urlWith(this.token) : null;
  }

  get issue(): PreviewIssue | null {
    const { uiName } = this.app.details;
    if (!this.hasHostName) {
      return previewFailure(
        t`This preview has no address`,
        t`The name “${uiName}” has no Latin letter or digit. Rename this component in tovane.config.ts.`,
      );
    }
    const isRetrying = this.state === "asking" && this.retries > 0;
    if (this.token || !(isRetrying || this.state === "failed")) return null;
    return previewFailure(
      t`Preview access unavailable`,
      this.retries > 0
        ? t`Still waiting for preview access from the API server. Check your network and retry.`
        : t`Could not load preview access from the API server. Check your network and retry.`,
      [
        {
          label: isRetrying ? t`Retrying` : t`Retry`,
          variant: "primary",
          disabled: isRetrying,
          loading: isRetrying && t`Retrying`,
          handler: () => this.retry(),
        },
      ],
    );
  }

  /** The next start asks for a new token; while the preview is wanted, that is now. */
  @action renew() {
    this.given = null;
    this.state = "idle";
    this.round++;
  }

  /** An address for elsewhere: by now that of the page may let nobody in. */
  async freshUrl(): Promise<string> {
    return this.urlWith(await this.fetchToken());
  }

  @action private retry() {
    this.retries++;
    this.renew();
  }

  private async ask(): Promise<void> {
    const { round } = this;
    const name = this.app.details.uiName;
    runInAction(() => {
      this.state = "asking";
    });
    const token = await this.fetchToken().catch(() => null);
    if (round !== this.round) return;
    if (name !== this.app.details.uiName) return this.ask();
    runInAction(() => {
      this.given = token ? { name, token } : null;
      this.state = token ? "idle" : "failed";
      if (token) this.retries = 0;
    });
  }

  private async fetchToken(): Promise<string> {
    const { appId, details, runtime } = this.app;
    const { token } = await readJsonResponse<{ token?: string }>(
      runtime.api.rpc.post("/apps/:appId/components/:name/preview-access", {
        param: { appId, name: details.uiName },
      }),
    );
    if (!token) throw new Error("The service gave no token for the preview.");
    return token;
  }

  private urlWith(token: string): string {
    const { appId, details, runtime } = this.app;
    const apiBaseUrl = runtime.api.baseUrl;
    return buildPreviewUrl({ apiBaseUrl, appId, componentName: details.uiName, token });
  }

  @computed private get hasHostName(): boolean {
    return attempt(() => previewComponentLabel(this.app.details.uiName)) !== undefined;
  }
}
