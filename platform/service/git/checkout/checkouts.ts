import { existsSync, realpathSync } from "node:fs";
import { dirname, join } from "node:path";
import type { SqlRow } from "#shared/sync/engine.ts";
import type { Row } from "#shared/sync/schema.ts";
import { refuseOffline } from "../../computers/refusals.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import { WorkQueue } from "../../work-queue.ts";
import { appRepositoryUrl } from "../code-host/code-host.ts";
import { credentialOf } from "../connecting/git-credentials.ts";
import { Checkout, type PullResult } from "./checkout.ts";
import type { CheckoutStatus, Side } from "./checkout-status.ts";
import type { Solution } from "./conflicts.ts";
import { removeStaleLocks } from "./stale-locks.ts";

type Parts = Pick<
  ServiceParts,
  "clock" | "containers" | "database" | "rows" | "settings" | "users" | "vault"
>;

/** Whose checkout it is, and who asks. */
export interface CheckoutAddress {
  spaceId: string;
  itemId: string;
  userId: string;
}

/** What happens in the folder of one checkout. */
class Workplace {
  /** Whatever reads or changes the files and the index. */
  readonly work = new WorkQueue();
  /** Whatever asks a remote, which may take long to answer: no commit waits for that. */
  readonly network = new WorkQueue();
  remoteAnsweredAt: number | null = null;
}

/** Beyond these the row of a repository has only their number. */
const maxRecordedFiles = 5000;

/** Lets members work in the checkouts of their space, and keeps the rows of these true. */
export class Checkouts {
  private readonly workplaces = new Map<string, Workplace>();
  private readonly closing = new AbortController();

  constructor(private readonly parts: Parts) {}

  /** A killed service may have left git's locks behind. */
  start(): void {
    const { containers, database } = this.parts;
    const sql = "SELECT id, space_id FROM drive_items WHERE checkout_path <> ''";
    for (const { id, space_id } of database.all(sql)) {
      const folder = containers.find(String(space_id), String(id))?.folder;
      if (folder) void this.workplaceOf(folder).work.run(() => removeStaleLocks(folder));
    }
  }

  /** Ends what is under way. */
  close(): void {
    this.closing.abort();
  }

  status(address: CheckoutAddress): Promise<CheckoutStatus> {
    const { checkout, workplace } = this.reach(address);
    return this.record(address.itemId, checkout, workplace);
  }

  /** Brings the row up to date, also while the computer of the checkout is off. */
  async refresh(address: CheckoutAddress): Promise<void> {
    const { checkout, workplace } = this.find(address);
    await this.record(address.itemId, checkout, workplace);
  }

  /** As `refresh`, once the commits of an app lie in its repository, also those of a terminal. */
  async keepCommits(address: CheckoutAddress): Promise<void> {
    const { checkout, workplace } = this.find(address);
    await workplace.work.run(() => this.keep(address, checkout, workplace));
    await this.record(address.itemId, checkout, workplace);
  }

  /** Puts the files of a commit into a folder, also while the computer of the checkout is off. */
  async exportCommit(address: CheckoutAddress, commit: string, folder: string): Promise<void> {
    const { checkout } = this.find(address);
    await checkout.export(commit, folder);
  }

  /** As `status`, but asks the remote first. */
  async fetch(address: CheckoutAddress): Promise<CheckoutStatus> {
    const { checkout, workplace } = this.reach(address);
    try {
      await this.askRemote(checkout, workplace);
    } catch (error) {
      await this.record(address.itemId, checkout, workplace).catch(() => {});
      throw error instanceof Refusal ? new Refusal(502, error.message) : error;
    }
    return this.record(address.itemId, checkout, workplace);
  }

  pull(address: CheckoutAddress): Promise<PullResult> {
    return this.change(address, async (checkout, workplace) => {
      await this.askRemote(checkout, workplace);
      return workplace.work.run(async () => {
        const result = await checkout.merge();
        if (result.kind === "merged") await this.keep(address, checkout, workplace);
        return result;
      });
    });
  }

