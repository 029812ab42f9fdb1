import type { PendingFileEdit } from "#shared/diff/edit-hunk.ts";
import type { TextPlace } from "#shared/runtime/files/open-file/tab/file-tab.ts";
import type { PictureGate } from "../../components/picture-gate.ts";

/** A file that the document shows or names from now on, though it may still be on its way. */
export interface AddedFile {
  file: File;
  name: string;
  /** In the text. */
  address: string;
  /** Answers whether it has come to its place. */
  arrival: Promise<boolean>;
}

export interface OpenDocument {
  /** `edge` is where its view begins, in pixels from the top of the page. */
  readPlace(edge: number): TextPlace;
  showPlace(place: TextPlace): void;
  /** At the caret, which comes into view. */
  write(words: string): void;
  focus(): void;
}

export interface DocumentProps {
  /** The markdown text. */
  value: string;
  /** Gets the text after each change that it shows in. */
  onChange?(text: string): void;
  /** Shows instead, for reading only, what makes this text of `value`. */
  diffWith?: string;
  placeholder?: string;
  /** The editor's accessible name. */
  label?: string;
  readOnly?: boolean;
  /** It is as high as its text, and stands in something that scrolls. */
  scrollWithParent?: boolean;
  onSave?(): void;
  /** Null once it is closed. */
  onOpened?(document: OpenDocument | null): void;
  /** What the agent has changed in the text. */
  pendingEdits?: readonly PendingFileEdit[];
  /** Leads to the conversation of such a change. */
  onThreadOpen?(threadId: string): void;
  /** Opens the address of a link; unless given, as if it stood in a message. */
  onLinkOpen?(href: string, options: { activate: boolean }): void;
  /** What a link calls the heading that is shown next. */
  heading?: string | null;
  onHeadingShown?(): void;
  /** Puts files of this device beside the document, and answers those that have a place. Unless given, it takes none. */
  addFiles?(files: readonly File[]): Promise<AddedFile[]>;
  /** Finds a picture by the address in the text; null when there is none. */
  resolvePicture?(src: string): Promise<string | null>;
  /** Where files lie beside it. Pictures come along to a document of another folder. */
  folder?: string;
  /** A picture that lies beside the document; null for any other. */
  readPicture?(src: string): Promise<File | null>;
  /** Unless given, all of them load by themselves. */
  pictureGate?: PictureGate;
}

export type CurrentDocumentProps = () => DocumentProps;

export function isEditable({ readOnly, diffWith }: DocumentProps): boolean {
  return !readOnly && diffWith === undefined;
}
