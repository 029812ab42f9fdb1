import { t } from "@lingui/core/macro";
import { joinList } from "../../../locale/lists.ts";
import type { ConfirmOptions } from "../../platform-hooks.ts";

/** For a form with fields that others have saved since the user began to change them. */
export function replaceQuestion(names: readonly string[]): ConfirmOptions {
  const list = joinList(names);
  return {
    title: t`Replace newer values?`,
    description: t`Somebody has changed this since you began to edit it: ${list}. Saving replaces what is there now.`,
    confirmLabel: t`Replace`,
    danger: true,
  };
}
