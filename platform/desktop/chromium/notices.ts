import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { SystemNotice } from "../contract.ts";
import { scriptOf } from "./pages/injected.ts";
import type { Browser } from "./process/browser.ts";

/** Where the desktop has no notifications, Chromium draws them, and calls their sender by this name. */
const origin = "https://tovane";

type ShownNotice = Omit<SystemNotice, "onClick" | "onClose">;

interface NoticePage {
  targetId: string;
  session: DevToolsSession;
}

/**
 * Shows notifications by a page that nobody sees, which is there as long as one of them. Those that Chromium draws wait
 * while the X server's screen saver is on, as it is on any display without a key or a pointer for ten minutes.
 */
export class Notices {
  private page: Promise<NoticePage> | null = null;
  private shown = 0;

  constructor(private readonly getBrowser: () => Promise<Browser>) {}

  /** Answers whether it was clicked, once it is gone. */
  async show(name: string, shown: ShownNotice): Promise<boolean> {
    const browser = await this.getBrowser();
    this.shown++;
    try {
      this.page ??= openPage(browser);
      const { session } = await this.page;
      const expression = scriptOf(showNotification, name, shown);
      const { result } = await session.send("Runtime.evaluate", { expression, awaitPromise: true });
      return result.value === true;
    } finally {
      if (--this.shown === 0) {
        const page = this.page;
        this.page = null;
        page?.then(
          ({ targetId }) => browser.closeTarget(targetId),
          () => {},
        );
      }
    }
  }

  async close(name: string) {
    const shown = await this.page;
    await shown?.session.send("Runtime.evaluate", {
      expression: scriptOf(closeNotification, name),
    });
  }
}

async function openPage(browser: Browser): Promise<NoticePage> {
  const { browser: devTools } = browser.devTools;
  await devTools.send("Browser.grantPermissions", { origin, permissions: ["notifications"] });
  const { address, found } = browser.awaitFrame(origin);
  const { targetId } = await devTools.send("Target.createTarget", { url: address, hidden: true });
  const { session } = await found;
  return { targetId, session };
}

function showNotification(name: string, shown: ShownNotice): Promise<boolean> {
  const { title, body, isSilent } = shown;
  const notification = new Notification(title, { body, silent: isSilent });
  addEventListener(name, () => notification.close(), { once: true });
  return new Promise((resolve) => {
    notification.onclick = () => {
      resolve(true);
      // It would stay otherwise.
      notification.close();
    };
    notification.onclose = () => resolve(false);
    notification.onerror = () => resolve(false);
  });
}

function closeNotification(name: string) {
  dispatchEvent(new Event(name));
}
