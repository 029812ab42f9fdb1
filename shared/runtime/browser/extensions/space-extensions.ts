import { computed, when } from "mobx";
import { listOf, parseJson } from "../../../json.ts";
import { selectBrowserExtensions } from "../../../sync/queries/browser-preferences.ts";
import type { BrowserBridge } from "../../../types/browser-bridge.ts";
import type { ExtensionInstallRequest } from "../../../types/extension-bridge.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { waitAtMost } from "../../ground/db/time-limit.ts";
import { whenIdle } from "../../ground/page/when-idle.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import { SpaceRows } from "../../ground/sync/space-rows.ts";
import type { BrowserExtensionsLayer } from "./browser-extensions-layer.ts";
import type { ExtensionInstalls } from "./extension-installs.ts";
import type { NativeExtensionSync } from "./native-extension-sync.ts";

/** Pages wait so long for extensions that start. Those that come later act on what shows by then. */
const startMs = 5000;

export class BrowserExtensionRows extends SpaceRows {
  @computed get enabledRows() {
    return this.rows.filter(({ enabled }) => enabled === 1);
  }

  /** The permissions that at least one of them has. */
  @computed get permissions(): ReadonlySet<unknown> {
    return new Set(this.enabledRows.flatMap(({ permissions }) => listOf(parseJson(permissions))));
  }
}

/** The extensions of the open space. What has them run is loaded with the first of them. */
export class SpaceExtensions {
  private readonly browserExtensions: BrowserExtensionRows;
  private sync: Promise<NativeExtensionSync> | null = null;
  private installs: Promise<ExtensionInstalls> | null = null;
  private isFollowing = false;
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly browser: BrowserExtensionsLayer,
    private readonly bridge: BrowserBridge,
  ) {
    this.browserExtensions = new BrowserExtensionRows(runtime, (spaceId, userId) =>
      selectBrowserExtensions(userId, spaceId),
    );
  }

  init() {
    this.disposers.add(
      whenIdle(() => this.removeLeft()),
      this.bridge.onExtensionInstallRequested((request) => void this.requestInstall(request)),
    );
  }

  close() {
    this.disposers.dispose();
    this.browserExtensions.close();
  }

  /** Before a page opens, since they act on it from its first moment on. */
  async whenRunning(): Promise<void> {
    if (!this.runtime.session.user) return;
    this.follow();
    await this.browserExtensions.whenRead();
    if (this.sync)
      await waitAtMost(
        startMs,
        this.sync.then((sync) => sync.whenSynced()),
      );
  }

  async requestInstall(request: ExtensionInstallRequest): Promise<void> {
    const { runtime, browser, bridge, browserExtensions } = this;
    this.installs ??= import("./extension-installs.ts").then(
      (module) => new module.ExtensionInstalls(runtime, browser, bridge, browserExtensions),
    );
    await (await this.installs).requestChromeExtensionInstall(request);
  }

  /** The user's answer to that. */
  async answerInstall(answer: "confirm" | "cancel"): Promise<void> {
    await (await this.installs)?.[answer]();
    // The row of an extension that could not be had before may be as it was.
    if (answer === "confirm") await (await this.sync)?.syncNativeExtensions();
  }

  private follow() {
    if (this.isFollowing) return;
    this.isFollowing = true;
    const hasAny = () => this.browserExtensions.rows.length > 0;
    this.disposers.add(when(hasAny, () => void this.load()));
  }

  /** Extensions that went while the program was closed have left their copies on this device. */
  private removeLeft() {
    this.follow();
    this.disposers.add(
      when(
        () => this.browserExtensions.isRead,
        () => this.load(),
      ),
    );
  }

  private load() {
    const { runtime, browser, bridge } = this;
    this.sync ??= import("./native-extension-sync.ts").then(({ NativeExtensionSync }) => {
      const sync = new NativeExtensionSync(runtime, browser, bridge, this.browserExtensions);
      this.disposers.add(sync.start());
      return sync;
    });
  }
}
