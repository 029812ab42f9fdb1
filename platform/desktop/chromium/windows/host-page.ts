import type {
  DialogTexts,
  KeyPress,
  PageGone,
  PageQuestion,
  Point,
  Rect,
  TypedKey,
} from "../../contract.ts";
import type { DialogEvent } from "../pages/page-dialog.ts";
import type { FetchGate, FetchRefusal } from "../sessions/fetch-gate.ts";
import type { RequestingFrame, SignIn } from "../sessions/sign-in.ts";
import type { FullScreen } from "./full-screen.ts";
import type { PageQuestions } from "./question-card.ts";

/** How a frame lies in its window. */
export interface FramePlace {
  id: number;
  /** Null fills the window. */
  rect: Rect | null;
  /** Frames with a higher number lie above those with a lower one. */
  layer: number;
  isShown: boolean;
  background: string;
  /** A CSS shape; outside it clicks reach what lies beneath. */
  clip: string;
  /** False lets all clicks reach what lies beneath. */
  takesPointer: boolean;
}

/** A point within a frame. */
export interface FramePoint extends Point {
  id: number;
}

export type HostPageReport =
  | { type: "ready" }
  /** What lies between the frames has it. */
  | { type: "focus"; isByTab: boolean }
  /** While the keyboard was on its way from one frame to the next. */
  /** In a question that lies above the frame, unless it was let go. */
  | { type: "stray-key"; id?: number; key: KeyPress }
  | { type: "held-key" }
  /** Its process has ended; when it is back, it has no frames. */
  | { type: "crashed"; details: PageGone; isBack: Promise<void> }
  | {
      type: "load-failed";
      id: number;
      url: string;
      isMainFrame: boolean;
      errno: number;
      code: string;
    }
  | { type: "unresponsive" | "responsive"; id: number }
  /** By `alert` and the like. */
  | { type: "asks"; id: number }
  /** For itself, and not for something in it. */
  | { type: "signs-in"; id: number; isPage: boolean }
  /** The document that was refused comes once it is loaded anew. */
  | { type: "signed-in"; id: number }
  /** What the frame asks has the keyboard. */
  | { type: "answering"; id: number; isPressed: boolean }
  /** What it asks takes its turn in the frame's place. */
  | { type: "turn"; id: number; action: string; key: KeyPress }
  /** Something that a script wanted to fetch. */
  | { type: "refused"; id: number; request: FetchRefusal }
  | { type: "audible"; id: number; isAudible: boolean }
  /** The window waits under its number until `create` takes it, or `discard`. */
  | { type: "window-open"; id: number; window: number; url: string; disposition: string }
  /** By `close()`, which Chromium leaves to pages that another has opened. */
  | { type: "wants-to-close"; id: number }
  | { type: "permission"; id: number; request: number; permission: string; url: string }
  /** Asked for in the developer tools of a page. */
  | { type: "reload" }
  | { type: "close" };

