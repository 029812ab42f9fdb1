import { type BroadcastEvent, broadcastEvents } from "../../../types/realtime.ts";
import { pathSegment } from "../../../url/api-path.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { Disposers } from "../stores/disposers.ts";
import { ReconnectBackoff } from "./reconnect-backoff.ts";
import { StreamSeat } from "./stream-seat.ts";

/** Keeps the event stream of one space open, always with the newest token, while the page has a seat. */
export class BroadcastStream {
  private source: EventSource | null = null;
  private tokenInUse: string | null = null;
  private isCancelled = false;
  private readonly backoff = new ReconnectBackoff({ minDelay: 2_000 });
  private readonly seat = new StreamSeat(() => this.followSeat());
  private readonly disposers = new Disposers();

  constructor(
    private readonly runtime: AppRuntime,
    private readonly spaceId: string,
    private readonly receive: (event: BroadcastEvent, payload: unknown) => void,
  ) {
    this.disposers.add(
      runtime.auth.subscribe(() => {
        const token = runtime.auth.getAuthToken();
        if (token) this.open(token);
      }),
      runtime.onBecameVisible(() => this.seat.claim()),
    );
    this.seat.claim();
    this.followSeat();
  }

  cancel() {
    this.isCancelled = true;
    this.backoff.cancel();
    this.disposers.dispose();
    this.closeSource();
    this.seat.leave();
  }

  private followSeat() {
    if (this.seat.isHeld) void this.connect();
    else this.closeSource();
  }

  /** Without a token it waits for the next one: `auth` goes on asking by itself. */
  private async connect() {
    const result = await this.runtime.auth.initTokenResult();
    if (result.ok) this.open(result.token);
  }

  private open(token: string) {
    if (this.isCancelled || !this.seat.isHeld) return;
    if (this.source && token === this.tokenInUse) return;
    this.closeSource();
    const path = `/spaces/${pathSegment(this.spaceId)}/broadcast/subscribe`;
    const source = new EventSource(
      `${this.runtime.api.baseUrl}${path}?token=${encodeURIComponent(token)}`,
    );
    this.source = source;
    this.tokenInUse = token;
    for (const event of broadcastEvents) {
      source.addEventListener(event, ({ data }) => this.decode(event, data));
    }
    source.addEventListener("error", () => {
      // Left open, it would try again by itself, with a token that may have run out.
      this.closeSource();
      this.backoff.schedule(() => this.connect());
    });
  }

  private decode(event: BroadcastEvent, data: string) {
    if (event === "connected") this.backoff.reset();
    try {
      this.receive(event, event === "connected" ? null : JSON.parse(JSON.parse(data)));
    } catch {
      // Nothing is lost with a malformed event: sync and the caches' own requests bring the same.
    }
  }

  private closeSource() {
    this.source?.close();
    this.source = null;
  }
}
