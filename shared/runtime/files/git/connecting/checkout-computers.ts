/*
 * Turns synced computer rows into the options of a checkout picker. Unlinked computers are
 * dropped; the others stay in the list even when they can't take a checkout, disabled and with the
 * reason to show. The sort puts usable ones first and orders by label within both groups.
 */
import { t } from "@lingui/core/macro";
import { textOf } from "../../../../json.ts";
import { compareTexts } from "../../../../locale/lists.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import type { CheckoutComputer } from "../../../../types/connect-repo.ts";
import { canCloneGit } from "../../../computers/computer-capabilities.ts";
import { computerTypeLabel } from "../../../computers/computer-kinds.ts";
import { canWakeComputer } from "../../../computers/computer-states.ts";

/** The computers of a space that are offered for a checkout; first those that can take it. */
export function checkoutComputers(rows: readonly SqlRow[]): CheckoutComputer[] {
  return rows
    .filter(({ lifecycle_operation }) => lifecycle_operation !== "unlinked")
    .map((row) => {
      const [type = "", platform = ""] = [textOf(row.type), textOf(row.platform)];
      const disabledReason = obstacleOf(row);
      return {
        id: String(row.id),
        label: textOf(row.label) || String(row.id).slice(0, 8),
        subtitle: computerTypeLabel(type, platform),
        type,
        platform,
        disabled: disabledReason !== undefined,
        disabledReason,
      };
    })
    .sort((a, b) => Number(a.disabled) - Number(b.disabled) || compareTexts(a.label, b.label));
}

/**
 * The clone check comes first, so a computer that fails both tests is told about cloning, which
 * waking it would not solve.
 */
function obstacleOf({ config, connection_state, type }: SqlRow): string | undefined {
  if (!canCloneGit(config)) return t`Git repositories cannot be cloned to this computer.`;
  // The service wakes one that can be woken.
  const isOff = connection_state === "offline" && !canWakeComputer(textOf(type));
  // Just the exact state "offline" blocks; a row without a connection state passes.
  return isOff ? t`This computer is offline and cannot be woken.` : undefined;
}
