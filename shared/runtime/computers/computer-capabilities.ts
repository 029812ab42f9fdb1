import { isRecord, listOf, parseRecord, recordOf } from "../../json.ts";

/** How the last check of a computer went. */
export interface ComputerHealth {
  status: "healthy" | "unhealthy";
  /** Views act on "auth_failed" and "low_disk". */
  reason: string;
  checkedAt: number;
  message?: string;
}

/** What a computer can do. It reports that itself, and the service keeps it as JSON in the `config` of its row. */
export interface ComputerCapabilities {
  canRunProcesses: boolean;
  canHostRepos: boolean;
  canHostAppWorkspace: boolean;
  git: { clone: boolean };
  lifecycle: { canWake: boolean; canStop: boolean };
  terminals: { show: boolean; canCreate: boolean };
  browsers: { show: boolean; canConnect: boolean };
  desktop: {
    available: boolean;
    canEnable: boolean;
    view: { screenshot: boolean; displays: boolean };
    input: { physical: boolean };
    app: { controlled: boolean };
    workspace: { virtual: boolean; create: boolean };
    window: { place: boolean; multiDisplay: boolean };
  };
  liveSession: {
    view: boolean;
    pointer: boolean;
    keyboard: boolean;
    touch: boolean;
    scroll: boolean;
    clipboard: boolean;
    sourceKind?: "desktop" | "ios" | "android";
  };
  snapshots: { show: boolean; canEnable: boolean };
  workspacePath: { show: boolean; canEdit: boolean };
  apps?: unknown;
  /** Which methods its own program answers. */
  deviceMethods?: { runtime: "daemon"; methods: readonly string[] };
  health?: ComputerHealth;
}

/** What a record says that names no ability. */
export const noCapabilities: ComputerCapabilities = {
  canRunProcesses: false,
  canHostRepos: false,
  canHostAppWorkspace: false,
  git: { clone: false },
  lifecycle: { canWake: false, canStop: false },
  terminals: { show: false, canCreate: false },
  browsers: { show: false, canConnect: false },
  desktop: {
    available: false,
    canEnable: false,
    view: { screenshot: false, displays: false },
    input: { physical: false },
    app: { controlled: false },
    workspace: { virtual: false, create: false },
    window: { place: false, multiDisplay: false },
  },
  liveSession: {
    view: false,
    pointer: false,
    keyboard: false,
    touch: false,
    scroll: false,
    clipboard: false,
  },
  snapshots: { show: false, canEnable: false },
  workspacePath: { show: false, canEdit: false },
};

/** Null for whatever is no such record. Older programs report less of it. */
export function parseComputerCapabilities(config: unknown): ComputerCapabilities | null {
  const stored = parseRecord(config);
  if (!stored) return null;
  const none = noCapabilities;
  const group = <Name extends keyof ComputerCapabilities>(name: Name) =>
    (isRecord(stored[name]) ? stored[name] : none[name]) as ComputerCapabilities[Name];
  const canRunProcesses = stored.canRunProcesses === true;
  const clone = (recordOf(stored.git).clone ?? stored.canHostRepos ?? canRunProcesses) === true;
  return {
    canRunProcesses,
    canHostRepos: clone,
    canHostAppWorkspace: (stored.canHostAppWorkspace ?? canRunProcesses) === true,
    git: { clone },
    lifecycle: group("lifecycle"),
    terminals: group("terminals"),
    browsers: group("browsers"),
    desktop: overlaid(none.desktop, stored.desktop),
    liveSession: overlaid(none.liveSession, stored.liveSession),
    snapshots: group("snapshots"),
    workspacePath: group("workspacePath"),
    apps: stored.apps,
    deviceMethods: stored.deviceMethods as ComputerCapabilities["deviceMethods"],
    health: isComputerHealth(stored.health) ? stored.health : undefined,
  };
}

export function isComputerHealth(value: unknown): value is ComputerHealth {
  const { status, reason, checkedAt } = recordOf(value);
  const isKnown = status === "healthy" || status === "unhealthy";
  return isKnown && typeof reason === "string" && typeof checkedAt === "number";
}

export function hasDeviceMethod(
  capabilities: ComputerCapabilities | null,
  method: string,
): boolean {
  return listOf(capabilities?.deviceMethods?.methods).includes(method);
}

/** Whether repositories can be cloned onto a computer with this `config`. */
export function canCloneGit(config: unknown): boolean {
  return parseComputerCapabilities(config)?.git.clone ?? false;
}

/** Whether an app that the agent builds can have its workspace on a computer with this `config`. */
export function canHostAppWorkspace(config: unknown): boolean {
  return parseComputerCapabilities(config)?.canHostAppWorkspace ?? false;
}

/** `base` with what `given` has of it, also in the records of both. */
export function overlaid<Part extends object>(base: Part, given: unknown): Part {
  const merged: Record<string, unknown> = { ...base, ...recordOf(given) };
  for (const [name, value] of Object.entries(base)) {
    if (isRecord(value)) merged[name] = { ...value, ...recordOf(recordOf(given)[name]) };
  }
  return merged as Part;
}
