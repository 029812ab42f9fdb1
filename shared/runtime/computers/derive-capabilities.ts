import { type ComputerCapabilities, noCapabilities, overlaid } from "./computer-capabilities.ts";
import { lifecycleCapabilitiesFor } from "./computer-states.ts";

interface Feature {
  available: boolean;
}

/** Each member may be left out, also those of the records in it. */
type Reported<Part> = { [Name in keyof Part]?: Partial<Part[Name]> };

/** What a device says that works on it. What it leaves out does not. */
export interface DeviceFeatureReport {
  process?: Feature;
  terminal?: Feature;
  browser?: Feature;
  fs?: Feature;
  git?: { clone?: boolean };
  desktop?: Reported<ComputerCapabilities["desktop"]>;
  liveSession?: Partial<ComputerCapabilities["liveSession"]>;
  deviceMethods?: ComputerCapabilities["deviceMethods"];
}

/** What a computer can do, by its kind, its platform and its own report. */
export function deriveComputerCapabilities(
  kind: string,
  platform: string,
  report: DeviceFeatureReport,
): ComputerCapabilities {
  const mobile = platform === "ios" || platform === "android" ? platform : undefined;
  const isMachine = !mobile;
  const runsProcesses = report.process?.available === true;
  const hasFiles = report.fs?.available === true;
  const hasTerminal = report.terminal?.available === true;
  const clone = report.git?.clone ?? (runsProcesses && hasFiles && isMachine);
  const desktop = overlaid(noCapabilities.desktop, report.desktop);
  const { physical } = desktop.input;
  return {
    canRunProcesses: runsProcesses,
    canHostRepos: clone,
    canHostAppWorkspace: runsProcesses && isMachine,
    git: { clone },
    lifecycle: lifecycleCapabilitiesFor(kind),
    terminals: { show: hasTerminal, canCreate: hasTerminal && isMachine },
    browsers: { show: report.browser?.available === true, canConnect: isMachine },
    desktop: { ...desktop, canEnable: isMachine },
    liveSession: {
      view: desktop.available,
      pointer: physical,
      keyboard: physical,
      scroll: physical,
      touch: false,
      clipboard: false,
      sourceKind: mobile ?? (desktop.available ? "desktop" : undefined),
      ...report.liveSession,
    },
    snapshots: noCapabilities.snapshots,
    workspacePath: { show: hasFiles && isMachine, canEdit: isMachine },
    deviceMethods: report.deviceMethods,
  };
}