/** What the program can ask of the page that a window consists of. */
export interface HostPage {
  /**
   * Where pages of the partition begin in a process of their own, `beginning` is an address in it. A number in place of
   * the frame's own address is that of a window to show.
   */
  create(
    id: number,
    partition: string,
    content: string | number,
    asksInPlace: boolean,
    beginning: string | null,
  ): void;
  /** A window that a page has opened, and that nothing is to show. */
  discard(window: number): void;
  /** Makes an empty frame ahead, which `create` takes for the same address. */
  prepare(partition: string, address: string): void;
  dismiss(address: string): void;
  remove(id: number): void;
  place(places: FramePlace[]): void;
  /** What a press at a point of the window would reach, but for what the host page itself draws there. */
  frameAt(x: number, y: number): FramePoint | null;
  focus(id: number, isElsewhere: boolean, waitsForTurn?: boolean): void;
  /** To what the page asks, if that shows. */
  offerKeys(id: number): void;
  /** Resolves when all is told that this page makes of the keys that have come. */
  settleKeys(): Promise<void>;
  /** By the clock of the system. What came after the keyboard was led on from there is for whoever has it next. */
  takeStrayKeys(askedAt: number): Promise<TypedKey[]>;
  /** It was typed in a menu, but after the press that closes that. */
  keepKey(event: KeyboardEvent): void;
  /** They come here until a frame is focused, and stay however long that takes. */
  keepKeys(): void;
  /** What is typed for a page that hangs comes here, as "stray-key" with its id. */
  standIn(id: number, isOn: boolean): void;
  reload(id: number): void;
  /** What the page asks has no answer any more: the user leads it elsewhere. */
  endQuestions(id: number): void;
  ask(id: number, text: string, action: string): Promise<boolean>;
  /** The user leads the page elsewhere, which may ask for a password although they have declined before. */
  letSignIn(id: number): void;
  /** What the page asks now; null for nothing. */
  question(id: number): PageQuestion | null;
  answerQuestion(id: number, isAgreed: boolean, text?: string): PageQuestion | null;
  setMuted(id: number, isMuted: boolean): void;
  setZoom(id: number, factor: number): void;
  whenFilled(): Promise<void>;
  /** Only as if the user had caused it, and once the frame fills the window: whatever does so last makes all else inert. */
  enterFullScreen(id: number): Promise<void>;
  leaveFullScreen(): Promise<void>;
  setName(id: number, name: string): void;
  /** Of the frame's whole partition. */
  clearCache(id: number): Promise<void>;
  answerPermission(request: number, isAllowed: boolean): void;
  /** What the host page draws itself is light or dark by the scheme. */
  setBackground(color: string, scheme: string): void;
  setBar(title: string | null): void;
  /** For the next dialog or bar. */
  setTexts(texts: DialogTexts): void;
}

interface ControlledFrame extends RequestingFrame {
  src: string;
  reload(): void;
  setAudioMuted(isMuted: boolean): void;
  setZoomMode(mode: "disabled" | "per-view"): void;
  setZoom(factor: number): void;
  clearData(options: object, types: object): Promise<void>;
}

interface OpenedWindow {
  attach(frame: HTMLElement): void;
  discard(): void;
}

type FrameEvent = Event & {
  url: string;
  isTopLevel: boolean;
  code: number;
  reason: string;
  audible: boolean;
  targetUrl: string;
  windowOpenDisposition: string;
  permission: string;
  window: OpenedWindow;
  request: { allow(): void; deny(): void; url?: string; origin?: string };
};

