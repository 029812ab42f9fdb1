import type { RunningExtension } from "./running-extension.ts";

interface ActionDetails {
  tabId?: number;
  text?: string;
  title?: string;
  popup?: string;
  color?: unknown;
}

type ActionState = Record<string, unknown>;

/** What an extension has made of its button, for all tabs or for one. */
export class ActionStates {
  private readonly states = new WeakMap<RunningExtension, Map<number | undefined, ActionState>>();

  /** Undefined for a call that is not about the button's looks. */
  call(
    extension: RunningExtension,
    method: string,
    [input]: unknown[],
  ): { value?: unknown } | null {
    const details = (typeof input === "number" ? { tabId: input } : (input ?? {})) as ActionDetails;
    const { tabId, ...change } = details;
    const states = this.states.get(extension) ?? new Map<number | undefined, ActionState>();
    this.states.set(extension, states);
    const set = (state: ActionState) => {
      states.set(tabId, { ...states.get(tabId), ...state });
      return {};
    };
    const usual = (extension.source.manifest.action ?? {}) as Record<string, unknown>;
    const read = (name: string, fallback: unknown) => ({
      value: states.get(tabId)?.[name] ?? states.get(undefined)?.[name] ?? fallback,
    });
    switch (method) {
      case "setBadgeText":
        return set({ text: change.text ?? "" });
      case "setTitle":
        return set({ title: change.title });
      case "setPopup":
        return set({ popup: change.popup });
      case "setBadgeBackgroundColor":
        return set({ background: change.color });
      case "setBadgeTextColor":
        return set({ color: change.color });
      case "setIcon":
        return set({ icon: change });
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
}
