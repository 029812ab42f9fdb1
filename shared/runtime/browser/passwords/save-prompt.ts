export interface SaveTarget {
  /** Of a login in the vault; null for a new one. */
  id: string | null;
  label: string;
  identifier?: string;
}

/** Offers to keep a login that was typed into a web page. */
export interface PasswordSavePrompt {
  type: "save";
  /** Tells an offer from the next one. */
  id: string;
  /** Null once the tab is closed. */
  tabId: string | null;
  origin: string;
  title: string;
  /** Whose login it is. */
  identifier?: string;
  /** The login that it would change. */
  candidateId: string | null;
  candidateName: string | null;
  saveTargets: readonly SaveTarget[];
  /** Who else will be able to use it. */
  sharedWith: string | null;
  saving: boolean;
  /** Why it could not be saved. */
  error: string | null;
}

/** What the panel of a prompt shows. */
export interface AutofillSaveProps
  extends Pick<
    PasswordSavePrompt,
    | "type"
    | "id"
    | "origin"
    | "title"
    | "identifier"
    | "saveTargets"
    | "sharedWith"
    | "saving"
    | "error"
  > {
  /** "update" changes a login that the vault has. */
  mode: "save" | "update";
  selectedTargetId: string | null;
}

export function autofillOverlayProps(prompt: PasswordSavePrompt | null): AutofillSaveProps | null {
  if (!prompt) return null;
  const {
    type,
    id,
    origin,
    title,
    identifier,
    candidateId,
    saveTargets,
    sharedWith,
    saving,
    error,
  } = prompt;
  const mode = candidateId ? "update" : "save";
  return {
    type,
    id,
    origin,
    mode,
    title,
    identifier,
    saveTargets,
    selectedTargetId: candidateId,
    sharedWith,
    saving,
    error,
  };
}
