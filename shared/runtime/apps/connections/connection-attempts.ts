/*
 * Carries an account from the first request, through a page outside or a credentials form, to an
 * installed row in the catalogue. Connecting and reconnecting both register an attempt and then
 * follow the service's answer to one of these ways. The map of running attempts is the shared
 * state: an attempt is live only while the map holds that very object, so code that resumes after
 * a wait checks this before it changes rows or shows an error. A change of user or space ends all
 * attempts.
 */
import { t } from "@lingui/core/macro";
import { action, observable, reaction, when } from "mobx";
import { catalogOf, installFailure, installingRow } from "../catalog/app-catalog.ts";
import type { AppInstallRow } from "../catalog/catalog-entry.ts";
import {
  type AccountIdentity,
  type ConnectionStart,
  ConnectionsApi,
  type OutsidePage,
} from "./connections-api.ts";
import type { Connectors } from "./connectors.ts";

/** An account is being connected, for the first time or anew. */
export interface ConnectionAttempt {
  connectorId: string;
  installationId: string;
  /**
   * Decides whether giving up also takes the installing row away; an account that is reconnected
   * keeps its row.
   */
  isNew: boolean;
  /**
   * Bound to the space in which the attempt began.
   */
  api: ConnectionsApi;
}

/** An attempt that was ended takes no notice of what still comes for it. */
export class ConnectionAttempts {
  private static readonly pollMs = 3000;
  /** Who has not come back from the page outside by then has given up. */
  private static readonly patienceMs = 5 * 60_000;

  /** By connector: each has one at most. */
  private readonly running = observable.map<string, ConnectionAttempt>({}, { deep: false });

  constructor(private readonly connectors: Connectors) {
    const { session, space } = connectors.runtime;
    reaction(
      () => `${session.user?.id}/${space.currentSpaceId}`,
      () => this.endAll(),
    );
  }

  has(connectorId: string): boolean {
    return this.running.has(connectorId);
  }

  /**
   * Compares the object, not just the connector, because after a cancel the same connector can
   * already have a newer attempt.
   */
  isCurrent(attempt: ConnectionAttempt): boolean {
    return this.running.get(attempt.connectorId) === attempt;
  }

  /**
   * The id is made before the request, so that the row shown meanwhile and the service's
   * installation share it. The result is true also when only the credentials form is still to be
   * filled in.
   */
  async connect(connectorId: string): Promise<boolean> {
    const attempt = this.begin(connectorId, crypto.randomUUID(), true);
    if (!attempt) return false;
    this.showInstalling(attempt);
    const answer = attempt.api.start(connectorId, attempt.installationId);
    return this.follow(attempt, answer, t`Couldn't start connecting. Try again.`);
  }

  async reconnect(connectorId: string, installationId: string): Promise<boolean> {
    const attempt = this.begin(connectorId, installationId, false);
    if (!attempt) return false;
    const answer = attempt.api.reconnect(installationId);
    return this.follow(attempt, answer, t`Couldn't reconnect. Try again.`);
  }

  cancel(connectorId: string) {
    const attempt = this.running.get(connectorId);
    if (attempt) this.end(attempt);
  }

  /** For an account that goes while it is being reconnected. */
  endFor(installationId: string) {
    for (const attempt of [...this.running.values()]) {
      if (attempt.installationId === installationId) this.end(attempt);
    }
  }

  @action endAll() {
    for (const attempt of [...this.running.values()]) this.end(attempt);
  }

  /** Opens the page outside, and waits until the user has allowed the access there. */
  async authorize(attempt: ConnectionAttempt, { url, expiresAt }: OutsidePage): Promise<boolean> {
    const { toast, utils } = this.connectors.runtime;
    // A missing or unreadable time parses to NaN and becomes infinity, which leaves the five
    // minutes to decide. With an expiry two minutes ahead, the deadline is those two minutes, or
    // about 40 polls at most.
    const expiry = Date.parse(expiresAt ?? "") || Number.POSITIVE_INFINITY;
    const deadline = Math.min(Date.now() + ConnectionAttempts.patienceMs, expiry);
    // If no page opens, the loop is skipped and the attempt ends with the same message as one that
    // ran out of time.
    const isOpen = this.isCurrent(attempt) && utils.openSystemBrowser(url);
    while (isOpen && Date.now() < deadline) {
      await new Promise((resolve) => setTimeout(resolve, ConnectionAttempts.pollMs));
      if (!this.isCurrent(attempt)) return false;
      // A failed status request counts as no news, and the next round asks again.
      const status = await attempt.api.status(attempt.installationId).catch(() => null);
      if (status?.phase === "complete") return this.complete(attempt, status.identity);
    }
    // The attempt may have been ended during the last status request, and then no toast is due.
    if (!this.isCurrent(attempt)) return false;
    toast.error(t`Connection wasn't completed. Try again.`);
    this.end(attempt);
    return false;
  }

