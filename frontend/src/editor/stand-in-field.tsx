/*
 * Draws a plain textarea that offers the same Field handle as the editor it stands in for. Typing
 * reaches the owner through onChange and comes back as the value, while text put in by script is
 * read off the element and reported by syncValue. Keys and pasted files are offered to the owner
 * before the browser acts on them. When the component goes, it passes on either the focus or the
 * selection.
 */
import {
  type ClipboardEvent,
  type KeyboardEvent,
  type RefObject,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
} from "react";
import styled from "styled-components";
import { passFocusOn } from "#shared/runtime/ground/page/focus.ts";
import { isComposingKey } from "#shared/runtime/ground/shortcuts/shortcut-keys.ts";
import { mentionMarkdownLink, normalizeMention } from "#shared/url/mention-links.ts";
import { filesAlone } from "./extensions/files-alone.ts";
import { type Field, isEditable, type RichTextInputProps, type TextRange } from "./field.ts";
import { answerOwnerKey, isOfferedFirst } from "./field-keys.ts";

/** Lays its text out as the editor does, so that nothing moves when that takes over. */
const Area = styled.textarea`
  flex: 1 0 auto;
  width: 100%;
  overflow: hidden;
  border: 0;
  background: none;
  color: inherit;
  white-space: var(--line-wrapping);
  field-sizing: content;
  resize: none;

  &::placeholder {
    color: var(--placeholder-color);
  }
`;

interface StandInFieldProps extends RichTextInputProps {
  ref: RefObject<Field | null>;
  /** Gets the selection, if the field has the keyboard when it goes. */
  handover: RefObject<TextRange | null>;
  /** An input method would lose its unfinished word with the element. */
  onComposing(isComposing: boolean): void;
}

export function StandInField({ ref, handover, onComposing, ...props }: StandInFieldProps) {
  const area = useRef<HTMLTextAreaElement>(null);

  // A layout effect, because its cleanup runs while the textarea is still in the page. After the
  // removal, the browser would no longer name it as the active element.
  useLayoutEffect(() => {
    const element = area.current;
    return () => {
      if (!element) return;
      // The ref is read only inside the callback, so the focus goes to whichever field holds it by
      // then.
      if (document.activeElement !== element) {
        return passFocusOn(element, () => ref.current?.focusEnd());
      }
      handover.current = { start: element.selectionStart, end: element.selectionEnd };
    };
  }, [handover, ref]);

  // Does nothing if the owner already has the text, or if there is no element to read.
  const syncValue = () => {
    const text = area.current?.value ?? props.value;
    if (text !== props.value) props.onChange(text);
  };

  // Replaces the selection and leaves the caret behind the new text: "xy" over the "b" of "abc"
  // gives "axyc" with the caret at 3. setRangeText raises no input event, so the owner has to be
  // told by syncValue.
  const insertText = (text: string) => {
    const element = area.current;
    element?.focus();
    element?.setRangeText(text, element.selectionStart, element.selectionEnd, "end");
    syncValue();
  };

  // Without a dependency list the handle is made again on each render, so its methods see the
  // current props.
  useImperativeHandle(ref, () => ({
    focusEnd() {
      area.current?.focus({ preventScroll: true });
      area.current?.setSelectionRange(area.current.value.length, area.current.value.length);
    },
    blur: () => area.current?.blur(),
    syncValue,
    // Deleting as an editing command raises an input event, which brings the change to onChange,
    // and leaves it to the browser's undo.
    clear() {
      area.current?.select();
      document.execCommand("delete");
    },
    insertText,
    insertMention: (mention) => insertText(`${mentionMarkdownLink(normalizeMention(mention))} `),
    // The sign has to begin a word: after "hi" it becomes " @", at the start or after a line break
    // just "@".
    insertMentionTrigger() {
      const before = props.value.slice(0, area.current?.selectionStart);
      insertText(/(^|\s)$/.test(before) ? "@" : " @");
    },
  }));

  const onKeyDown = ({ nativeEvent: event, currentTarget }: KeyboardEvent<HTMLTextAreaElement>) => {
    // During a composition, keys such as Enter belong to the input method.
    if (isComposingKey(event)) return;
    const { value, selectionStart: caret, selectionEnd } = currentTarget;
    // Only real line breaks count, not wrapped lines. In "a\nb" with the caret at 1, up is at the
    // edge and down is not. A selected range is never at an edge.
    const isAtEdge = (side: "up" | "down") =>
      caret === selectionEnd &&
      !(side === "up" ? value.slice(0, caret) : value.slice(caret)).includes("\n");
    const isTaken =
      (isOfferedFirst(event.key, isAtEdge) && props.onKeyDown?.(event)) ||
      answerOwnerKey(event, props, syncValue);
    if (isTaken) event.preventDefault();
  };

  const onPaste = (event: ClipboardEvent) => {
    // Without files, or without an owner who takes them, the browser pastes as usual.
    const files = filesAlone(event.clipboardData);
    if (files.length === 0 || !props.onPasteFiles) return;
    event.preventDefault();
    props.onPasteFiles(files);
  };

  return (
    <Area
      ref={area}
      rows={1}
      aria-label={props.label}
      placeholder={props.placeholder}
      readOnly={!isEditable(props)}
      value={props.value}
      onChange={({ target }) => props.onChange(target.value)}
      onKeyDown={onKeyDown}
      onPaste={onPaste}
      onCompositionStart={() => onComposing(true)}
      onCompositionEnd={() => onComposing(false)}
    />
  );
}
