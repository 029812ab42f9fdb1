import { t } from "@lingui/core/macro";
import type { AppRuntime } from "../../app-runtime.ts";

/** For a page that would lose what was typed there. */
export function confirmLeaving(runtime: AppRuntime): Promise<boolean> {
  return runtime.confirm({
    title: t`Leave this page?`,
    description: t`What you have typed there may be lost.`,
    confirmLabel: t`Leave`,
  });
}
