/*
 * Draws one pinned extension as a toolbar button, with the icon, title and badge it has for this
 * tab. A press closes the extension's side panel if that is open on the tab, and otherwise toggles
 * its popup. A secondary press asks the browser for the extension's menu at the pointer.
 */
import { observer } from "mobx-react-lite";
import type { MouseEvent } from "react";
import type { ExtensionAction } from "#shared/runtime/browser/extensions/browser-extensions-layer.ts";
import { CountMark } from "../../../../components/button/count-mark.tsx";
import { AppIcon } from "../../../../components/icon/app-icon.tsx";
import { roundedRect } from "../../../../components/overlay/rounded-rect.ts";
import { ToolbarButton } from "../toolbar-button.tsx";
import type { TabWithExtensions } from "./tab-with-extensions.ts";

interface PinnedExtensionProps {
  tab: TabWithExtensions;
  extension: ExtensionAction;
}

export const PinnedExtension = observer(function PinnedExtension({
  tab,
  extension,
}: PinnedExtensionProps) {
  const { browser, browserTabId } = tab;
  const { browserExtensionId, iconUrl } = extension;
  // Without a look for this tab, the extension's own title and icon are used, the badge is empty
  // and the button is not dimmed. An empty title falls back as well.
  const look = browser.actionLooks?.lookOf(browserExtensionId, browserTabId);
  const title = look?.title || extension.title;
  // An extension that is switched off has its menu still.
  const style = look?.isEnabled === false ? { opacity: 0.5 } : undefined;
  const colors = { background: look?.badgeBackground, color: look?.badgeColor };
  const isBesidePage = browser.sidePanels?.isSidePanelOpenOnTab(browserExtensionId, browserTabId);
  const press = ({ currentTarget }: MouseEvent<HTMLElement>) => {
    if (isBesidePage) return browser.sidePanels?.closeSidePanel(browserTabId);
    // Measured at the press, since the button moves when its neighbors come or go.
    const anchor = roundedRect(currentTarget);
    void browser.toggleExtensionPopup(browserTabId, browserExtensionId, anchor);
  };
  const showMenu = (event: MouseEvent) => {
    // The toolbar around this button has a context menu too. Without these two calls that menu, or
    // the platform's own, could open for the same press.
    event.preventDefault();
    event.stopPropagation();
    const { clientX: x, clientY: y } = event;
    void browser.showExtensionActionContextMenu({ browserTabId, browserExtensionId, x, y });
  };
  return (
    <ToolbarButton
      label={title}
      selected={isBesidePage}
      style={style}
      onClick={press}
      onContextMenu={showMenu}
    >
      <CountMark count={look?.badge ?? ""} colors={colors}>
        <AppIcon iconUrl={look?.icon ?? iconUrl} appName={extension.title} size={16} />
      </CountMark>
    </ToolbarButton>
  );
});
