/*
 * Puts a chip beside the address of an incognito tab and opens from it a panel that explains
 * private browsing. Whether the panel is open is kept on the tab: the popover asks for a change
 * through `onOpenChange`, the tab's methods take the request, and `incognitoInfoOpen` comes back
 * to the trigger, the tooltip and the button.
 */
import { t } from "@lingui/core/macro";
import { DetectiveIcon } from "@phosphor-icons/react/Detective";
import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { Button } from "../../../../components/button/button.tsx";
import { OverlayPopoverTrigger } from "../../../../components/popover/overlay-popover-trigger.tsx";
import { OverlayTooltip } from "../../../../components/tooltip/overlay-tooltip.tsx";
import { incognitoInfoTexts } from "../../incognito-texts.ts";

/** Marks a tab that leaves nothing behind, and tells what that means. */
export const IncognitoChip = observer(function IncognitoChip({ tab }: { tab: BrowserTab }) {
  if (!tab.incognito) return null;
  // An open panel turns the tooltip off, so that the two don't show at once.
  const isOpen = tab.incognitoInfoOpen;
  // A narrow address box hides the `data-chip-name` text, and then `aria-label` alone names the
  // button.
  return (
    <OverlayTooltip text={t`You're browsing privately`} side="bottom" disabled={isOpen}>
      <OverlayPopoverTrigger
        open={isOpen}
        onOpenChange={(open) => (open ? tab.openIncognitoInfo() : tab.closeIncognitoInfo())}
        align="end"
        contentKey={PanelContentKey.IncognitoInfo}
        contentProps={{ ...incognitoInfoTexts() }}
      >
        <Button
          $size="sm"
          left={<DetectiveIcon size={14} />}
          selected={isOpen}
          aria-label={t`Incognito`}
          data-browser-control="incognito-info"
        >
          <span data-chip-name="">{t`Incognito`}</span>
        </Button>
      </OverlayPopoverTrigger>
    </OverlayTooltip>
  );
});
