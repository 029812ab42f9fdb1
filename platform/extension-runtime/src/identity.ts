import type { DesktopHost } from "../../desktop/contract.ts";
import type { RunningExtension } from "./running-extension.ts";

interface AuthFlow {
  url: string;
  interactive?: boolean;
}

/** `chrome.identity`: signs the user in elsewhere, in a window that forgets all of it. */
export class Identity {
  constructor(private readonly host: DesktopHost) {}

  async call({ id, source }: RunningExtension, method: string, [input]: unknown[]) {
    if (method !== "launchWebAuthFlow")
      throw new Error(`chrome.identity.${method} is not available`);
    const { url, interactive = false } = input as AuthFlow;
    const { windows } = this.host;
    const window = windows.create({
      width: 520,
      height: 680,
      show: interactive,
      title: source.name,
      frame: true,
      page: { role: "sign-in", partition: `sign-in-${id}-${crypto.randomUUID()}` },
    });
    const { page } = window;
    try {
      return await new Promise<string>((resolve, reject) => {
        const watch = (address: string, prevent: () => void) => {
          if (!address.startsWith(redirectUrl(id))) return;
          prevent();
          resolve(address);
        };
        page.on("will-navigate", watch);
        page.on("will-redirect", watch);
        window.on("closed", () => reject(new Error("The user did not approve access.")));
        page.on("did-finish-load", () => {
          if (!interactive) reject(new Error("User interaction required."));
        });
        page.loadURL(url).catch(() => reject(new Error("Authorization page could not be loaded.")));
      });
    } finally {
      if (!window.isDestroyed()) window.destroy();
    }
  }
}

/** Nothing lies there: the flow ends before the address is asked for. */
const redirectUrl = (extensionId: string) => `https://${extensionId}.chromiumapp.org/`;
