export interface SpaceSummary {
  id: string;
  /** The space's slug. */
  identifier: string;
  name: string;
  /** Where its logo lies in the drive. */
  logoPath?: string;
  createdAt: number;
  updatedAt: number;
}

/** An account that is known on this device. */
export interface AccountSummary {
  /** The user's id. */
  id: string;
  email: string;
  addedAt: number;
  /** Whether a session token is stored for it. */
  isLoggedIn: boolean;
  /** Absent until a list was written; an empty list means that the user has no spaces. */
  spaces?: SpaceSummary[];
}
