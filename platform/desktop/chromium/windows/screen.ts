import { setTimeout } from "node:timers/promises";
import type {
  Display,
  Emitter,
  FloatingPicture,
  PictureOptions,
  Point,
  Pointer,
  Rect,
  Rest,
  Screen,
  Size,
} from "../../contract.ts";
import { Listeners } from "../../listeners.ts";
import { packages } from "../../packages.ts";
import { displayMatching, primaryDisplay, scalePoint, scaleRect } from "../../rects.ts";
import { XPicture } from "../x11/x-picture.ts";
import type { XExtension, XServer } from "../x11/x-server.ts";

type ScreenEvents = { "display-metrics-changed": [] };

interface Crtc extends Rect {
  output: number[];
}

interface PointerAnswer {
  rootX: number;
  rootY: number;
  keyMask: number;
}

const frameMs = 16;
const screenChanges = 1;
const allPointers = 1;
const mainButton = 0x100;

/** What a headless program sees. */
const imaginaryDisplay: Display = {
  bounds: { x: 0, y: 0, width: 1920, height: 1080 },
  workArea: { x: 0, y: 0, width: 1920, height: 1080 },
};

const saverIsOn = 1;

const nothingToSee: FloatingPicture = { fill() {}, setPosition() {}, setVisible() {}, close() {} };

/** Displays and pointer, kept fresh by the X server's events so that every question has an answer. */
export class ChromiumScreen implements Screen {
  /** How many of the display's pixels Chromium takes for one. All that leaves the host is in its pixels. */
  scale = 1;
  private found = [imaginaryDisplay];
  /** In the display's pixels. */
  private cursor: Point = { x: 0, y: 0 };
  private server: XServer | null = null;
  private shape: Promise<XExtension> | null = null;
  private saver: Promise<XExtension> | null = null;
  private isFollowing = false;
  private hasMoved = false;
  private readonly listeners = new Listeners<ScreenEvents>();
  readonly on: Emitter<ScreenEvents>["on"] = (name, listener) => this.listeners.add(name, listener);

  cursorPoint(): Point {
    return scalePoint(this.cursor, 1 / this.scale);
  }

  async readPointer(): Promise<Pointer> {
    if (!this.server) return { ...this.cursorPoint(), isWithinWindows: true };
    const isPressed = await this.askPointer(this.server);
    const isWithinWindows = Boolean(process.env.WAYLAND_DISPLAY);
    return { ...this.cursorPoint(), isPressed, isWithinWindows };
  }

  async readRest(): Promise<Rest> {
    const { server } = this;
    if (!server) return { ms: 0, isCovered: false };
    this.saver ??= server.extension("screen-saver");
    const saver = await this.saver;
    const info = await saver.ask<{ idle: number; state: number }>("QueryInfo", server.root);
    return { ms: info.idle, isCovered: info.state === saverIsOn };
  }

  createPicture(options: PictureOptions): FloatingPicture {
    if (!this.server) return nothingToSee;
    this.shape ??= this.server.extension("shape");
    return new XPicture(this.server, this.shape, this.scale, options);
  }

  primaryDisplay(): Display {
    return primaryDisplay(this.displays);
  }

  displayMatching(rect: Rect): Display {
    return displayMatching(this.displays, rect);
  }

  /** The primary one comes first. */
  get displays(): Display[] {
    return this.found.map(({ bounds, workArea }) => ({
      bounds: scaleRect(bounds, 1 / this.scale),
      workArea: scaleRect(workArea, 1 / this.scale),
    }));
  }

  /** Where pages report the pointer; without an X server that is all there is. */
  notePointer(point: Point) {
    this.cursor = scalePoint(point, this.scale);
  }

  async follow(server: XServer) {
    this.server = server;
    const [randr, input, workArea] = await Promise.all([
      server.extension("randr"),
      server.extension("xinput"),
      server.atom("_NET_WORKAREA"),
    ]);
    const readDisplays = async () => {
      const displays = await readDisplaysOf(server, randr, workArea);
      const hasChanged = JSON.stringify(displays) !== JSON.stringify(this.found);
      this.found = displays;
      return hasChanged;
    };
    this.followCursor(server);
    await readDisplays();

    server.on(async ({ name, atom }) => {
      if (name.endsWith("Motion")) return this.followCursor(server);
      if (name !== "RRScreenChangeNotify" && atom !== workArea) return;
      if (await readDisplays()) this.listeners.emit("display-metrics-changed");
    });
    server.tell("ChangeWindowAttributes", server.root, {
      eventMask: packages.x11.eventMask.PropertyChange,
    });
    randr.tell("SelectInput", server.root, screenChanges);
    // Raw events come wherever the mouse is, the others when a program moves the pointer.
    const mask = ["RawMotion", "Motion"];
    input.tell("XISelectEvents", server.root, { deviceId: allPointers, mask });
  }

  /** A fast mouse moves a thousand times a second, and one place a frame is enough. */
  private async followCursor(server: XServer) {
    this.hasMoved = true;
    if (this.isFollowing) return;
    this.isFollowing = true;
    while (this.hasMoved) {
      this.hasMoved = false;
      await this.askPointer(server);
      await setTimeout(frameMs, undefined, { ref: false });
    }
    this.isFollowing = false;
  }

  /** Answers whether the main button is pressed. */
  private async askPointer(server: XServer): Promise<boolean> {
    const { rootX, rootY, keyMask } = await server.ask<PointerAnswer>("QueryPointer", server.root);
    this.cursor = { x: rootX, y: rootY };
    return (keyMask & mainButton) !== 0;
  }
}

/** The primary display comes first. */
async function readDisplaysOf(server: XServer, randr: XExtension, workAreaAtom: number) {
  const [{ crtcs }, primaryOutput, workAreas] = await Promise.all([
    randr.ask<{ crtcs: number[] }>("GetScreenResourcesCurrent", server.root),
    randr.ask<number>("GetOutputPrimary", server.root),
    server.numbers(server.root, workAreaAtom),
  ]);
  const all = await Promise.all(crtcs.map((crtc) => randr.ask<Crtc>("GetCrtcInfo", crtc, 0)));
  const shown = all.filter(({ width }) => width > 0);
  if (!shown.length) {
    // Every output is off, but windows still have a place.
    const { width, height } = await server.ask<Size>("GetGeometry", server.root);
    shown.push({ x: 0, y: 0, width, height, output: [] });
  }
  const isPrimary = ({ output }: Crtc) => Number(output.includes(primaryOutput));
  return shown
    .sort((a, b) => isPrimary(b) - isPrimary(a))
    .map(({ x, y, width, height }): Display => {
      const bounds = { x, y, width, height };
      return { bounds, workArea: intersect(bounds, workAreas) };
    });
}

/** The window manager has one work area for all displays together; without one, all is free. */
function intersect(bounds: Rect, [left, top, width, height]: number[]): Rect {
  if (left === undefined || top === undefined || !width || !height) return bounds;
  const x = Math.max(bounds.x, left);
  const y = Math.max(bounds.y, top);
  return {
    x,
    y,
    width: Math.min(bounds.x + bounds.width, left + width) - x,
    height: Math.min(bounds.y + bounds.height, top + height) - y,
  };
}