  /** The account shows at once, and its row follows. */
  @action complete(attempt: ConnectionAttempt, identity?: AccountIdentity): boolean {
    if (!this.isCurrent(attempt)) return false;
    const { installationId } = attempt;
    const catalog = catalogOf(this.connectors.runtime);
    // Rows from the database may have replaced the installing row before they contain the account,
    // so it is made again if need be.
    const row = catalog.installs.find(({ id }) => id === installationId) ?? this.newRow(attempt);
    // An expected row outlasts deliveries that lack its id, where a plain change would vanish with
    // the next one. Without a new identity the row keeps the one it had.
    catalog.expectInstall(installationId, {
      ...row,
      app_installation_state: "installed",
      app_installation_identity: identity
        ? JSON.stringify(identity)
        : row.app_installation_identity,
      app_installation_error: null,
    });
    this.forget(attempt);
    return true;
  }

  /** Has the account count as being connected, until the database delivers the next rows. */
  showInstalling(attempt: ConnectionAttempt) {
    const catalog = catalogOf(this.connectors.runtime);
    if (catalog.installs.some(({ id }) => id === attempt.installationId)) return;
    catalog.changeInstalls((rows) => [...rows, this.newRow(attempt)]);
  }

  @action private begin(
    connectorId: string,
    installationId: string,
    isNew: boolean,
  ): ConnectionAttempt | null {
    const { runtime } = this.connectors;
    const spaceId = runtime.space.currentSpaceId;
    // Refuses a second attempt for the connector, so a double click can't start two.
    if (!spaceId || this.has(connectorId)) return null;
    const api = new ConnectionsApi(runtime, spaceId);
    const attempt = { connectorId, installationId, isNew, api };
    this.running.set(connectorId, attempt);
    return attempt;
  }

  private async follow(
    attempt: ConnectionAttempt,
    answer: Promise<ConnectionStart>,
    fallback: string,
  ): Promise<boolean> {
    try {
      const next = await answer;
      if (!this.isCurrent(attempt)) return false;
      // Awaited here so that an error thrown on the way is still caught below.
      if (next.type === "redirect") return await this.authorize(attempt, next);
      if (next.type === "complete") return this.complete(attempt);
      // The wait for a free form is also released when the attempt ends, and then nothing opens.
      const { credentials } = this.connectors;
      // It would take the place of a form that is open, and of what is typed there.
      when(
        () => !credentials.connector || !this.isCurrent(attempt),
        () => this.isCurrent(attempt) && credentials.open(attempt),
      );
      // The attempt stays registered while the form waits or is open.
      return true;
    } catch (error) {
      if (!this.isCurrent(attempt)) return false;
      const text = installFailure(error, fallback);
      if (text) this.connectors.runtime.toast.error(text);
      this.end(attempt);
      return false;
    }
  }

  /** Without an account. */
  @action private end(attempt: ConnectionAttempt) {
    const { installationId, isNew } = attempt;
    const catalog = catalogOf(this.connectors.runtime);
    // Only a row that is still installing is dropped; one with the same id that has moved on to
    // another state stays.
    const isGivenUp = (row: AppInstallRow) =>
      row.id === installationId && row.app_installation_state === "installing";
    // In the next space there is no such row.
    if (isNew && catalog.installs.some(isGivenUp)) {
      catalog.changeInstalls((rows) => rows.filter((row) => !isGivenUp(row)));
    }
    this.forget(attempt);
  }

  private forget(attempt: ConnectionAttempt) {
    this.running.delete(attempt.connectorId);
    this.connectors.credentials.dismiss(attempt);
  }

  private newRow({ connectorId, installationId }: ConnectionAttempt): AppInstallRow {
    const name = this.connectors.find(connectorId)?.name ?? connectorId;
    return installingRow(installationId, connectorId, name);
  }
}
