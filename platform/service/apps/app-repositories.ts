import { appRepository } from "../git/code-host/code-host.ts";
import type { ServiceParts } from "../parts.ts";
import { Refusal } from "../refusal.ts";

/** However fast files change, git is asked no more often. Members still hear of each change within a second. */
const askEveryMs = 650;

type Parts = Pick<ServiceParts, "checkouts" | "clock" | "database" | "folderWatches" | "rows">;

/** Keeps what the rows of apps say of their commits and unsaved changes in step with the files, whoever changes them. */
export class AppRepositories {
  /** The repositories that were asked for just now, and whether they have changed since. */
  private readonly resting = new Map<string, { hasNews: boolean }>();
  private isClosed = false;

  constructor(private readonly parts: Parts) {}

  start(): void {
    const { database, folderWatches, rows } = this.parts;
    // Computers tell of what changes while they are on.
    folderWatches.onWrite(({ id }) => this.note(id));
    // From before they said this of their repositories.
    const silent = `SELECT id FROM drive_items WHERE type = 'app' AND repo_url LIKE '%/apps/' || id || '.git'
      AND (coalesce(app_repo_id, '') = '' OR app_repo_status IS NULL)`;
    for (const { id } of database.all(silent)) {
      const repository = { app_repo_id: appRepository(String(id)), app_repo_status: "present" };
      rows.write("drive_items", String(id), repository);
    }
  }

  close(): void {
    this.isClosed = true;
  }

  /** The files of an item may have changed, or its commits. */
  note(itemId: string): void {
    if (this.isClosed) return;
    const { clock, rows } = this.parts;
    const rest = this.resting.get(itemId);
    if (rest) {
      rest.hasNews = true;
      return;
    }
    const item = rows.read("drive_items", itemId);
    // A repository that is still being cloned says how it stands in the end.
    if (item?.type !== "app" || !item.branch) return;
    const begun = { hasNews: false };
    this.resting.set(itemId, begun);
    clock.after(askEveryMs, () => {
      this.resting.delete(itemId);
      if (begun.hasNews) this.note(itemId);
    });
    void this.refresh(String(item.space_id), itemId);
  }

  private async refresh(spaceId: string, itemId: string) {
    try {
      await this.parts.checkouts.refresh({ spaceId, itemId, userId: "" });
    } catch (error) {
      // Else the checkout has gone, or somebody is at work on it with git, and more will change.
      if (!this.isClosed && !(error instanceof Refusal)) {
        console.error("The changes of an app can't be read:", error);
      }
    }
  }
}
