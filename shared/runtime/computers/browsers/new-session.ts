import { t } from "@lingui/core/macro";
import type { ComputerPanel } from "../panel/computer-panel.ts";
import { browserProvider } from "./browser-providers.ts";

/** Opens a session of a browser, or without one of the computer's own. Toasts tell how it has ended. */
export async function openBrowserSession(
  panel: ComputerPanel,
  computerId: string,
  provider = "",
): Promise<void> {
  const { browsers } = panel.actions;
  const { browser, canBrowse, panes, toast } = panel.runtime;
  const { canConnect, label } = browserProvider(provider);
  await browsers
    .during(computerId, "session", async () => {
      if (canConnect) {
        await pair(panel, computerId, label);
        toast.success(t`Browser session created`);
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

/** Has the user pair a browser of their own with the computer. */
export async function connectBrowser(panel: ComputerPanel, computerId: string): Promise<void> {
  await panel.actions.browsers
    .during(computerId, "connection", () => pair(panel, computerId, "Browser"))
    .catch(() => panel.runtime.toast.error(t`Failed to connect browser`));
}

/** The extension of the browser that opens this page says whose it is. */
async function pair({ actions, runtime }: ComputerPanel, computerId: string, browser: string) {
  const token = await actions.browsers.connectExtension(computerId, browser);
  const query = new URLSearchParams({ token });
  const page = `${runtime.api.baseUrl}/extension-pair?${query}`;
  if (!runtime.utils.openSystemBrowser(page)) throw new Error("Failed to open browser");
}
