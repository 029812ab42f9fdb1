import type { WebContents } from "#platform/desktop/contract.ts";
import { Disposers } from "#shared/runtime/ground/stores/disposers.ts";

export type FocusOwnerKey =
  | "tovaneApp"
  | `browserPage:${string}`
  | `appPreview:${string}`
  | `sidePanel:${string}`
  | `popup:${string}`
  | "extensionPopup";

/** A page of the window that can have its keyboard. */
export interface FocusOwner {
  page: WebContents;
  /** What is typed in a view that nobody sees is lost. */
  isShown?(): boolean;
  /** For what has to happen with it. */
  afterFocus?(reason: string): void;
  /** The user has pressed something in it, and works there. */
  onPress?(): void;
}

/** The only place that gives a page of its window the keyboard. It knows who has it, also when a press has moved it. */
export class WindowFocusController {
  /** At first the window's own page, without being told. */
  currentOwnerKey: FocusOwnerKey | null = "tovaneApp";
  private readonly owners = new Map<FocusOwnerKey, FocusOwner>();
  private isHandingOver = false;

  constructor(
    /** The user has pressed something in another page, which so has the keyboard. */
    private readonly onPress: (ownerKey: FocusOwnerKey) => void,
    private readonly onOwnerGone: () => void,
  ) {}

  pageOf(ownerKey: FocusOwnerKey | null): WebContents | null {
    const page = ownerKey && this.owners.get(ownerKey)?.page;
    return page && !page.isDestroyed() ? page : null;
  }

  /** Returns what ends it before the page does. */
  registerOwner(ownerKey: FocusOwnerKey, owner: FocusOwner): () => void {
    const { page } = owner;
    this.owners.set(ownerKey, owner);
    const notePress = () => {
      this.notePress(ownerKey);
      this.tellPress(ownerKey);
    };
    const listening = new Disposers();
    const unregister = () => {
      listening.dispose();
      if (this.owners.get(ownerKey) === owner) this.forget(ownerKey);
    };
    listening.add(
      // A window that comes to the front gives the keyboard to the page that had it, which is no news.
      page.on("focus", () => {
        if (!this.isHandingOver && ownerKey !== this.currentOwnerKey) notePress();
      }),
      // It may have had the keyboard already, for want of another page that could.
      page.on("mouse-down", notePress),
      page.on("destroyed", unregister),
    );
    return unregister;
  }

  /** Whether what is typed there would arrive. */
  hasOwner(ownerKey: FocusOwnerKey): boolean {
    const owner = this.owners.get(ownerKey);
    return owner !== undefined && !owner.page.isDestroyed() && owner.isShown?.() !== false;
  }

  giveKeyboardTo(ownerKey: FocusOwnerKey, reason: string) {
    const owner = this.owners.get(ownerKey);
    if (!owner) throw new Error(`giveKeyboardTo: owner not registered: ${ownerKey}`);
    this.isHandingOver = true;
    try {
      owner.page.focus();
    } finally {
      this.isHandingOver = false;
    }
    this.currentOwnerKey = ownerKey;
    owner.afterFocus?.(reason);
  }

  /** For who does not know that the user works there. */
  tellPress(ownerKey: FocusOwnerKey) {
    this.owners.get(ownerKey)?.onPress?.();
  }

  private notePress(ownerKey: FocusOwnerKey) {
    this.currentOwnerKey = ownerKey;
    this.onPress(ownerKey);
  }

  private forget(ownerKey: FocusOwnerKey) {
    this.owners.delete(ownerKey);
    if (this.currentOwnerKey !== ownerKey) return;
    this.currentOwnerKey = null;
    this.onOwnerGone();
  }
}
