import { t } from "@lingui/core/macro";
import { action, observable, observableRef } from "mobx";
import { parseRecord } from "../../../json.ts";
import type {
  FrameId,
  LiveSessionInput,
  LiveSessionNews,
  LiveSessionRequest,
} from "../../../types/live-session.ts";
import { isStreamAddress } from "../../../url/link-checks.ts";

const reconnectDelayMs = 750;

export interface ScreenFrame {
  id: FrameId;
  /** The picture, as a data URL. */
  src: string;
  width: number;
  height: number;
}

/** The screen of a live session as it comes in, and the way back for what the user does there. All its views share it. */
export class LiveSessionStream {
  /** Null until the first one. The last one stays while the line is broken. */
  @observableRef accessor frame: ScreenFrame | null = null;
  @observable accessor error: string | null = null;
  /** The line is broken. What the user does there meanwhile is sent later. */
  @observable accessor isCutOff = false;
  /** What was copied there last. */
  @observableRef accessor clipboard: { text: string; timestamp: number } | null = null;
  private socket: WebSocket | null = null;
  private retryTimer: ReturnType<typeof setTimeout> | undefined;
  private isVisible = false;
  private isClosed = false;
  private unsent: LiveSessionRequest[] = [];

  constructor(
    private readonly url: string,
    private readonly createSocket: (url: string) => WebSocket,
  ) {
    // Any member can write an address into the row of a session.
    if (isStreamAddress(url)) this.connect();
    else this.error = t`Live session failed`;
  }

  get connected(): boolean {
    return this.frame !== null;
  }

  close() {
    this.isClosed = true;
    clearTimeout(this.retryTimer);
    this.unsent = [];
    this.socket?.close();
  }

  sendInput(input: LiveSessionInput) {
    // Where the pointer went while the line was broken is of no use any more.
    if (isMove(input)) {
      this.unsent = this.unsent.filter((sent) => sent.type !== "input" || !isMove(sent.input));
    }
    this.send({ type: "input", input });
  }

  /** The frame is drawn, and all before it are done with. Only two are sent ahead of that. */
  sendAck(frameId: FrameId) {
    this.send({ type: "ack", frameId, receivedAt: Date.now() });
  }

  /** Whether anybody looks. No frames come while nobody does. */
  setVisible(isVisible: boolean) {
    if (this.isVisible === isVisible) return;
    this.isVisible = isVisible;
    // Every new socket hears of it first of all.
    if (this.isOpen) this.send({ type: "visibility", visible: isVisible });
  }

  private get isOpen(): boolean {
    const { socket } = this;
    return socket !== null && socket.readyState === socket.OPEN;
  }

  private connect() {
    const socket = this.createSocket(this.url);
    this.socket = socket;
    socket.onopen = () => {
      this.setCutOff(false);
      const unsent = this.unsent;
      this.unsent = [];
      this.send({ type: "visibility", visible: this.isVisible });
      for (const request of unsent) this.send(request);
    };
    socket.onmessage = ({ data }) => {
      const news = typeof data === "string" && parseRecord(data);
      if (news && !this.isClosed) this.receive(news as Partial<LiveSessionNews>);
    };
    socket.onerror = () => {
      if (!this.connected) this.fail();
    };
    socket.onclose = () => {
      if (this.isClosed || this.socket !== socket) return;
      this.socket = null;
      this.setCutOff(true);
      this.retryTimer = setTimeout(() => this.connect(), reconnectDelayMs);
    };
  }

  private send(request: LiveSessionRequest) {
    if (this.isOpen) this.socket?.send(JSON.stringify(request));
    else this.unsent.push(request);
  }

  @action private setCutOff(isCutOff: boolean) {
    this.isCutOff = isCutOff;
  }

  @action private receive(news: Partial<LiveSessionNews>) {
    if (news.type === "error") {
      this.fail(news.message);
    } else if (news.type === "clipboard") {
      this.clipboard = { text: news.text ?? "", timestamp: news.timestamp ?? 0 };
    } else if (news.type === "frame" && news.image) {
      if (!this.frame) this.error = null;
      this.frame = {
        id: news.frameId ?? "",
        src: `data:image/jpeg;base64,${news.image}`,
        width: news.width || (this.frame?.width ?? 1),
        height: news.height || (this.frame?.height ?? 1),
      };
    }
  }

  @action private fail(message?: string) {
    this.error = message || t`Live session failed`;
  }
}

function isMove(input: LiveSessionInput): boolean {
  return input.kind === "mouse" && input.action === "move";
}
