import { t } from "@lingui/core/macro";
import RFB from "@novnc/novnc";
import { Disposers } from "#shared/runtime/disposers.ts";
import { isPasteKey } from "#shared/runtime/live-session/screen-input.ts";
import { isStreamAddress } from "#shared/url/link-checks.ts";
import { followPastes, hasKeyboard, takeCopiedText } from "./screen-clipboard.ts";

const connectTimeoutMs = 10_000;

/** Keys by their numbers in the protocol, and by their places. */
const keys = {
  control: [0xffe3, "ControlLeft"],
  v: [0x76, "KeyV"],
  /** As what the client sends the command keys of a Mac. */
  leftCommand: [0xffe9, "MetaLeft"],
  rightCommand: [0xffeb, "MetaRight"],
} as const;

interface VncConnectionOptions {
  url: string;
  readonly: boolean;
  onConnected(): void;
  /** Told once. */
  onFailed(reason: string): void;
}

/** Draws a screen in an element, from which it takes pointer, keys and clipboard. Throws when it can't begin. */
export class VncConnection {
  private readonly client: RFB;
  private readonly disposers = new Disposers();
  private isOver = false;
  /** Control is held there too, and has to stay so. */
  private holdsControl = false;

  constructor(
    private readonly box: HTMLElement,
    private readonly options: VncConnectionOptions,
  ) {
    const { url, readonly, onConnected } = options;
    // Any member can write an address into the row of a session.
    if (!isStreamAddress(url)) throw new Error(t`Live session failed`);
    const client = new RFB(box, url, { shared: true, credentials: { password: "" } });
    this.client = client;
    client.viewOnly = readonly;
    client.showDotCursor = !readonly;
    client.scaleViewport = true;
    client.background = "transparent";

    const timer = setTimeout(() => this.fail(t`Live session did not connect`), connectTimeoutMs);
    this.disposers.add(() => clearTimeout(timer));
    client.addEventListener("connect", () => {
      clearTimeout(timer);
      if (!this.isOver) onConnected();
    });
    client.addEventListener("disconnect", () => this.fail(t`Connection lost`));
    client.addEventListener("securityfailure", ({ detail }) => {
      const reason = detail.reason || t`unknown`;
      this.fail(t`Authentication failed: ${reason}`);
    });
    client.addEventListener("clipboard", ({ detail }) => void takeCopiedText(box, detail.text));
    if (!readonly) this.takeKeyboard();
  }

  close() {
    if (this.isOver) return;
    this.isOver = true;
    this.disposers.dispose();
    this.client.disconnect();
  }

  private fail(reason: string) {
    if (this.isOver) return;
    this.close();
    this.options.onFailed(reason);
  }

  private takeKeyboard() {
    const { box, client } = this;
    const listening = new AbortController();
    const { signal } = listening;
    // Before the client sees it, which would send it and so keep the page from pasting.
    const leaveToPage = (event: KeyboardEvent) => {
      if (!isPasteKey(event)) return;
      event.stopPropagation();
      this.holdsControl = event.ctrlKey;
    };
    const bringClipboard = async () => {
      if (!hasKeyboard(box)) return;
      const text = await navigator.clipboard?.readText().catch(() => "");
      if (text && !this.isOver) client.clipboardPasteFrom(text);
    };
    // The client listens on its own element.
    box.addEventListener("focus", () => client.focus(), { signal });
    box.addEventListener("keydown", leaveToPage, { signal, capture: true });
    window.addEventListener("focus", () => void bringClipboard(), { signal });
    this.disposers.add(
      () => listening.abort(),
      followPastes(box, (text) => this.paste(text)),
    );
  }

  /** The text goes into the clipboard there, from which the usual keys take it. */
  private paste(text: string) {
    const { client, holdsControl } = this;
    client.clipboardPasteFrom(text);
    client.sendKey(...keys.leftCommand, false);
    client.sendKey(...keys.rightCommand, false);
    client.sendKey(...keys.control, true);
    client.sendKey(...keys.v);
    if (!holdsControl) client.sendKey(...keys.control, false);
    this.holdsControl = false;
  }
}
