import { existsSync, renameSync } from "node:fs";
import { basename, join, resolve } from "node:path";
import { flushFolder } from "#shared/device/flushed-files.ts";
import { firstFreeName } from "#shared/sync/free-name.ts";
import type { Row } from "#shared/sync/schema.ts";
import { wakeOrRefuse } from "../../computers/refusals.ts";
import type { Database } from "../../database.ts";
import type { ServiceParts } from "../../parts.ts";
import { Refusal } from "../../refusal.ts";
import {
  type GitCredential,
  type GitOptions,
  runGit,
  transferTimeoutMs,
} from "../checkout/run-git.ts";
import { appRepository, appRepositoryUrl } from "../code-host/code-host.ts";
import { credentialOf } from "./git-credentials.ts";
import { parseRemoteAddress } from "./remote-address.ts";

/** Whoever connects a repository waits for this answer. */
const questionTimeoutMs = 30_000;

/** Where a checkout lies. */
export interface CheckoutPlace {
  checkoutComputerId: string;
  checkoutPath: string;
}

type Parts = Pick<
  ServiceParts,
  | "checkouts"
  | "clock"
  | "codeHost"
  | "computerLifecycle"
  | "containers"
  | "database"
  | "dataFolder"
  | "rows"
  | "settings"
  | "staged"
  | "vault"
>;

/**
 * Brings repositories onto computers. An item whose repository is on its way has neither a branch nor an error;
 * so every member sees it, and the next start goes on with it when the service is killed.
 */
export class Clones {
  private readonly closing = new AbortController();
  /** The items whose rows wait for the end of a clone. */
  private readonly running = new Set<string>();

  constructor(private readonly parts: Parts) {}

  /** Begins anew what an earlier start has left unfinished. */
  start(): void {
    const { checkouts, containers, database } = this.parts;
    const unfinished = database.all(
      `SELECT id, space_id FROM drive_items
       WHERE repo_url <> '' AND checkout_path <> '' AND coalesce(branch, '') = ''
         AND coalesce(sync_error, '') = '' AND deleted_at IS NULL`,
    );
    for (const { id, space_id } of unfinished) {
      const [itemId, spaceId] = [String(id), String(space_id)];
      const folder = containers.find(spaceId, itemId)?.folder;
      // Only its row may have been missing.
      const isThere = folder && existsSync(join(folder, ".git"));
      if (isThere) void checkouts.status({ spaceId, itemId, userId: "" }).catch(() => {});
      else void this.begin(itemId);
    }
  }

  close(): void {
    this.closing.abort();
  }

  /** Refuses with the words of git when the remote does not let us in, or is not there. */
  async askRemote(address: string, credential: GitCredential | undefined): Promise<void> {
    const options = { credential, timeoutMs: questionTimeoutMs };
    await this.git(["ls-remote", "--quiet", "--", address, "HEAD"], options);
  }

  retry(itemId: string): void {
    if (this.running.has(itemId)) return;
    this.parts.rows.write("drive_items", itemId, { branch: null, sync_error: null });
    void this.begin(itemId);
  }

  /** Clones the repository of an item onto its computer. The row tells how that ends. */
  async begin(itemId: string): Promise<void> {
    const { rows } = this.parts;
    this.running.add(itemId);
    try {
      const item = rows.read("drive_items", itemId);
      if (item) await this.clone(item, String(item.checkout_computer_id));
    } catch (error) {
      if (this.closing.signal.aborted) return;
      const { message } = error as Error;
      const sync_error = withoutPlaces(message, resolve(this.parts.dataFolder));
      const isForLog = !(error instanceof Refusal) || sync_error !== message;
      if (isForLog) console.error("A repository could not be cloned:", error);
      if (rows.read("drive_items", itemId)) rows.write("drive_items", itemId, { sync_error });
    } finally {
      this.running.delete(itemId);
    }
  }

