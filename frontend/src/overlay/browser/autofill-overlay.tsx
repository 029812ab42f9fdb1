import type { AutofillSaveProps } from "#shared/runtime/browser/passwords/save-prompt.ts";
import type { WidgetContentProps } from "../panel-content.ts";
import { PasswordProposals, type PasswordProposalsProps } from "./password-proposals.tsx";
import { PasswordSave } from "./password-save.tsx";

/** What lies above a web page to sign in to it, and to keep how that was done. */
export function AutofillOverlay(
  props: (AutofillSaveProps | PasswordProposalsProps) & WidgetContentProps,
) {
  if (props.type !== "save") return <PasswordProposals {...props} />;
  return <PasswordSave key={props.id} {...props} />;
}
