/*
 * Draws a pill that offers to make this the default browser, with a second button to dismiss the
 * offer. Both clicks go straight to the defaultBrowser store. The component keeps no state and
 * doesn't check whether the offer is due: NewTabView mounts it only while shouldPromptDefault
 * holds, so a dismissal hides it through that store.
 */
import { t } from "@lingui/core/macro";
import { XIcon } from "@phosphor-icons/react/X";
import styled from "styled-components";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import { PlainButton } from "../../components/button/button.tsx";
import { IconButton } from "../../components/button/icon-button.tsx";
import { spacing } from "../../components/tokens/sizes.ts";
import { Tooltip } from "../../components/tooltip/tooltip.tsx";

const Pill = styled.div`
  display: flex;
  align-items: center;
  padding: 0 ${spacing.sm}px;
  border: 1px solid var(--border);
  border-radius: 20px;
`;

export function DefaultBrowserNudge({ defaultBrowser }: Pick<AppRuntime, "defaultBrowser">) {
  return (
    <Tooltip
      size="lg"
      content={t`Keep everything in one place - browse, chat, and let Tovane work right where you do. No more jumping between windows or copy-pasting prompts.`}
    >
      <Pill>
        <PlainButton onClick={() => defaultBrowser.requestDefault()}>
          {t`Try making Tovane your default browser`}
        </PlainButton>
        <IconButton
          $variant="plain"
          aria-label={t`Dismiss`}
          onClick={() => defaultBrowser.dismissPrompt()}
        >
          <XIcon size={12} />
        </IconButton>
      </Pill>
    </Tooltip>
  );
}
