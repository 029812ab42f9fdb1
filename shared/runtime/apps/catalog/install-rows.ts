import { action } from "mobx";
import { selectAppDriveItems } from "../../../sync/queries/drive.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import type { AppInstallRow } from "./catalog-entry.ts";

/** What the open space has of the apps in the catalogue. */
export class InstallRows extends SpaceRows<AppInstallRow> {
  /** The installations that the service has made, or with null removed, while the database does not have it so. */
  private readonly expected = new Map<string, AppInstallRow | null>();

  constructor(runtime: AppRuntime) {
    super(runtime, selectAppDriveItems);
  }

  /** Shows at once what the service has done, and goes on while only other rows arrive. */
  @action expect(id: string, row: AppInstallRow | null) {
    this.expected.set(id, row);
    this.delivered = this.withExpected(this.rows);
  }

  protected override deliver(rows: readonly AppInstallRow[]) {
    const stored = new Set(rows.map(({ id }) => id));
    for (const [id, row] of this.expected) {
      if (stored.has(id) === (row !== null)) this.expected.delete(id);
    }
    super.deliver(this.withExpected(rows));
  }

  protected override forget() {
    this.expected.clear();
    super.forget();
  }

  private withExpected(rows: readonly AppInstallRow[]): readonly AppInstallRow[] {
    if (this.expected.size === 0) return rows;
    const others = rows.filter(({ id }) => !this.expected.has(id));
    return [...others, ...[...this.expected.values()].filter((row) => row !== null)];
  }
}
