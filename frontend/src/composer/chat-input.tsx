import { t } from "@lingui/core/macro";
import { observer } from "mobx-react-lite";
import {
  type DragEvent,
  type KeyboardEvent,
  type MouseEvent,
  type Ref,
  type RefObject,
  type SyntheticEvent,
  useImperativeHandle,
  useRef,
} from "react";
import type {
  ComposerAttachment,
  ComposerInput,
} from "#shared/runtime/conversation/composer/composer-input.ts";
import type { Mention } from "#shared/types/mention.ts";
import { hasFileDrag } from "../components/drag/file-drag.ts";
import { useStrayLetters } from "../components/field/use-stray-letters.ts";
import type { RichTextInputProps } from "../editor/field.ts";
import { RichTextInput, type RichTextInputHandle } from "../editor/rich-text-input.tsx";
import { runtime } from "../runtime.ts";
import { FailedDictation } from "./actions/failed-dictation.tsx";
import { addComposerFiles, releaseAttachmentPreview } from "./attachments/add-composer-files.ts";
import { ComposerFileChips } from "./attachments/composer-file-chips.tsx";
import { takeDroppedFiles } from "./attachments/dropped-files.ts";
import { useDragOver } from "./attachments/use-drag-over.ts";
import { Box, Content } from "./box/box-style.ts";
import { ComposerToolbar, type ComposerToolbarOptions } from "./box/composer-toolbar.tsx";
import { MentionActions } from "./box/mention-actions.tsx";
import { useComposerFocus, useComposerScope } from "./box/use-composer-focus.ts";

export interface ChatInputHandle {
  /** With the caret at the end. */
  focus(): void;
  blur(): void;
  syncValue(): void;
  /** Empties the text, as a step that "Undo" takes back. */
  clear(): void;
  insertMention(mention: Mention): void;
}

type EditorOptions = Pick<
  RichTextInputProps,
  | "label"
  | "placeholder"
  | "onKeyDown"
  | "appendBullet"
  | "pasteSingleLinkAsPlainTextWhenEmpty"
  | "ghostParts"
  | "singleLine"
>;

export interface ChatInputProps extends EditorOptions, ComposerToolbarOptions {
  ref?: Ref<ChatInputHandle>;
  store: ComposerInput;
  /** For Enter. The buttons among the `actions` submit the form that the caller puts around the box. */
  onSubmit(): void;
  onTab?: RichTextInputProps["onTab"];
  /** For Escape. */
  onCancelMode?(): void;
  /** Whether the box takes the keyboard. Observed apart, so that a switch between tabs draws no box again. */
  autoFocus?(): boolean;
  highlight?: "browse" | "copy";
  editorMaxHeight?: number;
  /** Gets what is picked, pasted or dropped; without it that is attached to the store. */
  onFilesSelected?(files: File[]): void;
  onFileClick?(file: ComposerAttachment): void;
}

const takesPress = "button, a, input, textarea, [contenteditable], [tabindex], [draggable=true]";

