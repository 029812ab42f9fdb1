import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../../app-runtime.ts";
import { DriveApi } from "../../../ground/api/drive-api.ts";
import { failureText } from "../../../ground/api/failure-text.ts";
import { splitFsPath } from "../node-keys.ts";

/** The service makes the folder of the new skill among the files, and its page opens. */
export async function createSkill({ api, db, panes, space, toast }: AppRuntime): Promise<void> {
  const spaceId = space.currentSpaceId;
  if (!spaceId) return;
  const id = crypto.randomUUID();
  const name = t`New Skill`;
  try {
    await db.insert("skills", { id, space_id: spaceId, name, enabled: 1, always_active: 1 });
    const place = await new DriveApi(api).driveBeginSkill(spaceId, id, name);
    panes.navigation.openResource({ config: { type: "file", spaceId, ...place } });
    // The service has chosen another one where this was taken, maybe before it had the row.
    const folderName = splitFsPath(splitFsPath(place.filePath).dirPath).entryName;
    if (folderName !== name) await db.update("skills", { name: folderName }, "id = ?", [id]);
  } catch (error) {
    toast.error(failureText(error) || t`Failed to create skill file`);
  }
}
