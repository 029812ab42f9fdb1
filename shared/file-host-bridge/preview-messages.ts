/** The gap between the pages of a document on the screen, in pixels, and what they begin with. */
export const PREVIEW_PAGE_GAP = 20;

/** Tells whether somebody may be writing in a document, or in the page of an app. */
export const caretMessage = "tovane-preview-caret";

/** Asks whether it may take the keyboard, and allows that. */
export const caretWish = "tovane-preview-caret-wish";

/** Where a page of a document lies in it, in whole pixels of the document. */
export interface PreviewPageBox {
  top: number;
  height: number;
  width: number;
}

export interface PreviewSizeReport {
  type?: undefined;
  __tovane_height: number;
  __tovane_pages: readonly PreviewPageBox[] | null;
}

/**
 * What the user has typed or chosen. A field is known by its name, and a box by the words of its label. `place` tells
 * those apart that are known by the same.
 */
export interface TypedField {
  name: string;
  /** Missing in what earlier versions have kept, where it was the name. */
  known?: string;
  place: number;
  value: string | boolean;
}

/** What a previewed document tells the page that shows it. */
export type PreviewDocumentMessage =
  | PreviewSizeReport
  | { type: "tovane-vault"; id: number; secrets: Record<string, string> }
  | { type: "tovane-preview-wheel"; deltaX: number; deltaY: number }
  | { type: "tovane-preview-page"; dir: 1 | -1 }
  | { type: "tovane-preview-key"; key: "Escape" | "F6"; shiftKey: boolean }
  | { type: "tovane-preview-zoom"; deltaY: number; clientX: number; clientY: number }
  | { type: "tovane-preview-zoom-key"; key: string }
  | { type: "tovane-preview-zoom-dblclick"; clientX: number; clientY: number }
  | { type: "tovane-preview-link"; url: string; meta: boolean }
  /** It could not read a file beside it, or load something of another site. */
  | { type: "tovane-preview-refused"; isBeside: boolean }
  /** All of its `localStorage`, as JSON. */
  | { type: "tovane-preview-stored"; stored: string }
  /** Without fields it asks for those that it had when it was last shown. */
  | { type: "tovane-preview-typed"; fields?: readonly TypedField[] }
  | { type: typeof caretMessage; hasCaret: boolean }
  | { type: typeof caretWish };

/** What it hears from that page. */
export type PreviewHostMessage =
  | { type: "tovane-vault-response"; id: number; refs: Record<string, unknown>; error?: string }
  | { type: "tovane-preview-typed"; fields: readonly TypedField[] }
  | { type: "tovane-preview-gutter"; gap: number }
  | { type: "tovane-preview-stored" }
  | { type: typeof caretWish };

export type PostToHost = (message: PreviewDocumentMessage) => void;
