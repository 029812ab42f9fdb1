/*
 * Sends the page of a headless Chromium to its viewers as numbered pictures and brings their input
 * back to it. Each socket gets a `FrameViewer`, which decides what is sent to it; messages from
 * the socket carry input, acknowledgements and whether the viewer is visible. Chromium records
 * only while somebody is visible, and the last picture is kept for viewers that could not take it
 * at once. The screen counts as ended when the browser's process exits.
 */
import { once } from "node:events";
import type { WebSocket } from "ws";
import { z } from "zod";
import type { DevTools, DevToolsSession } from "#shared/device/chromium/devtools.ts";
import type { LiveSessionNews, LiveSessionRequest } from "#shared/types/live-session.ts";
import { parseJson } from "../../parse-json.ts";
import { type Frame, FrameViewer } from "./frame-viewer.ts";
import { PageInput } from "./page-input.ts";
import { type Screen, type ScreenStart, screenSize, startScreenBrowser } from "./screen.ts";

const place = { x: z.number(), y: z.number() };

const input = z.discriminatedUnion("kind", [
  z.object({
    kind: z.literal("mouse"),
    action: z.enum(["move", "down", "up", "doubleClick"]),
    ...place,
    button: z.enum(["left", "middle", "right"]).optional(),
  }),
  z.object({ kind: z.literal("scroll"), ...place, deltaX: z.number(), deltaY: z.number() }),
  z.object({ kind: z.literal("key"), keys: z.array(z.string()) }),
  z.object({ kind: z.literal("clipboard"), text: z.string() }),
]);

/**
 * The shared type on the left makes the compiler object when the schema no longer fits it.
 */
const request: z.ZodType<LiveSessionRequest> = z.discriminatedUnion("type", [
  z.object({ type: z.literal("input"), input }),
  z.object({
    type: z.literal("ack"),
    frameId: z.union([z.number(), z.string()]),
    receivedAt: z.number(),
  }),
  z.object({ type: z.literal("visibility"), visible: z.boolean() }),
]);

/**
 * The page script, the binding and the handler all use this name. It is written into the script as
 * a function, so it has to be a valid identifier.
 */
const reportCopy = "tovaneCopied";

/** Runs in the page. What is copied is in the clipboard once the event is over. */
const copyListener = `for (const type of ["copy", "cut"]) {
  addEventListener(type, () => setTimeout(async () => {
    ${reportCopy}(await navigator.clipboard.readText());
  }));
}`;

/** A headless Chromium, whose page goes out as pictures. */
export class NativeScreen implements Screen {
  readonly protocol = "native";
  readonly display = "";
  private readonly viewers = new Set<FrameViewer>();
  /**
   * Kept beside the viewers because copied text goes to everyone, also to viewers that are not
   * visible.
   */
  private readonly sockets = new Set<WebSocket>();
  private readonly input: PageInput;
  private isRecording = false;
  /**
   * An empty text means that there is no picture to offer. The first real frame is number 1, just
   * above the 0 at which a `FrameViewer` begins.
   */
  private lastFrame: Frame = { id: 0, text: "" };

  private constructor(
    private readonly devTools: DevTools,
    private readonly page: DevToolsSession,
    readonly ended: Promise<void>,
    now: () => number,
  ) {
    this.input = new PageInput(page, now);
    page.on("Page.screencastFrame", ({ data, sessionId }) => {
      // At once: Chromium leaves out what changes while it waits, also when nothing changes afterwards.
      page.tell("Page.screencastFrameAck", { sessionId });
      const id = this.lastFrame.id + 1;
      this.lastFrame = {
        id,
        text: textOf({ type: "frame", frameId: id, image: data, ...screenSize }),
      };
      // A viewer that is hidden or has two unanswered frames lets this one pass and gets the
      // newest after its next message.
      for (const viewer of this.viewers) viewer.offer(this.lastFrame);
    });
    page.on("Runtime.bindingCalled", ({ name, payload }) => {
      if (name !== reportCopy) return;
      const news = textOf({ type: "clipboard", text: payload, timestamp: now() });
      for (const socket of this.sockets) socket.send(news);
    });
    // Without its page the browser shows nothing any more.
    page.on("Inspector.targetCrashed", () => this.close());
    void page.ended.then(() => this.close());
  }

