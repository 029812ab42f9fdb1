/*
 * Builds the parts that exist once in the program and holds them in one object, through which they
 * can reach one another. Creation takes two steps: the fields with an initialiser are made in the
 * order they stand, then the constructor body fills those that need its parameters. The accounts
 * registry comes later, at its first use. Messages from the daemon link are passed on to the page
 * of every registered window.
 */
import type { CreateBrowserEngine } from "#platform/browser-engine/contract.ts";
import type { DesktopHost } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import { getOrCreateStableDeviceId } from "#shared/device/device-id.ts";
import { authFilePath, deviceHome } from "#shared/local-auth/auth-file.ts";
import { AccountsRegistry } from "./accounts/accounts-registry.ts";
import { UserPartitions } from "./accounts/user-partitions.ts";
import type { AmbientAssistant } from "./ambient/ambient-assistant.ts";
import { BrowserEngineHost } from "./browser/browser-engine-host.ts";
import { SitePermissionStore } from "./browser/site-permission-store.ts";
import type { Clock } from "./clock.ts";
import { DaemonLink } from "./daemon/daemon-link.ts";
import type { RunDeviceProgram } from "./daemon/device-program.ts";
import type { DebugServer } from "./debug/debug-server.ts";
import { ExtensionProductBridge } from "./extensions/extension-product-bridge.ts";
import { PartitionExtensions } from "./extensions/partition-extensions.ts";
import { RestingTabs } from "./extensions/resting-tabs.ts";
import { SidePanels } from "./extensions/side-panels.ts";
import { AppIdentities } from "./ipc/app-identity.ts";
import { PageCalls } from "./ipc/page-calls.ts";
import { ViewSuspensions } from "./ipc/view-suspensions.ts";
import { DefaultBrowser } from "./links/default-browser.ts";
import { IncomingLinks } from "./links/incoming-links.ts";
import { MountRoots } from "./local-files/mount-roots.ts";
import { createMenu } from "./menus/application-menu.ts";
import { ProgramDock } from "./menus/dock.ts";
import { MenuLabels } from "./menus/menu-labels.ts";
import { SignedInPages } from "./menus/signed-in-pages.ts";
import { AppData } from "./start/app-data.ts";
import type { ShellEnvironment } from "./start/environment.ts";
import { InitialTabs } from "./tab-drag/initial-tabs.ts";
import { TabDrags } from "./tab-drag/tab-drags.ts";
import { AppUpdates } from "./updates/app-updates.ts";
import { AppFrameUnderlay } from "./views/app-frame-underlay.ts";
import { MemoryBudget } from "./views/memory-budget.ts";
import type { PageServer } from "./windows/loading/page-server.ts";
import { ShellEventLog } from "./windows/loading/shell-event-log.ts";
import { QuitConfirmation } from "./windows/quit-confirmation.ts";
import { RecentlyClosedWindows } from "./windows/recently-closed-windows.ts";
import type { ShellWindow, ShellWindowOptions } from "./windows/shell-window.ts";
import { WindowRegistry } from "./windows/window-registry.ts";
import { WindowSessions } from "./windows/window-sessions.ts";

/** The texts that run in the program's own pages before their scripts. */
export interface BridgeScripts {
  client: string;
  overlay: string;
  ambient: string;
}

