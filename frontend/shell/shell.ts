import type { DesktopHost } from "#platform/desktop/contract.ts";
import type { Clock } from "./clock.ts";
import { IncomingLinks } from "./links/incoming-links.ts";
import { AppData } from "./start/app-data.ts";
import type { ShellEnvironment } from "./start/environment.ts";
import { ShellEventLog } from "./windows/loading/shell-event-log.ts";
import type { ShellWindow } from "./windows/shell-window.ts";
import { WindowRegistry } from "./windows/window-registry.ts";

/** What there is once in the program. Every part of the shell gets it, and keeps no state in its module. */
export class Shell {
  readonly appData: AppData;
  readonly eventLog: ShellEventLog;
  readonly links: IncomingLinks;
  readonly registry: WindowRegistry;

  constructor(
    readonly host: DesktopHost,
    readonly environment: ShellEnvironment,
    readonly clock: Clock,
    /** The text that runs in the program's own pages before their scripts. */
    readonly bridgeScript: string,
  ) {
    const userData = () => host.app.getPath("userData");
    this.appData = new AppData(userData, environment.variables);
    this.eventLog = new ShellEventLog(userData, clock);
    this.links = new IncomingLinks(host.app, environment);
    this.registry = new WindowRegistry(this);
  }

  /** Opens a window with the options that were fixed at the start. */
  openWindow(id?: string): ShellWindow {
    const { tovaneEnv, debugAppInstanceName } = this.environment;
    return this.registry.create({ tovaneEnv, debugAppInstanceName, id });
  }
}
