import { mkdir, rm } from "node:fs/promises";
import { join } from "node:path";
import { fetchWeb } from "#shared/device/fetch-web.ts";
import type {
  UpdateCheck,
  UpdateEvents,
  UpdateFeed,
  UpdateInfo,
  UpdateSource,
} from "../contract.ts";
import { Listeners } from "../listeners.ts";
import { packages } from "../packages.ts";
import { InstalledProgram } from "./installed-program.ts";
import type { Release } from "./release.ts";

/** What the client asks of the program that it updates. */
export interface UpdatedProgram {
  readonly version: string;
  readonly resourcesPath: string;
  getPath(name: "userData"): string;
  quit(): void;
  /** Starts again once it has ended. */
  relaunch(): void;
}

/** A page is told of each. */
const progressStepMs = 200;

/** Finds releases in a feed, loads them in the background, and puts them in the place of the program. */
export class UpdateClient implements UpdateFeed {
  autoDownload = true;
  autoInstallOnQuit = true;
  channel = "latest";
  private readonly listeners = new Listeners<UpdateEvents>();
  private readonly installed: InstalledProgram;
  private checking: Promise<UpdateCheck> | null = null;
  private loading: { release: Release; done: Promise<void> } | null = null;
  private loaded: Release | null = null;

  constructor(
    private readonly program: UpdatedProgram,
    private readonly source: UpdateSource,
  ) {
    this.installed = new InstalledProgram(source.root, program);
  }

  on<Name extends keyof UpdateEvents>(
    name: Name,
    listener: (...values: UpdateEvents[Name]) => void,
  ) {
    return this.listeners.add(name, listener);
  }

  check(): Promise<UpdateCheck> {
    this.checking ??= this.lookForRelease()
      .catch((error) => {
        this.listeners.emit("error", error);
        throw error;
      })
      .finally(() => {
        this.checking = null;
      });
    return this.checking;
  }

  quitAndInstall(_silent: boolean, relaunch: boolean) {
    if (!this.install()) return;
    if (relaunch) this.program.relaunch();
    this.program.quit();
  }

  /** For the end of the program, however it came. */
  installOnQuit() {
    if (this.autoInstallOnQuit) this.install();
  }

  /** False when it can't be installed, which everybody hears. */
  private install(): boolean {
    const { loaded } = this;
    if (!loaded) return false;
    try {
      this.installed.choose(loaded);
      return true;
    } catch (error) {
      this.listeners.emit("error", error as Error);
      return false;
    }
  }

  private async lookForRelease(): Promise<UpdateCheck> {
    this.listeners.emit("checking");
    const { manifestName, readRelease } = await import("./release.ts");
    const url = new URL(`${this.source.feedUrl}/${manifestName(this.channel)}`);
    const headers = { "Cache-Control": "no-cache" };
    const answer = await fetchWeb(url, { headers, signal: AbortSignal.timeout(30_000) });
    if (!answer.ok) throw new Error(`${url} answered ${answer.status}.`);
    const release = readRelease(await answer.text(), this.source.publicKey);
    const info = infoOf(release);
    const isWithdrawn = (found?: Release | null) =>
      found && packages.semver.gt(found.version, release.version);
    if (isWithdrawn(this.loading?.release)) await this.loading?.done.catch(() => {});
    if (isWithdrawn(this.loaded)) this.loaded = null;
    if (!packages.semver.gt(release.version, this.program.version)) {
      this.listeners.emit("not-available", info);
      await this.removeOthers();
      return {};
    }
    this.listeners.emit("available", info);
    return this.autoDownload ? { download: this.load(release, new URL(release.url, url)) } : {};
  }

  /** The same one is loaded once, however often it is found meanwhile. */
  private load(release: Release, url: URL): Promise<void> {
    if (this.loading?.release.sha512 === release.sha512) return this.loading.done;
    // Both would use the same folders.
    const before = this.loading?.done.catch(() => {});
    const done = Promise.resolve(before)
      .then(() => this.prepare(release, url))
      .then(async () => {
        this.loaded = release;
        this.listeners.emit("downloaded", infoOf(release));
        // Only now, since the one that was loaded before could be installed until then.
        await this.removeOthers();
      })
      .catch((error) => {
        this.listeners.emit("error", error);
        throw error;
      })
      .finally(() => {
        if (this.loading?.done === done) this.loading = null;
      });
    // Who asked for the check may not wait for this.
    done.catch(() => {});
    this.loading = { release, done };
    return done;
  }

  /** They only take up room, so the next time will do as well. */
  private async removeOthers() {
    await this.installed.removeOthers(this.loaded).catch(() => {});
  }

  private async prepare(release: Release, url: URL) {
    if (this.installed.has(release)) return;
    const { downloadArchive } = await import("./download.ts");
    // It goes afterwards, with all that is in it.
    const folder = join(this.program.getPath("userData"), "tovane-updates");
    const archive = join(folder, `${release.version}-${release.sha512.slice(0, 12)}.tar.gz`);
    await mkdir(folder, { recursive: true });
    let toldAt = 0;
    await downloadArchive(release, url, archive, (percent) => {
      if (percent < 100 && Date.now() - toldAt < progressStepMs) return;
      toldAt = Date.now();
      this.listeners.emit("progress", percent);
    });
    await this.installed.unpack(release, archive);
    await rm(folder, { recursive: true, force: true });
  }
}

const infoOf = ({ version, releaseNotes }: Release): UpdateInfo => ({ version, releaseNotes });
