/*
 * Marks an account as disconnecting in the catalogue's rows, asks the service to remove it, and
 * then has the row expected gone or marked as failed. Different accounts can be removed side by
 * side, since the set of running ids bars only a second request for the same one.
 */
import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";
import { catalogOf, installFailure } from "../catalog/app-catalog.ts";
import type { AppInstallRow } from "../catalog/catalog-entry.ts";
import type { ConnectionAttempts } from "./connection-attempts.ts";
import { ConnectionsApi } from "./connections-api.ts";

/** Disconnects accounts, each with its own answer. */
export class AccountRemovals {
  private readonly running = new Set<string>();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly attempts: ConnectionAttempts,
  ) {}

  async disconnect(installationId: string): Promise<boolean> {
    const { space, toast } = this.runtime;
    const spaceId = space.currentSpaceId;
    if (!spaceId || this.running.has(installationId)) return false;
    this.running.add(installationId);
    this.show(installationId, "disconnecting", null);
    try {
      await new ConnectionsApi(this.runtime, spaceId).disconnect(installationId);
      // The null keeps the row hidden even when the database delivers it once more before the
      // removal has arrived there.
      catalogOf(this.runtime).expectInstall(installationId, null);
      // A reconnection of this account would otherwise go on polling for it.
      this.attempts.endFor(installationId);
      return true;
    } catch (thrown) {
      const message = installFailure(thrown, t`Couldn't disconnect. Try again.`);
      // At the end of a session the message is null: the row still turns to failed, but no toast
      // appears.
      this.show(installationId, "failed", { code: "disconnect_failed", message, retryable: true });
      if (message) toast.error(message);
      return false;
    } finally {
      this.running.delete(installationId);
    }
  }

  private show(
    installationId: string,
    state: AppInstallRow["app_installation_state"],
    error: object | null,
  ) {
    const changed = {
      app_installation_state: state,
      app_installation_error: error && JSON.stringify(error),
    };
    catalogOf(this.runtime).changeInstalls((rows) =>
      rows.map((row) => (row.id === installationId ? { ...row, ...changed } : row)),
    );
  }
}
