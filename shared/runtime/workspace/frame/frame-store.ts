/*
 * Keeps the observable state around the panes and derives from it what is drawn. The sidebar's
 * choice, the width of the page and the session together decide between a column, an overlay and
 * nothing. Changes of the sidebar run through `chooseSidebar` or `setNarrow`, which also end a
 * running peek, while `SidebarPeek` does the timing and asks back whether the sidebar is visible.
 * The shell is listened to from the constructor on, the media query only between `init` and
 * `close`. Menus and renaming share this store because they hold a peek open.
 */
import { t } from "@lingui/core/macro";
import { action, computed, observable } from "mobx";
import type { AppRuntime } from "../../app-runtime.ts";
import { waitAtMost } from "../../ground/db/time-limit.ts";
import { Disposers } from "../../ground/stores/disposers.ts";
import type { RuntimeModule } from "../../ground/stores/runtime-module.ts";
import type { PaneId } from "../panes/open-defaults.ts";
import { CONTROLS_LAYOUTS, type ControlsLayout, detectPlatform } from "./controls-layout.ts";
import { SidebarPeek } from "./sidebar-peek.ts";

const sidebarKey = "frame-sidebar-visible";
const controlsLayoutKey = "debug-controls-layout";
/** A page that hangs is never photographed. Its last picture stands in for it, if there is one. */
const longestPictureMs = 500;
const narrowQuery = "(max-width: 768px)";

/** What surrounds the panes: how the sidebar shows, where the window's buttons sit, what is being renamed. */
export class FrameStore implements RuntimeModule {
  /** What the user has chosen; `sidebarColumnVisible` says whether it takes room. */
  @observable accessor sidebarVisible: boolean;
  /** A web page without room for a column: the sidebar lies over the panes there. */
  @observable accessor webNarrow = false;
  @observable accessor isFullScreen = false;
  /**
   * Null leaves the layout to `detectPlatform`.
   */
  @observable accessor controlsLayoutOverride: ControlsLayout | null;
  @observable accessor downloadModalOpen = false;
  @observable accessor downloadModalReason = "default";
  /** The thread whose row shows its menu. */
  @observable accessor threadMenuOpen: string | null = null;
  /** A row of the drive shows its menu. */
  @observable accessor driveMenuOpen = false;
  @observable accessor editingThreadId: string | null = null;
  @observable accessor editingThreadValue = "";
  /**
   * The title before editing, against which a commit decides whether there is anything to write.
   */
  @observable accessor editingThreadOriginalTitle = "";

  /**
   * The callbacks read the store when they are called, so the peek may be built before the
   * constructor has set `sidebarVisible`.
   */
  private readonly peek = new SidebarPeek({
    isSidebarVisible: () => this.sidebarVisible,
    prepare: () => this.decodeTabPictures(),
  });
  private readonly disposers = new Disposers();

  constructor(private readonly runtime: AppRuntime) {
    const layout = runtime.baseStorage.get(controlsLayoutKey);
    // A stored value that is no known layout counts as none.
    this.controlsLayoutOverride = CONTROLS_LAYOUTS.find((known) => known === layout) ?? null;
    this.sidebarVisible = this.readSidebarChoice();
    // For the life of the page: the shell tells of it also while the runtime has not started.
    const host = globalThis.window?.tovane?.window;
    host?.onFullScreenChange?.(action((isFullScreen) => (this.isFullScreen = isFullScreen)));
    host?.onEdgePeek?.((isEntering) => {
      if (isEntering) this.requestPeek();
      // The pointer has gone from the edge onto the sidebar, which tells itself when it leaves.
      else if (!this.sidebarPeeking) this.cancelPeek();
    });
  }

  /**
   * Follows the width of a web page only. On other platforms `webNarrow` stays false, so the
   * sidebar is never an overlay there.
   */
  init() {
    const query = this.runtime.platform === "web" && globalThis.window?.matchMedia?.(narrowQuery);
    if (!query) return;
    const follow = () => this.setNarrow(query.matches);
    // The event tells of changes only, so the width at the start is read here.
    follow();
    query.addEventListener("change", follow);
    this.disposers.add(() => query.removeEventListener("change", follow));
  }

