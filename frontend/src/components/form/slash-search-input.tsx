import { t } from "@lingui/core/macro";
import { type ComponentProps, useEffect, useRef } from "react";
import { takeKeyboard } from "#shared/runtime/page/focus.ts";
import { useShortcut } from "../shortcut/use-shortcut.ts";
import { ShortcutHint } from "../tooltip/shortcut-hint.tsx";
import { SearchField } from "./search-field.tsx";

interface SlashSearchInputProps extends Omit<ComponentProps<typeof SearchField>, "ref" | "hint"> {
  autoFocus?: boolean;
}

/** The search field of a page. "/" leads to it when no text field has the keyboard. */
export function SlashSearchInput({ autoFocus, ...props }: SlashSearchInputProps) {
  const input = useRef<HTMLInputElement>(null);
  const focus = () => {
    const isShown = input.current?.checkVisibility({ visibilityProperty: true });
    if (isShown) input.current?.focus();
    return isShown === true;
  };
  useShortcut("/", focus, { name: t`Focus search` });
  useEffect(
    () => (autoFocus ? takeKeyboard(() => input.current?.focus()) : undefined),
    [autoFocus],
  );
  return <SearchField {...props} ref={input} hint={<ShortcutHint combo="/" />} />;
}
