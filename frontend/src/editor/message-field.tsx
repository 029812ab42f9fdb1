import {
  type Ref,
  type RefObject,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import styled from "styled-components";
import type { Field, RichTextInputProps, TextRange } from "./field.ts";
import { MentionChips } from "./mentions/mention-chip-view.tsx";
import { MentionMenu } from "./mentions/mention-menu.tsx";
import { MessageEditor } from "./message-editor.ts";

const Surface = styled.div`
  display: flex;
  flex: 1 0 auto;
  flex-direction: column;

  .ProseMirror {
    flex: 1;
    white-space: var(--line-wrapping);
  }

  .is-editor-empty:first-child::before {
    content: attr(data-placeholder);
    float: left;
    height: 0;
    color: var(--placeholder-color);
    pointer-events: none;
  }

  .chat-mention-badge,
  .chat-mention-badge * {
    cursor: pointer;
  }

  .omnibox-ghost-suffix {
    pointer-events: none;
    user-select: none;
  }

  .omnibox-ghost-suffix > * {
    background: var(--browser-selection, var(--omnibox-ghost-wash));
  }

  .omnibox-ghost-detail {
    color: var(--omnibox-ghost-accent);
  }
`;

interface MessageFieldProps extends RichTextInputProps {
  ref: Ref<Field>;
  /** Where the user was typing in the field that stood here before. */
  handover: RefObject<TextRange | null>;
}

/** Holds the editor, and draws what that has React draw: chips and the "@" menu. */
export function MessageField({ ref, handover, ...props }: MessageFieldProps) {
  const surface = useRef<HTMLDivElement>(null);
  const [editor] = useState(() => new MessageEditor(props));

  useLayoutEffect(() => {
    if (!surface.current) return;
    editor.mount(surface.current);
    if (handover.current) editor.focusRange(handover.current);
    handover.current = null;
    return () => editor.unmount();
  }, [editor, handover]);

  // After every redraw: a text that is typed and sent between two of them leaves `value` as it was.
  useLayoutEffect(() => editor.update(props));
  useImperativeHandle(ref, () => editor, [editor]);

  return (
    <>
      <Surface ref={surface} />
      <MentionChips chips={editor.chips} />
      <MentionMenu popup={editor.popup} />
    </>
  );
}
