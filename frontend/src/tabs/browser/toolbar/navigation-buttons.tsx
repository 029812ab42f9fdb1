/*
 * Draws the back and forward buttons, and one that stops a page while it loads and reloads it
 * otherwise. What they show is read from the tab, while their commands go to the runtime's browser
 * with the tab's id. A press changes nothing here directly: the buttons follow once the tab's own
 * state has changed.
 */
import { t } from "@lingui/core/macro";
import { ArrowClockwiseIcon } from "@phosphor-icons/react/ArrowClockwise";
import { ArrowLeftIcon } from "@phosphor-icons/react/ArrowLeft";
import { ArrowRightIcon } from "@phosphor-icons/react/ArrowRight";
import { XIcon } from "@phosphor-icons/react/X";
import { observer } from "mobx-react-lite";
import type { BrowserTab } from "#shared/runtime/browser/tab/browser-tab.ts";
import { runtime } from "../../../runtime.ts";
import { ToolbarButton } from "./toolbar-button.tsx";

/** The way through a page's history. */
export const NavigationButtons = observer(function NavigationButtons({ tab }: { tab: BrowserTab }) {
  const { browserTabId, canGoBack, canGoForward, isLoading } = tab;
  const { browser } = runtime;
  // Both branches for loading give a ToolbarButton in the same position, so React keeps the same
  // button and only its label, icon and handler change.
  return (
    <>
      <ToolbarButton
        label={t`Back`}
        disabled={!canGoBack}
        onClick={() => browser.goBack(browserTabId)}
      >
        <ArrowLeftIcon size={16} />
      </ToolbarButton>
      <ToolbarButton
        label={t`Forward`}
        disabled={!canGoForward}
        onClick={() => browser.goForward(browserTabId)}
      >
        <ArrowRightIcon size={16} />
      </ToolbarButton>
      {isLoading ? (
        <ToolbarButton label={t`Stop loading`} onClick={() => browser.stop(browserTabId)}>
          <XIcon size={16} />
        </ToolbarButton>
      ) : (
        <ToolbarButton label={t`Reload`} onClick={() => browser.reload(browserTabId)}>
          <ArrowClockwiseIcon size={16} />
        </ToolbarButton>
      )}
    </>
  );
});
