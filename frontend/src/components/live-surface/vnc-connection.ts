import { t } from "@lingui/core/macro";
import RFB from "@novnc/novnc";
import { keyOf } from "#shared/runtime/computers/live-session/screen-input.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";
import { isStreamAddress } from "#shared/url/link-checks.ts";
import { hasKeyboard, takeCopiedText } from "./copied-text.ts";
import { takeKeyboard } from "./take-keyboard.ts";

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
  /** The keys that are down there, by their places. */
  private readonly heldKeys = new Map<string, string>();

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
    client.focusOnClick = false;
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
    if (!readonly) this.connectUser();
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

  private connectUser() {
    const { box, client } = this;
    const listening = new AbortController();
    const bringClipboard = async () => {
      if (!hasKeyboard(box)) return;
      const text = await navigator.clipboard?.readText().catch(() => "");
      if (text && !this.isOver) client.clipboardPasteFrom(text);
    };
    const { signal } = listening;
    window.addEventListener("focus", () => void bringClipboard(), { signal });
    const onLeave = ({ relatedTarget }: FocusEvent) => {
      if (!box.contains(relatedTarget as Node | null)) this.releaseKeys();
    };
    box.addEventListener("focusout", onLeave, { signal });
    this.disposers.add(
      () => listening.abort(),
      takeKeyboard(box, {
        press: (event) => this.press(event),
        type: (sign) => client.sendKey(keysymOf(sign), ""),
        paste: (text) => this.paste(text),
      }),
    );
  }

  /** Who leaves by a shortcut lets go of its keys elsewhere. */
  private releaseKeys() {
    for (const [code, key] of this.heldKeys) this.press(new KeyboardEvent("keyup", { code, key }));
  }

  /** The client listens on its own element. */
  private press(event: KeyboardEvent) {
    const { altKey, code, ctrlKey, keyCode, location, metaKey, repeat, shiftKey } = event;
    const key = keyOf(event);
    this.holdsControl = ctrlKey;
    if (event.type === "keydown") this.heldKeys.set(code, key);
    else this.heldKeys.delete(code);
    const copy = new KeyboardEvent(event.type, {
      ...{ altKey, code, ctrlKey, key, keyCode, location, metaKey, repeat, shiftKey },
      modifierCapsLock: event.getModifierState("CapsLock"),
      modifierNumLock: event.getModifierState("NumLock"),
      modifierAltGraph: event.getModifierState("AltGraph"),
    });
    this.box.querySelector("canvas")?.dispatchEvent(copy);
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
  }
}

/** The number of a sign in the protocol. */
function keysymOf(sign: string): number {
  const code = sign.codePointAt(0) ?? 0;
  return code <= 0xff ? code : 0x1000000 + code;
}
