import { t } from "@lingui/core/macro";
import type { ToastAction, ToastMessage } from "./toast-store.ts";

type ToastButton = Omit<ToastAction, "onClick">;

/** A toast as it crosses to the page that draws it: without callbacks. */
export type ToastView = Omit<ToastMessage, "onUndo" | "actions"> & { actions: ToastButton[] };

/** What the drawn toasts answer. */
export type ToastHostAction =
  { type: "dismiss"; id: string } | { type: "action"; id: string; actionId: string };

export const undoActionId = "undo";
const copyActionId = "copy";

const headlineLimit = 80;

export function toToastView({ onUndo, actions = [], ...toast }: ToastMessage): ToastView {
  const buttons: ToastButton[] = actions.map(({ onClick: _, ...button }) => button);
  if (toast.type === "undo" && onUndo && buttons.length === 0) {
    buttons.push({ id: undoActionId, label: t`Undo` });
  }
  if (toast.type !== "error") return { ...toast, actions: buttons };

  const { headline, details } = splitError(toast.message);
  if (details && !buttons.some(({ id }) => id === copyActionId)) {
    buttons.push({ id: copyActionId, label: t`Copy`, copyText: toast.message });
  }
  // What the headline leaves out shows nowhere else.
  const lines = toast.title ? [toast.description ?? details] : [details, toast.description];
  return {
    ...toast,
    title: toast.title ?? headline,
    description: lines.filter(Boolean).join("\n") || undefined,
    actions: buttons,
  };
}

/** A long error becomes what went wrong, and everything there is to know about it. */
function splitError(message: string): { headline: string; details: string } {
  const text = message.replace(/\s+/g, " ").trim();
  if (text.length <= headlineLimit) return { headline: text, details: "" };
  const colon = text.indexOf(": ");
  if (colon >= 1 && colon <= headlineLimit) {
    return { headline: text.slice(0, colon), details: text.slice(colon + 2) };
  }
  return { headline: `${text.slice(0, headlineLimit - 1)}...`, details: text };
}