/** What there is once in the program. Every part of the shell gets it, and keeps no state in its module. */
export class Shell {
  /**
   * Fields without an initialiser are set in the constructor body and stay undefined until then,
   * although their types don't say so.
   */
  readonly appData: AppData;
  readonly eventLog: ShellEventLog;
  readonly links: IncomingLinks;
  readonly registry: WindowRegistry;
  readonly calls: PageCalls;
  /**
   * From here on, parts are handed a shell that is only half built. Their constructors may keep
   * the reference, but can't yet read what the constructor body sets, such as the registry, the
   * calls or the app data.
   */
  readonly closedWindows = new RecentlyClosedWindows(this);
  readonly windowSessions = new WindowSessions(this);
  readonly quitConfirmation = new QuitConfirmation(this);
  readonly initialTabs = new InitialTabs();
  readonly tabDrags = new TabDrags(this);
  readonly viewSuspensions: ViewSuspensions;
  readonly appIdentities: AppIdentities;
  readonly mountRoots = new MountRoots();
  readonly appFrameUnderlay = new AppFrameUnderlay();
  readonly memoryBudget = new MemoryBudget();
  readonly userPartitions: UserPartitions;
  readonly dock = new ProgramDock(this);
  readonly menuLabels = new MenuLabels();
  /**
   * The menu is built when the callback runs, not here, where much of the shell is still unset.
   */
  readonly signedInPages = new SignedInPages(() => createMenu(this));
  readonly defaultBrowser = new DefaultBrowser(this, () => createMenu(this));
  readonly daemon: DaemonLink;
  readonly updates = new AppUpdates(this);
  /** Of web pages and apps. */
  readonly sitePermissions: SitePermissionStore;
  readonly browser: BrowserEngineHost;
  readonly extensions = new PartitionExtensions(this);
  readonly sidePanels = new SidePanels(this);
  readonly restingTabs = new RestingTabs(this);
  readonly extensionRequests = new ExtensionProductBridge(this);
  /** Null in a build without its window. */
  ambient: AmbientAssistant | null = null;
  /** Null until the first window shows. */
  debugServer: DebugServer | null = null;
  /**
   * Read it through getAccountsRegistry, which fills it; null only means that nobody has asked
   * yet.
   */
  private accounts: AccountsRegistry | null = null;

  /**
   * The last two parameters become no fields: each is passed on to the one part that takes it.
   */
  constructor(
    readonly host: DesktopHost,
    readonly environment: ShellEnvironment,
    readonly clock: Clock,
    readonly bridgeScripts: BridgeScripts,
    readonly pageServer: PageServer,
    runDeviceProgram: RunDeviceProgram,
    createBrowserEngine: CreateBrowserEngine,
  ) {
    // A function, so that the path is looked up when a part asks for it and not fixed while the
    // shell is being built.
    const userData = () => host.app.getPath("userData");
    this.appData = new AppData(userData, environment.variables);
    // Takes the app data itself and not the shell, so the line above has to come first.
    this.userPartitions = new UserPartitions(this.appData);
    this.eventLog = new ShellEventLog(userData, clock);
    this.links = new IncomingLinks(host.app, environment);
    this.registry = new WindowRegistry(this);
    // The registry is passed by value here, so it must exist before the calls do.
    this.calls = new PageCalls(host.ipc, this.registry);
    this.viewSuspensions = new ViewSuspensions(clock);
    this.appIdentities = new AppIdentities(clock);
    // The file's path is worked out when the store calls this, which leaves the user-data folder
    // open until then.
    this.sitePermissions = new SitePermissionStore(() => this.appData.global.sitePermissionsFile());
    this.browser = new BrowserEngineHost(this, createBrowserEngine);
    // The same variable, TOVANE_HOME, also leads to the auth file in getAccountsRegistry, so the
    // daemon link and the accounts start from one setting.
    const home = deviceHome(environment.variables.TOVANE_HOME);
    this.daemon = new DaemonLink(home, clock, runDeviceProgram, (message) => {
      // The windows are listed anew for each message, so one that opened after the start hears it
      // too. Each send has an attempt of its own, which keeps the windows apart from one another.
      for (const { window } of this.registry.getAll()) {
        attempt(() => window.page.send("computer:message", message));
      }
    });
  }

  /** By it, the browser profiles of this device have their names. */
  get deviceId(): string {
    // Nothing is kept here: each read asks again with the root of the app data, so the id depends
    // on that folder being the final one.
    const { appData, environment } = this;
    const home = appData.global.root();
    return getOrCreateStableDeviceId({ home, platform: environment.platform });
  }

  /** Made at its first use, by when the user-data folder is settled. */
  getAccountsRegistry(): AccountsRegistry {
    const { variables, tovaneEnv } = this.environment;
    // Both paths are settled by the first call; later calls return the same registry, whatever the
    // environment says by then.
    this.accounts ??= new AccountsRegistry({
      authFile: authFilePath({ home: variables.TOVANE_HOME, env: tovaneEnv }),
      computerSpacesFile: this.appData.global.computerSpacesFile(),
    });
    return this.accounts;
  }

  /** Opens a window with the options that were fixed at the start. */
  openWindow(options: Partial<ShellWindowOptions> = {}): ShellWindow {
    const { tovaneEnv, debugAppInstanceName } = this.environment;
    // The caller's options are spread last and win over those of the environment. A key that is
    // given as undefined wins as well, so leave it out to keep the default.
    return this.registry.create({ tovaneEnv, debugAppInstanceName, ...options });
  }
}
