/*
 * Adds keyboard handling to the plain search field: a shortcut that leads into it, a hint that
 * shows this key, and a way out. All other props go through to the field unchanged.
 */
import { t } from "@lingui/core/macro";
import { type ComponentProps, type KeyboardEvent, useEffect, useRef } from "react";
import { takeKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { useShortcut } from "../shortcut/use-shortcut.ts";
import { ShortcutHint } from "../tooltip/shortcut-hint.tsx";
import { SearchField } from "./search-field.tsx";

interface SlashSearchInputProps extends Omit<ComponentProps<typeof SearchField>, "ref" | "hint"> {
  autoFocus?: boolean;
}

/** The search field of a page. "/" leads to it when no text field has the keyboard, and Escape out of it. */
export function SlashSearchInput({ autoFocus, ...props }: SlashSearchInputProps) {
  const input = useRef<HTMLInputElement>(null);
  const focus = () => {
    const isShown = input.current?.checkVisibility({ visibilityProperty: true });
    if (isShown) input.current?.focus();
    // False when the input is not mounted or cannot be seen, as the focus was not moved then.
    return isShown === true;
  };
  useShortcut("/", focus, { name: t`Focus search` });
  // What `takeKeyboard` returns becomes the cleanup of the effect.
  useEffect(
    () => (autoFocus ? takeKeyboard(() => input.current?.focus()) : undefined),
    [autoFocus],
  );
  // The order counts: a caller's own `onKeyDown` replaces `leave`, while `ref` and `hint` cannot
  // be replaced.
  return <SearchField onKeyDown={leave} {...props} ref={input} hint={<ShortcutHint combo="/" />} />;
}

function leave({ key, currentTarget, nativeEvent }: KeyboardEvent<HTMLInputElement>) {
  if (key === "Escape" && !isComposingKey(nativeEvent)) currentTarget.blur();
}