/** The one box in which a message is written. All that it shows lies in its store. */
export function ChatInput({ ref, ...props }: ChatInputProps) {
  const { store, onTab, onKeyDown } = props;
  // The input's own error would say that the message can't be sent.
  const onError = (message: string) => void runtime.toast.error(message);
  const addFiles = (files: File[]) => void addComposerFiles(store, files, { onError });
  const onFiles = props.onFilesSelected ?? addFiles;
  const box = useRef<HTMLDivElement>(null);
  const editor = useRef<RichTextInputHandle>(null);
  const dragOver = useDragOver<"drag">();
  useImperativeHandle(
    ref,
    () => ({
      focus: () => editor.current?.focusEnd(),
      blur: () => editor.current?.blur(),
      syncValue: () => editor.current?.syncValue(),
      clear: () => editor.current?.clear(),
      insertMention: (mention) => editor.current?.insertMention(mention),
    }),
    [],
  );

  const syncBeforeSubmit = ({ target }: SyntheticEvent) => {
    if (target instanceof Element && target.closest("[type=submit]")) editor.current?.syncValue();
  };

  /** What lies beside the text and takes no press itself is part of the text field to the user. */
  const keepKeyboard = (event: MouseEvent) => {
    if (event.button !== 0 || !(event.target instanceof Element)) return;
    if (event.target.closest(takesPress)) return;
    event.preventDefault();
    if (!box.current?.querySelector("[contenteditable]:focus")) editor.current?.focusEnd();
  };

  const routeKey = (event: KeyboardEvent) => {
    if (event.key === "Enter" || event.key === " ") syncBeforeSubmit(event);
    // In an open "@" menu, Tab chooses.
    if (!isTab(event) || runtime.mentions.rows.length > 0) return;
    const direction = event.shiftKey ? "backward" : "forward";
    if (onTab ? onTab(direction) !== false : onKeyDown?.(event.nativeEvent)) stop(event);
  };

  /** A Tab that nothing wants must not take the keyboard away, but in a dialog it leads to the next field. */
  const keepFromBrowser = (event: KeyboardEvent) => {
    if (isTab(event) && !box.current?.closest("[role=dialog]")) event.preventDefault();
  };

  /** Other drags are for the drop zone around the box. */
  const takeFileDrag = (event: DragEvent) => hasFileDrag(event.dataTransfer) && stop(event);

  return (
    <>
      <Box
        ref={box}
        $ring={props.highlight ?? dragOver.kind ?? undefined}
        data-region="message"
        data-allow-shell-tab-focus="true"
        onPointerDownCapture={syncBeforeSubmit}
        onMouseDown={keepKeyboard}
        onKeyDownCapture={routeKey}
        onKeyDown={keepFromBrowser}
        onDragEnter={(event) => takeFileDrag(event) && dragOver.enter("drag")}
        onDragLeave={dragOver.leave}
        onDragOver={takeFileDrag}
        onDrop={(event) =>
          takeFileDrag(event) && takeDroppedFiles(event.dataTransfer, onFiles, onError)
        }
      >
        <Content>
          <FailedDictation input={store} onAnswer={() => editor.current?.focusEnd()} />
          <PendingFiles {...props} />
          <ComposerText {...props} editor={editor} onFilesSelected={onFiles} />
        </Content>
        <ComposerToolbar {...props} onAdd={() => editor.current?.insertMentionTrigger()} />
        <MentionActions {...{ box, store, onFiles }} />
      </Box>
      <Keyboard {...{ box, editor, store }} autoFocus={props.autoFocus} />
    </>
  );
}

interface KeyboardProps extends Pick<ChatInputProps, "store" | "autoFocus"> {
  box: RefObject<HTMLDivElement | null>;
  editor: RefObject<RichTextInputHandle | null>;
}

/** Stands behind the box, which has to be there when it takes the keyboard. */
const Keyboard = observer(function Keyboard({ box, editor, store, autoFocus }: KeyboardProps) {
  useComposerScope(box, editor);
  const isWanted = autoFocus?.();
  useComposerFocus(box, editor, store, isWanted);
  useStrayLetters(box, () => editor.current?.focusEnd(), isWanted ?? false);
  return null;
});

const PendingFiles = observer(function PendingFiles(props: ChatInputProps) {
  const { store, onFileClick } = props;
  const files = store.pendingFiles;
  const onRemove = (id: string) => {
    for (const file of files) if (file.id === id) releaseAttachmentPreview(file);
    store.removeFile(id);
    // What an edit leaves out, the edited message may still have to bring.
    if (!store.editTargetMessageId) runtime.files.clearUpload(id);
  };
  return store.hasFiles && <ComposerFileChips {...{ files, onRemove, onFileClick }} />;
});

/** All of the box that a key draws again. */
const ComposerText = observer(function ComposerText(
  props: ChatInputProps & { editor: Ref<RichTextInputHandle> },
) {
  const { store, onSubmit, onKeyDown, appendBullet, ghostParts, singleLine } = props;
  return (
    <RichTextInput
      key={keyOf(store)}
      ref={props.editor}
      {...{ onSubmit, onKeyDown, appendBullet, ghostParts, singleLine }}
      plainText
      compact
      compactMaxHeight={props.editorMaxHeight}
      label={props.label ?? t`Message`}
      placeholder={props.placeholder ?? t`Ask anything`}
      value={store.text}
      onChange={(text) => store.type(text)}
      onEscape={props.onCancelMode}
      onPasteFiles={props.onFilesSelected}
      pasteSingleLinkAsPlainTextWhenEmpty={props.pasteSingleLinkAsPlainTextWhenEmpty}
    />
  );
});

const keys = new WeakMap<ComposerInput, string>();

/** Each store gets a field of its own, so that undo brings back no text of another. */
function keyOf(store: ComposerInput): string {
  const key = keys.get(store) ?? crypto.randomUUID();
  keys.set(store, key);
  return key;
}

function isTab({ key, metaKey, ctrlKey, altKey }: KeyboardEvent): boolean {
  return key === "Tab" && !metaKey && !ctrlKey && !altKey;
}

function stop(event: SyntheticEvent): true {
  event.preventDefault();
  event.stopPropagation();
  return true;
}