  static async start({ address, folder, now }: ScreenStart): Promise<Screen> {
    const args = ["--headless", "--no-startup-window", "--hide-scrollbars"];
    const { devTools, process } = await startScreenBrowser(folder, args);
    // Listened for before the page is opened, so that an exit in the meantime is not missed.
    const ended = once(process, "exit").then(() => {});
    try {
      const page = await openPage(devTools, address);
      return new NativeScreen(devTools, page, ended, now);
    } catch (error) {
      // There is no screen yet that somebody could close, so the process has to be ended here.
      process.kill();
      throw error;
    }
  }

  show(socket: WebSocket): void {
    // Begins as not visible: nothing is sent until the viewer says that it is.
    const viewer = new FrameViewer((text) => socket.send(text));
    this.viewers.add(viewer);
    this.sockets.add(socket);
    socket.on("message", (data) => {
      // A message that does not fit the schema gives no data and is ignored.
      const { data: asked } = request.safeParse(parseJson(String(data)));
      if (asked) this.receive(viewer, asked);
    });
    socket.once("close", () => {
      this.viewers.delete(viewer);
      this.sockets.delete(socket);
      this.followViewers();
    });
  }

  close(): void {
    // Only asks; `ended` follows once the process has exited.
    this.devTools.browser.tell("Browser.close");
  }

  private receive(viewer: FrameViewer, asked: LiveSessionRequest) {
    if (asked.type === "input") {
      this.input.act(asked.input);
      return;
    }
    // An acknowledgement makes room. With frames 5 and 6 under way and 7 and 8 passed over, the
    // answer to 5 brings 8 at once, which matters when the page then stands still.
    if (asked.type === "ack") viewer.acknowledge(asked.frameId);
    else viewer.isVisible = asked.visible;
    // Before the offer below: if this starts the recording, the old picture is cleared first.
    this.followViewers();
    // What was recorded before a pause is old.
    if (this.isRecording && this.lastFrame.text) viewer.offer(this.lastFrame);
  }

  private followViewers() {
    const isWatched = [...this.viewers].some(({ isVisible }) => isVisible);
    // Each acknowledgement comes through here as well, and must not start the recording again.
    if (isWatched === this.isRecording) return;
    this.isRecording = isWatched;
    if (!isWatched) {
      this.page.tell("Page.stopScreencast");
      return;
    }
    // The count goes on, because a viewer that has had frame 7 would refuse a new frame 1.
    this.lastFrame = { id: this.lastFrame.id, text: "" };
    const { width: maxWidth, height: maxHeight } = screenSize;
    this.page.tell("Page.startScreencast", { format: "jpeg", quality: 80, maxWidth, maxHeight });
  }
}

async function openPage(devTools: DevTools, address: string): Promise<DevToolsSession> {
  const { browser } = devTools;
  const permissions = ["clipboardReadWrite" as const, "clipboardSanitizedWrite" as const];
  await browser.send("Browser.grantPermissions", { permissions });
  // Empty at first, so that all settings are in place before the real address loads.
  const target = await browser.send("Target.createTarget", { url: "about:blank" });
  const attached = await browser.send("Target.attachToTarget", { ...target, flatten: true });
  const page = devTools.session(attached.sessionId);
  const metrics = { ...screenSize, deviceScaleFactor: 1, mobile: false };
  // Set up before the navigation, so that a quick load is not missed.
  const loaded = new Promise<void>((done) => page.on("Page.loadEventFired", () => done()));
  await page.send("Page.enable");
  await page.send("Runtime.enable");
  await page.send("Emulation.setDeviceMetricsOverride", metrics);
  // The clipboard is for a page that has the keyboard.
  await page.send("Emulation.setFocusEmulationEnabled", { enabled: true });
  await page.send("Runtime.addBinding", { name: reportCopy });
  // Works only for documents that load afterwards, and calls the binding added just before.
  await page.send("Page.addScriptToEvaluateOnNewDocument", { source: copyListener });
  await page.send("Page.navigate", { url: address });
  // A page that ends before it has loaded would otherwise keep the start waiting for good.
  await Promise.race([loaded, page.ended]);
  return page;
}

function textOf(news: LiveSessionNews): string {
  return JSON.stringify(news);
}
