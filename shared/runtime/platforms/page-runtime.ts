import { t } from "@lingui/core/macro";
import { autorun, reaction } from "mobx";
import {
  ANALYTICS_HOST,
  ANALYTICS_PROJECT_TOKEN,
  API_URL,
  APP_ENV,
  SYNC_SERVICE_URL,
} from "../../build-settings/build-settings.ts";
import { type EffectiveTheme, isThemeMode } from "../../theme/theme-mode.ts";
import type { PrintedSite } from "../../types/shell-dialogs.ts";
import { AppRuntime } from "../app-runtime.ts";
import { dataClearedKey } from "../control/dev-tools/data-cleared-key.ts";
import { MicrophoneAudioStore } from "../conversation/dictation/microphone-audio-store.ts";
import { askInOverlay } from "../ground/overlay/ask-in-overlay.ts";
import { getOverlayClient } from "../ground/overlay/overlay-client.ts";
import { OverlayToasts } from "../ground/overlay/overlay-toasts.ts";
import { Attendance } from "../ground/page/attendance.ts";
import { type DeviceLocation, readDeviceLocation } from "../ground/page/device-location.ts";
import {
  applyTheme,
  readSystemColorScheme,
  watchSystemColorScheme,
} from "../ground/page/document-theme.ts";
import { downloadPageFile } from "../ground/page/download-page-file.ts";
import { missingCodeText } from "../ground/page/fetch-code.ts";
import { watchWriting } from "../ground/page/writing-pause.ts";
import {
  type AnalyticsOptions,
  createAnalyticsClient,
} from "../ground/reporting/analytics-client.ts";
import { safeLocalStorage } from "../ground/storage/page-storage.ts";
import type { Disposer } from "../ground/stores/disposers.ts";
import type { WrittenEntry } from "../ground/unsent/unsent-store.ts";
import type { Choice, ChoiceOptions } from "../platform-hooks.ts";
import type { RuntimeOptions } from "../runtime-options.ts";
import type { StoreFactories } from "../runtime-stores.ts";
import { AuthClient } from "../session/auth/auth-client.ts";

declare global {
  interface Window {
    /** For developers and automated drivers. */
    __TOVANE_RUNTIME__?: AppRuntime;
  }
}

/** What the page runs on; each is fetched when it is first needed. */
export interface PageModules extends Pick<RuntimeOptions, "loadSyncEngine"> {
  importAnalyticsSdk: AnalyticsOptions["importSdk"];
}

/** What a page answers alike inside the desktop program and in an ordinary browser. */
export class PageRuntime extends AppRuntime {
  private readonly attendance = new Attendance();

  constructor(
    { loadSyncEngine, importAnalyticsSdk }: PageModules,
    stores: Partial<StoreFactories>,
    platformOptions?: Partial<RuntimeOptions>,
  ) {
    const options = {
      auth: new AuthClient(),
      storage: safeLocalStorage,
      baseStorage: safeLocalStorage,
      analytics: createAnalyticsClient({
        token: ANALYTICS_PROJECT_TOKEN,
        host: ANALYTICS_HOST,
        importSdk: importAnalyticsSdk,
      }),
      env: APP_ENV,
      apiUrl: API_URL,
      syncServiceUrl: SYNC_SERVICE_URL,
      loadSyncEngine,
      ...platformOptions,
    };
    super(options, { audio: (runtime) => new MicrophoneAudioStore(runtime), ...stores });
  }

  override async awayMs(): Promise<number> {
    return this.attendance.awayMs;
  }

  override get isAttended(): boolean {
    return this.attendance.isAttended;
  }

  override choose(options: ChoiceOptions): Promise<Choice> {
    return askInOverlay(options);
  }

  override detectDeviceLocale(): string | null {
    return navigator.language || null;
  }

  override detectColorScheme(): EffectiveTheme {
    return readSystemColorScheme();
  }

  override addColorSchemeListener(listener: (scheme: EffectiveTheme) => void): Disposer {
    return watchSystemColorScheme(listener);
  }

  override fetchDeviceLocation(): Promise<DeviceLocation | null> {
    return readDeviceLocation();
  }

  override scheduleFrame(callback: () => void) {
    requestAnimationFrame(callback);
  }

