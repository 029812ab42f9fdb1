import { t } from "@lingui/core/macro";
import { isRecord, parseRecord, textOf } from "../../../../json.ts";
import { compareTexts } from "../../../../locale/lists.ts";
import type { SqlRow } from "../../../../sync/engine.ts";
import type { AppRuntime } from "../../../app-runtime.ts";
import type { OpenOptions } from "../open-defaults.ts";

/** Has the palette offer the apps of the space, and opens the one that is picked. */
export function showAppPicker(runtime: AppRuntime, options: OpenOptions) {
  const { actions, drive, panes, space } = runtime;
  const listApps = () =>
    drive.data.activeRawRows.filter(isTopLevelApp).map((row) => ({
      id: String(row.id),
      appId: String(row.id),
      itemType: "app",
      label: textOf(row.name)?.trim() || textOf(row.path)?.trim() || t`Untitled app`,
      keywords: row.path ? [String(row.path)] : undefined,
      iconUrl: drive.data.driveItemIconMap.get(String(row.id)),
    }));
  actions.openPicker({
    title: t`Open app`,
    placeholder: t`Search apps...`,
    options: listApps().sort((a, b) => compareTexts(a.label, b.label)),
    onSelect(appId) {
      const app = listApps().find(({ id }) => id === appId);
      const spaceId = space.currentSpaceId;
      if (!app || !spaceId) return;
      const config = {
        type: "app",
        appId,
        appName: app.label,
        spaceId,
        iconUrl: app.iconUrl,
      } as const;
      panes.navigation.openResource({ ...options, config });
    },
  });
}

/** An app that holds nothing but skills has nothing to show. */
function isTopLevelApp(row: SqlRow): boolean {
  const components = parseRecord(row.app_config)?.components;
  const types = (Array.isArray(components) ? components : [])
    .filter(isRecord)
    .map(({ type }) => type);
  const isSkill = types.includes("skill") && types.every((type) => !type || type === "skill");
  return row.type === "app" && !row.parent_drive_item_id && !isSkill;
}