  push(address: CheckoutAddress): Promise<void> {
    return this.change(address, (checkout, workplace) => this.pushFrom(checkout, workplace));
  }

  commit(
    address: CheckoutAddress,
    { message, files, push }: { message: string; files?: string[]; push?: boolean },
  ): Promise<void> {
    return this.change(address, async (checkout, workplace) => {
      const isKept = await workplace.work.run(async () => {
        await checkout.commit(message, files);
        return this.keep(address, checkout, workplace);
      });
      if (push && !isKept) await this.pushFrom(checkout, workplace);
    });
  }

  commitMerge(address: CheckoutAddress): Promise<void> {
    return this.change(address, (checkout, workplace) =>
      workplace.work.run(async () => {
        await checkout.commitMerge();
        await this.keep(address, checkout, workplace);
      }),
    );
  }

  /** Answers the stash that keeps what was in no commit, if there is one. */
  abortMerge(address: CheckoutAddress): Promise<string | null> {
    return this.change(address, (checkout, { work }) => work.run(() => checkout.abortMerge()));
  }

  solve(
    address: CheckoutAddress,
    path: string,
    solution: Solution,
    options: { replacesEdits?: boolean },
  ): Promise<"solved" | "edited"> {
    return this.change(address, (checkout, { work }) =>
      work.run(() => checkout.solve(path, solution, options)),
    );
  }

  version(address: CheckoutAddress, path: string, side: Side): Promise<Buffer | null> {
    const { checkout, workplace } = this.reach(address);
    return workplace.work.ask(`${side} ${path}`, () => checkout.version(path, side));
  }

  switchTo(address: CheckoutAddress, branch: string, newBranch?: string): Promise<void> {
    return this.change(address, async (checkout, workplace) => {
      const { work } = workplace;
      try {
        await work.run(async () => {
          await checkout.switchTo(branch, newBranch);
          if (newBranch) await this.keep(address, checkout, workplace);
        });
      } catch (error) {
        if (!(error as Error).message.includes("invalid reference")) throw error;
        // It may have come since the last fetch.
        await this.askRemote(checkout, workplace);
        await work.run(() => checkout.switchTo(branch));
      }
    });
  }

  /** The row tells of the outcome in any case. */
  private async change<Result>(
    address: CheckoutAddress,
    work: (checkout: Checkout, workplace: Workplace) => Promise<Result>,
  ): Promise<Result> {
    const { checkout, workplace } = this.reach(address);
    this.parts.containers.refuseChange(checkout.folder);
    try {
      return await work(checkout, workplace);
    } finally {
      await this.record(address.itemId, checkout, workplace).catch(() => {});
    }
  }

  /**
   * The computer of an app may be deleted with all that lies there, so its commits go at once to the repository that the
   * service holds for it. They do so before anybody can ask for the status, which would tell of commits to push. A
   * branch that goes elsewhere is pushed only when somebody wants it. Answers whether the commits are there.
   */
  private async keep(
    { itemId }: CheckoutAddress,
    checkout: Checkout,
    workplace: Workplace,
  ): Promise<boolean> {
    const { clock, rows, settings } = this.parts;
    if (rows.read("drive_items", itemId)?.type !== "app") return false;
    const address = appRepositoryUrl(settings, itemId);
    const isKept = await checkout.pushTo(address).catch(() => false);
    if (isKept) workplace.remoteAnsweredAt = clock.now();
    return isKept;
  }

  private async pushFrom(checkout: Checkout, workplace: Workplace): Promise<void> {
    const push = await workplace.work.run(() => checkout.preparePush());
    try {
      await workplace.network.run(push);
    } catch (error) {
      // The row shall say what there is to pull.
      if (/fetch first|non-fast-forward/.test((error as Error).message)) {
        await this.askRemote(checkout, workplace).catch(() => {});
        await workplace.work.run(() => checkout.followRemoteBranch()).catch(() => {});
      }
      throw error;
    }
    workplace.remoteAnsweredAt = this.parts.clock.now();
  }