  override onBecameVisible(listener: () => void): Disposer {
    const report = () => {
      if (document.visibilityState === "visible") listener();
    };
    document.addEventListener("visibilitychange", report);
    return () => document.removeEventListener("visibilitychange", report);
  }

  override onFocused(listener: () => void): Disposer {
    window.addEventListener("focus", listener);
    return () => window.removeEventListener("focus", listener);
  }

  override addNetworkListener(onOffline: () => void, onOnline: () => void): Disposer {
    const onLost = () => this.api.hasNetwork || onOffline();
    window.addEventListener("offline", onLost);
    window.addEventListener("online", onOnline);
    return () => {
      window.removeEventListener("offline", onLost);
      window.removeEventListener("online", onOnline);
    };
  }

  override downloadFile(fileName: string, data: string, contentType?: string) {
    downloadPageFile(fileName, data, contentType, () =>
      this.toast.error(t`Couldn't download ${fileName}`),
    );
  }

  /** The browser's print dialog saves it, and asks for a name itself. */
  override exportHtmlToPdf(html: string, _fileName: string, site?: PrintedSite) {
    import("./printing/print-frame.ts").then(
      ({ printHtmlInHiddenFrame }) => printHtmlInHiddenFrame(html, site),
      () => this.toast.error(t`Couldn't export PDF`),
    );
  }

  override async prompt(title: string, message = "", defaultValue = ""): Promise<string | null> {
    return window.prompt(message || title, defaultValue);
  }

  protected override async start(): Promise<void> {
    window.__TOVANE_RUNTIME__ = this;
    this.disposers.add(this.drawToasts(), watchWriting(), this.attendance.follow());
    await this.accounts.init();
    await super.start();
    this.disposers.add(
      reaction(() => this.theme.effectiveMode, applyTheme, { fireImmediately: true }),
      // Screen readers pick their voice by it, and browsers offer to translate.
      autorun(() => {
        document.documentElement.lang = this.locale.currentLocale;
      }),
      this.followOtherWindows(),
      this.storeOnLeaving(),
    );
  }

  private drawToasts(): Disposer {
    const toasts = new OverlayToasts();
    this.toast.setRenderer(toasts);
    const stopListening = getOverlayClient()?.onEvent((event) => {
      if (event.type === "panel:failed") this.tellOfMissingCode(event.remedy);
    });
    return () => {
      stopListening?.();
      this.toast.setRenderer(null);
      toasts.close();
    };
  }

  private tellOfMissingCode(remedy: "connection" | "reload" | null) {
    const message = remedy ? missingCodeText(remedy) : t`Something went wrong`;
    if (remedy !== "reload") return this.toast.error(message);
    const reload = { id: "reload", label: t`Reload`, onClick: () => location.reload() };
    return this.toast.custom({ message, type: "error", duration: 10_000, actions: [reload] });
  }

  /** A change that still waits for its write would go with the page. */
  private storeOnLeaving(): Disposer {
    const store = (event: Event) => {
      this.panes.flush();
      this.drive.tree?.expansion.save();
      void this.unsent.flush();
      // The desktop program waits for it. A browser has asked the user before, and does not.
      if (this.unsent.isAtRisk) event.preventDefault();
    };
    window.addEventListener("pagehide", store);
    return () => window.removeEventListener("pagehide", store);
  }

  /** A theme chosen in one window is the choice of all, and so are pins and drafts. */
  private followOtherWindows(): Disposer {
    const onStorage = ({ key, newValue }: StorageEvent) => {
      if (newValue && key === dataClearedKey(this)) {
        return void this.unsent.flush().then(() => location.reload());
      }
      this.unsent.followStorage(key, newValue);
      for (const pins of this.panes.pinLists) pins.followStorage(key);
      this.terminal.followStorage(key);
      if (key === this.theme.storageKey && isThemeMode(newValue)) this.theme.applyMode(newValue);
    };
    window.addEventListener("storage", onStorage);
    const channel = new BroadcastChannel(`tovane:${this.env}:unsent`);
    channel.onmessage = ({ data }: MessageEvent<WrittenEntry>) => this.unsent.followUntold(data);
    const stopTelling = this.unsent.untold.add((entry) => channel.postMessage(entry));
    return () => {
      window.removeEventListener("storage", onStorage);
      stopTelling();
      channel.close();
    };
  }
}