/** Runs in the host page, and answers to the name `hostPage` there. */
export function runHostPage() {
  // Chromium runs this also in frames before their own page takes them over, and in what stands
  // in the window before the host page.
  if (window.top !== window || location.protocol !== "isolated-app:") return;
  const { hostReport, fullScreen, signIn, fetchGate, showPageDialog, pageQuestions } =
    globalThis as unknown as {
      hostReport(text: string): void;
      fullScreen: FullScreen;
      signIn: SignIn;
      fetchGate: FetchGate;
      /** Missing where no user could answer. */
      showPageDialog?(frame: HTMLElement, event: DialogEvent): void;
      pageQuestions?: PageQuestions;
    };
  const report = (event: HostPageReport) => hostReport(JSON.stringify(event));
  const frames = new Map<number, ControlledFrame>();
  /**
   * By partition: an empty frame, so that the process in which all others begin stays. Chromium would
   * start it anew for each of them. A new frame shares that process only with the partition's first.
   */
  const beginnings = new Map<string, ControlledFrame>();
  /** The frames that wait for a page, by their addresses. */
  const ready = new Map<string | number, ControlledFrame>();
  const zooms = new Map<number, number>();
  const windows = new Map<number, OpenedWindow>();
  let lastWindow = 0;
  const permissions = new Map<number, FrameEvent["request"]>();
  let lastPermission = 0;
  let bar: HTMLElement | null = null;

  /** Later nobody misses them. A busy machine takes its time. */
  const longestStrayMs = 3000;
  let strayKeys: { key: TypedKey; pressedAt: number }[] = [];
  let keepsStray = false;
  /** When the keyboard was led from one page to another. */
  let leads: number[] = [];
  let ledTo = 0;
  const isRecent = ({ pressedAt }: { pressedAt: number }) =>
    pressedAt > performance.now() - longestStrayMs;
  /** What an input method has taken has no name, and typed again it would write nothing. */
  const unkept = /^(Shift|Control|Alt|AltGraph|Meta|CapsLock|Dead|Process)$/;
  const typedKeyOf = (event: KeyboardEvent): TypedKey => {
    const { key, code, keyCode, shiftKey: shift } = event;
    const isSign = event.getModifierState("AltGraph");
    return {
      ...{ key, code, keyCode, shift },
      meta: event.metaKey,
      control: event.ctrlKey && !isSign,
      alt: event.altKey && !isSign,
    };
  };
  /** Its repeats are for the page that has heard of the press. */
  const isHeldSinceBefore = ({ repeat, code }: KeyboardEvent) =>
    repeat && strayKeys.at(-1)?.key.code !== code;
  /** The host page itself has fields too, in its menus and dialogs. */
  const isStray = ({ isTrusted, target }: Event) =>
    isTrusted && target instanceof HTMLElement && target.matches("body, controlledframe");
  const keepKey = (event: KeyboardEvent) => {
    if (unkept.test(event.key)) return;
    strayKeys.push({ key: typedKeyOf(event), pressedAt: event.timeStamp });
  };
  const noteStray = (event: KeyboardEvent) => {
    if (!isStray(event)) return;
    if (event.type === "keyup") {
      const place = { isMainFrame: false, isEditable: true };
      report({ type: "stray-key", key: { type: "keyUp", ...typedKeyOf(event), ...place } });
    } else if (!isHeldSinceBefore(event)) {
      keepKey(event);
    }
  };

  const zoomFrame = (id: number, frame: ControlledFrame) => {
    const zoom = zooms.get(id);
    // No key of the program would take back what Control and the wheel do.
    frame.setZoomMode(zoom ? "per-view" : "disabled");
    if (zoom) frame.setZoom(zoom);
  };
  const listen = (id: number, frame: ControlledFrame) => {
    const on = (name: string, handle: (event: FrameEvent) => void) =>
      frame.addEventListener(name, (event) => handle(event as FrameEvent));
    on("loadcommit", ({ isTopLevel, url }) => {
      zoomFrame(id, frame);
      if (isTopLevel) frame.dispatchEvent(new CustomEvent("arrives", { detail: url }));
    });
    on("loadabort", ({ url, isTopLevel, code, reason }) =>
      report({ type: "load-failed", id, url, isMainFrame: isTopLevel, errno: code, code: reason }),
    );
    on("key-above", (event) => {
      const pressed = (event as Event as CustomEvent<KeyboardEvent>).detail;
      const place = { isMainFrame: true, isEditable: true };
      report({ type: "stray-key", id, key: { type: "keyDown", ...typedKeyOf(pressed), ...place } });
    });
    on("unresponsive", () => report({ type: "unresponsive", id }));
    on("responsive", () => report({ type: "responsive", id }));
    on("audiostatechanged", ({ audible }) => report({ type: "audible", id, isAudible: audible }));
    on("newwindow", (event) => {
      event.preventDefault();
      const number = ++lastWindow;
      windows.set(number, event.window);
      const { targetUrl: url, windowOpenDisposition: disposition } = event;
      report({ type: "window-open", id, window: number, url, disposition });
    });
    on("close", () => report({ type: "wants-to-close", id }));
    on("dialog", (event) => {
      showPageDialog?.(frame, event as unknown as DialogEvent);
      report({ type: "asks", id });
    });
    on("signs-in", (event) => {
      const { detail: isPage } = event as Event as CustomEvent<boolean>;
      report({ type: "signs-in", id, isPage });
    });
    on("refuses", (event) => {
      const { detail } = event as Event as CustomEvent<FetchRefusal>;
      report({ type: "refused", id, request: detail });
    });
    on("signed-in", () => report({ type: "signed-in", id }));
    on("turn", (event) => {
      const { action, pressed } = (event as Event as CustomEvent).detail;
      const place = { isMainFrame: true, isEditable: true };
      report({
        type: "turn",
        id,
        action,
        key: { type: "keyDown", ...typedKeyOf(pressed), ...place },
      });
    });
    on("answering", (event) => {
      const isPressed = (event as Event as CustomEvent<boolean>).detail;
      report({ type: "answering", id, isPressed });
    });
    on("permissionrequest", (event) => {
      event.preventDefault();
      const request = ++lastPermission;
      permissions.set(request, event.request);
      const { permission, url } = event;
      const asking = event.request.url ?? event.request.origin ?? url;
      report({ type: "permission", id, request, permission, url: asking });
    });
  };

  const standIns = new WeakSet<HTMLElement>();
  const standInFor = (frame: ControlledFrame) => {
    const standIn = document.createElement("div");
    standIn.tabIndex = -1;
    standIn.style.cssText = "position: absolute; outline: 0";
    standIn.addEventListener("keydown", (event) => {
      event.preventDefault();
      if (unkept.test(event.key)) return;
      frame.dispatchEvent(new CustomEvent("key-above", { detail: event }));
    });
    const takeKeys = (event: Event) => {
      event.preventDefault();
      standIn.focus();
    };
    const end = () => {
      const hasKeys = document.activeElement === standIn;
      standIns.delete(frame);
      frame.removeEventListener("take-keys", takeKeys);
      standIn.remove();
      if (!hasKeys) return;
      // What it asks by now has them in its place.
      if (frame.dispatchEvent(new Event("take-keys", { cancelable: true }))) frame.focus();
    };
    standIns.add(frame);
    frame.addEventListener("take-keys", takeKeys);
    frame.addEventListener("answers", end, { once: true });
    frame.after(standIn);
  };

  const createFrame = (partition: string) => {
    const frame = document.createElement("controlledframe") as ControlledFrame;
    frame.partition = partition;
    signIn.follow(frame);
    fetchGate.follow(frame);
    // Else Tab would lead from a page into the next one, also into one that nobody sees.
    frame.tabIndex = -1;
    frame.setAttribute("allowtransparency", "");
    frame.style.cssText =
      "position: absolute; margin: 0; border: 0; padding: 0; overflow: hidden; visibility: hidden";
    return frame;
  };
  const show = (frame: ControlledFrame, content: string | number) => {
    if (typeof content === "string") frame.src = content;
    document.body.lastElementChild?.before(frame);
    if (typeof content === "string") return;
    windows.get(content)?.attach(frame);
    windows.delete(content);
  };

  const api: HostPage = {
    create(id, partition, content, asksInPlace, beginning) {
      if (beginning && !beginnings.has(partition)) {
        const kept = createFrame(partition);
        beginnings.set(partition, kept);
        show(kept, beginning);
      }
      const waiting = ready.get(content);
      ready.delete(content);
      const frame = waiting ?? createFrame(partition);
      frame.toggleAttribute("asks-in-place", asksInPlace);
      listen(id, frame);
      frames.set(id, frame);
      if (!waiting) show(frame, content);
    },
    discard(window) {
      windows.get(window)?.discard();
      windows.delete(window);
    },
    prepare(partition, address) {
      const frame = createFrame(partition);
      ready.set(address, frame);
      show(frame, address);
    },
    dismiss(address) {
      ready.get(address)?.remove();
      ready.delete(address);
    },
    remove(id) {
      const frame = frames.get(id);
      if (frame && fullScreen.isFilledBy(frame)) void fullScreen.leave();
      frames.delete(id);
      zooms.delete(id);
      frame?.remove();
      frame?.dispatchEvent(new Event("removed"));
      const { partition = "" } = frame ?? {};
      if ([...frames.values()].some((other) => other.partition === partition)) return;
      beginnings.get(partition)?.remove();
      beginnings.delete(partition);
    },
    frameAt(x, y) {
      for (const element of document.elementsFromPoint(x, y)) {
        const { left, top } = element.getBoundingClientRect();
        for (const [id, frame] of frames)
          if (frame === element) return { id, x: x - left, y: y - top };
      }
      return null;
    },
    place(places) {
      for (const { id, rect, layer, isShown, background, clip, takesPointer } of places) {
        const frame = frames.get(id);
        if (!frame) continue;
        const { style } = frame;
        const top = bar?.offsetHeight ?? 0;
        style.left = `${rect?.x ?? 0}px`;
        style.top = `${top + (rect?.y ?? 0)}px`;
        style.width = rect ? `${rect.width}px` : "100%";
        style.height = rect ? `${rect.height}px` : `calc(100% - ${top}px)`;
        style.zIndex = String(layer);
        style.visibility = isShown ? "visible" : "hidden";
        style.background = background;
        style.clipPath = clip;
        style.pointerEvents = takesPointer ? "" : "none";
        frame.dispatchEvent(new Event("placed"));
      }
      fullScreen.arrange();
    },
    focus(id, isElsewhere, waitsForTurn) {
      if (id !== ledTo) leads.push(performance.now());
      ledTo = id;
      const frame = frames.get(id);
      frame?.toggleAttribute("waits-for-turn", waitsForTurn === true);
      // What the page asks has the keys in its place.
      if (frame && !frame.dispatchEvent(new Event("take-keys", { cancelable: true }))) return;
      // A press in one frame leaves another the active element, which can't be focused again.
      if (isElsewhere && document.activeElement === frame) frame?.blur();
      frame?.focus();
      fullScreen.shareEscape();
    },
    offerKeys: (id) =>
      void frames.get(id)?.dispatchEvent(new Event("take-keys", { cancelable: true })),
    settleKeys: () => new Promise((resolve) => setTimeout(resolve)),
    async takeStrayKeys(askedAt) {
      // One may have come, and wait for its turn.
      await api.settleKeys();
      const now = performance.now();
      if (!keepsStray) strayKeys = strayKeys.filter(isRecent);
      // Both count whole milliseconds.
      const asked = now - (Date.now() - askedAt) + 1;
      leads = leads.filter((ledAt) => ledAt > asked);
      const [latest = now] = keepsStray ? [] : leads;
      keepsStray = false;
      const taken = strayKeys.filter(({ pressedAt }) => pressedAt <= latest);
      strayKeys = strayKeys.filter(({ pressedAt }) => pressedAt > latest);
      return taken.map(({ key }) => key);
    },
    keepKey,
    keepKeys() {
      if (!keepsStray) strayKeys = strayKeys.filter(isRecent);
      keepsStray = true;
      if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
    },
    standIn(id, isOn) {
      const frame = frames.get(id);
      if (!isOn) frame?.dispatchEvent(new Event("answers"));
      else if (frame && !standIns.has(frame)) standInFor(frame);
    },
    reload: (id) => frames.get(id)?.reload(),
    ask: (id, messageText, action) =>
      new Promise((resolve) => {
        const frame = frames.get(id);
        if (!frame || !showPageDialog) return resolve(false);
        const dialog = { ok: () => resolve(true), cancel: () => resolve(false) };
        const question = { messageType: "confirm" as const, messageText, action, dialog };
        showPageDialog(frame, Object.assign(new Event("ask"), question));
        report({ type: "asks", id });
      }),
    question: (id) => pageQuestions?.find(frames.get(id)) ?? null,
    answerQuestion: (id, ...answer) => pageQuestions?.answer(frames.get(id), ...answer) ?? null,
    endQuestions: (id) => void frames.get(id)?.dispatchEvent(new Event("leave")),
    letSignIn(id) {
      const frame = frames.get(id);
      if (frame) signIn.allow(frame);
    },
    setMuted: (id, isMuted) => frames.get(id)?.setAudioMuted(isMuted),
    setZoom(id, factor) {
      zooms.set(id, factor);
      const frame = frames.get(id);
      if (frame) zoomFrame(id, frame);
    },
    whenFilled: () => fullScreen.whenFilled(),
    async enterFullScreen(id) {
      const frame = frames.get(id);
      if (frame) await fullScreen.enter(frame);
    },
    leaveFullScreen: () => fullScreen.leave(),
    setName(id, name) {
      const frame = frames.get(id);
      if (frame) frame.ariaLabel = name;
    },
    async clearCache(id) {
      await frames.get(id)?.clearData({ since: 0 }, { cache: true });
    },
    answerPermission(request, isAllowed) {
      const asked = permissions.get(request);
      permissions.delete(request);
      if (isAllowed) asked?.allow();
      else asked?.deny();
    },
    setBackground(color, scheme) {
      document.body.style.background = color;
      // A scheme of the host page's own would put a ground behind views that let the page shine through.
      document.body.style.setProperty("--page-scheme", scheme);
      document.querySelector("meta[name=theme-color]")?.setAttribute("content", color);
    },
    setTexts(texts) {
      Object.assign(globalThis, { dialogTexts: texts });
    },
    setBar(title) {
      bar?.remove();
      bar = null;
      if (title === null) return;
      bar = document.createElement("header");
      bar.style.cssText =
        "display: flex; height: 32px; font: 13px/32px system-ui; color: #888; app-region: drag";
      const text = document.createElement("span");
      text.textContent = title;
      text.style.cssText = "flex: 1; padding-left: 12px; overflow: hidden; white-space: nowrap";
      const close = document.createElement("button");
      close.textContent = "✕";
      const { dialogTexts } = globalThis as { dialogTexts?: DialogTexts };
      close.ariaLabel = dialogTexts?.close ?? "Close";
      close.style.cssText =
        "width: 40px; border: 0; background: none; color: inherit; app-region: no-drag";
      close.addEventListener("click", () => report({ type: "close" }));
      bar.append(text, close);
      document.body.prepend(bar);
    },
  };
  Object.assign(globalThis, { hostPage: api });

  const noteHeld = (event: KeyboardEvent) => {
    const isHeld = event.location === KeyboardEvent.DOM_KEY_LOCATION_LEFT;
    if (!event.isTrusted || !isHeld || unkept.test(event.key)) return;
    const tell = () => report({ type: "held-key" });
    // The program would act on it at once, and then a page that gets it from here.
    if (isStray(event)) tell();
    // By then a dialog has told whether the key is for the program.
    else setTimeout(tell);
  };
  addEventListener("keydown", noteHeld, true);
  addEventListener("keydown", noteStray);
  addEventListener("keyup", noteStray);

  // The user closes the window by the system. Chromium would ask, and the program hears that and decides.
  addEventListener("beforeunload", (event) => event.preventDefault());

  // Chromium has one of its own, also for the press that closes one of ours.
  addEventListener("contextmenu", (event) => event.preventDefault());

  // What lies between the frames can get the keyboard too. When the window opens it does, and on a busy
  // machine that is over before this runs.
  const offerKeyboard = () => {
    if (document.activeElement === document.body) report({ type: "focus", isByTab: false });
  };
  // Tab leaves a page at its end. It ends here, and the page gets the keyboard back.
  const addEdges = () => {
    for (const place of ["prepend", "append"] as const) {
      const edge = document.createElement("i");
      edge.tabIndex = 0;
      edge.addEventListener("focus", () => report({ type: "focus", isByTab: true }));
      document.body[place](edge);
    }
  };
  const begin = () => {
    addEdges();
    report({ type: "ready" });
    offerKeyboard();
  };
  // A press in a question's field gives the keyboard first to the window, then to the field.
  addEventListener("focus", () => setTimeout(offerKeyboard));
  if (document.readyState === "loading") addEventListener("DOMContentLoaded", begin);
  else begin();
}
