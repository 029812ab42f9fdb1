import { type OverlayEvent, PanelContentKey } from "../../../types/overlay.ts";
import type { OverlayClient } from "../../ground/overlay/overlay-client.ts";
import { makePanelId } from "../../ground/overlay/panel-id.ts";

/** Who talks to the support team. */
export interface MessengerIdentity {
  userId: string;
  email: string;
  name: string;
  /** Signed by the service. */
  userJwt: string;
  spaceId?: string;
  spaceName?: string;
  env: string;
}

export interface MessengerPanelProps extends MessengerIdentity {
  appId: string;
  action: "show" | "showMessages" | "showConversation";
  conversationId?: string;
  /** Turns true once it shows, and only for who waits for that. */
  takesKeyboard?: boolean;
}

/** The panel at the lower right that shows the messenger, from its opening to its end. */
export class MessengerPanel {
  private static readonly patienceMs = 10_000;

  /** False once there has been nothing to see for too long. */
  readonly isShown: Promise<boolean>;
  private readonly id = makePanelId("intercom");
  private readonly patience: ReturnType<typeof setTimeout>;
  private readonly stopListening: () => void;
  private settle: (isShown: boolean) => void = () => {};
  private isOpen = true;

  constructor(
    private readonly overlay: OverlayClient,
    private readonly contentProps: MessengerPanelProps,
  ) {
    this.isShown = new Promise((resolve) => {
      this.settle = resolve;
    });
    this.stopListening = overlay.onEvent((event) => this.take(event));
    this.patience = setTimeout(() => this.closeAs(false), MessengerPanel.patienceMs);
    void overlay.openPanel({
      id: this.id,
      kind: "widget",
      contentKey: PanelContentKey.Intercom,
      contentProps: { ...contentProps },
      width: 500,
      height: 750,
      hitTestInsets: { left: 28, top: 20 },
      focusOnOpen: false,
    });
  }

  close() {
    this.closeAs(true);
  }

  takeKeyboard() {
    const contentProps = { ...this.contentProps, takesKeyboard: true };
    void this.overlay.updatePanel({
      id: this.id,
      kind: "widget",
      contentProps,
      focusOnOpen: true,
    });
  }

  private take(event: OverlayEvent) {
    if (!("panelId" in event) || event.panelId !== this.id) return;
    if (event.type === "panel:layout") {
      clearTimeout(this.patience);
      this.settle(true);
    }
    if (event.type === "panel:action" && event.action.type === "close") this.close();
    // A panel that can't be drawn is dismissed.
    if (event.type === "panel:close") this.end(event.reason !== "dismiss");
  }

  private closeAs(isShown: boolean) {
    if (!this.isOpen) return;
    this.end(isShown);
    void this.overlay.closePanel(this.id, "request");
  }

  private end(isShown: boolean) {
    this.isOpen = false;
    clearTimeout(this.patience);
    this.stopListening();
    this.settle(isShown);
  }
}
