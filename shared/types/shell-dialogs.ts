/** What ends and does not come back. */
export interface Losses {
  /** What runs in the terminals that end with the program. */
  endingShells: string[];
  /** The titles of web pages that hold typed text. */
  typedPages: string[];
  /** The names of files that pages save, and that end with the program. */
  downloads: string[];
  /** The names of files on their way into the drive. */
  uploads: string[];
}

export const noLosses: Losses = { endingShells: [], typedPages: [], downloads: [], uploads: [] };

export function hasLosses({ endingShells, typedPages, downloads, uploads }: Losses): boolean {
  return [endingShells, typedPages, downloads, uploads].some(({ length }) => length > 0);
}

export interface QuitRequest extends Losses {
  windowCount: number;
}

/** The shell asks before the program quits, and waits for one of the three answers. */
export interface QuitBridge {
  /** Of the window's page and those in it, which end when another account takes it over; or of all that end when this user logs out. */
  listLosses(userId?: string): Promise<Losses>;
  onShow(listener: (request: QuitRequest) => void): () => void;
  /** Until then nobody has been asked. */
  noteDrawn(): void;
  cancel(): void;
  closeWindow(): void;
  quitApp(): void;
}

/** A question of a browser extension. */
export interface JsDialogRequest {
  id: string;
  message?: string;
  detail?: string;
  /** The text that accepts, then the one that refuses. */
  buttons?: string[];
}

export interface JsDialogAnswer {
  id: string;
  accepted: boolean;
}

export interface DialogBridge {
  onJsDialog?(listener: (request: JsDialogRequest) => void): () => void;
  respondJsDialog?(answer: JsDialogAnswer): void;
  /** The user chooses a folder of this device. */
  openDirectory?(): Promise<ChosenFolder | NothingChosen>;
  openFile?(choice?: FileChoice): Promise<ChosenFile | NothingChosen>;
}

export interface FileChoice {
  title?: string;
  /** Endings without a dot; "*" for any file. */
  filters?: { name: string; extensions: string[] }[];
}

export interface ChosenFile {
  success: true;
  path: string;
  name: string;
}

export interface ChosenFolder extends ChosenFile {
  /** Stands for this machine and its user. */
  deviceId: string;
}

/** The user has cancelled, or there was an error. */
export interface NothingChosen {
  success: false;
  canceled?: true;
  error?: string;
}

export type OpenedPath =
  { success: true; path: string } | { success: false; error: string; path?: string };

export interface PdfExport {
  html: string;
  /** The document's, from which that of the PDF is made. */
  fileName?: string;
  site?: PrintedSite;
}

/** Where a printed document finds what lies beside it. */
export interface PrintedSite {
  /** The document's own address; null where its folder can't be reached. */
  url: string | null;
  /** It loads nothing of other sites. */
  isClosed: boolean;
}

export interface PdfExportResult {
  saved: boolean;
  savedPath?: string;
  /** There was no document, or the user has chosen no place for it. */
  canceled?: boolean;
  error?: string;
}
