import type { Rect } from "#platform/desktop/contract.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type {
  AttachedTab,
  TabAttachPayload,
  TabDragHover,
  TabDragStart,
  TabLuggage,
} from "#shared/types/tab-drag.ts";
import type { Shell } from "../shell.ts";
import type { ShellWindow } from "../windows/shell-window.ts";
import { DragPointer } from "./drag-pointer.ts";
import { computeRowLayout, DragPreview } from "./drag-preview.ts";
import { describeTab } from "./dragged-tabs.ts";
import { hitTestWindows } from "./drop-target.ts";

/** About one frame. */
const CURSOR_POLL_MS = 16;

/** The row is lifted only once it has left the strip behind. */
const COMPACT_HANDOFF_MS = 90;

/** So long the page has to tell of a release itself. It knows whether the user has pressed Escape before. */
const releaseGraceMs = 500;

const defaultPaneId = "work";

/** Tabs that the user holds, from the press in their strip until the release. */
export class TabDrag {
  readonly pointer: DragPointer;
  readonly preview: DragPreview;
  /** The window whose tab bar the pointer is at, and the pane there. */
  target: ShellWindow | null = null;
  targetPaneId = defaultPaneId;
  isDetached = false;
  isEnding = false;
  /** Resolves when the strip may change. */
  readonly photographed: Promise<void>;
  private readonly described: (AttachedTab & { title: string })[];
  private luggage: Record<string, TabLuggage> = {};
  private liftsAt = 0;
  private followsAt = 0;
  private stopFollowing: Disposer = () => {};

  /** Throws when one of the tabs can't come along. */
  constructor(
    private readonly shell: Shell,
    readonly source: ShellWindow,
    readonly start: TabDragStart,
    private readonly onRelease: () => void,
  ) {
    const { tabs, compactWidth, compactHeight } = start;
    this.described = tabs.map((tab) => describeTab(shell, source, tab));
    this.pointer = new DragPointer(shell);
    const slots = tabs.map(({ slotRect }) => slotRect ?? {});
    this.preview = new DragPreview(shell, computeRowLayout(slots, compactWidth, compactHeight));
    this.photographed = this.photograph();
  }

  /** Of the web pages among them. */
  get browserTabIds(): string[] {
    return this.described.flatMap(({ browserTabId }) => browserTabId ?? []);
  }

  payload(): Pick<TabAttachPayload, "tabs" | "sourceSpaceId"> {
    const tabs = this.described.map(({ title: _, ...tab }) => {
      const luggage = this.luggage[tab.tovaneTabId ?? ""];
      return { ...tab, ...(luggage && { luggage }) };
    });
    return { tabs, sourceSpaceId: this.start.sourceSpaceId };
  }

  detach(luggage: Record<string, TabLuggage>) {
    this.isDetached = true;
    this.luggage = luggage;
    this.followsAt = this.shell.clock.now;
    this.liftsAt = this.followsAt + COMPACT_HANDOFF_MS;
    this.follow();
    const tabs = this.start.tabs.map(({ tovaneTabId, browserTabId }) => ({
      tovaneTabId,
      ...(browserTabId && { browserTabId }),
    }));
    this.source.window.page.send("tab:genericDetached", { tearOff: true, tabs });
  }

  stop() {
    this.stopFollowing();
    this.isEnding = true;
  }

  /** Of the windows at the pointer. */
  findTarget(): ShellWindow | null {
    const target = hitTestWindows(this.shell.registry.listByLastUse(), this.pointer.point);
    if (target === this.target) return target;
    this.leaveTarget();
    this.targetPaneId = defaultPaneId;
    this.target = target;
    return target;
  }

  leaveTarget() {
    if (this.target && !this.target.window.isDestroyed())
      this.target.window.page.send("tab:dragLeave", {});
    this.target = null;
  }

  /** At an even pace, however late a timer is and however long the display takes to answer. */
  private follow() {
    const { clock } = this.shell;
    this.followsAt = Math.max(this.followsAt + CURSOR_POLL_MS, clock.now);
    this.stopFollowing = clock.after(this.followsAt - clock.now, () => this.follow());
    this.pointer.follow().then(
      (isReleased) => {
        if (this.isEnding) return;
        this.trackCursor();
        if (!isReleased) return;
        this.stopFollowing();
        this.stopFollowing = clock.after(releaseGraceMs, this.onRelease);
      },
      () => {},
    );
  }

  private trackCursor() {
    const { preview, shell } = this;
    preview.setScreenCenter(this.pointer.point);
    const target = this.findTarget();
    preview.setVisible(!target);
    if (target) this.tellHover(target);
    else preview.setExpanded(shell.clock.now >= this.liftsAt);
  }

  private tellHover({ window }: ShellWindow) {
    const { point } = this.pointer;
    const { x, y } = window.getContentBounds();
    const [lead] = this.described;
    const hover: TabDragHover = {
      paneId: this.targetPaneId,
      tabTitle: lead?.title ?? "",
      tabFavicon: lead?.favicon ?? null,
      relX: point.x - x,
      relY: point.y - y,
    };
    window.page.send("tab:dragHover", hover);
  }

  /** All chips at once. Without a picture they are blank. */
  private async photograph() {
    const slots = this.start.tabs.map(({ slotRect }) => slotRect && toWholePixels(slotRect));
    const area = around(slots.filter((slot) => slot !== undefined));
    if (!area) return;
    const photo = await this.source.window.captureShown(area).catch(() => null);
    slots.forEach((slot, index) => {
      if (!slot || !photo) return;
      this.preview.setChip(index, photo, { ...slot, x: slot.x - area.x, y: slot.y - area.y });
    });
  }
}

function toWholePixels({ x, y, width, height }: Rect): Rect | undefined {
  const rect = {
    x: Math.round(x),
    y: Math.round(y),
    width: Math.round(width),
    height: Math.round(height),
  };
  return rect.width > 0 && rect.height > 0 ? rect : undefined;
}

function around(rects: Rect[]): Rect | null {
  if (rects.length === 0) return null;
  const x = Math.min(...rects.map((rect) => rect.x));
  const y = Math.min(...rects.map((rect) => rect.y));
  const width = Math.max(...rects.map((rect) => rect.x + rect.width)) - x;
  const height = Math.max(...rects.map((rect) => rect.y + rect.height)) - y;
  return { x, y, width, height };
}
