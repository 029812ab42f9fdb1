import { isRecord, listOf, parseRecord, recordOf } from "../../../json.ts";
import type { ChatFileRef, ThreadMode } from "../../../types/chat.ts";
import { AUTO_MODEL_ID } from "../../conversation/models/model-ids.ts";
import { normalizeThreadMode } from "../../conversation/thread/thread-mode.ts";
import {
  type NotificationPriority,
  notificationPriorityOf,
} from "../../workspace/preferences/notification-priority.ts";

/** What the editor shows of a stored `ChatConfig`. */
export interface AutomationConfig {
  prompt: string;
  modelId?: string;
  mode: ThreadMode;
  files: ChatFileRef[];
  notificationPriority: NotificationPriority;
}

/** Whatever can't be read has its default. */
export function parseAutomationConfig(text: string | null): AutomationConfig {
  const config = recordOf(parseRecord(text));
  const modelId = config.autoModel === true ? AUTO_MODEL_ID : config.modelId;
  return {
    prompt: typeof config.prompt === "string" ? config.prompt : "",
    modelId: typeof modelId === "string" ? modelId : undefined,
    mode: normalizeThreadMode(config.mode),
    files: listOf(config.files).filter(isFileRef),
    notificationPriority: notificationPriorityOf(config.notification),
  };
}

function isFileRef(file: unknown): file is ChatFileRef {
  return isRecord(file) && typeof file.path === "string";
}
