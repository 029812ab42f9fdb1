import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";

/** What a placeholder says in place of opening something. */
export function sayNotThereYet({ toast }: AppRuntime) {
  toast.info(t`This is not there yet.`);
}
