import { t } from "@lingui/core/macro";
import { action, observable, observableRef, runInAction } from "mobx";
import { tellOfUnstoredWork } from "../../ground/page/unstored-work.ts";
import { untilWritingRests } from "../../ground/page/writing-pause.ts";
import { installFailure } from "../catalog/app-catalog.ts";
import type { ConnectionAttempt } from "./connection-attempts.ts";
import type { ConnectorItem } from "./connector-item.ts";
import type { Connectors } from "./connectors.ts";

/** Asks for what an account needs. It keeps what was typed until the account is connected. */
export class CredentialsForm {
  /** By the keys of the fields. */
  @observableRef accessor values: Readonly<Record<string, string>> = {};
  @observable accessor error: string | null = null;
  @observable accessor submitting = false;
  /** Waits until the user has said whether what was typed may go. */
  @observableRef accessor afterDiscard: (() => void) | null = null;
  @observableRef private accessor attempt: ConnectionAttempt | null = null;

  constructor(private readonly connectors: Connectors) {
    tellOfUnstoredWork(
      connectors.runtime,
      () => this.hasText,
      () => this.connector?.name ?? t`Integrations`,
    );
  }

  /** The connector whose fields show. */
  get connector(): ConnectorItem | null {
    const item = this.attempt && this.connectors.find(this.attempt.connectorId);
    return item && item.credentialFields.length > 0 ? item : null;
  }

  @action open(attempt: ConnectionAttempt) {
    this.reset();
    this.attempt = attempt;
  }

  /** Gives up. What was sent already is waited for. */
  close() {
    const { attempt, submitting } = this;
    if (attempt && !submitting) {
      this.leave(() => this.connectors.attempts.cancel(attempt.connectorId));
    }
  }

  /** Goes on at once when nothing was typed, and else when that may be discarded. */
  @action leave(next: () => void) {
    if (this.hasText) this.afterDiscard = next;
    else next();
  }

  @action answerDiscard(mayDiscard: boolean) {
    const next = this.afterDiscard;
    this.afterDiscard = null;
    if (mayDiscard) next?.();
  }

  /** The attempt is over. */
  dismiss(attempt: ConnectionAttempt) {
    if (this.attempt === attempt) this.reset();
  }

  @action setValue(key: string, value: string) {
    this.values = { ...this.values, [key]: value };
  }

  async submit(): Promise<boolean> {
    const { attempt, connector, values } = this;
    if (!attempt || !connector || this.submitting) return false;
    const missing = connector.credentialFields.find(
      ({ key, required }) => required && !values[key]?.trim(),
    );
    if (missing) return this.fail(t`${{ label: missing.label }} is required.`);

    const { attempts } = this.connectors;
    runInAction(() => {
      this.submitting = true;
      this.error = null;
      attempts.showInstalling(attempt);
    });
    try {
      const { connectorId, installationId, api } = attempt;
      const answer = await api.submit(connectorId, installationId, values);
      // Who is typing a password once more would go on elsewhere, where it can be read.
      await untilWritingRests();
      if (!attempts.isCurrent(attempt)) return false;
      if (answer.type !== "redirect") {
        const { displayName, descriptor } = answer.identity;
        return attempts.complete(attempt, {
          externalSubjectKey: installationId,
          externalScopeKey: "credentials",
          displayName,
          descriptor,
        });
      }
      this.reset();
      return await attempts.authorize(attempt, answer);
    } catch (error) {
      if (!attempts.isCurrent(attempt)) return false;
      return this.fail(installFailure(error, t`Couldn't connect. Try again.`));
    }
  }

  private get hasText(): boolean {
    return Object.values(this.values).some((value) => value.trim());
  }

  @action private fail(error: string | null): false {
    this.submitting = false;
    this.error = error;
    return false;
  }

  @action private reset() {
    this.attempt = null;
    this.values = {};
    this.error = null;
    this.submitting = false;
    // Nothing is left to ask about.
    this.answerDiscard(true);
  }
}
