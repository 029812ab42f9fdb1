import type { Ipc, IpcEvent, IpcMessageEvent, WebContents } from "#platform/desktop/contract.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import type { WindowRegistry } from "../windows/window-registry.ts";

/** The roles of the pages that are the program itself. Any other may show anybody's code. */
const ownRoles = ["shell", "overlay", "ambient"];

interface Senders {
  /** The roles of further pages that the channel serves. */
  alsoFor?: string[];
}

/** A page may send none. Its fields are typed as the bridge sends them. */
type Handler<Payload> = (event: IpcMessageEvent, payload: Payload | undefined) => unknown;

type WindowHandler<Payload> = (
  window: ShellWindow,
  event: IpcEvent,
  payload: Payload | undefined,
) => unknown;

/**
 * Where every channel of the shell is registered, once for all windows. A page never names its window:
 * that is found from the sender of each call.
 */
export class PageCalls {
  constructor(
    private readonly ipc: Ipc,
    private readonly registry: WindowRegistry,
  ) {}

  /** What the handler returns or throws is the page's answer. */
  handle<Payload>(channel: string, handler: Handler<Payload>, senders?: Senders) {
    this.ipc.handle(channel, (event, payload) => {
      if (!isServed(event, senders)) throw new Error(`"${channel}" is not for this page.`);
      return handler(event, payload as Payload);
    });
  }

  on<Payload>(channel: string, listener: Handler<Payload>, senders?: Senders) {
    this.ipc.on(channel, (event, payload) => {
      if (isServed(event, senders)) listener(event, payload as Payload);
    });
  }

  /** The page stands still until it has the answer. */
  answerSync(channel: string, answer: (window: ShellWindow | null) => unknown) {
    this.on(channel, (event) => {
      event.returnValue = answer(this.resolveWindow(event.sender));
    });
  }

  /** A sender that belongs to no window gets null. */
  registerWindowIpc<Payload>(channel: string, handler: WindowHandler<Payload>, senders?: Senders) {
    this.handle(channel, this.inWindow(handler), senders);
  }

  registerWindowIpcOneWay<Payload>(
    channel: string,
    listener: WindowHandler<Payload>,
    senders?: Senders,
  ) {
    this.on(channel, this.inWindow(listener), senders);
  }

  resolveWindow(sender: WebContents): ShellWindow | null {
    return this.registry.fromWebContents(sender);
  }

  private inWindow<Payload>(handler: WindowHandler<Payload>): Handler<Payload> {
    return (event, payload) => {
      const window = this.resolveWindow(event.sender);
      return window && handler(window, event, payload);
    };
  }
}

function isServed({ sender }: IpcEvent, { alsoFor = [] }: Senders = {}): boolean {
  return isOwnPage(sender) || alsoFor.includes(sender.role);
}

export function isOwnPage({ role }: WebContents): boolean {
  return ownRoles.includes(role);
}
