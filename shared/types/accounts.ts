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

export type NewAccount = Omit<AccountSummary, "isLoggedIn">;

/** The spaces last known for each computer, by its id. */
export type ComputerSpacesCache = Record<string, SpaceSummary[]>;

/** The shell's registry of accounts, which all windows share. */
export interface AccountsBridge {
  list(): Promise<AccountSummary[]>;
  /** Replaces an account of the same id, but keeps its spaces when the call names none. */
  add(account: NewAccount, token: string): Promise<void>;
  remove(userId: string): Promise<void>;
  /** The account stays, and is no longer logged in. Its spaces are not for the next user's eyes. */
  clearToken(userId: string): Promise<void>;
  /** Also ends its session at the service, and deletes its data on this device. */
  removeAndWipe(userId: string): Promise<void>;
  getToken(userId: string): Promise<string | null>;
  updateSpaces(userId: string, spaces: SpaceSummary[]): Promise<void>;
  loadComputerSpacesCache(): Promise<ComputerSpacesCache>;
  updateComputerSpacesCache(cache: ComputerSpacesCache): Promise<void>;
  /** Null where the window works as this device's computer. */
  attachUserToWindow(userId: string | null): Promise<void>;
  getUserForWindow(): Promise<string | null>;
  countLiveWindowsForUser(userId: string, excludeWindowId?: string): Promise<number>;
  /** Deletes what web pages have stored in the user's partition. */
  clearUserPartition?(userId: string): Promise<void>;
  /** Tells of each change, whichever window made it. */
  onChanged?(listener: () => void): () => void;
}
