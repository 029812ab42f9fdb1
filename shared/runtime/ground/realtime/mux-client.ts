import { authChannel, type MuxHandshake, muxPath } from "../../../types/realtime.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { EmptyModule } from "../stores/runtime-module.ts";
import {
  decodeMuxBinaryFrame,
  decodeMuxJsonFrame,
  encodeMuxBinaryFrame,
  encodeMuxJsonFrame,
  type MuxMessage,
} from "./mux-frames.ts";
import { ReconnectBackoff } from "./reconnect-backoff.ts";

export interface MuxChannelHandler {
  onJson?(message: MuxMessage): void;
  onBinary?(payload: Uint8Array): void;
  /** The service has accepted a socket, and knows nothing of what was said on an earlier one. */
  onReconnect?(): void;
  /** An accepted socket has ended. */
  onDisconnect?(): void;
}

/**
 * One web socket to the service, for the open space and this device's computer, that carries named
 * channels. It connects again by itself; what is sent meanwhile waits.
 */
export class MuxClient extends EmptyModule {
  computerId: string | null = null;
  private spaceId: string | null = null;
  private ws: WebSocket | null = null;
  private authed = false;
  /** When the socket has last said something; 0 before that. */
  private heardAt = 0;
  /** No connection is wanted. */
  private stopped = true;
  private pendingJson: string[] = [];
  private pendingBinary: Uint8Array<ArrayBuffer>[] = [];
  /** A socket copies what it is given at once, so small frames need no memory of their own. */
  private readonly frameRoom = new Uint8Array(16_384);
  private readonly channels = new Map<string, MuxChannelHandler>();
  private readonly reconnect = new ReconnectBackoff();

  constructor(private readonly runtime: AppRuntime) {
    super();
  }

  get isConnected(): boolean {
    return this.authed;
  }

  get isReady(): boolean {
    return this.authed && this.ws?.readyState === WebSocket.OPEN;
  }

  connect(spaceId: string, computerId = this.computerId) {
    if (!this.stopped && spaceId === this.spaceId && computerId === this.computerId) return;
    this.spaceId = spaceId;
    this.computerId = computerId;
    this.stop();
    this.resume();
  }

  setComputerId(computerId: string) {
    if (!this.stopped && this.spaceId) this.connect(this.spaceId, computerId);
    else this.computerId = computerId;
  }

  /** What waits to be sent is dropped; the channels stay. */
  stop() {
    const { ws, authed: wasAuthed } = this;
    this.stopped = true;
    this.reconnect.cancel();
    this.pendingJson = [];
    this.pendingBinary = [];
    this.ws = null;
    this.authed = false;
    ws?.close();
    if (wasAuthed) this.tellDisconnected();
  }

  resume() {
    if (!this.stopped || !this.spaceId) return;
    this.stopped = false;
    this.open();
  }

  /**
   * Ends the pause before the next try, and a socket that has said nothing since the network was lost: it may cling to a line
   * that is no more for a quarter of an hour. Those within this machine outlast its sleep, and the agent's calls stay with
   * the page that has them.
   */
  retryNow(lostAt = 0) {
    const { ws, runtime } = this;
    if (ws && this.heardAt < lostAt && !runtime.api.isOnThisMachine) {
      this.noteClosed();
      ws.close();
    }
    if (this.stopped || this.ws) return;
    this.reconnect.reset();
    this.open();
  }

  disconnect() {
    this.stop();
    this.spaceId = null;
    this.computerId = null;
  }

  /** The handler also gets the channels below its own, such as "term:1" for "term". */
  registerChannel(name: string, handler: MuxChannelHandler) {
    this.channels.set(name, handler);
    if (this.authed) handler.onReconnect?.();
  }

  unregisterChannel(name: string) {
    this.channels.delete(name);
  }

  sendJson(channel: string, message: object) {
    const frame = encodeMuxJsonFrame(channel, message);
    if (this.isReady) this.ws?.send(frame);
    else this.pendingJson.push(frame);
  }

  sendBinary(channel: string, payload: Uint8Array) {
    if (this.isReady) this.ws?.send(encodeMuxBinaryFrame(channel, payload, this.frameRoom));
    else this.pendingBinary.push(encodeMuxBinaryFrame(channel, payload));
  }

  private open() {
    const { api, auth } = this.runtime;
    const { spaceId, computerId } = this;
    if (this.stopped || !spaceId) return;
    const token = auth.getAuthToken();
    if (!token) void auth.initToken();
    if (!token || !api.wsBaseUrl) return this.retry();

    const handshake: MuxHandshake = { token, spaceId, computerId: computerId ?? undefined };
    const ws = new WebSocket(api.wsBaseUrl + muxPath);
    this.ws = ws;
    this.heardAt = 0;
    ws.binaryType = "arraybuffer";
    ws.onerror = () => ws.close();
    ws.onopen = () => {
      if (ws === this.ws) ws.send(encodeMuxJsonFrame(authChannel, handshake));
    };
    ws.onmessage = ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (ws !== this.ws) return;
      this.heardAt = Date.now();
      if (typeof data === "string") this.receiveText(data);
      else this.receiveBytes(new Uint8Array(data));
    };
    ws.onclose = () => {
      if (ws === this.ws) this.noteClosed();
    };
  }

  private retry() {
    this.reconnect.schedule(() => this.open());
  }

  private receiveText(text: string) {
    const frame = decodeMuxJsonFrame(text);
    if (!frame) return;
    const { ch: channel, ...message } = frame;
    if (channel !== authChannel) this.handlerOf(channel)?.onJson?.(message);
    else if (message.ok === true) this.noteAccepted();
    else this.ws?.close();
  }

  private receiveBytes(bytes: Uint8Array) {
    const frame = decodeMuxBinaryFrame(bytes);
    if (frame) this.handlerOf(frame.channel)?.onBinary?.(frame.payload);
  }

  private handlerOf(channel: string): MuxChannelHandler | undefined {
    const colon = channel.indexOf(":");
    const exact = this.channels.get(channel);
    return exact || colon < 1 ? exact : this.channels.get(channel.slice(0, colon));
  }

  private noteAccepted() {
    this.authed = true;
    if (this.computerId) this.runtime.computer.setStatus("connected");
    this.reconnect.reset();
    if (this.isReady) {
      for (const frame of this.pendingJson.splice(0)) this.ws?.send(frame);
      for (const frame of this.pendingBinary.splice(0)) this.ws?.send(frame);
    }
    for (const handler of [...this.channels.values()]) handler.onReconnect?.();
    this.runtime.server.onWsConnected();
  }

  private noteClosed() {
    const wasAuthed = this.authed;
    this.authed = false;
    this.ws = null;
    // First, since an observer of what follows may stop this client or lead it elsewhere.
    this.retry();
    if (!wasAuthed) return;
    if (this.computerId) this.runtime.computer.setStatus("connecting");
    this.runtime.server.onWsDisconnected();
    this.tellDisconnected();
  }

  private tellDisconnected() {
    for (const handler of [...this.channels.values()]) handler.onDisconnect?.();
  }
}
