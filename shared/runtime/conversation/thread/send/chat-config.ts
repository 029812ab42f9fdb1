import type {
  ChatConfig,
  ChatFileRef,
  ChatNotification,
  ThreadMode,
} from "../../../../types/chat.ts";
import { AUTO_MODEL_ID } from "../../models/model-ids.ts";
import type { ThreadMessage } from "../records/messages.ts";

/** A config names a model or leaves the choice to the service, never both. */
export function chatConfigModelFields(
  modelId: string | null | undefined,
): Pick<ChatConfig, "autoModel" | "modelId"> {
  const autoModel = modelId === AUTO_MODEL_ID;
  return { autoModel, modelId: autoModel ? null : modelId || null };
}

export function modelIdOfConfig(config: ChatConfig | null | undefined): string | null {
  return config?.autoModel ? AUTO_MODEL_ID : (config?.modelId ?? null);
}

export function buildChatConfig(
  prompt: string,
  modelId: string | null,
  mode: ThreadMode,
  effort: string | null,
  costTier: string | null,
  files: ChatFileRef[],
  notification?: ChatNotification,
): ChatConfig {
  const config = { prompt, ...chatConfigModelFields(modelId), mode, effort, costTier, files };
  return notification ? { ...config, notification } : config;
}

/** The messages come in the order of their thread. What an automation has posted says nothing of what its user wants to write with. */
export function lastUserMessageConfig(messages: readonly ThreadMessage[]): ChatConfig | null {
  const isOwn = ({ role, config }: ThreadMessage) =>
    role === "user" && config && !config.automation;
  return messages.findLast(isOwn)?.config ?? null;
}
