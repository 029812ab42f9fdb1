/*
 * Turns the device's current state into tree sections for terminals, desktops and browser tabs.
 * Each item carries its own action, bound to its id, so whoever shows the list needn't know how a
 * kind is ended.
 */
import { t } from "@lingui/core/macro";
import type { AppRuntime } from "#shared/runtime/app-runtime.ts";
import type { TreeItem } from "../../components/tree/section/tree-item.ts";

/** What runs on this device, by its kind; a kind of which nothing runs is left out. */
export function deviceSections({ accountGate, computerSettings, currentDeviceState }: AppRuntime) {
  const { actions } = computerSettings;
  const withSpace = (id: string, detail?: string) => {
    const space = accountGate.deviceSpaceLabels.get(id);
    return [detail, space && `(${space})`].filter(Boolean).join(" ");
  };

  const terminals: TreeItem[] = currentDeviceState.terminals.map(({ id, name, cwd }) => ({
    id,
    label: name || t`Terminal`,
    sublabel: withSpace(id, cwd),
    actions: ending(t`Kill`, () => actions.killTerminal(id)),
  }));
  const desktops: TreeItem[] = currentDeviceState.desktops.map(
    ({ sessionId: id, display, username, canClose }) => ({
      id,
      label: display || t`Desktop`,
      sublabel: withSpace(id, username),
      actions: canClose ? ending(t`Kill`, () => actions.killDesktopSession(id)) : [],
    }),
  );
  const tabs: TreeItem[] = currentDeviceState.liveBrowserTabs.map(({ browserTabId: id, url }) => ({
    id,
    label: url ? hostOf(url) || url : t`New tab`,
    sublabel: withSpace(id, url),
    actions: ending(t`Close`, () => actions.killBrowserTab(id)),
  }));

  return [
    { id: "device-terminals", title: t`Terminals`, items: terminals },
    { id: "device-desktops", title: t`Live sessions`, items: desktops },
    { id: "device-browser", title: t`Browser tabs`, items: tabs },
  ].filter(({ items }) => items.length > 0);
}

function ending(label: string, onSelect: () => void) {
  return [{ label, danger: true, onSelect }];
}

/**
 * Checks first, as `new URL` throws on text it can't parse. The result is also empty for addresses
 * without a host, such as "about:blank".
 */
function hostOf(url: string): string {
  return URL.canParse(url) ? new URL(url).hostname : "";
}
