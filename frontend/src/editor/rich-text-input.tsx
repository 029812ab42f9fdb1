import { t } from "@lingui/core/macro";
import { type Ref, useEffect, useImperativeHandle, useRef, useState } from "react";
import styled, { css } from "styled-components";
import { takeKeyboard } from "#shared/runtime/ground/page/focus.ts";
import { hasMentionLinks } from "#shared/url/parse-mention-link.ts";
import type { Field, RichTextInputProps, TextRange } from "./field.ts";
import type { MessageField } from "./message-field.tsx";
import { StandInField } from "./stand-in-field.tsx";

export interface RichTextInputHandle
  extends Pick<Field, "focusEnd" | "blur" | "syncValue" | "clear" | "insertMention"> {
  /** Types "@" at the caret, which opens the menu of mentions. */
  insertMentionTrigger(): void;
}

/** Left to the view around the first field of a page, before the editor's code is fetched unasked. */
const headStartMs = 500;

const sizings = {
  compact: css`
    min-height: 24px;
    overflow-y: auto;
    --placeholder-color: var(--text-secondary);
  `,
  growing: null,
  filling: css`
    height: 100%;
    overflow-y: auto;
  `,
};

const Frame = styled.div<{ $sizing: keyof typeof sizings; $singleLine?: boolean }>`
  display: flex;
  flex-direction: column;
  min-width: 0;
  color: var(--text-primary);
  font-size: 14px;
  line-height: 24px;
  scrollbar-width: thin;
  --placeholder-color: var(--text-muted);
  --line-wrapping: ${({ $singleLine }) => ($singleLine ? "pre" : "break-spaces")};
  overflow-x: hidden;
  ${({ $sizing }) => sizings[$sizing]}
`;

let LoadedField: typeof MessageField | null = null;

/**
 * The one field for messages. Its editor is large and comes on demand; until then, and for good when
 * it never arrives, a plain text area takes the keys, and hands over its caret.
 */
export function RichTextInput({
  ref,
  ...given
}: RichTextInputProps & { ref?: Ref<RichTextInputHandle> }) {
  const props = { ...given, placeholder: given.placeholder ?? t`Start typing...` };
  const { value, compact, compactMaxHeight = 150, scrollWithParent, autoFocus } = props;
  const field = useRef<Field>(null);
  const handover = useRef<TextRange>(null);
  const [Editor, setEditor] = useState(() => LoadedField);
  const [isComposing, setComposing] = useState(false);

  // A stand-in has no menu and no chips, so the first key or mention ends the head start.
  const [firstValue] = useState(value);
  const isNeeded = !Editor && (value !== firstValue || hasMentionLinks(value));
  useEffect(() => {
    if (Editor) return;
    const load = async () => {
      LoadedField ??= (await import("./message-field.tsx")).MessageField;
      setEditor(() => LoadedField);
    };
    const timer = setTimeout(
      () => load().catch((error) => console.warn("[editor] not loaded:", error)),
      isNeeded ? 0 : headStartMs,
    );
    return () => clearTimeout(timer);
  }, [Editor, isNeeded]);

  useImperativeHandle(
    ref,
    () => ({
      focusEnd: () => field.current?.focusEnd(),
      blur: () => field.current?.blur(),
      syncValue: () => field.current?.syncValue(),
      clear: () => field.current?.clear(),
      insertMention: (mention) => field.current?.insertMention(mention),
      insertMentionTrigger: () => field.current?.insertMentionTrigger(),
    }),
    [],
  );

  const { appendBullet } = props;
  useEffect(
    () => (autoFocus ? takeKeyboard(() => field.current?.focusEnd()) : undefined),
    [autoFocus],
  );
  useEffect(() => {
    if (!appendBullet) return;
    const frame = requestAnimationFrame(() => {
      field.current?.focusEnd();
      field.current?.insertText("- ");
    });
    return () => cancelAnimationFrame(frame);
  }, [appendBullet]);

  const sizing = scrollWithParent ? "growing" : compact ? "compact" : "filling";
  return (
    <Frame
      $sizing={sizing}
      $singleLine={props.singleLine}
      style={sizing === "compact" ? { maxHeight: compactMaxHeight } : undefined}
    >
      {Editor && !isComposing ? (
        <Editor ref={field} handover={handover} {...props} />
      ) : (
        <StandInField ref={field} handover={handover} onComposing={setComposing} {...props} />
      )}
    </Frame>
  );
}