  close() {
    this.disposers.dispose();
  }

  get showAppSidebar(): boolean {
    return this.runtime.session.isLoggedInAsUser || this.runtime.hasSignedOutShell;
  }

  @computed get overlaySidebar(): boolean {
    return this.showAppSidebar && this.webNarrow && this.sidebarVisible;
  }

  /**
   * Needs a page that is not narrow, where `overlaySidebar` needs a narrow one, so the two are
   * never true together.
   */
  @computed get sidebarColumnVisible(): boolean {
    return this.showAppSidebar && this.sidebarVisible && !this.webNarrow;
  }

  /**
   * Also true while the sidebar lies over the panes, since only the column makes the toggle
   * needless.
   */
  get sidebarToggleVisible(): boolean {
    return this.showAppSidebar && !this.sidebarColumnVisible;
  }

  get sidebarPeeking(): boolean {
    return this.peek.isPeeking;
  }

  get sidebarPeekActive(): boolean {
    return this.peek.isActive;
  }

  get sidebarOpenOrPeeking(): boolean {
    return this.sidebarVisible || this.sidebarPeeking;
  }

  get sidebarCollapsed(): boolean {
    return !this.sidebarOpenOrPeeking;
  }

  @computed get leftmostPaneId(): PaneId {
    const { panes, session } = this.runtime;
    return session.isLoggedInAsUser && !panes.work.maximized ? "chat" : "work";
  }

  get controlsLayout(): ControlsLayout {
    return this.controlsLayoutOverride ?? detectPlatform();
  }

  get hasWindowControls(): boolean {
    return this.runtime.platform === "desktop";
  }

  /**
   * Without the window's own buttons this is false, so false does not mean that they sit on the
   * left.
   */
  get controlsOnRight(): boolean {
    return this.hasWindowControls && this.controlsLayout !== "mac";
  }

  get windowControlsInSidebarHeader(): boolean {
    return this.hasWindowControls && !this.controlsOnRight && !this.isFullScreen;
  }

  @computed get sidebarTitleBarSpacer(): boolean {
    const { sidebarPins } = this.runtime.panes;
    return this.windowControlsInSidebarHeader && sidebarPins.sectionItems.length > 0;
  }

  get showDownloadBanner(): boolean {
    return this.runtime.platform === "web";
  }

  /**
   * What a commit would write: " New " becomes "New", and a field with nothing but spaces becomes
   * the word for untitled.
   */
  get editingThreadFinalValue(): string {
    return this.editingThreadValue.trim() || t`Untitled`;
  }

  /**
   * Compares the trimmed value, so "Old " typed over "Old" is no change.
   */
  get editingThreadChanged(): boolean {
    return this.editingThreadFinalValue !== this.editingThreadOriginalTitle;
  }

  toggleSidebar() {
    this.chooseSidebar(!this.sidebarVisible);
  }

  showSidebar() {
    this.chooseSidebar(true);
  }

  hideSidebar() {
    this.chooseSidebar(false);
  }

  /** For who goes on in what the sidebar of a narrow page lies over. */
  uncoverPanes() {
    if (this.overlaySidebar) this.hideSidebar();
  }

  /**
   * A sidebar that is shown has nothing to peek, and a narrow page shows it as an overlay instead.
   */
  requestPeek() {
    if (!this.sidebarVisible && !this.webNarrow) this.peek.request();
  }

  /** A row's menu and the field for its name need the row, wherever the pointer goes. */
  cancelPeek() {
    const isMenuOpen = this.threadMenuOpen || this.driveMenuOpen;
    const isNaming = this.editingThreadId || this.runtime.drive.tree?.nameField.isInSight;
    if (!isMenuOpen && !isNaming) this.peek.cancel();
  }

  /**
   * Ends at once, even with a menu open or a name being typed, unlike `cancelPeek`.
   */
  endPeek() {
    this.peek.end();
  }

  /**
   * Skips the opening delay and the pictures. A visible sidebar still keeps the peek from
   * starting.
   */
  setPeeking(isPeeking: boolean) {
    this.peek.set(isPeeking);
  }

