/**
 * A browser opens six connections to a service that speaks HTTP/1.1, for all its pages together. If each
 * were the stream of a page, no request and no reply would get through any more.
 */
const seatNames = [1, 2, 3].map((number) => `tovane-event-stream-${number}`);

const replySeat = "tovane-reply-stream";
/** For a page whose socket is not there. It leaves one connection for all short requests. */
const spareReplySeat = "tovane-spare-reply-stream";

/**
 * Takes the one connection that all pages together leave to event streams of replies, until `signal`
 * aborts. Answers false when another reply has it, and the socket has to carry this one.
 */
export async function takeReplySeat(signal: AbortSignal, hasSocket: boolean): Promise<boolean> {
  return (
    (await takeSeat(replySeat, signal)) || (!hasSocket && (await takeSeat(spareReplySeat, signal)))
  );
}

function takeSeat(name: string, signal: AbortSignal): Promise<boolean> {
  const { locks } = globalThis.navigator ?? {};
  if (!locks) return Promise.resolve(true);
  return new Promise((resolve, reject) => {
    const hold = (lock: Lock | null) => {
      resolve(lock !== null);
      if (!lock || signal.aborted) return;
      return new Promise<void>((release) =>
        signal.addEventListener("abort", () => release(), { once: true }),
      );
    };
    locks.request(name, { ifAvailable: true }, hold).catch(reject);
  });
}

/**
 * One of the few places for an event stream that the pages of a browser share. A page that is seen takes
 * one from another; a hidden page waits until one is free, and learns of changes by sync meanwhile.
 */
export class StreamSeat {
  private release: (() => void) | null = null;
  private search = new AbortController();

  constructor(private readonly onChange: () => void) {}

  /** Where pages cannot agree, each has its stream. */
  get isHeld(): boolean {
    return this.release !== null || !globalThis.navigator?.locks;
  }

  claim() {
    if (!this.isHeld) void this.find(seatNames[0]);
  }

  leave() {
    this.search.abort();
    this.release?.();
    this.release = null;
  }

  /** Takes `contested` from its page when no seat is free. */
  private async find(contested: string | undefined) {
    this.search.abort();
    const search = new AbortController();
    this.search = search;
    if (!contested || document.visibilityState !== "visible") {
      for (const seat of seatNames) this.request(seat, { signal: search.signal }, search);
      return;
    }
    const { held = [] } = await navigator.locks.query();
    const free = seatNames.find((seat) => !held.some(({ name }) => name === seat));
    if (!search.signal.aborted) this.request(free ?? contested, { steal: true }, search);
  }

  private request(seat: string, options: LockOptions, search: AbortController) {
    let release: (() => void) | undefined;
    const hold = () =>
      new Promise<void>((resolve) => {
        if (search.signal.aborted) return resolve();
        search.abort();
        release = resolve;
        this.release = resolve;
        this.onChange();
      });
    navigator.locks.request(seat, options, hold).catch(() => {
      if (release !== this.release) return;
      this.leave();
      this.onChange();
      // It contests only later seats, or pages that are all seen would oust each other for ever.
      void this.find(seatNames[seatNames.indexOf(seat) + 1]);
    });
  }
}
