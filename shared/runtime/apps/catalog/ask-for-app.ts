import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";

/** Begins a conversation in which the user says what the new app shall do. */
export function askForApp({ panes }: AppRuntime) {
  const text = `${t`Create an app for me that`} `;
  panes.chat.openNew({ type: "new", input: { text, isOffered: true } });
}
