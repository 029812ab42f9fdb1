import { t } from "@lingui/core/macro";
import { joinList } from "../../../locale/lists.ts";
import { openWorkText } from "../../files/git/open-work.ts";
import type { ComputerCard } from "../card/computer-card.ts";
import {
  type Confirmation,
  deleteComputerConfirm,
  removeDeviceConfirm,
  repairComputerConfirm,
  stopComputerConfirm,
} from "./confirmations.ts";

/** What a chosen entry of a card's menu leads to. `run` tells in a toast what has failed, and never fails itself. */
export type MenuAction =
  | { kind: "execute"; run(): Promise<void> }
  | {
      kind: "confirm";
      copy: Confirmation;
      danger: boolean;
      /** The user has to type it first. */
      confirmMatch?: string;
      run(): Promise<void>;
    }
  /** The name is edited in its place, and then goes to `renameComputer`. */
  | { kind: "rename"; title: string; initialValue: string };

export function cardMenuAction(card: ComputerCard, actionId: string): MenuAction {
  const { id, label, listed, panel } = card;
  const { runtime } = panel;
  const { lifecycle } = panel.actions;
  const telling = (step: Promise<void>, failure: string) =>
    step.catch(() => void runtime.toast.error(failure));

  switch (actionId) {
    case "stop":
      return {
        kind: "confirm",
        copy: withEndedShells(card, stopComputerConfirm(label)),
        danger: true,
        run: () => telling(lifecycle.stopComputer(id), t`Failed to stop`),
      };
    case "wake":
      return {
        kind: "execute",
        run: () => telling(lifecycle.wakeComputer(id), t`Failed to wake`),
      };
    case "repair":
      return {
        kind: "confirm",
        copy: withEndedShells(card, repairComputerConfirm(label), card.isOnline),
        danger: false,
        run: () => lifecycle.repairComputer(id),
      };
    case "copy-id":
      return {
        kind: "execute",
        async run() {
          await runtime.copyToClipboard(String(listed.computer?.sandbox_id || id), t`Copied ID`);
        },
      };
    case "rename":
      return { kind: "rename", title: t`Rename computer`, initialValue: label };
    default:
      return {
        kind: "confirm",
        copy: withEndedShells(
          card,
          card.isDevice ? removeDeviceConfirm() : withLostWork(card, deleteComputerConfirm()),
        ),
        danger: true,
        confirmMatch: label,
        run: () => telling(lifecycle.removeComputer(id), t`Failed to remove`),
      };
  }
}

/** Also names the apps and repositories whose files go with the disk. */
function withLostWork({ id, panel }: ComputerCard, copy: Confirmation): Confirmation {
  const { runtime } = panel;
  const rows = runtime.drive.data.activeRawRows.filter((row) => row.checkout_computer_id === id);
  if (rows.length === 0) return copy;
  const names = rows.map((row) => {
    const [uncommittedCount, commitsAhead] = [row.uncommitted_count, row.commits_ahead].map(Number);
    const work = openWorkText(runtime, { id: String(row.id), uncommittedCount, commitsAhead });
    return work ? `${row.name} (${work})` : String(row.name);
  });
  const list = joinList(names);
  const warning = t`It holds ${list}. What isn't saved or pushed is lost, and so is what drafts of apps have stored.`;
  return { ...copy, message: `${copy.message} ${warning}` };
}

/** Also names the shells that run there now, and end with the computer. Those of a device go on. */
function withEndedShells(
  { id, isDevice, isLinked, panel }: ComputerCard,
  copy: Confirmation,
  /** The program of a linked machine ends, but for one with which the service only connects anew. */
  isKept = false,
): Confirmation {
  const rows = panel.runtime.computerSettings.terminalSessions;
  const running = rows.filter(({ computer_id }) => computer_id === id);
  const goOn = isDevice && (!isLinked || isKept);
  if (goOn || running.length === 0) return copy;
  const names = running.map(({ cwd, shell }) => {
    const name = shell || t`Terminal`;
    return cwd ? t`${name} in ${cwd}` : name;
  });
  const shells = joinList(names);
  const warning = t`This ends what runs in its terminals: ${shells}.`;
  return { ...copy, message: `${copy.message} ${warning}` };
}
