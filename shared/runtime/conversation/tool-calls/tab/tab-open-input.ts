import { textOf } from "../../../../json.ts";
import type { JsonRecord } from "../../../../types/chat.ts";
import type { AppRuntime } from "../../../app-runtime.ts";

/** Fills in what the page knows better than the agent: the space, and an app's name. */
export function completeTabOpenInput(input: JsonRecord, { drive, space }: AppRuntime): JsonRecord {
  const spaceId = textOf(input.spaceId) || space.currentSpaceId || undefined;
  if (input.type === "file") return { ...input, spaceId };
  const appId = textOf(input.appId);
  if (!appId || (input.type !== "app" && input.type !== "app-logs")) return input;
  const appName = textOf(input.appName) || drive.data.driveItemNameMap.get(appId) || appId;
  const follows = input.type === "app-logs" && typeof input.follow !== "boolean";
  return { ...input, spaceId, appName, ...(follows && { follow: true }) };
}
