/*
 * Builds the tooltip of a computer's status as lines of text: first how it is connected, then its
 * load if it is online and figures have been loaded. The figures come from the panel's record of
 * the computer; reading them here does not request them.
 */
import { t } from "@lingui/core/macro";
import { formatTenths } from "../../../locale/number-texts.ts";
import type { ComputerStats } from "../panel/computer-record.ts";
import type { ComputerCard } from "./computer-card.ts";

const mb = 1024 ** 2;
const gb = 1024 ** 3;

/** Why a computer stands as it does, and how busy it is. Observable. */
export function computerStatusTooltip(card: ComputerCard): string {
  const stats = card.isOnline && card.panel.recordOf(card.id).stats;
  return [...connectionLines(card), ...(stats ? loadLines(stats) : [])].join("\n");
}

function connectionLines({ isCurrentDevice, isOnline, panel, statusDetail }: ComputerCard) {
  // For another computer the card's status detail is enough; for this device the server link and
  // the app's link to the daemon are told apart, as either can fail alone.
  if (!isCurrentDevice) return [statusDetail];
  return [
    isOnline
      ? t`Local daemon connected to the Tovane server.`
      : t`Local daemon disconnected from the Tovane server.`,
    panel.runtime.computer.localControlAvailable
      ? t`Desktop app connected to the local daemon.`
      : t`Desktop app disconnected from the local daemon.`,
  ];
}

/**
 * Of the disks just the first is told, and with an empty list the line is left out.
 */
function loadLines({ cpu, memory, disk: [disk] }: ComputerStats): string[] {
  const cpuPct = cpu.loadPercent;
  const ramPct = percentOf(memory);
  const [used, total] = [statBytes(memory.usedBytes), statBytes(memory.totalBytes)];
  const load = t`CPU ${cpuPct}% · RAM ${ramPct}% (${used} / ${total})`;
  if (!disk) return [load];
  const diskPct = percentOf(disk);
  const free = statBytes(disk.totalBytes - disk.usedBytes);
  return [load, t`Disk ${diskPct}% (${free} free)`];
}

function percentOf({ usedBytes, totalBytes }: { usedBytes: number; totalBytes: number }): number {
  return Math.round((usedBytes / totalBytes) * 100);
}

/**
 * From 1 GB up the size is in GB, below it in whole MB: half a GB gives "512 MB".
 */
function statBytes(bytes: number): string {
  const size = bytes >= gb ? formatTenths(bytes / gb) : Math.round(bytes / mb);
  return bytes >= gb ? t`${size} GB` : t`${size} MB`;
}
