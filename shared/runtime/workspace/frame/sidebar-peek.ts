import { action, observable } from "mobx";
import { Timer } from "../../ground/stores/timer.ts";

/** A pointer that only passes the edge opens nothing. */
export const PEEK_OPEN_DELAY_MS = 90;
/** A pointer that slips out and comes back closes nothing. */
export const PEEK_CLOSE_DELAY_MS = 160;
/** As long as the sidebar takes to slide away. */
export const PEEK_VISUAL_HOLD_MS = 200;

interface PeekHost {
  /** Whether the sidebar stands anyway. */
  isSidebarVisible(): boolean;
  /** Readies the pictures that stand in for native views, which would cover the sidebar. Never rejects. */
  prepare(): Promise<unknown>;
}

/** Shows the hidden sidebar for as long as the pointer rests at the window's edge, or on it. */
export class SidebarPeek {
  @observable accessor isPeeking = false;
  /** Also while it slides away. */
  @observable accessor isActive = false;

  private isWanted = false;
  private readonly opening = new Timer();
  private readonly closing = new Timer();
  private readonly visualHold = new Timer();

  constructor(private readonly host: PeekHost) {}

  request() {
    this.isWanted = true;
    this.closing.stop();
    if (!this.isPeeking) this.opening.start(PEEK_OPEN_DELAY_MS, () => void this.open());
  }

  cancel() {
    this.isWanted = false;
    this.opening.stop();
    if (this.isPeeking) this.closing.start(PEEK_CLOSE_DELAY_MS, () => this.set(false));
  }

  end() {
    this.isWanted = false;
    this.opening.stop();
    this.closing.stop();
    this.set(false);
  }

  @action set(isPeeking: boolean) {
    const isSidebarVisible = this.host.isSidebarVisible();
    this.isPeeking = isPeeking && !isSidebarVisible;
    this.visualHold.stop();
    if (this.isPeeking || isSidebarVisible) this.isActive = this.isPeeking;
    else this.visualHold.start(PEEK_VISUAL_HOLD_MS, () => (this.isActive = false));
  }

  private async open() {
    await this.host.prepare();
    if (this.isWanted) this.set(true);
  }
}
