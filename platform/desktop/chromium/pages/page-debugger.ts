import type { DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { PageDebugger } from "../../contract.ts";

/** The DevTools protocol of one page, for the shell's own use. */
export class ChromiumDebugger implements PageDebugger {
  private readonly listeners = new Set<(method: string, params: unknown) => void>();
  private session: Promise<DevToolsSession> | null = null;

  /** A session of its own, so that neither side sees what the other switches on. */
  constructor(
    private readonly open: () => Promise<DevToolsSession>,
    private readonly close: (session: DevToolsSession) => void,
  ) {}

  attach() {
    if (this.session) throw new Error("Another debugger is attached to the page.");
    const session = this.open();
    this.session = session;
    session.then(
      (opened) =>
        opened.onAny((method, params) => {
          for (const listener of [...this.listeners]) listener(method, params);
        }),
      () => this.detach(),
    );
  }

  detach() {
    this.session?.then(this.close).catch(() => {});
    this.session = null;
  }

  /** The page is another one by now. What was switched on is off. */
  follow() {
    if (!this.session) return;
    this.detach();
    this.attach();
  }

  isAttached() {
    return this.session !== null;
  }

  async send(method: string, params: object = {}): Promise<unknown> {
    if (!this.session) throw new Error("No debugger is attached to the page.");
    const session = await this.session;
    return session.send(method as "Page.enable", params as never);
  }

  on(listener: (method: string, params: unknown) => void) {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }
}
