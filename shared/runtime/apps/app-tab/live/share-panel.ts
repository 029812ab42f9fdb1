/** What the panel shows in which an app is shared. */
export interface AppShareProps {
  title: string;
  accessLabel: string;
  accessDescription: string;
  isPublic: boolean;
  canChangePublicAccess: boolean;
  publicAccessSaving: boolean;
  urlLabel: string;
  urlPrefix: string;
  urlValue: string;
  urlSuffix: string;
  urlEditable: boolean;
  urlAction: "copy" | "save" | "saving";
  urlActionLabel: string;
  slugError: string | null;
}

/**
 * Only `set-slug` carries the text of the slug. `save-slug` and `copy-link` carry nothing, so
 * whoever handles them must already hold what is to be saved or copied.
 */
export type AppShareAction =
  | { type: "set-public"; value: boolean }
  | { type: "set-slug"; value: string }
  | { type: "save-slug" }
  | { type: "copy-link" };
