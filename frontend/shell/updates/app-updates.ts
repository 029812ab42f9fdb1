import type { UpdateFeed, UpdateInfo } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import { textOf } from "#shared/json.ts";
import { toError } from "#shared/to-error.ts";
import { hasLosses } from "#shared/types/shell-dialogs.ts";
import type { AppUpdateOutcome, AppUpdateState, UpdateStatusEvent } from "#shared/types/updates.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { rawUpdateErrorDetail, safeUpdateErrorMessage } from "./update-errors.ts";
import { UpdateRecord } from "./update-record.ts";

const hourMs = 3_600_000;
const firstCheckMs = 5000;
const checkIntervalMs = { user: 4 * hourMs, computer: 6 * hourMs };
const restartPollMs = 60_000;
const restartCapMs = 6 * hourMs;
const UPDATE_TIMEOUT_MS = 600_000;

/** Whoever has asked gets the answer first. */
const endDelayMs = 50;

/** Keeps the installed program current: when it checks, who hears of that, and when it installs. */
export class AppUpdates {
  private readonly record: UpdateRecord;
  private feed: UpdateFeed | null = null;
  /** For windows that come to listen later. */
  private last: UpdateStatusEvent | null = null;
  private downloaded: UpdateInfo | null = null;
  private isRestartScheduled = false;

  constructor(private readonly shell: Shell) {
    this.record = new UpdateRecord(shell);
  }

  registerUpdateIpc() {
    const { calls } = this.shell;
    this.feed = feedOf(this.shell);
    calls.registerWindowIpc("update:installNow", (window) => this.installNow(window));
    calls.registerWindowIpc("update:checkNow", (window) => this.checkNow(window));
    calls.registerWindowIpc("update:tellLast", (window) => this.tellLast(window));
  }

  /** What the program of this device may ask. */
  installAppUpdateRpc() {
    const { daemon, host, clock } = this.shell;
    const { runtimeVersion, version } = host.app;
    const facts = { appVersion: version || null, electronVersion: runtimeVersion };
    const { platform, pid } = process;
    daemon.localMethods.set("app.ensureLatestVersion", () => this.ensureLatestVersion());
    daemon.localMethods.set("app.checkForUpdates", () => this.checkForUpdatesOnly());
    daemon.localMethods.set("app.versionInfo", () => ({ ...facts, platform, pid }));
    daemon.localMethods.set("app.updateState", () => this.record.report);
    daemon.localMethods.set("app.relaunchForUpdate", () => {
      clock.after(endDelayMs, () => host.app.exit(0));
      return { ok: true, status: "restart_requested" };
    });
  }

  setupAutoUpdater() {
    const { feed } = this;
    if (!feed) return;
    const { variables, isComputerMode } = this.shell.environment;
    feed.on("checking", () => {
      console.info("[AutoUpdate] Checking for updates...");
      this.tell({ status: "checking" });
    });
    feed.on("available", (info) => {
      console.info("[AutoUpdate] Update available:", info.version);
      this.tell({ status: "available", ...info }, info);
    });
    feed.on("not-available", (info) => {
      console.info("[AutoUpdate] No updates available");
      // It may have been withdrawn.
      this.downloaded = null;
      this.tell({ status: "not-available" }, info);
    });
    feed.on("progress", (percent) => {
      console.info(`[AutoUpdate] Download progress: ${percent.toFixed(1)}%`);
      this.sendUpdateStatus({ status: "downloading", percent });
    });
    feed.on("downloaded", (info) => {
      console.info("[AutoUpdate] Update downloaded:", info.version);
      this.downloaded = info;
      this.tell({ status: "downloaded", ...info }, info);
      if (isComputerMode) this.scheduleComputerModeQuitAndInstall(info.version);
    });
    feed.on("error", (error) => {
      console.error("[AutoUpdate] Error:", error.message);
      const message = safeUpdateErrorMessage(error, this.shell.menuLabels);
      this.record.publish({ status: "error", reason: message });
      this.sendUpdateStatus({ status: "error", message, detail: rawUpdateErrorDetail(error) });
    });

    const asked = wholeNumber(variables.TOVANE_COMPUTER_UPDATE_INTERVAL_MS);
    const intervalMs = asked ?? checkIntervalMs[isComputerMode ? "computer" : "user"];
    this.shell.clock.after(firstCheckMs, () => void this.check("Check"));
    this.checkEvery(intervalMs);
  }

  private checkEvery(intervalMs: number) {
    this.shell.clock.after(intervalMs, () => {
      this.checkEvery(intervalMs);
      void this.check("Check");
    });
  }

  private async checkNow(window: ShellWindow) {
    await this.check("Manual check");
    // While a version is being loaded, a check has nothing new to tell.
    this.tellLast(window);
  }

  private tellLast({ window }: ShellWindow) {
    if (this.last && !window.isDestroyed()) window.page.send("update:status", this.last);
  }

  private get unavailable(): AppUpdateOutcome {
    const reason = this.shell.menuLabels.of("noUpdateFeed");
    return { ok: false, status: "update_unavailable", reason };
  }

  private async check(what: string) {
    await this.feed
      ?.check()
      .catch((error) => console.error(`[AutoUpdate] ${what} failed:`, toError(error).message));
  }

