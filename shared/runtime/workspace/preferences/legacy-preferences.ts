import { parseRecord } from "../../../json.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { type SettingsPatch, type SettingsRow, selectSettings } from "./settings-row.ts";

const keys = {
  model: "ai:default-model",
  effort: "ai:model-effort",
  incognito: "tovane:incognito-default",
};

/** Makes the first row of a user from what older versions kept in this device's storage. */
export async function carryOverLegacyPreferences(
  { db, storage }: AppRuntime,
  settings: SettingsRow,
): Promise<void> {
  const model = storage.get(keys.model);
  const effort = storage.get(keys.effort);
  const isIncognito = storage.get(keys.incognito) === "true";
  if (!model && !effort && !isIncognito) return;

  // The first sync may be reported before the watch has answered with the row that it brought.
  const [synced] = await db.getAll(selectSettings, [settings.userId]);
  if (synced || settings.current) return;

  const patch: SettingsPatch = {};
  if (model) patch.default_model_id = model;
  if (parseRecord(effort)) patch.effort_by_model = effort;
  if (isIncognito) patch.incognito = 1;
  await settings.write(patch);

  storage.set(keys.model, "");
  storage.set(keys.effort, "");
  if (isIncognito) storage.set(keys.incognito, "");
}
