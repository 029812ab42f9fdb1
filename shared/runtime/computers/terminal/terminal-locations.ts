import { t } from "@lingui/core/macro";
import { foldLetters } from "../../../fold-letters.ts";
import type { SqlRow } from "../../../sync/engine.ts";
import type { ComputerRow } from "../list/computer-settings-store.ts";

/** A place where a terminal can open. */
export interface TerminalLocation {
  key: string;
  kind: "folder" | "computer";
  label: string;
  /** The computer of a folder; empty for a computer. */
  sublabel: string;
  computerId: string;
  /** Absent for the computer's home. */
  cwd?: string;
  iconName: "app" | "git-branch" | "folder" | "terminal";
  /** For a folder that is an app. */
  app?: { appId: string; appName: string; iconUrl: string | null };
  /** For a computer. */
  platform?: string | null;
  computerType?: string | null;
}

type Computers = ReadonlyMap<string, ComputerRow>;

/** Where the files of an app or a mounted folder lie, as a row of the drive says; null when they lie on no computer. */
export function checkoutLocationOf(row: SqlRow): { computerId: string; path: string } | null {
  const isMount = row.type === "mount";
  if (!isMount && row.type !== "app") return null;
  const computerId = row.checkout_computer_id || (isMount && row.computer_id);
  const path = row.checkout_path || (isMount && row.mount_path);
  return computerId && path ? { computerId: String(computerId), path: String(path) } : null;
}

/** Null when the folder's computer is not among those where a terminal can open. */
export function folderLocation(row: SqlRow, computers: Computers): TerminalLocation | null {
  const checkout = checkoutLocationOf(row);
  const computer = checkout && computers.get(checkout.computerId);
  if (!row.id || !checkout || !computer) return null;
  const id = String(row.id);
  const label = String(row.name || checkout.path);
  const isApp = row.type === "app";
  const iconUrl = row.app_icon_url ? String(row.app_icon_url) : null;
  return {
    key: `folder:${id}`,
    kind: "folder",
    label,
    sublabel: computer.label ?? "",
    computerId: computer.id,
    cwd: checkout.path,
    iconName: isApp ? "app" : row.repo_url ? "git-branch" : "folder",
    ...(isApp && { app: { appId: id, appName: label, iconUrl } }),
  };
}

export function computerLocation({ id, label, platform, type }: ComputerRow): TerminalLocation {
  return {
    key: `computer:${id}`,
    kind: "computer",
    label: label ?? "",
    sublabel: "",
    computerId: id,
    iconName: "terminal",
    platform,
    computerType: type,
  };
}

/** Locations chosen last come first. */
export function terminalLocations(
  computers: readonly ComputerRow[],
  driveRows: readonly SqlRow[],
  recentKeys: readonly string[],
): TerminalLocation[] {
  const byId = new Map(computers.map((computer) => [computer.id, computer]));
  const locations = [
    ...driveRows.flatMap((row) => folderLocation(row, byId) ?? []),
    ...computers.map(computerLocation),
  ];
  const recent = [...new Set(recentKeys)].flatMap((key) => {
    return locations.find((location) => location.key === key) ?? [];
  });
  return [...recent, ...locations.filter((location) => !recent.includes(location))];
}

export function filterLocations(
  locations: readonly TerminalLocation[],
  query: string,
): readonly TerminalLocation[] {
  const wanted = foldLetters(query.trim());
  return locations.filter(({ label, sublabel, cwd = "" }) => {
    return [label, sublabel, cwd].some((text) => foldLetters(text).includes(wanted));
  });
}

export function locationSublabel({ kind, sublabel, cwd }: TerminalLocation): string {
  return kind === "computer" ? t`Home directory` : `${sublabel} · ${cwd}`;
}

export function pickerPlaceholder(location: TerminalLocation | undefined): string {
  if (!location) return t`Open terminal in…`;
  const { kind, label } = location;
  return kind === "computer" ? t`Open terminal on ${label}` : t`Open terminal in ${label}`;
}
