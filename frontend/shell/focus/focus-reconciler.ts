import type { WebContents } from "#platform/desktop/contract.ts";
import type { FocusReport } from "#shared/types/focus.ts";
import type { FocusTrace } from "./focus-trace.ts";
import {
  type FocusOwner,
  type FocusOwnerKey,
  WindowFocusController,
} from "./window-focus-controller.ts";

const client = "tovaneApp";
const extensionPopup = "extensionPopup";
const viewKey = /^(browserPage|appPreview|sidePanel):/;

/**
 * Decides which page of a window has the keyboard: its panels, the client's page, or a view in it. Nobody else moves
 * it; others tell what has happened, or ask for `reapply`. On this host a page never takes the keyboard by itself, so
 * whatever the shell has not caused is a press of the user, and holds.
 */
export class FocusReconciler {
  private readonly controller = new WindowFocusController(
    (ownerKey) => this.notePress(ownerKey),
    () => this.reapply("owner-gone"),
  );
  private rendererState: FocusReport | null = null;
  /** In views. */
  private pressCount = 0;
  /** The panels, while they want the keyboard. */
  private topPopup: FocusOwnerKey | null = null;
  /** At the button of an extension. It has the keyboard until the user turns to something else, and goes with it. */
  private extensionPopup: { browserTabId: string; close(): void } | null = null;
  /** Whoever gets the keyboard when neither a panel nor a popup wants it. */
  private workplace: FocusOwnerKey = client;
  /** A key that was pressed in a view may open something in the client, which then can be typed into at once. */
  private isLent = false;
  /** It has loaded anew, and may not know yet which tabs it had. */
  private isClientNew = false;
  /** The user goes on in a view that nobody sees until the client has loaded. */
  private isUnseen = false;
  private isStopped = false;

  constructor(
    private readonly page: WebContents,
    private readonly trace: FocusTrace | null = null,
  ) {
    const afterFocus = (reason: string) => {
      const { browserTabId = null } = this.rendererState ?? {};
      if (reason.startsWith("omnibox")) page.send("tovane:focus-omnibox", browserTabId);
    };
    this.controller.registerOwner(client, { page, afterFocus });
  }

  stop() {
    this.isStopped = true;
  }

  get ownerKey(): FocusOwnerKey | null {
    return this.controller.currentOwnerKey;
  }

  get ownerPage(): WebContents | null {
    return this.controller.pageOf(this.ownerKey);
  }

  /** A page in the window that the user can work in. It is forgotten when it ends, or by the function that returns. */
  registerOwner(ownerKey: FocusOwnerKey, owner: FocusOwner): () => void {
    return this.controller.registerOwner(ownerKey, owner);
  }

  /** Answers what gives the keyboard back to who had it. */
  openExtensionPopup(page: WebContents, browserTabId: string, close: () => void): () => void {
    const popup = { browserTabId, close };
    this.extensionPopup = popup;
    this.isLent = false;
    const unregister = this.controller.registerOwner(extensionPopup, { page });
    this.reapply("extension-popup");
    return () => {
      if (this.extensionPopup === popup) this.extensionPopup = null;
      unregister();
    };
  }

  /** The user is to go on there, as soon as it shows. */
  workIn(ownerKey: FocusOwnerKey, options?: { force: boolean }) {
    this.isClientNew = this.isLent = false;
    this.workplace = ownerKey;
    this.reapply("asked", options);
  }

  /** A letter that nothing in the client takes leads to the view, or to that which shows now. Answers false without one. */
  writeOn(view: FocusOwnerKey | null): boolean {
    const places = [view, this.namedOwner].filter((place) => place && viewKey.test(place));
    const place = places.find((place) => place && this.controller.hasOwner(place));
    if (place) {
      // The client has it, whatever was meant before.
      this.workIn(place, { force: true });
      this.controller.tellPress(place);
    }
    const isComingApp = view === this.namedOwner && view?.startsWith("appPreview:");
    // One that was dragged here is made anew.
    if (view && isComingApp && !this.controller.pageOf(view)) this.workplace = view;
    return place !== undefined || this.comingView !== null;
  }

  /** The client gets the keyboard, if that page has it. */
  leave(ownerKey: FocusOwnerKey) {
    if (this.workplace === ownerKey) this.workIn(client);
  }

  /** Who was in a view goes on there, and the client hears of it once that shows again. */
  noteReload() {
    this.rendererState = null;
    this.pressCount = 0;
    this.isClientNew = true;
    this.isUnseen = this.workplace !== client && this.ownerKey === this.workplace;
    this.extensionPopup?.close();
  }

  /** Something else shows in its place, or nothing has come for a while. */
  leaveUnseen() {
    if (!this.isUnseen) return;
    this.isUnseen = false;
    this.reapply("client-shown");
  }

