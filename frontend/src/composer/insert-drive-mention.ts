import { t } from "@lingui/core/macro";
import { resolveDriveMention } from "#shared/runtime/conversation/mentions/drive-mentions.ts";
import { runtime } from "../runtime.ts";
import type { ChatInputHandle } from "./chat-input.tsx";

/** Mentions a dropped row of the drive in a composer, or says that it could not. */
export function insertDriveMention(composer: ChatInputHandle | null, key: string) {
  try {
    if (!composer) throw new Error("Composer is not ready");
    composer.insertMention(resolveDriveMention(runtime, key));
  } catch (error) {
    console.warn("[composer] no mention:", error);
    runtime.toast.error(t`Couldn't add that reference.`);
  }
}
