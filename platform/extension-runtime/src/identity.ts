import type { DesktopHost, PageOptions, Window } from "../../desktop/contract.ts";
import type { RunningExtension } from "./running-extension.ts";

interface AuthFlow {
  url: string;
  interactive?: boolean;
}

/**
 * `chrome.identity`: signs the user in elsewhere, apart from their own pages. What a sign-in leaves there lasts until the program
 * ends, so that an extension can renew it without asking.
 */
export class Identity {
  constructor(
    private readonly host: DesktopHost,
    private readonly partition: string,
  ) {}

  async call({ id, isCalled }: RunningExtension, method: string, [input]: unknown[]) {
    if (method !== "launchWebAuthFlow")
      throw new Error(`chrome.identity.${method} is not available`);
    const { url, interactive = false } = input as AuthFlow;
    const { windows } = this.host;
    const options = { role: "sign-in", partition: `sign-in-${id}-${this.partition}` };
    // What nobody is to see needs no window of its own, which would take longer to open than most sign-ins.
    const [around] = interactive ? [] : windows.all();
    const { page } = around
      ? // What it asks must not stand before the user's window.
        windows.createView(around, { ...options, asksInPlace: true })
      : this.openWindow(url, interactive && (isCalled ? "show" : "showInactive"), options);
    try {
      return await new Promise<string>((resolve, reject) => {
        const watch = (address: string, prevent: () => void) => {
          if (!address.startsWith(redirectUrl(id))) return;
          prevent();
          resolve(address);
        };
        page.on("will-navigate", watch);
        page.on("will-redirect", watch);
        page.on("destroyed", () => reject(new Error("The user did not approve access.")));
        page.on("did-finish-load", () => {
          if (!interactive) reject(new Error("User interaction required."));
        });
        page.loadURL(url).catch(() => reject(new Error("Authorization page could not be loaded.")));
      });
    } finally {
      if (!page.isDestroyed()) page.close();
    }
  }

  /** It has no address field, so its title tells whom the user gives their password, whatever the extension is called. */
  private openWindow(
    url: string,
    show: "show" | "showInactive" | false,
    page: PageOptions,
  ): Window {
    const size = { width: 520, height: 680 };
    const title = hostOf(url);
    const window = this.host.windows.create({ ...size, show: false, title, frame: true, page });
    window.page.on("did-navigate", (address) => window.setTitle(hostOf(address)));
    // Whoever hasn't called the extension may be writing elsewhere. They see it all the same.
    if (show) {
      window[show]();
      window.moveTop();
    }
    return window;
  }
}

const hostOf = (url: string) => URL.parse(url)?.host ?? "";

/** Nothing lies there: the flow ends before the address is asked for. */
const redirectUrl = (extensionId: string) => `https://${extensionId}.chromiumapp.org/`;