  setRendererState(state: FocusReport) {
    const lastNamed = this.namedOwner;
    // Control+L leads out of panels that stay open, such as the find bar.
    if (state.omniboxFocused && !this.rendererState?.omniboxFocused) this.topPopup = null;
    this.rendererState = state;
    const shown = [...state.visibleBrowserTabIds, ...state.visibleAppPreviewIds];
    const isBack = shown.some((id) => this.workplace.endsWith(`:${id}`));
    if (state.activeTabKind && !isBack) this.leaveUnseen();
    const named = this.namedOwner;
    // One that was under way when a view was pressed says where the user was before.
    if (named === lastNamed || state.pressCount < this.pressCount) return;
    this.trace?.("renderer-state", { state, currentOwnerKey: this.ownerKey });
    // A field that had the keyboard before the popup may tell late that it has lost it.
    if (named !== `browserPage:${this.extensionPopup?.browserTabId}`) this.extensionPopup?.close();
    if (named !== client) this.isClientNew = this.isLent = false;
    // Who writes in the client stays there, whatever comes to the front beside it.
    if (this.workplace !== client && !this.isClientNew) this.workplace = named ?? client;
    this.reapply("renderer-state");
  }

  /** Null when no panel wants the keyboard any more. */
  notifyPopupsChanged(popup: FocusOwnerKey | null) {
    this.topPopup = popup;
    if (popup) this.isLent = false;
    this.reapply("popups-changed");
  }

  /** Until `settle`, or until something else says where the user works on. */
  lendToClient() {
    // The view that has sent the key may have got the keyboard without a word.
    if (this.ownerKey === client) return this.reapply("shortcut", { force: true });
    this.isLent = true;
    this.reapply("shortcut");
  }

  /** What the key has opened there has the focus, or there is nothing. */
  settle(isTaken: boolean) {
    if (isTaken) this.leaveUnseen();
    if (!this.isLent) return;
    this.isLent = false;
    if (isTaken) this.extensionPopup?.close();
    // What covers the view gives the keyboard back with it.
    if (isTaken && this.controller.hasOwner(this.workplace)) this.workplace = client;
    this.reapply("shortcut-settled");
  }

  /** Costs nothing while the keyboard is where it should be. */
  reapply(reason: string, { force = false } = {}) {
    if (this.isStopped) return;
    const ownerKey = this.desiredOwner;
    const { controller, ownerKey: previousOwnerKey } = this;
    const isMove = force || ownerKey !== previousOwnerKey;
    if (!(isMove || this.isUnseen) || !controller.hasOwner(ownerKey)) return;
    this.isUnseen = false;
    const isForAddress =
      ownerKey === client && this.rendererState?.omniboxFocused && previousOwnerKey !== client;
    const fullReason = `${isForAddress ? "omnibox" : "reconciler"}:${reason}`;
    this.trace?.("reapply:apply", { reason: fullReason, want: ownerKey, previousOwnerKey });
    const { comingView } = this;
    // Before the keyboard comes there, and with it the next letter.
    if (ownerKey !== client) this.tellOfView(ownerKey);
    else if (comingView && !this.isLent) this.tellOfView(comingView, true);
    if (isMove) controller.giveKeyboardTo(ownerKey, fullReason);
    if (!this.isClientNew || ownerKey !== this.workplace) return;
    // Its keys would act on whatever the client has taken for the user's place.
    this.isClientNew = false;
    controller.tellPress(ownerKey);
  }

  private get desiredOwner(): FocusOwnerKey {
    return this.topPopup ?? this.workOwner;
  }

  private get workOwner(): FocusOwnerKey {
    if (this.isLent) return client;
    if (this.isUnseen && this.controller.pageOf(this.workplace)) return this.workplace;
    const places: (FocusOwnerKey | null)[] = [
      this.extensionPopup && extensionPopup,
      this.workplace,
      this.namedOwner,
    ];
    return places.find((place) => place && this.controller.hasOwner(place)) ?? client;
  }

  /** Where the client's page says that the user is. */
  private get namedOwner(): FocusOwnerKey | null {
    const { rendererState } = this;
    if (!rendererState) return null;
    const { activeTabKind, browserTabId, previewId, omniboxFocused } = rendererState;
    if (omniboxFocused) return client;
    if (activeTabKind === "browser" && browserTabId) return `browserPage:${browserTabId}`;
    if (activeTabKind === "app" && previewId) return `appPreview:${previewId}`;
    return client;
  }

  /** The user has opened it from another view, and it is not there yet. */
  private get comingView(): FocusOwnerKey | null {
    const { controller, namedOwner, workplace } = this;
    const isComing = workplace !== client && workplace === namedOwner;
    return isComing && !controller.pageOf(workplace) ? workplace : null;
  }

  private notePress(ownerKey: FocusOwnerKey) {
    this.trace?.("wc-focus", { ownerKey });
    this.isClientNew = this.isLent = false;
    // The client hears of those that come after its first word.
    if (viewKey.test(ownerKey) && this.rendererState) this.pressCount++;
    this.tellOfView(ownerKey);
    const isPanel = ownerKey.startsWith("popup:");
    this.topPopup = isPanel ? ownerKey : null;
    if (isPanel || ownerKey === extensionPopup) return;
    this.workplace = ownerKey;
    this.extensionPopup?.close();
  }

  /** The client leads what is typed there back to the view. */
  private tellOfView(view: FocusOwnerKey, isComing = false) {
    const { page, pressCount } = this;
    if (!viewKey.test(view) || page.isDestroyed()) return;
    page.send("focus:view", { view, isComing, pressCount });
  }
}
