/** Where the questions of pages go that ask in their own place. */
export interface DialogPlaces {
  isSeen(frame: HTMLElement): boolean;
  /**
   * Lies just above the frame, wherever that goes, until its last question is answered. Hears "seen" when another one
   * may lie under the pointer than before.
   */
  over(frame: HTMLElement): HTMLElement;
  /** Gives the keyboard to the first question there. */
  takeKeys(place: HTMLElement): void;
}

/** Runs in the host page, before `installPageDialogs`. */
export function installDialogPlaces() {
  const places = new WeakMap<HTMLElement, HTMLElement>();
  const pressMs = 100;
  const busyPressMs = 1000;

  const isSeen = ({ style }: HTMLElement) => {
    const [left = 0, top = 0, width = 0, height = 0] = [
      style.left,
      style.top,
      style.width,
      style.height,
    ].map((length) => Number.parseInt(length, 10));
    const isInWindow =
      left < innerWidth && top < innerHeight && left + width > 0 && top + height > 0;
    return isInWindow && style.visibility !== "hidden" && Number(style.zIndex) >= 0;
  };

  const takeKeys = (place: HTMLElement) => {
    const first = place.querySelector(".ask");
    const own = first?.querySelector<HTMLElement>("[autofocus]");
    (own ?? first?.querySelector<HTMLElement>("input, button:last-child"))?.focus();
  };

  /** What was typed before for a page that asks who signs in comes first, and then what is typed meanwhile. */
  const takeTurns = (frame: HTMLElement, place: HTMLElement) => {
    const noneLeft = "\uE000";
    const noneUnderWay = "\uE001";
    const longestAnswerMs = 1500;
    const unkept = /^(|Shift|Control|Alt|AltGraph|Meta|CapsLock|Dead|Process)$/;
    let isWaiting = false;
    let hasKept = false;
    let timer: ReturnType<typeof setTimeout> | undefined;
    const tell = (action: string, pressed = new KeyboardEvent("keyup")) =>
      frame.dispatchEvent(new CustomEvent("turn", { detail: { action, pressed } }));
    const ask = () => {
      // Once it is answered, the others are for the document that comes then.
      if (!isWaiting || !place.isConnected) return;
      hasKept = false;
      clearTimeout(timer);
      timer = setTimeout(ask, longestAnswerMs);
      tell("next");
    };
    const press = (event: KeyboardEvent) => {
      if (!isWaiting || unkept.test(event.key)) return;
      if (event.location === KeyboardEvent.DOM_KEY_LOCATION_RIGHT) {
        // It may lead the keyboard elsewhere, and the end of the answer with it.
        clearTimeout(timer);
        timer = setTimeout(ask, longestAnswerMs);
        return;
      }
      event.preventDefault();
      event.stopPropagation();
      hasKept = true;
      tell("kept", event);
    };
    place.addEventListener("keydown", press, true);
    place.addEventListener("keyup", ({ key }) => {
      if (key !== noneLeft && key !== noneUnderWay) return;
      if (key === noneLeft) isWaiting = hasKept;
      clearTimeout(timer);
      // What the keys do comes before the next.
      if (key === noneUnderWay) timer = setTimeout(ask);
      else ask();
    });
    place.addEventListener("focusin", ({ relatedTarget }) => {
      const isSigningIn = place.querySelector(".ask")?.querySelector("[type=password]");
      const isInside = relatedTarget instanceof Node && place.contains(relatedTarget);
      if (isWaiting || isInside || !isSigningIn || !frame.hasAttribute("waits-for-turn")) return;
      isWaiting = true;
      ask();
    });
    place.addEventListener("focusout", () =>
      setTimeout(() => {
        if (!isWaiting || place.contains(document.activeElement)) return;
        isWaiting = false;
        clearTimeout(timer);
        tell("left");
      }),
    );
  };

  const over = (frame: HTMLElement) => {
    const known = places.get(frame);
    if (known) return known;
    const place = document.createElement("div");
    place.className = "asks";
    const follow = () => {
      const { left, top, width, height, zIndex, clipPath } = frame.style;
      const visibility = isSeen(frame) ? "visible" : "hidden";
      if (visibility !== place.style.visibility) place.dispatchEvent(new Event("seen"));
      Object.assign(place.style, { left, top, width, height, zIndex, clipPath, visibility });
    };
    const offerKeys = (event: Event) => {
      if (!isSeen(frame)) return;
      event.preventDefault();
      const { activeElement } = document;
      if (!(activeElement instanceof HTMLElement && place.contains(activeElement)))
        return takeKeys(place);
      // The user may be in its second field by now. A press elsewhere leaves that the active one.
      activeElement.blur();
      activeElement.focus();
    };
    follow();
    frame.addEventListener("placed", follow);
    frame.addEventListener("take-keys", offerKeys);
    let pressedAt = Number.NEGATIVE_INFINITY;
    const isPressed = (ms = pressMs) => performance.now() - pressedAt < ms;
    place.addEventListener("pointerdown", () => {
      pressedAt = performance.now();
    });
    place.addEventListener("keydown", () => {
      pressedAt = Number.NEGATIVE_INFINITY;
    });
    place.addEventListener("focusin", () =>
      frame.dispatchEvent(new CustomEvent("answering", { detail: isPressed() })),
    );
    // The press takes the keyboard from a frame, to which Chromium may give it back before the first key.
    place.addEventListener("focusout", ({ target }) =>
      setTimeout(() => {
        const { activeElement, body } = document;
        const isLost = !place.contains(activeElement);
        // Nobody has it then, so it may take as long as a busy machine needs.
        const isLate = activeElement === body && isPressed(busyPressMs);
        if (isLost && (isLate || isPressed())) (target as HTMLElement).focus();
      }),
    );
    place.addEventListener("empty", () => {
      frame.removeEventListener("placed", follow);
      frame.removeEventListener("take-keys", offerKeys);
      places.delete(frame);
      place.remove();
    });
    takeTurns(frame, place);
    places.set(frame, place);
    frame.after(place);
    return place;
  };

  const dialogPlaces: DialogPlaces = { isSeen, over, takeKeys };
  Object.assign(globalThis, { dialogPlaces });
}
