import type { ContextMenuDetails, PointerEventType } from "../../contract.ts";

/** What a page's documents tell the program. */
export type PageReport =
  | { type: "document"; status: number }
  | { type: "title"; title: string }
  | { type: "theme-color"; color: string | null }
  | { type: "background"; color: string; scheme: string }
  | { type: "focus" }
  | { type: "filling"; fillsWindow: boolean }
  /** The place is one on the screen, and the time that of the press, however late the page hears of it. */
  | { type: "mouse-down"; x: number; y: number; at: number }
  /** A key by which the user may open something. */
  | { type: "press" }
  /** The page wants to open an address that is no web address. */
  | { type: "link"; url: string }
  | { type: "pointer"; event: PointerEventType; x: number; y: number }
  | { type: "context-menu"; details: ContextMenuDetails }
  | { type: "menu-chord" }
  /** The user moves the window by a region of the page; the place is one on the screen. */
  | { type: "drag"; isStart: boolean; x: number; y: number };

/** The world of our own beside the page's, whose globals the page cannot see. */
export const agentWorld = "desktop";

interface AgentGlobals {
  hostReport(text: string): void;
}

/** Tells where the user works, also while a page is still blank. */
export function runPlaceAgent() {
  const { hostReport } = globalThis as unknown as AgentGlobals;
  const report = (event: PageReport) => hostReport(JSON.stringify(event));
  // A page could make up events, but these tell what the user does.
  const tellPress = ({ isTrusted, screenX: x, screenY: y, timeStamp }: MouseEvent) =>
    isTrusted &&
    report({ type: "mouse-down", x, y, at: Date.now() - performance.now() + timeStamp });
  addEventListener("mousedown", tellPress, true);
  // On a disabled button no other event tells of the press, which leads the keyboard here all the same.
  const tellDisabled = (event: PointerEvent) =>
    (event.target as Element).closest?.(":disabled") && tellPress(event);
  addEventListener("pointerdown", tellDisabled, true);
  addEventListener("focus", ({ isTrusted }) => isTrusted && report({ type: "focus" }));
}

