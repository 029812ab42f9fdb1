/** The part of the client that is used here. */
declare module "@novnc/novnc" {
  interface Events {
    connect: CustomEvent;
    /** Clean only when this side has asked for it. */
    disconnect: CustomEvent<{ clean: boolean }>;
    securityfailure: CustomEvent<{ reason?: string }>;
    /** Something was copied there. */
    clipboard: CustomEvent<{ text: string }>;
  }

  /** A connection, which begins at once. */
  class RFB {
    constructor(
      target: HTMLElement,
      url: string,
      options: { shared: boolean; credentials: { password: string } },
    );
    viewOnly: boolean;
    focusOnClick: boolean;
    scaleViewport: boolean;
    showDotCursor: boolean;
    background: string;
    addEventListener<Type extends keyof Events>(
      type: Type,
      listener: (event: Events[Type]) => void,
    ): void;
    disconnect(): void;
    /** Puts a text into the clipboard there. */
    clipboardPasteFrom(text: string): void;
    /** Without `down` the key is pressed and let go. */
    sendKey(keysym: number, code: string, down?: boolean): void;
  }

  // biome-ignore lint/style/noDefaultExport: the package has it so
  export { RFB as default };
}
