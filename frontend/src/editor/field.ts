import type { ComposerMenuAction } from "#shared/runtime/conversation/composer/composer-menu.ts";
import type { Mention } from "#shared/types/mention.ts";

export type TabDirection = "forward" | "backward";

export interface GhostParts {
  completion: string;
  detail: string;
}

/** The menu has a row for each of these only. */
export type MentionActions = Partial<Record<ComposerMenuAction, () => void>>;

export interface RichTextInputProps {
  /** The text of a message, in which each mention is a markdown link. */
  value: string;
  onChange(text: string): void;
  /** Paragraphs, line breaks and mentions; the field knows no formatting so far. */
  plainText: true;
  /** The field's accessible name. */
  label?: string;
  placeholder?: string;
  readOnly?: boolean;
  disabled?: boolean;
  onSubmit?(): void;
  /** Sees keys before the field does, and answers whether it took one. */
  onKeyDown?(event: KeyboardEvent): boolean;
  onEscape?(): void;
  /** Answers false for a key that it leaves alone. */
  onTab?(direction: TabDirection): unknown;
  onPasteFiles?(files: File[]): void;
  pasteSingleLinkAsPlainTextWhenEmpty?: boolean;
  /** One field of a form: it grows with its text up to `compactMaxHeight`. */
  compact?: boolean;
  compactMaxHeight?: number;
  scrollWithParent?: boolean;
  singleLine?: boolean;
  autoFocus?: boolean;
  /** Types "- " at the end when it becomes true. */
  appendBullet?: boolean;
  /** Fills the "@" menu with a flat list, in place of the page's picker. */
  mentionSearch?(query: string): Promise<Mention[]>;
  mentionReset?(): void;
  /** What the rows of the "@" menu do that are no mentions. Unless given, the message box does it that has the keyboard. */
  mentionActions?: MentionActions;
  ghostSuffix?: string | null;
  ghostParts?: GhostParts | null;
}

/** The properties of the latest redraw, so that no change of them builds the editor anew. */
export type CurrentProps = () => RichTextInputProps;

/** What the editor and its stand-in both do. */
export interface Field {
  focusEnd(): void;
  blur(): void;
  /** Hands the content to `onChange`, unless that has it already. */
  syncValue(): void;
  /** Empties it, as a step of the user's that "Undo" takes back. */
  clear(): void;
  /** Focuses, and types at the caret. */
  insertText(text: string): void;
  /** Throws for a mention that lacks an id which its link needs. */
  insertMention(mention: Mention): void;
  /** Types an "@" for the user, behind a blank or at the start of a line: elsewhere it opens no menu. */
  insertMentionTrigger(): void;
}

/** The selection of a focused field, as offsets into its text. */
export interface TextRange {
  start: number;
  end: number;
}

export function isEditable({ readOnly, disabled }: RichTextInputProps): boolean {
  return !readOnly && !disabled;
}
