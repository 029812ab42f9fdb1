/*
 * Lists what has to be set up on a computer and attaches to each row the one action it offers, if
 * there is one. Rows come from the card, `toItem` converts them along with their children, and
 * `setupAction` maps the action named by the row to a call on the panel. The password prompt is
 * the exception: its row only sets local state, and the prompt is drawn beside the section.
 */
import { t } from "@lingui/core/macro";
import { FolderIcon } from "@phosphor-icons/react/Folder";
import { UserIcon } from "@phosphor-icons/react/User";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useState } from "react";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import type { SetupRow } from "#shared/runtime/computers/setup/setup-row.ts";
import { runtime } from "../../../runtime.ts";
import type { TreeItem, TreeItemAction, TreeTextColor } from "../section/tree-item.ts";
import { TreeSection } from "../section/tree-section.tsx";
import { AutoLoginPrompt } from "./auto-login-prompt.tsx";
import { TreeDot } from "./computer-tree-icon.tsx";

/**
 * Needs a colour for every state a row can have, since `setupIcon` looks it up without a fallback.
 */
const dotColors = {
  active: "var(--success)",
  error: "var(--error)",
  warning: "var(--warning)",
  default: "var(--text-muted)",
  loading: "var(--text-muted)",
};

/**
 * States left out give undefined, and the sublabel keeps its default colour.
 */
const textColors: Partial<Record<SetupRow["state"], TreeTextColor>> = {
  error: "red",
  warning: "yellow",
};

/** What a computer needs for the agent to work on it; a click on a row offers what can be done about it. */
export const SetupTreeSection = observer(function SetupTreeSection({
  card,
}: {
  card: ComputerCard;
}) {
  const { id, panel } = card;
  const [asksPassword, setAsksPassword] = useState(false);
  // What this call returns goes to React as the effect's cleanup, so it must be a function or
  // undefined.
  useEffect(() => panel.actions.fileTracking.ensureFileTrackingStatus(id), [panel, id]);

  const toItem = (row: SetupRow): TreeItem => {
    const { label, state, detail } = row;
    // The callback is passed in because `setupAction` stands outside the component and cannot
    // reach its state.
    const action = setupAction(row, card, () => setAsksPassword(true));
    const ready = state === "active" ? t`${label} is ready.` : undefined;
    // A reason or a path can be longer than its row.
    const isLong = state === "error" || row.id === "workspace-path";
    // The tooltip is the row's own if it has one, then the detail where that may be cut off, then
    // the ready text. An active workspace row with a path therefore shows the path and not that it
    // is ready.
    return {
      id: row.id,
      icon: setupIcon(row),
      label,
      labelColor: state === "error" ? "red" : undefined,
      sublabel: detail ?? undefined,
      sublabelColor: textColors[state],
      loading: state === "loading",
      tooltip: row.tooltip ?? (isLong && detail ? detail : ready),
      actions: action && [action],
      children: row.children?.map(toItem),
    };
  };

  return (
    <>
      <TreeSection
        id={`setup-${id}`}
        title={t`Setup`}
        tooltip={t`Machine setup`}
        defaultExpanded
        items={card.setupRows.map(toItem)}
      />
      {asksPassword && <AutoLoginPrompt card={card} onClose={() => setAsksPassword(false)} />}
    </>
  );
});

/**
 * These two ids keep a fixed icon in any state; on other rows the colour of the dot tells the
 * state.
 */
function setupIcon({ id, state }: SetupRow): ReactNode {
  if (id === "system-user") return <UserIcon size={14} />;
  if (id === "workspace-path") return <FolderIcon size={14} />;
  return <TreeDot style={{ background: dotColors[state] }} />;
}

/** What the row offers; nothing where it only tells. */
function setupAction(
  row: SetupRow,
  card: ComputerCard,
  askPassword: () => void,
): TreeItemAction | undefined {
  // A named action comes first, and the lifecycle action is considered only if no case returns. A
  // case that returns undefined, such as changing the workspace of another device, ends the search
  // too and leaves the row without a menu.
  const { id, panel } = card;
  const { fileTracking, setup, updates } = panel.actions;
  const { lifecycleAction, updateOption } = row;
  switch (row.action) {
    case "install-deps":
      return {
        label: t`Install desktop dependencies`,
        onSelect: () => void setup.triggerInstallDeps(id),
      };
    case "enable-file-tracking":
      return { label: t`Turn on`, onSelect: () => void fileTracking.turnOnFileTracking(id) };
    case "disable-file-tracking":
      return { label: t`Turn off`, onSelect: () => void fileTracking.disableFileTracking(id) };
    case "provide-password":
      return { label: t`Provide password`, onSelect: askPassword };
    case "revoke-auto-login":
      return {
        label: t`Log out`,
        danger: true,
        onSelect: () => void setup.revokeAutoLogin(id),
      };
    case "open-workspace":
      return {
        label: t`Open in Finder`,
        // The detail of this row doubles as the folder path, so changing how it is worded would
        // break the opening.
        onSelect: () => void runtime.revealLocalFolder(row.detail ?? ""),
      };
    case "change-workspace":
      // The user picks among the folders of this device.
      return card.isCurrentDevice
        ? { label: t`Change`, onSelect: () => void changeWorkspace(card) }
        : undefined;
    case "check-update":
      // Without an update option the result is undefined, and the row offers nothing.
      return (
        updateOption && {
          label: updateOption.label,
          disabled: updateOption.disabled,
          onSelect: () => void updates.runUpdatePrimaryAction(id, card.label, updateOption),
        }
      );
  }
  // Reached when the row names no action, or one without a case above.
  if (!lifecycleAction) return undefined;
  const { label, action, disabled } = lifecycleAction;
  const { appLifecycle } = panel;
  // Anything but "open" closes the app.
  const run = () => (action === "open" ? appLifecycle.openApp(id) : appLifecycle.closeApp(id));
  return { label, disabled, onSelect: () => void run() };
}

/**
 * If no folder comes back, the workspace path stays as it was.
 */
async function changeWorkspace({ id, panel }: ComputerCard) {
  const path = await runtime.chooseLocalFolder();
  if (path) await panel.actions.setup.updateWorkspacePath(id, path);
}