  /**
   * Null removes the stored layout too, so the next page detects the platform again.
   */
  @action setControlsLayout(layout: ControlsLayout | null) {
    this.controlsLayoutOverride = layout;
    if (layout) this.runtime.baseStorage.set(controlsLayoutKey, layout);
    else this.runtime.baseStorage.remove(controlsLayoutKey);
  }

  @action openDownloadModal(reason = "default") {
    this.downloadModalReason = reason;
    this.downloadModalOpen = true;
  }

  @action closeDownloadModal() {
    this.downloadModalOpen = false;
    this.downloadModalReason = "default";
  }

  @action setDriveMenuOpen(isOpen: boolean) {
    this.driveMenuOpen = isOpen;
  }

  /**
   * Ignored while a thread is being renamed, just as `startEditingThread` closes an open menu. A
   * row's menu and the name field are thus not open together.
   */
  @action openThreadMenu(threadId: string) {
    if (!this.editingThreadId) this.threadMenuOpen = threadId;
  }

  @action closeThreadMenu() {
    this.threadMenuOpen = null;
  }

  toggleThreadMenu(threadId: string) {
    if (this.threadMenuOpen === threadId) this.closeThreadMenu();
    else this.openThreadMenu(threadId);
  }

  /**
   * `value` lets the field open with another text than the title. A commit still compares with
   * `title`, so a proposed name counts as a change even if the user leaves it as it is.
   */
  @action startEditingThread(threadId: string, title: string, value = title) {
    this.editingThreadId = threadId;
    this.editingThreadOriginalTitle = title;
    this.editingThreadValue = value;
    this.closeThreadMenu();
  }

  @action updateEditingThreadValue(value: string) {
    this.editingThreadValue = value;
  }

  /**
   * The original title stays behind, and the next start overwrites it.
   */
  @action stopEditingThread() {
    this.editingThreadId = null;
    this.editingThreadValue = "";
  }

  /**
   * May be called twice for one edit, for instance by Enter and by the loss of focus: the id is
   * cleared before the first wait, so the second call returns without writing.
   */
  async commitEditingThread(): Promise<void> {
    // Read before `stopEditingThread` empties the value, after which the final value would be the
    // word for untitled.
    const { editingThreadId, editingThreadFinalValue: title, editingThreadChanged } = this;
    if (!editingThreadId) return;
    this.stopEditingThread();
    if (editingThreadChanged) await this.runtime.thread.renameThread(editingThreadId, title);
  }

  /**
   * Only "0" hides the sidebar, so a user who has never chosen sees it.
   */
  private readSidebarChoice(): boolean {
    return this.runtime.baseStorage.get(sidebarKey) !== "0";
  }

  /** What is chosen in a narrow page says nothing about a wide one. */
  @action private chooseSidebar(isVisible: boolean) {
    this.sidebarVisible = isVisible;
    // Comes after `sidebarVisible` is set. The peek then sees a standing sidebar and drops
    // `isActive` at once, instead of holding it for 200 ms.
    if (isVisible) this.endPeek();
    if (!this.webNarrow) this.runtime.baseStorage.set(sidebarKey, isVisible ? "1" : "0");
  }

  @action private setNarrow(isNarrow: boolean) {
    // Without this, an event that changes nothing would close an overlay that the user has just
    // opened.
    if (isNarrow === this.webNarrow) return;
    this.webNarrow = isNarrow;
    // A page that turns narrow starts with its panes uncovered. One that turns wide takes up the
    // stored choice again, whatever was done in between.
    this.sidebarVisible = !isNarrow && this.readSidebarChoice();
    this.endPeek();
  }

  /**
   * Runs between the opening delay and the peek, so the pictures can be drawn as soon as the
   * sidebar appears.
   */
  private async decodeTabPictures() {
    const decode = async () => {
      const uris = await this.runtime.tabs.snapshots.refreshVisible();
      const pictures = uris.map((src) => Object.assign(new Image(), { src }));
      // A picture that cannot be decoded does not keep the others from being waited for.
      await Promise.allSettled(pictures.map((picture) => picture.decode()));
    };
    // The limit spans taking the pictures and decoding them together. With the delay of 90 ms, a
    // peek may thus come up to about 590 ms after the pointer.
    await waitAtMost(longestPictureMs, decode());
  }
}
