import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { HostPage } from "./host-page.ts";

/** Calls into a window's host page. Those made before the window is open wait, in order. */
export class HostPageLink {
  private session: Promise<DevToolsSession>;

  constructor(private readonly opened: Promise<DevToolsSession>) {
    this.session = opened;
  }

  /** Further calls wait as well, for a host page that loads anew. */
  holdUntil(isBack: Promise<void>) {
    this.session = isBack.then(() => this.opened);
  }

  call<Name extends keyof HostPage>(name: Name, ...values: Parameters<HostPage[Name]>) {
    const text = values.map((value) => JSON.stringify(value)).join();
    type Answer = Awaited<ReturnType<HostPage[Name]>> | undefined;
    // A window that is gone needs nothing more.
    return this.evaluate(`hostPage.${name}(${text})`).catch(() => undefined) as Promise<Answer>;
  }

  /** Rejects when the window closes meanwhile. */
  async evaluate(expression: string, userGesture = false): Promise<unknown> {
    const session = await this.session;
    const options = { awaitPromise: true, returnByValue: true, userGesture };
    const { result } = await session.send("Runtime.evaluate", { expression, ...options });
    return result.value;
  }
}
