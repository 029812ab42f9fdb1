/*
 * Keeps, for each extension, what it has set on its button, and answers the matching getters.
 * `call` takes one call by its method name: setters merge into the entry of one tab or of all
 * tabs, getters read through those entries down to the manifest's defaults. Each change goes
 * through `tellSoon`, which gathers changes before it passes the extension to `tell`. That carries
 * no looks, so whoever is told has to fetch them by `looksOf`.
 */
import type { ActionLook } from "../../../shared/types/extensions.ts";
import { type ActionIcon, iconUrlOf } from "./action-icon.ts";
import type { RunningExtension } from "./running-extension.ts";

/** An extension may count what happens in a page. */
const tellMs = 50;

interface ActionDetails extends ActionIcon {
  tabId?: number;
  text?: string;
  title?: string;
  popup?: string;
  color?: unknown;
}

interface UsualAction {
  default_icon?: ActionIcon["path"];
  default_title?: string;
  default_popup?: string;
}

type ActionState = Record<string, unknown>;

/** What an extension has made of its button, for all tabs or for one until that shows another document. */
export class ActionStates {
  /**
   * The inner key is a tab's id, or undefined for all tabs. Being weak, the outer map lets go of
   * the state along with the extension's object.
   */
  private readonly states = new WeakMap<RunningExtension, Map<number | undefined, ActionState>>();
  private readonly untold = new Set<RunningExtension>();

  constructor(private readonly tell: (extension: RunningExtension) => void) {}

  /** Its button may have an icon of its own. */
  async begin(extension: RunningExtension) {
    const { default_icon: path } = usualOf(extension);
    if (path) await this.call(extension, "setIcon", [{ path }])?.value;
  }

  looksOf(extension: RunningExtension): ActionLook[] {
    return Array.from(this.states.get(extension) ?? [], ([tabId = null, state]) => ({
      tabId,
      title: state.title as string | undefined,
      icon: state.icon as string | undefined,
      badge: state.text as string | undefined,
      badgeBackground: cssColor(state.background),
      badgeColor: cssColor(state.color),
      isEnabled: state.isEnabled as boolean | undefined,
    }));
  }

  leaveDocument(extension: RunningExtension, tabId: number) {
    // Only a tab that had an entry causes a message; the entry for all tabs stays.
    if (this.states.get(extension)?.delete(tabId)) this.tellSoon(extension);
  }

  /** Undefined for a call that is not about the button's looks. */
  call(
    extension: RunningExtension,
    method: string,
    [input]: unknown[],
  ): { value?: unknown } | null {
    // A bare number is a tab's id, so 7 becomes { tabId: 7 }. No input becomes {}, which means all
    // tabs.
    const details = (typeof input === "number" ? { tabId: input } : (input ?? {})) as ActionDetails;
    const { tabId, ...change } = details;
    const states = this.states.get(extension) ?? new Map<number | undefined, ActionState>();
    this.states.set(extension, states);
    const set = (state: ActionState): { value?: undefined } => {
      states.set(tabId, { ...states.get(tabId), ...state });
      this.tellSoon(extension);
      return {};
    };
    const usual = usualOf(extension);
    // False and an empty text count as set, since `??` passes over only null and undefined.
    const read = (name: string, fallback: unknown) => ({
      value: states.get(tabId)?.[name] ?? states.get(undefined)?.[name] ?? fallback,
    });
    switch (method) {
      case "setBadgeText":
        // A text of null is kept as undefined, so the tab shows the badge for all tabs again.
        return set({ text: change.text ?? undefined });
      case "setTitle":
        return set({ title: change.title });
      case "setPopup":
        return set({ popup: change.popup });
      case "setBadgeBackgroundColor":
        return set({ background: change.color });
      case "setBadgeTextColor":
        return set({ color: change.color });
      case "setIcon":
        // The icon is merged in once it has been read; if that fails, the old one stays and the
        // caller gets the error.
        return { value: iconUrlOf(extension, change).then((icon) => set({ icon }).value) };
      case "enable":
      case "disable":
        return set({ isEnabled: method === "enable" });
      case "getBadgeText":
        return read("text", "");
      case "getTitle":
        return read("title", usual.default_title ?? extension.source.name);
      case "getPopup":
        return read("popup", usual.default_popup ?? "");
      case "getBadgeBackgroundColor":
        return read("background", [0, 0, 0, 0]);
      case "getBadgeTextColor":
        return read("color", [0, 0, 0, 0]);
      case "isEnabled":
        return read("isEnabled", true);
    }
    return null;
  }

  private tellSoon(extension: RunningExtension) {
    if (this.untold.has(extension)) return;
    this.untold.add(extension);
    setTimeout(() => {
      // Taken out before telling, so that a change made during `tell` starts a new timer.
      this.untold.delete(extension);
      this.tell(extension);
    }, tellMs).unref();
  }
}

function usualOf({ source }: RunningExtension): UsualAction {
  return (source.manifest.action ?? {}) as UsualAction;
}

function cssColor(color: unknown): string | undefined {
  if (!Array.isArray(color)) return typeof color === "string" ? color : undefined;
  // [255, 0, 0, 51] gives rgb(255 0 0 / 0.2); without a fourth number the colour is opaque.
  const [red = 0, green = 0, blue = 0, alpha = 255] = color.map(Number);
  return `rgb(${red} ${green} ${blue} / ${alpha / 255})`;
}
