import type { PageOptions, Rect, View } from "../../contract.ts";
import { Listeners } from "../../listeners.ts";
import { isSameRect } from "../../rects.ts";
import type { ChromiumHost } from "../host.ts";
import { ChromiumPage, type PagePlace } from "../pages/page.ts";
import { throwWhenDestroyed } from "../pages/throw-when-destroyed.ts";
import type { FramePlace } from "./host-page.ts";
import type { ChromiumWindow } from "./window.ts";
import { clipPath } from "./window-layout.ts";

type ViewEvents = { "bounds-changed": [] };

/** Chromium paints only what lies in the window, so such a view is put beneath the window's page. */
const beneathAll = -1;

export class ChromiumView implements View {
  readonly page: ChromiumPage;
  private readonly place: PagePlace;
  private readonly listeners = new Listeners<ViewEvents>();
  private bounds: Rect = { x: 0, y: 0, width: 0, height: 0 };
  private isShown = true;
  private background = "#ffffffff";
  private radii = [0, 0, 0, 0];
  private clip: Rect[] | null = null;
  private takesPointer = true;
  /** How many need the page to paint wherever it lies. */
  private painters = 0;
  private paintsAlways: boolean;

  constructor(host: ChromiumHost, window: ChromiumWindow, options: PageOptions) {
    this.paintsAlways = options.paintWhenHidden || options.backgroundThrottling === false;
    this.place = {
      window,
      close: () => this.end(),
      setPainting: (on) => {
        this.paintsAlways = on;
        this.#change();
      },
      getPosition: () => {
        const content = this.place.window.getContentBounds();
        return { x: content.x + this.bounds.x, y: content.y + this.bounds.y };
      },
      whilePainting: async (run) => {
        this.painters++;
        await this.#change();
        try {
          return await run();
        } finally {
          this.painters--;
          await this.#change();
        }
      },
    };
    this.page = new ChromiumPage(host, options, this.place);
    window.views.add(this);
    this.page.on("did-start-loading", () => {
      this.#change();
      this.page.loads.betweenDocuments(() => this.#change());
    });
    // A document may ask something at once, and answers nothing before its question is seen.
    this.page.on("did-navigate", () => void this.#change());
  }

  on(name: "bounds-changed", listener: () => void) {
    return this.listeners.add(name, listener);
  }

  isDestroyed() {
    return this.page.isDestroyed();
  }

  setBounds(rect: Rect) {
    if (isSameRect(rect, this.bounds)) return;
    this.bounds = { ...rect };
    this.#change();
    this.listeners.emit("bounds-changed");
  }

  getBounds(): Rect {
    return { ...this.bounds };
  }

  setVisible(on: boolean) {
    this.isShown = on;
    this.#change();
  }

  setBackgroundColor(color: string) {
    this.background = color.replace(/^#(..)(.{6})$/, "#$2$1");
    this.#change();
  }

  setCornerRadius(radius: number | [number, number, number, number]) {
    this.radii = typeof radius === "number" ? Array(4).fill(radius) : radius;
    this.#change();
  }

  setClip(rects: Rect[] | null) {
    this.clip = rects;
    this.#change();
  }

  setTakesPointer(on: boolean) {
    this.takesPointer = on;
    this.#change();
  }

  /** `layer` is the view's place among the window's children; null when it is none of them. */
  placeIn({ width, height }: Rect, layer: number | null): FramePlace {
    const { bounds } = this;
    const { target, loads } = this.page;
    // What an opener has written is there to be pressed, and may fill the window.
    const isEmpty = loads.isBeginning && !target.isFilled;
    const isShown = layer !== null && this.isShown;
    const isInside =
      bounds.x < width &&
      bounds.y < height &&
      bounds.x + bounds.width > 0 &&
      bounds.y + bounds.height > 0;
    const isUnseen = !(isShown && isInside);
    // Its opener could write under the address of another site, which is on its way.
    const isBeneath =
      this.page.isLeftToOpener() || ((this.paintsAlways || this.painters > 0) && isUnseen);
    return {
      id: this.page.id,
      rect: isBeneath ? { ...bounds, x: 0, y: 0 } : bounds,
      layer: isBeneath ? beneathAll : (layer ?? 0) + 1,
      isShown: isShown || isBeneath,
      background: this.background,
      clip: clipPath(this.radii, this.clip),
      // Nobody would hear of a press there. What lies below it does.
      takesPointer: this.takesPointer && !(target.isBeingMade || isEmpty),
    };
  }

  moveTo(window: ChromiumWindow) {
    this.place.window.views.delete(this);
    this.place.window.forget(this);
    this.place.window = window;
    window.views.add(this);
    this.page.target.reopen();
  }

  end() {
    const { window } = this.place;
    this.page.end();
    window.views.delete(this);
    window.forget(this);
  }

  #change(): Promise<unknown> {
    return this.place.window.layout.change();
  }
}

throwWhenDestroyed(ChromiumView);
