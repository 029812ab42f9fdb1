import { DEFAULT_THREAD_TITLE, type ThreadMode } from "../../../types/chat.ts";
import type {
  ComposerAttachment,
  ComposerInput,
} from "../../conversation/composer/composer-input.ts";
import { trimMessage } from "../../conversation/composer/trim-message.ts";

/** A thread to be made, with its first message. */
export interface ThreadRequest {
  threadId: string;
  title: string;
  message: string;
  files?: readonly ComposerAttachment[];
  mode?: ThreadMode;
  modeExplicit?: boolean;
  modelId?: string | null;
  visibility?: "private" | "incognito";
}

export function threadRequestOf(input: ComposerInput, title = DEFAULT_THREAD_TITLE): ThreadRequest {
  const { submitText, pendingFiles: files, mode, modeExplicit, selectedModelId } = input;
  const modelId = selectedModelId || null;
  const threadId = crypto.randomUUID();
  return { threadId, title, message: trimMessage(submitText), files, mode, modeExplicit, modelId };
}
