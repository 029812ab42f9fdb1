interface SignalsWorld {
  sendTabMessage(type: string, payload: object): void;
  __tovaneSignalsTeardown?(): void;
  __tovaneTypedInto?: Set<HTMLElement>;
  performance: { memory?: { usedJSHeapSize: number } };
}

/**
 * Runs in a web page, and tells what speaks against giving that up for a while. It uses nothing of this file, since the
 * page gets its text alone.
 */
export function watchSignals(reportsMemory: boolean) {
  const mediaDelayMs = 250;
  const memoryIntervalMs = 10_000;
  const world = globalThis as unknown as SignalsWorld;
  world.__tovaneSignalsTeardown?.();
  const listening = new AbortController();
  const { signal } = listening;
  const last = new Map<string, string>();
  const send = (type: string, payload: object) => {
    const text = JSON.stringify(payload);
    if (last.get(type) === text) return;
    last.set(type, text);
    world.sendTabMessage(type, payload);
  };
  const on = (types: string[], listener: (event: Event) => void) => {
    for (const type of types) document.addEventListener(type, listener, { signal, capture: true });
  };

  // ---- media. The site's own objects for calls can't be reached from here, but what shows their pictures can.
  let mediaTimer: ReturnType<typeof setTimeout> | undefined;
  const readMedia = () => {
    const players = [...document.querySelectorAll<HTMLMediaElement>("audio, video")];
    const isInCall = players.some(
      ({ srcObject }) =>
        srcObject instanceof MediaStream &&
        srcObject.getTracks().some(({ readyState }) => readyState === "live"),
    );
    const isHeard = players.some(({ ended, muted, paused, volume }) => {
      return !paused && !ended && !muted && volume > 0;
    });
    const isInSession = navigator.mediaSession?.playbackState === "playing";
    send("media", { isActive: isHeard || isInSession || isInCall, isCapturingMedia: isInCall });
  };
  const readMediaSoon = () => {
    clearTimeout(mediaTimer);
    mediaTimer = setTimeout(readMedia, mediaDelayMs);
  };
  on(["playing", "play", "pause", "ended", "emptied", "volumechange"], readMediaSoon);
  on(["enterpictureinpicture"], () => send("pictureInPicture", { active: true }));
  on(["leavepictureinpicture"], () => send("pictureInPicture", { active: false }));

  // ---- what was typed. Texts that the page has put there itself come back with it.
  const secretKinds = "cc-number cc-exp cc-csc cc-name cc-type one-time-code webauthn".split(" ");
  const typedInto = world.__tovaneTypedInto ?? new Set();
  world.__tovaneTypedInto = typedInto;
  const noteTyping = (target: EventTarget | null) => {
    if (!(target instanceof HTMLElement)) return;
    const kinds = (target.getAttribute("autocomplete") ?? "").split(/\s+/);
    const isSecret = target.matches("[type=password], [type=hidden]");
    if (!isSecret && !kinds.some((kind) => secretKinds.includes(kind))) typedInto.add(target);
  };
  const readForms = () => {
    const hasInput = [...typedInto].some(
      (field) => field.isConnected && ("value" in field ? field.value : field.textContent) !== "",
    );
    if (hasInput || last.has("formInput")) send("formInput", { hasInput });
  };
  on(["input", "change"], ({ target }) => {
    noteTyping(target);
    readForms();
  });
  for (const field of document.querySelectorAll<HTMLInputElement>("input:not([type]), textarea")) {
    if (field.value !== field.defaultValue) noteTyping(field);
  }

  const timer = setInterval(() => {
    // A page empties its fields without a word.
    readForms();
    const { memory } = world.performance;
    const usedJSHeapKB = Math.round((memory?.usedJSHeapSize ?? 0) / 1024);
    if (reportsMemory && usedJSHeapKB > 0) send("memory", { usedJSHeapKB });
  }, memoryIntervalMs);
  world.__tovaneSignalsTeardown = () => {
    listening.abort();
    clearTimeout(mediaTimer);
    clearInterval(timer);
  };
  readMedia();
  readForms();
}
