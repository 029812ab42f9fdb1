/*
 * Keeps the list of ids that each other window last announced, and answers from these lists alone
 * whether an id is shown elsewhere. A window posts its own list at the start, whenever its content
 * changes, and empty as it leaves. A post with null makes the others post theirs again, so a
 * window that opens late catches up.
 */
import { action, compareStructural, observable, reaction } from "mobx";
import { Disposers } from "../../ground/stores/disposers.ts";

const channelName = "tovane:shown-sessions";

/** Null asks all others. */
interface ShownSessions {
  windowId: string;
  ids: readonly string[] | null;
}

/** What the other windows of the program have tabs for. They tell each other. */
export class ShownElsewhere {
  private readonly byWindow = observable.map<string, readonly string[]>([], { deep: false });
  private readonly channel = new BroadcastChannel(channelName);
  private readonly disposers = new Disposers();

  constructor(
    private readonly windowId: string,
    private readonly shownHere: () => readonly string[],
  ) {
    const { channel } = this;
    channel.onmessage = ({ data }: MessageEvent<ShownSessions>) => this.take(data);
    const leave = () => this.tell([]);
    globalThis.addEventListener?.("pagehide", leave);
    this.disposers.add(
      reaction(shownHere, (ids) => this.tell(ids), {
        equals: compareStructural,
        fireImmediately: true,
      }),
      () => globalThis.removeEventListener?.("pagehide", leave),
    );
    this.tell(null);
  }

  close() {
    // The reaction ends first, so that no later change can announce ids again after the empty
    // list.
    this.disposers.dispose();
    this.tell([]);
    this.channel.close();
  }

  has(id: string): boolean {
    return [...this.byWindow.values()].some((ids) => ids.includes(id));
  }

  private tell(ids: ShownSessions["ids"]) {
    this.channel.postMessage({ windowId: this.windowId, ids } satisfies ShownSessions);
  }

  @action private take({ windowId, ids }: ShownSessions) {
    // An empty array is truthy, so a window that leaves gets an empty list here; only null asks
    // for an answer.
    if (ids) this.byWindow.set(windowId, ids);
    else this.tell(this.shownHere());
  }
}