/** Runs in every document before its scripts, in the agent's world. */
export function runPageAgent() {
  const { hostReport } = globalThis as unknown as AgentGlobals;
  const report = (event: PageReport) => hostReport(JSON.stringify(event));
  const isTop = window.top === window;
  /** Only so long after it has come back the keyboard can still be on its way. */
  const returnMs = 1000;

  // A menu takes the keyboard from the whole page, as another page does. Afterwards Chromium gives that to the page's own
  // document, and forgets the embedded page that had it and the field in there.
  let hasKeys = document.hasFocus();
  let focused: Element | null = null;
  let returnedAt = Number.NEGATIVE_INFINITY;
  const giveBack = () => {
    // An embedded page that has it already would lose it to this document, which gives it back, and so on without end.
    if (!hasKeys) return;
    const { activeElement, body } = document;
    if (activeElement !== body && activeElement !== focused) return;
    if (!(focused instanceof HTMLElement)) return;
    // It may still count as focused while its page has no keys.
    if (focused instanceof HTMLIFrameElement) focused.blur();
    focused.focus({ preventScroll: true });
  };
  addEventListener("blur", () => {
    if (!hasKeys) return;
    hasKeys = false;
    // Who is quick has chosen from the menu before the next step, and the field is lost by then.
    const isInField = document.activeElement !== document.body;
    if (isInField) focused = document.activeElement;
    // An embedded page that takes the keyboard is the focused element only then.
    setTimeout(() => {
      const { activeElement, body } = document;
      // With the keyboard that only passed through, the field is lost, and is still to get it back.
      const hasPassed = performance.now() - returnedAt < returnMs;
      if (activeElement !== body || !(isInField || hasPassed)) focused = activeElement;
    });
  });
  addEventListener("focus", () => {
    hasKeys = true;
    if (isTop) return;
    // The whole page gets the keyboard back. Chromium may lead it here first, and then to the page's own document.
    const isReturn = focused !== document.body && focused === document.activeElement;
    if (isReturn) returnedAt = performance.now();
    // A document that only frames another one never has the keyboard before that, and so no blur to remember it by.
    const [only, ...others] = document.querySelectorAll("body > :not(script, style)");
    if (only instanceof HTMLIFrameElement && others.length === 0) focused = only;
    // Chromium is still about to give the keyboard to this document itself.
    if (focused instanceof HTMLIFrameElement) setTimeout(giveBack);
    else giveBack();
  });
  addEventListener("desktop-keyboard-back", () => {
    const soon = () => setTimeout(giveBack);
    if (hasKeys) soon();
    // A press that comes later leads where it says.
    else addEventListener("focus", soon, { once: true, signal: AbortSignal.timeout(returnMs) });
  });
  const onKeyDown = (event: KeyboardEvent) => {
    const [target] = event.composedPath();
    const isInText = target instanceof Element && target.matches(":read-write");
    // What is typed into a text presses nothing. Elsewhere a letter may be a command of the site, and other keys scroll.
    const isPress = event.key === "Enter" || (event.key.length === 1 && !isInText);
    if (event.isTrusted && isPress) report({ type: "press" });
  };
  addEventListener("keydown", onKeyDown, true);

  // Such a click would replace the page by an error document, and no request is made for it.
  const { navigation } = window as unknown as { navigation?: EventTarget };
  navigation?.addEventListener("navigate", (event) => {
    const { destination, cancelable } = event as Event & { destination: { url: string } };
    if (!cancelable || /^(https?|about|blob|data|javascript|file):/.test(destination.url)) return;
    event.preventDefault();
    report({ type: "link", url: destination.url });
  });

  // What a form sends to a new window is lost on the way, unless that leads back to it. Chromium looks at this after the
  // event, which comes also when a script submits the form.
  addEventListener(
    "formdata",
    ({ target: form, formData }) => {
      if (!(form instanceof HTMLFormElement)) return;
      if (form.getAttribute("method")?.toLowerCase() !== "post") return;
      const target = form.getAttribute("target")?.toLowerCase() ?? "";
      if (!["", "_self", "_parent", "_top"].includes(target)) {
        const entries = [...formData];
        for (const [name] of entries) formData.delete(name);
        for (const [name, value] of entries) {
          if (typeof value === "string") formData.append(name, value);
          // The program is told what a copy holds, and of a file on the disk nothing.
          else formData.append(name, new File([value], value.name, { type: value.type }));
        }
      }
      // From a new tab the program itself takes the way back. With one that tells no address, it would go along.
      const rel = form.getAttribute("rel") ?? "";
      if (rel && (target !== "_blank" || /noreferrer/i.test(rel))) return;
      form.setAttribute("rel", "opener");
      setTimeout(() => (rel ? form.setAttribute("rel", rel) : form.removeAttribute("rel")));
    },
    true,
  );

  // Chromium knows the key for it, and not this chord.
  addEventListener("keydown", (event) => {
    const { altKey, ctrlKey, isTrusted, key, metaKey, shiftKey } = event;
    const isChord = key === "F10" && shiftKey && !altKey && !ctrlKey && !metaKey;
    if (!isChord || !isTrusted || event.defaultPrevented) return;
    event.preventDefault();
    report({ type: "menu-chord" });
  });

  addEventListener("contextmenu", (event) => {
    if (event.defaultPrevented || !event.isTrusted) return;
    event.preventDefault();
    const path = event.composedPath().filter((node) => node instanceof Element);
    const find = <Type extends Element>(selector: string) =>
      path.find((element) => element.matches(selector)) as Type | undefined;
    const { href = "" } = find<HTMLAnchorElement | HTMLAreaElement | SVGAElement>("a, area") ?? {};
    // In a drawing it is as its author has written it.
    const address = typeof href === "string" ? href : href.baseVal;
    const media = find<HTMLImageElement | HTMLMediaElement>("img, video, audio, canvas");
    const field = find<HTMLInputElement | HTMLTextAreaElement>("input, textarea");
    const selectedInField = field?.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0);
    const types = { IMG: "image", VIDEO: "video", AUDIO: "audio", CANVAS: "canvas" } as const;
    const details: ContextMenuDetails = {
      x: event.clientX,
      y: event.clientY,
      frameURL: location.href,
      linkURL: address && (URL.parse(address, document.baseURI)?.href ?? address),
      srcURL: media?.currentSrc ?? "",
      mediaType: types[media?.tagName as keyof typeof types] ?? "none",
      isEditable: path[0]?.matches(":read-write") === true,
      selectionText: selectedInField || String(getSelection() ?? ""),
      isByKey: event.button < 0,
    };
    if (media instanceof HTMLMediaElement) {
      details.mediaFlags = {
        isPaused: media.paused,
        isMuted: media.muted,
        isLooping: media.loop,
        isControlsVisible: media.controls,
        canLoop: true,
        // Without them nothing is left of a sound that could be clicked.
        canToggleControls: media instanceof HTMLVideoElement,
        hasAudio: !media.error,
      };
    }
    report({ type: "context-menu", details });
  });

  if (!isTop) return;

  const [navigationTiming] = performance.getEntriesByType("navigation");
  const { responseStatus = 0 } = (navigationTiming ?? {}) as { responseStatus?: number };
  report({ type: "document", status: responseStatus });

  // Ahead of the page's own listeners, which could keep it from here.
  addEventListener(
    "fullscreenchange",
    () => report({ type: "filling", fillsWindow: document.fullscreenElement !== null }),
    true,
  );

  let title = "";
  let color: string | null = null;
  const readHead = () => {
    if (title !== document.title) {
      title = document.title;
      report({ type: "title", title });
    }
    const meta = document.querySelector<HTMLMetaElement>("meta[name=theme-color]");
    const shown = meta?.content || null;
    if (color !== shown) {
      color = shown;
      report({ type: "theme-color", color });
    }
  };
  addEventListener("DOMContentLoaded", () => {
    readHead();
    const options = { childList: true, subtree: true, characterData: true, attributes: true };
    if (document.head) new MutationObserver(readHead).observe(document.head, options);
  });

  // Chromium draws a border around the page, which would keep the colour of another theme.
  let background = "";
  let scheme = "";
  const readBackground = () => {
    const [root, body] = [document.documentElement, document.body].map(
      (element) => element && getComputedStyle(element),
    );
    const colors = [root?.backgroundColor, body?.backgroundColor];
    const shown = colors.find((color) => color && !/^rgba.*, 0\)$/.test(color));
    const shownScheme = root?.colorScheme ?? "";
    if (!shown || (shown === background && shownScheme === scheme)) return;
    background = shown;
    scheme = shownScheme;
    report({ type: "background", color: shown, scheme });
  };
  // Before the page's own callbacks of its first frame, of which one may have the window shown.
  requestAnimationFrame(() => {
    readBackground();
    new MutationObserver(readBackground).observe(document.documentElement, { attributes: true });
  });

  // Regions by which the user moves the window have no effect of their own in a view.
  const isDragRegion = (event: MouseEvent) => {
    for (const node of event.composedPath()) {
      if (!(node instanceof Element)) continue;
      const region = getComputedStyle(node).getPropertyValue("app-region");
      if (region === "drag" || region === "no-drag") return region === "drag";
    }
    return false;
  };
  const drag = (event: MouseEvent, isStart = false) =>
    report({ type: "drag", isStart, x: event.screenX, y: event.screenY });
  const move = (event: MouseEvent) => {
    if (!event.isTrusted) return;
    if (event.buttons & 1) drag(event);
    else removeEventListener("mousemove", move, true);
  };
  addEventListener(
    "mousedown",
    (event) => {
      if (!event.isTrusted || event.button !== 0 || !isDragRegion(event)) return;
      drag(event, true);
      addEventListener("mousemove", move, true);
    },
    true,
  );
}

/** Runs in the agent's world once somebody wants to follow the pointer. */
export function runPointerAgent() {
  const { hostReport } = globalThis as unknown as AgentGlobals;
  const events: Record<string, PointerEventType> = {
    mouseup: "mouseUp",
    mouseover: "mouseEnter",
    mousemove: "mouseMove",
    mouseout: "mouseLeave",
  };
  for (const [name, event] of Object.entries(events)) {
    const report = ({ isTrusted, clientX: x, clientY: y, relatedTarget }: MouseEvent) => {
      if (!isTrusted) return;
      // Only the borders of the page count, not those of its elements.
      if ((name === "mouseover" || name === "mouseout") && relatedTarget) return;
      const pointer: PageReport = { type: "pointer", event, x, y };
      hostReport(JSON.stringify(pointer));
    };
    addEventListener(name, report as EventListener, true);
  }
}