  /** Whatever lies where the checkout shall be stays there, and the checkout goes beside it. */
  async clone(item: Row<"drive_items">, computerId: string): Promise<CheckoutPlace> {
    const { checkouts, clock, containers, database, rows, staged } = this.parts;
    const [itemId, spaceId] = [item.id, String(item.space_id)];
    await wakeOrRefuse(this.parts, spaceId, computerId);
    // Members can write this column too.
    const { url } = parseRemoteAddress(String(item.repo_url));
    const disk = containers.computerFolder(computerId, spaceId);
    const unfinished = staged.placeFor(join(disk, itemId));
    try {
      const options = { ...(await this.accessTo(url, item)), timeoutMs: transferTimeoutMs };
      const branch = await this.lastBranch(url, item, options);
      const start = branch ? [`--branch=${branch}`] : [];
      await this.git(["clone", "--quiet", ...start, "--", url, unfinished], options);
      await flushFolder(unfinished);
      const place = {
        checkoutComputerId: computerId,
        checkoutPath: freePlace(database, {
          itemId,
          disk,
          name: basename(String(item.checkout_path || item.name)),
        }),
      };
      const isWanted = rows.read("drive_items", itemId) !== null;
      if (!isWanted) throw new Refusal(404, "This item is no longer there.");
      renameSync(unfinished, place.checkoutPath);
      rows.write("drive_items", itemId, {
        checkout_computer_id: place.checkoutComputerId,
        checkout_path: place.checkoutPath,
        git_checked_at: clock.now(),
        sync_error: null,
      });
      await checkouts.status({ spaceId, itemId, userId: "" });
      return place;
    } finally {
      await staged.discard(unfinished);
    }
  }

  /** The repository of an app lies on this machine. So git reads it there, and notes its address all the same. */
  private async accessTo(url: string, item: Row<"drive_items">): Promise<GitOptions> {
    const { codeHost, settings } = this.parts;
    const isOfApp = url === appRepositoryUrl(settings, item.id);
    const folder = isOfApp && (await codeHost.find(appRepository(item.id)))?.folder;
    if (!folder) return { credential: credentialOf(this.parts, item) };
    const env = {
      GIT_ALLOW_PROTOCOL: "file",
      GIT_CONFIG_COUNT: "1",
      GIT_CONFIG_KEY_0: `url.${folder}.insteadOf`,
      GIT_CONFIG_VALUE_0: url,
    };
    return { env };
  }

  /** On which members were in the checkout before this one, if the remote has it. */
  private async lastBranch(url: string, { branch }: Row<"drive_items">, options: GitOptions) {
    if (!branch) return null;
    const ref = `refs/heads/${branch}`;
    const found = await this.git(["ls-remote", "--quiet", "--", url, ref], options);
    return found.includes(`\t${ref}\n`) ? branch : null;
  }

  private async git(args: string[], options: GitOptions): Promise<string> {
    const { signal } = this.closing;
    const result = await runGit(this.parts.dataFolder, args, { ...options, signal });
    if (result.exitCode !== 0) throw new Refusal(409, result.stderr.trim() || "git has failed.");
    return result.stdout;
  }
}

/** All members read why a clone has failed. Where things lie on this machine stands in the log alone. */
function withoutPlaces(text: string, folder: string): string {
  const [start, ...others] = text.split(folder);
  return [start, ...others.map((rest) => rest.replace(/^[^':\n]*/, ""))].join("…");
}

/**
 * A place for an item on the disk of a computer that nothing has, by this name or one like it. Programs there would take a
 * ".config" for the settings of their user, and run what lies in "node_modules". What lies in the place of another item
 * counts as its files, also where these are missing.
 */
export function freePlace(
  database: Database,
  { itemId, disk, name }: { itemId: string; disk: string; name: string },
): string {
  const harmless = name.replace(/^\.*(node_modules$)?/i, "") || "repository";
  const sql = "SELECT checkout_path FROM drive_items WHERE checkout_path <> '' AND id <> ?";
  const others = database.all(sql, [itemId]);
  const named = new Set(others.map(({ checkout_path }) => String(checkout_path).toLowerCase()));
  const isTaken = (place: string) => existsSync(place) || named.has(place.toLowerCase());
  return join(
    disk,
    firstFreeName(harmless, (name) => isTaken(join(disk, name))),
  );
}
