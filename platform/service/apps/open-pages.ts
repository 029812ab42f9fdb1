import type { ServiceParts } from "../parts.ts";

/** How often is looked whether anybody still looks at a preview. */
const lookEveryMs = 2000;

/** Keeps a line open that says nothing, and finds out that its page has gone. */
const beatMs = 15_000;

interface OpenPage {
  /** What it shows. */
  build: string;
  say(text: string): void;
}

type Parts = Pick<ServiceParts, "appPreviews" | "clock" | "rows">;

/** The pages of previews that somebody has open. They load again after each build, and without any a preview pauses. */
export class OpenPages {
  /** By the rows of their components. */
  private readonly pages = new Map<string, Set<OpenPage>>();
  private readonly builds = new Map<string, string>();
  /** Of scripts in pages of the newest builds. */
  private readonly errors = new Map<string, string>();
  private cancelLook: (() => void) | null = null;
  private isClosed = false;

  constructor(private readonly parts: Parts) {}

  start(): void {
    this.parts.appPreviews.onChange(() => this.lookLater());
  }

  close(): void {
    this.isClosed = true;
    this.cancelLook?.();
  }

  /** What a page hears as long as it is open. */
  follow(componentId: string, build: string): ReadableStream<string> {
    const { clock } = this.parts;
    const pages = this.pages.get(componentId) ?? new Set();
    this.pages.set(componentId, pages);
    let leave = () => {};
    return new ReadableStream({
      start: (controller) => {
        const page = { build, say: (text: string) => controller.enqueue(text) };
        pages.add(page);
        this.noteSeen(componentId);
        let cancelBeat = () => {};
        const beat = () => {
          page.say(":\n\n");
          cancelBeat = clock.after(beatMs, beat);
        };
        beat();
        leave = () => {
          cancelBeat();
          pages.delete(page);
          this.noteSeen(componentId);
        };
        const newest = this.builds.get(componentId);
        if (newest && newest !== build) page.say("data: reload\n\n");
      },
      cancel: () => leave(),
    });
  }

  /** Whether somebody looks at a preview that runs on this computer. */
  isSeenOn(computerId: string): boolean {
    const rows = this.parts.appPreviews.rowsOn(computerId);
    return rows.some(({ id }) => this.isOpen(id));
  }

  isOpen(componentId: string): boolean {
    return (this.pages.get(componentId)?.size ?? 0) > 0;
  }

  errorIn(componentId: string): string | null {
    return this.errors.get(componentId) ?? null;
  }

  /** A page is about to begin, or has failed. */
  noteError(componentId: string, error: string | null, build?: string): void {
    if (error === null) this.errors.delete(componentId);
    else if (build === this.builds.get(componentId)) this.errors.set(componentId, error);
  }

  noteBuild(componentId: string, build: string): void {
    if (this.builds.get(componentId) !== build) this.errors.delete(componentId);
    this.builds.set(componentId, build);
    for (const page of this.pages.get(componentId) ?? []) {
      if (page.build !== build) page.say("data: reload\n\n");
    }
  }

  noteSeen(componentId: string): void {
    const { clock, rows } = this.parts;
    // Pages leave when the service ends.
    if (this.isClosed || !rows.read("app_runtimes", componentId)) return;
    rows.write("app_runtimes", componentId, { last_accessed_at: clock.now() });
  }

  private lookLater() {
    const { appPreviews, clock } = this.parts;
    if (this.cancelLook || appPreviews.active.length === 0) return;
    this.cancelLook = clock.after(lookEveryMs, () => {
      this.cancelLook = null;
      this.pauseUnseen();
      this.lookLater();
    });
  }

  private pauseUnseen() {
    const { appPreviews, clock } = this.parts;
    const { active } = appPreviews;
    for (const appId of new Set(active.map(({ drive_item_id }) => String(drive_item_id)))) {
      const parts = active.filter(({ drive_item_id }) => drive_item_id === appId);
      const isSeen = parts.some(({ id }) => this.isOpen(id));
      const lastSeenAt = Math.max(
        ...parts.flatMap((row) => [Number(row.attempt_started_at), Number(row.last_accessed_at)]),
      );
      const limits = parts.map((row) => Number(row.idle_stop_after_ms)).filter((ms) => ms > 0);
      if (!isSeen && clock.now() - lastSeenAt >= Math.min(...limits)) appPreviews.pause(appId);
    }
  }
}