  /** Everything comes back with the next start but what `listLosses` finds, so it asks for that alone. */
  private async installNow(asking: ShellWindow) {
    const { feed } = this;
    if (!feed) return;
    if (!this.downloaded) return this.tellLast(asking);
    const { quitConfirmation } = this.shell;
    const quit = () => feed.quitAndInstall(false, true);
    if (!hasLosses(await quitConfirmation.listLosses())) return quit();
    quitConfirmation.confirmQuit(asking.window, {
      quit,
      onCancel: () =>
        this.downloaded && this.sendUpdateStatus({ status: "downloaded", ...this.downloaded }),
    });
  }

  /** Where nobody attends, it waits for a moment at which nobody looks in from elsewhere. */
  private scheduleComputerModeQuitAndInstall(version: string) {
    if (this.isRestartScheduled) return;
    this.isRestartScheduled = true;
    const { clock, environment } = this.shell;
    const { TOVANE_COMPUTER_RESTART_POLL_MS, TOVANE_COMPUTER_RESTART_CAP_MS } =
      environment.variables;
    const pollMs = wholeNumber(TOVANE_COMPUTER_RESTART_POLL_MS) ?? restartPollMs;
    const deadline = clock.now + (wholeNumber(TOVANE_COMPUTER_RESTART_CAP_MS) ?? restartCapMs);
    console.info("[AutoUpdate] Computer mode: restart scheduled for", version);
    this.record.publish({ status: "restart-pending", version });
    const tryLater = () => clock.after(pollMs, () => void tick());
    const tick = async () => {
      const overCap = clock.now >= deadline;
      const { ok, reason } = await this.askForRestart();
      if (!this.downloaded) {
        this.isRestartScheduled = false;
        return;
      }
      const { version } = this.downloaded;
      if (!ok && !overCap) {
        console.info("[AutoUpdate] Computer mode: restart deferred", reason);
        tryLater();
        return;
      }
      const facts = JSON.stringify({ ok, overCap, reason });
      console.info("[AutoUpdate] Computer mode: applying update now", facts);
      this.record.publish({ status: "restarting", version });
      this.feed?.quitAndInstall(true, true);
      // It has failed if this program goes on. The next check finds the version again.
      this.isRestartScheduled = false;
    };
    tryLater();
  }

  private async askForRestart(): Promise<{ ok: boolean; reason: string }> {
    try {
      const answer = Object(await this.shell.daemon.call("daemon.canRestartNow"));
      return { ok: answer.ok === true, reason: answer.reason ?? "" };
    } catch (error) {
      return { ok: false, reason: `canRestartNow rpc failed: ${toError(error).message}` };
    }
  }

  /** A check, a download and an installation in one. Never rejects. */
  private async ensureLatestVersion(timeoutMs = UPDATE_TIMEOUT_MS): Promise<AppUpdateOutcome> {
    const { feed } = this;
    if (!feed) return this.unavailable;
    const { clock } = this.shell;
    const disposers: (() => void)[] = [];
    const outcome = await new Promise<AppUpdateOutcome>((resolve) => {
      const fail = (error: unknown) =>
        resolve({
          ok: false,
          status: "update_failed",
          reason: safeUpdateErrorMessage(error, this.shell.menuLabels),
        });
      const timeout = `update check timed out after ${timeoutMs}ms`;
      disposers.push(
        feed.on("not-available", () => resolve({ ok: true, status: "already_current" })),
        feed.on("downloaded", ({ version }) =>
          resolve({ ok: true, status: "restart_requested", version }),
        ),
        feed.on("error", fail),
        clock.after(timeoutMs, () =>
          resolve({ ok: false, status: "update_failed", reason: timeout }),
        ),
      );
      Promise.resolve()
        .then(() => feed.check())
        .then(({ download }) => download)
        .catch(fail);
    });
    for (const dispose of disposers) dispose();
    if (outcome.status === "restart_requested") {
      clock.after(endDelayMs, () => attempt(() => feed.quitAndInstall(false, true)));
    }
    return outcome;
  }

  private async checkForUpdatesOnly(): Promise<AppUpdateOutcome> {
    try {
      if (!this.feed) return this.unavailable;
      await this.feed.check();
      return { ok: true, state: this.record.state };
    } catch (error) {
      return { ok: false, reason: safeUpdateErrorMessage(error, this.shell.menuLabels) };
    }
  }

  private tell(event: UpdateStatusEvent & Pick<AppUpdateState, "status">, newest?: UpdateInfo) {
    this.record.publish({ status: event.status, ...(newest && { version: newest.version }) });
    this.sendUpdateStatus(event);
  }

  private sendUpdateStatus(event: UpdateStatusEvent) {
    this.last = event;
    for (const window of this.shell.registry.getAll()) this.tellLast(window);
  }
}

/** A build that runs as another environment than its own has the feed of one program, and the folders of another. */
function feedOf({ host, environment }: Shell): UpdateFeed | null {
  const { isPackaged, tovaneEnv, buildEnv } = environment;
  if (!isPackaged) return null;
  const builtFor = textOf(buildEnv?.TOVANE_ENV) || "prod";
  if (builtFor === tovaneEnv) return host.updates;
  console.warn(`[AutoUpdate] Off: this is a build for "${builtFor}" that runs as "${tovaneEnv}".`);
  return null;
}

/** Undefined for what would mean "at once" or "without a pause". */
function wholeNumber(text: string | undefined): number | undefined {
  const number = Number.parseInt(text ?? "", 10);
  return number >= 1 ? number : undefined;
}
