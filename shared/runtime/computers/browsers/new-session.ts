import { t } from "@lingui/core/macro";
import { blankPage } from "../../browser/pages/open-blank-page.ts";
import type { BrowserProfileRow } from "../list/computer-settings-store.ts";
import type { ComputerPanel } from "../panel/computer-panel.ts";
import { browserProvider } from "./browser-providers.ts";

/** Opens a session of a browser, or without one of the computer's own. Toasts tell how it has ended. */
export async function openBrowserSession(
  panel: ComputerPanel,
  computerId: string,
  profile?: BrowserProfileRow,
): Promise<void> {
  const { browsers } = panel.actions;
  const { browser, canBrowse, computer, panes, toast } = panel.runtime;
  const { canConnect, label } = browserProvider(profile?.provider ?? "");
  await browsers
    .during(computerId, "session", async () => {
      if (canConnect) {
        const failure = await pair(panel, computerId, profile?.name || label);
        if (failure) throw new Error(failure);
        toast.success(t`Browser session created`);
        return;
      }
      if (canBrowse && computerId === computer.deviceComputerId) {
        await browser.openUrl({ url: blankPage });
        return;
      }
      const session = await browsers.createSession(computerId);
      if (!session?.url) throw new Error("No URL returned");
      toast.success(t`Browser session created`);
      if (canBrowse) void browser.openUrl({ url: session.url, title: t`AI Browser`, computerId });
      else void panes.navigation.smartOpenUrl(session.url);
    })
    .catch(() => toast.error(t`Failed to create session`));
}

/** Has the user pair a browser of their own with the computer: the default one unless another is named. */
export async function connectBrowser(
  panel: ComputerPanel,
  computerId: string,
  browserName = t`Browser`,
): Promise<void> {
  const failure = await panel.actions.browsers
    .during(computerId, "connection", () => pair(panel, computerId, browserName))
    .catch(() => t`Failed to connect browser`);
  if (failure) panel.runtime.toast.error(failure);
}

/** The extension of the browser that opens the page says whose it is. Answers why none opened it, else null. */
async function pair({ actions, runtime }: ComputerPanel, computerId: string, browserName: string) {
  const token = await actions.browsers.connectExtension(computerId, browserName);
  return runtime.openPairingPage(token, browserName);
}
