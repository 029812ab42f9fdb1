import { t } from "@lingui/core/macro";
import { resolveDriveMention } from "#shared/runtime/conversation/mentions/drive-mentions.ts";
import { runtime } from "../runtime.ts";
import type { ChatInputHandle } from "./chat-input.tsx";

/** Mentions dropped rows of the drive in a composer, or says that it could not. */
export function insertDriveMentions(composer: ChatInputHandle | null, keys: readonly string[]) {
  try {
    if (!composer) throw new Error("Composer is not ready");
    for (const mention of keys.map((key) => resolveDriveMention(runtime, key))) {
      composer.insertMention(mention);
    }
  } catch (error) {
    console.warn("[composer] no mention:", error);
    runtime.toast.error(t`Couldn't add that reference.`);
  }
}
