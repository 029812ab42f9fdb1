/*
 * Turns the key events of a system-wide hook into the edges "down", "up", "other" and "esc" for a
 * single listener. `start` keeps the listener, checks accessibility on macOS and attaches the
 * hook; `stop` undoes this and makes a new `start` possible. Escape arrives through the hook on
 * other systems, but on macOS through a separate tap that runs only while `setConsumeEscape` is
 * on. All edges pass through `send`, and the steps are logged to the trace file.
 */
import { appendFileSync } from "node:fs";
import type { KeyHookListener } from "#platform/desktop/contract.ts";
import { attempt } from "#shared/attempt.ts";
import type { Disposer } from "#shared/runtime/ground/stores/disposers.ts";
import type { AmbientVoiceKey } from "#shared/types/ambient.ts";
import type { Clock } from "../clock.ts";
import type { KeyAddOns } from "./key-add-ons.ts";

type Emit = (edge: AmbientVoiceKey["type"]) => void;

/** Follows the key that speaks in every program: the right Command key on macOS, else the right Control key. */
export class VoiceKeyMonitor {
  private emit: Emit | null = null;
  private stopHook: Disposer | null = null;
  private takesEscape = false;

  constructor(
    private readonly addOns: KeyAddOns,
    private readonly platform: string,
    private readonly traceFile: string,
    private readonly clock: Clock,
  ) {}

  /** Only the first call acts, until `stop`. */
  start(emit: Emit) {
    if (this.emit) return;
    this.emit = emit;
    this.trace(`startVoiceKeyMonitor platform=${this.platform}`);
    if (this.platform === "darwin") this.promptAccessibility();
    this.stopHook = this.startHook();
    this.trace(`monitor started, stopFn=${this.stopHook !== null}`);
  }

  stop() {
    // Has to come before `emit` is cleared: without a listener `setConsumeEscape` returns at once,
    // and the tap would go on taking Escape.
    this.setConsumeEscape(false);
    this.stopHook?.();
    this.stopHook = null;
    this.emit = null;
  }

  /** While the assistant is open on macOS, Escape closes that and nothing else. */
  setConsumeEscape(on: boolean) {
    if (this.platform !== "darwin" || !this.emit || on === this.takesEscape) return;
    this.takesEscape = on;
    const flagsmon = this.addOns.loadFlagsmon();
    this.guard("startEscapeTap err: ", () => {
      if (on) {
        const isStarted = flagsmon?.startEscapeTap?.(() => this.send("esc"));
        this.trace(`escape tap started=${isStarted}`);
      } else {
        flagsmon?.stopEscapeTap?.();
        this.trace("escape tap stopped");
      }
    });
  }

  private startHook(): Disposer | null {
    const addOn = this.addOns.loadUiohook();
    if (!addOn) {
      this.trace("uiohook not loaded");
      return null;
    }
    const { uIOhook, UiohookKey } = addOn;
    const isMac = this.platform === "darwin";
    const voiceKey = isMac ? UiohookKey.MetaRight : UiohookKey.CtrlRight;
    this.trace(`uiohook PTT keycode=${voiceKey} escape=${UiohookKey.Escape}`);
    // Pairs the edges: a release without a press seen before it is dropped, so an "up" always
    // follows a "down".
    let isPressed = false;
    const press: KeyHookListener = ({ keycode }) => {
      // Escape counts even while the voice key is up. On macOS it falls through to the next line
      // and is "other" while the key is held.
      if (keycode === UiohookKey.Escape && !isMac) return this.send("esc");
      if (keycode !== voiceKey) return isPressed ? this.send("other") : undefined;
      // The key repeats while it is held.
      if (isPressed) return;
      isPressed = true;
      this.send("down");
    };
    const release: KeyHookListener = ({ keycode }) => {
      if (keycode !== voiceKey || !isPressed) return;
      isPressed = false;
      this.send("up");
    };
    uIOhook.on("keydown", press);
    uIOhook.on("keyup", release);
    // If starting throws, the error is traced and the disposer below is still returned, so `stop`
    // removes the listeners.
    this.guard("uiohook start err: ", () => {
      uIOhook.start();
      this.trace("uiohook started");
    });
    return () => {
      attempt(() => uIOhook.removeListener("keydown", press));
      attempt(() => uIOhook.removeListener("keyup", release));
      attempt(() => uIOhook.stop());
    };
  }

  /** The system asks the user only while that is missing. */
  private promptAccessibility() {
    this.guard("promptMacAccessibility err: ", () => {
      const flagsmon = this.addOns.loadFlagsmon();
      const isTrusted = flagsmon?.ensureAccessibilityTrust?.(false);
      // Undefined means that either the add-on or its method is absent; `mod` in the trace tells
      // which.
      if (isTrusted === undefined)
        return this.trace(`ensureAccessibilityTrust unavailable, mod=${flagsmon !== null}`);
      this.trace(`accessibility trusted=${isTrusted}`);
      if (!isTrusted) flagsmon?.ensureAccessibilityTrust?.(true);
    });
  }

  private send(edge: AmbientVoiceKey["type"]) {
    if (edge === "down" || edge === "up") this.trace(`EMIT ${edge}`);
    this.emit?.(edge);
  }

  /** An add-on that fails leaves the rest of the program as it is. */
  private guard(message: string, run: () => void) {
    try {
      run();
    } catch (error) {
      this.trace(`${message}${error}`);
    }
  }

  private trace(message: string) {
    // Cuts the time of day in UTC out of the ISO form: "1970-01-01T00:00:00.000Z" becomes
    // "00:00:00.000".
    const time = new Date(this.clock.now).toISOString().slice(11, 23);
    attempt(() => appendFileSync(this.traceFile, `${time} ${message}\n`));
  }
}
