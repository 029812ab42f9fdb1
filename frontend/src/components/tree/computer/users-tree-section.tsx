/*
 * Shows the current user of this device with the state of two system permissions, and a prompt for
 * managing them. The section polls the permissions while it is mounted, and both the rows and the
 * prompt read the same object, so one timer keeps them fresh. Where the runtime has no permissions
 * object, nothing is drawn.
 */
import { t } from "@lingui/core/macro";
import { UserIcon } from "@phosphor-icons/react/User";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import type { ComputerCard } from "#shared/runtime/computers/card/computer-card.ts";
import type {
  DesktopPermission,
  DevicePermissions,
} from "#shared/runtime/computers/device/device-permissions.ts";
import { runtime } from "../../../runtime.ts";
import type { TreeItem } from "../section/tree-item.ts";
import { TreeSection } from "../section/tree-section.tsx";
import { TreeDot } from "./computer-tree-icon.tsx";
import { DesktopPermissionsPrompt } from "./desktop-permissions-prompt.tsx";

/** The system tells nobody when its user changes a permission. */
const refreshMs = 1500;

interface UsersTreeSectionProps {
  card: ComputerCard;
  lineLevels?: readonly boolean[];
}

/** Who works on this device, and what its system lets the agent do there. */
export const UsersTreeSection = observer(function UsersTreeSection({
  card,
  lineLevels,
}: UsersTreeSectionProps) {
  const { permissions } = runtime.computer;
  const [isManaging, setManaging] = useState(false);
  // Refreshes at once, so that the first state need not wait 1.5 seconds, and then on every tick.
  // The cleanup stops the timer on unmount or when the permissions object is replaced. The effect
  // also runs without permissions, hence the optional calls.
  useEffect(() => {
    void permissions?.refresh();
    const timer = setInterval(() => void permissions?.refresh(), refreshMs);
    return () => clearInterval(timer);
  }, [permissions]);
  // Stands after the hooks, which must run on every render.
  if (!permissions) return null;

  // The user's own row opens the prompt from its menu, while the children below it each act on a
  // single permission.
  const user: TreeItem = {
    id: "current-device-user",
    icon: <UserIcon size={14} />,
    label: t`You (current)`,
    actions: [{ label: t`Manage permissions`, onSelect: () => setManaging(true) }],
    children: [
      permissionItem(permissions, "screen", t`Screen recording`),
      permissionItem(permissions, "accessibility", t`Accessibility`),
    ],
  };
  return (
    <>
      <TreeSection
        id={`users-${card.id}`}
        title={t`Users`}
        icon={<UserIcon size={14} />}
        tooltip={t`Users detected on this computer and their permissions`}
        lineLevels={lineLevels}
        items={[user]}
      />
      {isManaging && (
        <DesktopPermissionsPrompt permissions={permissions} onClose={() => setManaging(false)} />
      )}
    </>
  );
});

/**
 * Reads the grant during the section's render, so the observer draws the row again when it
 * changes.
 */
function permissionItem(
  permissions: DevicePermissions,
  id: DesktopPermission,
  label: string,
): TreeItem {
  const isGranted = permissions.isGranted(id);
  const color = isGranted ? "var(--success)" : "var(--text-muted)";
  return {
    id,
    icon: <TreeDot style={{ background: color }} />,
    label,
    actions: [
      {
        label: isGranted ? t`Disable in System Settings` : t`Enable`,
        // Both labels run the same call; the dot and the label change only once `isGranted` gives
        // another answer.
        onSelect: () => void permissions.open(id),
      },
    ],
  };
}
