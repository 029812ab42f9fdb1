import {
  type FocusEvent,
  type MouseEvent,
  useEffect,
  useEffectEvent,
  useRef,
  useSyncExternalStore,
} from "react";
import { Toaster, toast } from "sonner";
import { writeToClipboard } from "#shared/runtime/ground/page/clipboard.ts";
import {
  documentThemeMode,
  observeDocumentTheme,
} from "#shared/runtime/ground/page/document-theme.ts";
import type { ToastHostAction, ToastView } from "#shared/runtime/ground/toasts/toast-view.ts";
import type { WidgetContentProps } from "../panel-content.ts";
import { observeToastLayout, stackMargin } from "./toast-layout.ts";
import { ToastStack } from "./toast-stack.ts";

interface ToastHostProps extends WidgetContentProps {
  toasts?: ToastView[];
}

/** The stack of toasts. Each is shown once, and taken away when it has left the list. */
export function ToastHost({ toasts = [], onAction, onLayout }: ToastHostProps) {
  const stack = useRef<HTMLDivElement>(null);
  const shownIds = useRef(new Set<string>());
  const theme = useSyncExternalStore(observeDocumentTheme, documentThemeMode);
  const reportAction = useEffectEvent((action: ToastHostAction) => onAction(action));
  const reportLayout = useEffectEvent(onLayout);

  useEffect(() => {
    const listedIds = new Set(toasts.map(({ id }) => id));
    for (const id of shownIds.current) {
      if (listedIds.has(id)) continue;
      shownIds.current.delete(id);
      toast.dismiss(id);
    }
    for (const view of toasts) {
      if (shownIds.current.has(view.id)) continue;
      shownIds.current.add(view.id);
      showToast(view, (action) => {
        if (shownIds.current.has(view.id)) reportAction(action);
      });
    }
  }, [toasts]);

  useEffect(() => {
    const ids = shownIds.current;
    // The library would show them again beside the next one.
    return () => {
      for (const id of ids) toast.dismiss(id);
      ids.clear();
    };
  }, []);

  useEffect(() => {
    if (!stack.current) return;
    return observeToastLayout(stack.current, (layout) => reportLayout(layout));
  }, []);

  return (
    <ToastStack
      ref={stack}
      data-region="notices"
      onFocusCapture={keepFromLibrary}
      onBlur={leaveAtRest}
      onMouseOver={leaveAtRest}
      onMouseLeave={({ currentTarget }) => holdFocused(currentTarget)}
    >
      <Toaster
        theme={theme}
        position="bottom-right"
        offset={stackMargin}
        mobileOffset={stackMargin}
        gap={12}
        visibleToasts={9}
        expand
        closeButton
        hotkey={[]}
      />
    </ToastStack>
  );
}

/**
 * The library stops the clock of its toasts while the pointer is on them, and begins anew at each move.
 * A toast that opens where the pointer rests would never go, so coming under it does not count.
 */
function leaveAtRest(event: MouseEvent | FocusEvent) {
  const { currentTarget: stack, relatedTarget, target } = event;
  const isWithin = relatedTarget instanceof Node && stack.contains(relatedTarget);
  const leave = new window.MouseEvent("mouseout", { bubbles: true, relatedTarget: stack });
  if (!isWithin) target.dispatchEvent(leave);
  holdFocused(stack);
}

/** Whoever has come to a button by the keyboard needs the time to press it, as under the pointer. */
function holdFocused(stack: Element) {
  const { activeElement: focused } = document;
  const isFocused = document.hasFocus() && focused !== null && stack.contains(focused);
  if (isFocused) focused.dispatchEvent(new window.MouseEvent("mousemove", { bubbles: true }));
}

/** Else it takes the keyboard back to where it was before, from the field that the user goes on to. */
function keepFromLibrary(event: FocusEvent) {
  event.stopPropagation();
  holdFocused(event.currentTarget);
}

type Button = ToastView["actions"][number];

function showToast(view: ToastView, report: (action: ToastHostAction) => void) {
  const { id, type, message, title, description, duration, actions } = view;
  const main = actions.find(({ primary }) => primary) ?? actions[0];
  const second = actions.find((action) => action !== main);
  const onClose = () => report({ type: "dismiss", id });

  const run = async ({ id: actionId, copyText }: Button) => {
    if (copyText === undefined) report({ type: "action", id, actionId });
    else await writeTextToClipboard(copyText);
  };
  // Buttons of our own: the library's close their toast, and "Copy" must leave it open.
  const button = (action: Button | undefined, kind: "data-action" | "data-cancel") =>
    action && (
      <button type="button" data-button="" {...{ [kind]: "" }} onClick={() => run(action)}>
        {action.label}
      </button>
    );

  const show = type === "success" ? toast.success : type === "error" ? toast.error : toast;
  show(title ?? message, {
    id,
    description,
    duration: Number.isFinite(duration) && duration > 0 ? duration : Number.POSITIVE_INFINITY,
    action: button(main, "data-action"),
    cancel: button(second, "data-cancel"),
    onDismiss: onClose,
    onAutoClose: onClose,
  });
}

/** A page that only draws panels may not write to the clipboard itself. */
async function writeTextToClipboard(text: string): Promise<void> {
  await (window.host?.writeClipboard ?? writeToClipboard)(text);
}
