/*
 * Offers a button that copies the page's link, for as long as the tab allows it. The tab does the
 * copying, and its `urlJustCopied` switches label and icon to the confirmation.
 */
import { t } from "@lingui/core/macro";
import { CheckIcon } from "@phosphor-icons/react/Check";
import { LinkSimpleIcon } from "@phosphor-icons/react/LinkSimple";
import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { BoxButton } from "./box-button.tsx";

export const CopyButton = observer(function CopyButton({ tab }: { tab: BrowserTab }) {
  if (!tab.canCopyCurrentUrl) return null;
  const isCopied = tab.urlJustCopied;
  return (
    <BoxButton
      label={isCopied ? t`Copied` : t`Copy link`}
      data-browser-control="copy-link"
      onClick={() => tab.copyCurrentUrl()}
    >
      {isCopied ? <CheckIcon size={14} /> : <LinkSimpleIcon size={14} />}
    </BoxButton>
  );
});