  private async askRemote(checkout: Checkout, workplace: Workplace) {
    await workplace.network.ask("fetch", () => checkout.fetch());
    workplace.remoteAnsweredAt = this.parts.clock.now();
  }

  private reach(address: CheckoutAddress) {
    const item = this.itemOf(address);
    if (item) refuseOffline(this.parts, address.spaceId, String(item.checkout_computer_id));
    return this.find(address);
  }

  private itemOf({ spaceId, itemId }: CheckoutAddress): Row<"drive_items"> | null {
    const item = this.parts.rows.read("drive_items", itemId);
    const isKnown = item?.space_id === spaceId && item.deleted_at === null && item.checkout_path;
    return isKnown ? item : null;
  }

  private find(address: CheckoutAddress) {
    const { containers, users } = this.parts;
    const { spaceId, itemId, userId } = address;
    const item = this.itemOf(address);
    const folder = item && containers.find(spaceId, itemId)?.folder;
    // Further down lie folders that members can fill, also with settings for git.
    const disk = item && containers.computerFolder(String(item.checkout_computer_id), spaceId);
    const isCheckout = folder && disk && dirname(folder) === realpathSync(disk);
    if (!isCheckout || !existsSync(join(folder, ".git"))) {
      throw new Refusal(404, lackOf(item));
    }
    const email = users.byId(userId)?.email ?? "";
    const checkout = new Checkout(folder, {
      author: { name: email.replace(/@.*/, "") || "Tovane", email },
      credential: credentialOf(this.parts, item),
      signal: this.closing.signal,
    });
    return { checkout, workplace: this.workplaceOf(folder) };
  }

  private workplaceOf(folder: string): Workplace {
    const workplace = this.workplaces.get(folder) ?? new Workplace();
    this.workplaces.set(folder, workplace);
    return workplace;
  }

  /** Reads the status and writes it into the item's row, by which all members learn of it. */
  private record(
    itemId: string,
    checkout: Checkout,
    workplace: Workplace,
  ): Promise<CheckoutStatus> {
    return workplace.work.ask("status", async () => {
      const status = await checkout.status();
      if (!this.closing.signal.aborted) this.write(itemId, status, workplace.remoteAnsweredAt);
      return status;
    });
  }

  private write(itemId: string, status: CheckoutStatus, remoteAnsweredAt: number | null) {
    const { rows } = this.parts;
    const item: (SqlRow & Row<"drive_items">) | null = rows.read("drive_items", itemId);
    const columns: Partial<Row<"drive_items">> = {
      ...columnsOf(status),
      git_checked_at: remoteAnsweredAt ?? item?.git_checked_at ?? null,
    };
    // Open folders ask often, and each write goes to every member.
    const hasNews = Object.entries(columns).some(([name, value]) => item?.[name] !== value);
    if (item && hasNews) rows.write("drive_items", itemId, columns);
  }
}

/** A clone has no branch before it is there. */
function lackOf(item: Row<"drive_items"> | null): string {
  if (!item || item.branch) return "There is no checkout of this repository.";
  const { sync_error: reason } = item;
  return reason ? `It could not be cloned: ${reason}` : "It is still being cloned.";
}

function columnsOf(status: CheckoutStatus): Partial<Row<"drive_items">> {
  const { branch, commitHash, distance, files, operation } = status;
  const recorded = files
    .slice(0, maxRecordedFiles)
    .map(({ status, path, conflictMarkerCount, isMerged, chosenSide }) => ({
      s: status,
      p: path,
      c: conflictMarkerCount,
      m: isMerged,
      v: chosenSide,
    }));
  return {
    // As git calls it where no branch is checked out. Without any name it would pass for a clone on its way.
    branch: branch ?? "HEAD",
    commit_hash: commitHash,
    git_operation: operation,
    commits_ahead: distance?.ahead ?? 0,
    commits_behind: distance?.behind ?? 0,
    uncommitted_count: files.length,
    uncommitted_files: files.length > 0 ? JSON.stringify(recorded) : null,
  };
}
