/*
 * Keeps the sidebar's pins, which are tab configurations or one of two kinds that no tab has: a
 * space's main thread and a drive folder. The inherited list holds the pins; this class decides
 * when two configurations mean the same pin, how one is read back from storage and what a click on
 * it does. It also owns the folded sections, which change scope together with the pins, and the
 * tabs, which need init and close.
 */
import { action, computed } from "mobx";
import { recordOf } from "../../../json.ts";
import type { TabConfig } from "../../../types/tab-config.ts";
import type { AppRuntime } from "../../app-runtime.ts";
import { PanePins } from "../tabs/pins/pane-pins.ts";
import {
  newPinId,
  type PinnedItem,
  pinFormOf,
  pinMatchesConfig,
} from "../tabs/pins/pinned-item.ts";
import { SidebarSections } from "./sidebar-sections.ts";
import { SidebarTabs } from "./sidebar-tabs.ts";

export interface MainThreadPinConfig {
  type: "main-thread";
  spaceId: string;
}

/**
 * The path is only carried along: two pins of the same item in the same space are the same pin
 * even if their paths differ.
 */
export interface DriveFolderPinConfig {
  type: "drive-folder";
  spaceId: string;
  driveItemId: string;
  path: string;
}

export type SidebarPinConfig = TabConfig | MainThreadPinConfig | DriveFolderPinConfig;
export type SidebarPin = PinnedItem<SidebarPinConfig>;

/** What the user keeps in the sidebar. All windows share it. */
export class SidebarPins extends PanePins<SidebarPinConfig> {
  readonly sections: SidebarSections;
  readonly tabs: SidebarTabs;

  constructor(private readonly runtime: AppRuntime) {
    // The pins go to the base storage, the folded sections below to the runtime's own storage.
    super(runtime.baseStorage, "sidebar");
    this.sections = new SidebarSections(runtime.storage);
    this.tabs = new SidebarTabs(runtime);
  }

  init() {
    this.tabs.init();
  }

  override close() {
    this.tabs.close();
    super.close();
  }

  /** Pinned threads stand in the list of chats. */
  @computed get sectionItems(): SidebarPin[] {
    return this.pinnedItems.filter(
      ({ config }) => !["thread", "main-thread"].includes(config.type),
    );
  }

  @action override switchToScope(scope: string | null) {
    super.switchToScope(scope);
    // Without this the folds of the scope just left would stay, and a toggle would be written
    // under its key.
    this.sections.switchToScope(scope);
  }

  findPin(config: SidebarPinConfig): SidebarPin | undefined {
    // The pin goes first, because standsFor is not symmetric by design: the first argument decides
    // which comparison is used.
    return this.pinnedItems.find((pin) => standsFor(pin.config, config));
  }

  isConfigPinned(config: SidebarPinConfig): boolean {
    return this.findPin(config) !== undefined;
  }

  isThreadPromoted(threadId: string): boolean {
    return this.isConfigPinned({ type: "thread", threadId });
  }

  isMainThreadPromoted(spaceId: string): boolean {
    return this.isConfigPinned({ type: "main-thread", spaceId });
  }

  /**
   * Needs no whole configuration: the one id is held against app pins and folder pins alike,
   * whatever their space.
   */
  isDriveItemPromoted(driveItemId: string): boolean {
    return this.pinnedItems.some(
      ({ config }) =>
        (config.type === "app" && config.appId === driveItemId) ||
        (config.type === "drive-folder" && config.driveItemId === driveItemId),
    );
  }

  pinConfig(config: SidebarPinConfig, title: string) {
    // Pinning twice changes nothing, so the first pin keeps its id, title and place.
    if (this.isConfigPinned(config)) return;
    // A tab may be pinned in another form than it was given, as app logs become a pin of their
    // app. The other two kinds are stored as they come.
    const pinned = isTabConfig(config) ? pinFormOf(config, title) : config;
    this.add({ id: newPinId(), config: pinned, title });
  }

  togglePinConfig(config: SidebarPinConfig, title: string) {
    const pin = this.findPin(config);
    if (pin) this.unpin(pin.id);
    else this.pinConfig(config, title);
  }

  /** The pin takes the place that the target has. */
  reorder(pinId: string, targetPinId: string) {
    const ids = this.pinnedItems.map(({ id }) => id);
    // With pins 1, 2, 3, 4, moving the first onto the third goes from index 0 to 2 and gives 2, 3,
    // 1, 4.
    this.move(ids.indexOf(pinId), ids.indexOf(targetPinId));
  }

  @action activate(pinId: string) {
    const { drive, panes } = this.runtime;
    // An id that is no longer pinned leaves this undefined, and no branch runs.
    const config = this.pinnedItems.find(({ id }) => id === pinId)?.config;
    if (config?.type === "drive-folder") {
      // A folder opens no tab; it is toggled in the drive.
      drive.toggleFolder(config);
    } else if (config?.type === "main-thread") {
      panes.chat.openMain();
      panes.setActivePane("chat");
    } else if (config) {
      panes.navigation.openResource({ config: panes.besideOtherWindows(config) });
    }
  }

  protected override parseConfig(stored: unknown): SidebarPinConfig {
    const { type, spaceId, driveItemId, path } = recordOf(stored);
    // Both kinds of the sidebar's own need a space, so anything without one goes straight to the
    // parent.
    if (typeof spaceId !== "string") return super.parseConfig(stored);
    if (type === "main-thread") return { type, spaceId };
    if (type === "drive-folder" && typeof driveItemId === "string" && typeof path === "string") {
      return { type, spaceId, driveItemId, path };
    }
    // Tab configurations such as those of files have a spaceId as well, so they get this far and
    // still belong to the parent.
    return super.parseConfig(stored);
  }
}

/**
 * A further kind that has no tab must be excluded here too, or it would be treated as a tab when
 * pinned, compared and activated.
 */
export function isTabConfig(config: SidebarPinConfig): config is TabConfig {
  return config.type !== "main-thread" && config.type !== "drive-folder";
}

function standsFor(pinned: SidebarPinConfig, config: SidebarPinConfig): boolean {
  if (isTabConfig(pinned)) return isTabConfig(config) && pinMatchesConfig(pinned, config);
  // For a main thread driveItemId is missing on both sides and so counts as equal. A tab
  // configuration fails on the type.
  return ["type", "spaceId", "driveItemId"].every(
    (field) => Reflect.get(pinned, field) === Reflect.get(config, field),
  );
}
