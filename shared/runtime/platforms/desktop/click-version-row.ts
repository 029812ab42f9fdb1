/*
 * Finds a computer's card in the settings panel, makes sure that the wanted version row offers an
 * enabled update, and runs it through the panel's own actions. A missing card, a missing action or
 * a disabled one throws before any update is run.
 */
import type { AppRuntime } from "../../app-runtime.ts";
import type { ComputerCard } from "../../computers/card/computer-card.ts";
import { parseComputerUpdateState } from "../../computers/list/update-state.ts";
import type { UpdateOption } from "../../computers/setup/version-rows.ts";

export type VersionRow = "app" | "daemon";

/** Presses the button of a version in a computer's setup, and tells how the rows stood before and after. */
export async function clickVersionRow(
  runtime: AppRuntime,
  computerId: string,
  row: VersionRow,
  chosenAction?: UpdateOption["action"],
) {
  const panel = await runtime.computerSettings.openPanel();
  const card = panel.card(computerId);
  if (!card) throw new Error(`Computer ${computerId} is not visible in settings`);
  const rowId = row === "daemon" ? "daemon-version" : "app-version";
  const option = card.setupRows.find(({ id }) => id === rowId)?.updateOption;
  if (!option) throw new Error(`${rowId} has no update action`);
  if (option.disabled) throw new Error(`${rowId} update action is disabled`);

  // A chosen action replaces only the row's own action. The checks above still hold for it, so a
  // disabled row is refused either way.
  const action = chosenAction ?? option.action;
  // Has to be taken before the update runs, since that may change the rows.
  const before = describe(card);
  // The row "app" goes by the kind "tovane" in the request.
  const kind = row === "daemon" ? "daemon" : "tovane";
  const request = { action, kind, canCheck: option.canCheck } as const;
  await panel.actions.updates.runUpdatePrimaryAction(computerId, card.label, request);
  // Looked up anew, because the card may be gone after the update; `after` is then null.
  const changed = panel.card(computerId);
  return { computerId, row, action, before, after: changed ? describe(changed) : null };
}

/**
 * The panel's own record of the update state comes first. Only where it has none is the state
 * parsed from the listed computer.
 */
function describe({ id, listed, panel, setupRows }: ComputerCard) {
  return {
    updateState:
      panel.recordOf(id).updateState ?? parseComputerUpdateState(listed.computer?.update_state),
    rows: setupRows.map(({ id, detail, state, updateOption = null }) => ({
      id,
      detail,
      state,
      updateOption,
    })),
  };
}
