import { t } from "@lingui/core/macro";
import { StackIcon } from "@phosphor-icons/react/Stack";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { failureText } from "#shared/runtime/ground/api/failure-text.ts";
import { leaveFocus } from "#shared/runtime/ground/page/focus.ts";
import { PanelContentKey } from "#shared/types/overlay.ts";
import { ChromeIconButton } from "../../components/button/chrome-icon-button.tsx";
import { CountMark } from "../../components/button/count-mark.tsx";
import { OverlayPopoverTrigger } from "../../components/popover/overlay-popover-trigger.tsx";
import type {
  BackgroundTabRow,
  BackgroundTabsAction,
} from "../../overlay/browser/background-tabs.tsx";
import { runtime } from "../../runtime.ts";

/** Leads to what runs on this device without a tab. It goes with the last of that, and its list with it. */
export const BackgroundSessionsButton = observer(function BackgroundSessionsButton() {
  const { panes, toast } = runtime;
  const [isOpen, setOpen] = useState(false);
  const resources = panes.backgroundResources.map(
    ({ resourceId, kind, title, subtitle, url, favicon }): BackgroundTabRow => {
      return { resourceId, kind, title, subtitle, url, favicon };
    },
  );
  const act = ({ type, resourceId }: BackgroundTabsAction) => {
    if (type === "kill") {
      panes.killResource(resourceId).catch((error) => toast.error(failureText(error)));
      return;
    }
    // The keyboard is with the list still. Once it is back, it goes to the tab if nothing here holds it.
    leaveFocus();
    panes.navigation.openBackgroundResource(resourceId);
  };
  return (
    <OverlayPopoverTrigger
      align="end"
      open={isOpen}
      onOpenChange={setOpen}
      contentKey={PanelContentKey.BackgroundTabs}
      contentProps={{ resources }}
      onAction={(action) => act(action as BackgroundTabsAction)}
    >
      <ChromeIconButton
        aria-label={t`Background sessions`}
        // Whoever is typing has the keyboard back when the list closes.
        onMouseDown={(event) => event.preventDefault()}
      >
        <CountMark count={resources.length}>
          <StackIcon />
        </CountMark>
      </ChromeIconButton>
    </OverlayPopoverTrigger>
  );
});
